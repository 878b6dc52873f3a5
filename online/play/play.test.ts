import { afterAll, expect, test, vi } from "vitest";
import type { StreamEvent } from "../../contract/guest";
import type { Experience, Notice, SignedIn, SiteCharacter, SiteUser } from "../../contract/online";
import type { Conversation, MessagesAnswer } from "../../contract/play";
import type { CatalogueWork, DraftView } from "../../contract/studio";
import { startSite, type Visitor } from "../start";
import { decide } from "../worlds/reviews";

const site = await startSite();
afterAll(() => site.close());
const reader = await site.signIn("reader@example.com");
const other = await site.signIn("new@example.com");

const begin = (visitor: Visitor, app_id: string) => visitor.post<Conversation>("/apps/conversations", { app_id });
const messages = (visitor: Visitor, conversation_id: string) =>
  visitor.get<MessagesAnswer>(`/conversations/messages?${new URLSearchParams({ conversation_id })}`);

/** The events of a turn, or the refusal. */
async function say(visitor: Visitor, body: object): Promise<StreamEvent[]> {
  const response = await visitor.fetch("/api/apps/chat-messages", {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ request_id: crypto.randomUUID(), inputs: {}, images: [], ...body }),
  });
  if (!response.headers.get("content-type")?.startsWith("text/event-stream")) throw new Error(await response.text());
  const text = await response.text();
  expect(text.endsWith("\n\n")).toBe(true);
  return text
    .split("\n\n")
    .slice(0, -1)
    .map(block => JSON.parse(block.replace(/^data: /, "")));
}

test("a reader plays a world with a model, and pays once the free replies are used up", async () => {
  site.models.reply("灯亮了。");
  const { id } = await begin(reader, "cloud-ledger");
  const turn = { app_id: "cloud-ledger", conversation_id: id, query: "去丹房清点炉子", model: "deepseek-chat" };
  const events = await say(reader, turn);
  expect(events.map(({ event }) => event)).toEqual(["start", "text", "text", "message_end"]);
  expect(events.at(-1)?.data).toMatchObject({ answer: "灯亮了。", reply_free: true, total_cost: 0 });
  expect(site.models.requests.at(-1)?.body.model).toBe("deepseek-chat");
  for (let free = 1; free < 10; free++) await say(reader, { ...turn, query: `第 ${free} 步` });

  const { points } = await reader.get<{ user: { points: number } }>("/auth/me").then(({ user }) => user);
  const end = (await say(reader, { ...turn, query: "再来" })).at(-1)?.data as Record<string, number>;
  expect(end).toMatchObject({ reply_free: false });
  expect(end.total_cost).toBeGreaterThan(0);
  expect(await reader.get("/auth/me")).toMatchObject({ user: { points: points - Number(end.total_cost) } });
  const { items } = await messages(reader, id);
  expect(items.at(-1)).toMatchObject({ answer: "灯亮了。", total_cost: end.total_cost });
  const message = encodeURIComponent(String(end.message_id));
  expect(await reader.get(`/messages/cost?id=${message}`)).toMatchObject({
    model: "deepseek-chat",
    points_cost: end.total_cost,
  });
  // How far a widget in the reply has come.
  await reader.post(`/messages/${message}/widget`, { state: { page: "1" } });
  expect(await reader.get(`/messages/${message}/widget`)).toEqual({ state: { page: "1" } });
});

test("one card pays for one reply, and a reader's own model for nothing but its own", async () => {
  const points = async () => (await other.get<{ user: SiteUser }>("/auth/me")).user.points;
  const turns = await Promise.all(
    [1, 2].map(async () => {
      const { id: conversation_id } = await begin(other, "ferryman");
      const turn = { app_id: "ferryman", conversation_id, query: "开船吧。" };
      const { message_id = "" } = ((await say(other, turn)).at(-1)?.data ?? {}) as { message_id?: string };
      return { ...turn, regenerate: true, refresh_mode: "card", message_id };
    }),
  );
  site.site.props.set("new", new Map([["refresh_card", 1]]));
  // Whoever chose a card didn't say that points may pay.
  const written = await Promise.allSettled(turns.map(turn => say(other, turn)));
  expect(written.map(one => one.status).sort()).toEqual(["fulfilled", "rejected"]);
  expect(await other.get("/apps/free-chat-info?app_id=ferryman")).toMatchObject({ used_app: 2, refresh_cards: 0 });

  const ownModel = async (type: string) => {
    await other.post("/user/byok", { base_url: site.models.url, model: `own-${type}`, type });
    const { items } = await other.get<{ items: { id: string; type: string }[] }>("/user/byok");
    return { provider: "byok", byok_id: items.find(one => one.type === type)?.id };
  };
  const { app_id, conversation_id, message_id } = turns[0] ?? {};
  const make = (operation: string, fields: object) =>
    other.post(`/messages/${encodeURIComponent(message_id ?? "")}/${operation}`, {
      ...{ app_id, conversation_id, prompt: "渡口", text: "渡".repeat(400), request_id: crypto.randomUUID() },
      ...fields,
    });
  const before = await points();
  await expect(make("illustrate", await ownModel("text"))).rejects.toThrow("这个自定义接口已经不在");
  await make("illustrate", {});
  const left = await points();
  expect(left).toBeLessThan(before);
  await expect(make("narrate", {})).rejects.toThrow("积分不足。");
  // Nor are two at once, of which they can pay one.
  const long = { text: "渡".repeat(60) };
  const both = await Promise.allSettled([make("narrate", long), make("narrate", long)]);
  expect(both.map(one => one.status).sort()).toEqual(["fulfilled", "rejected"]);
  const rest = await points();
  await make("narrate", await ownModel("tts"));
  expect(site.models.requests.at(-1)?.body.model).toBe("own-tts");
  expect(await points()).toBe(rest);
  Object.assign(site.site.people.users.get("new") ?? {}, { points: 0 });
  await expect(make("illustrate", {})).rejects.toThrow("积分不足。");
  // What asks no model needs no points.
  await other.post("/conversations/novel", { app_id, conversation_id, action: "open" });
  Object.assign(site.site.people.users.get("new") ?? {}, { points: before });
});

test("a wrong key is told to whom it belongs, and not to readers of the site", async () => {
  const { id: conversation_id } = await begin(other, "night-baker");
  await other.post("/user/byok", { base_url: site.models.url, model: "own", type: "text" });
  const { items } = await other.get<{ items: { id: string; model: string }[] }>("/user/byok");
  const own = { provider: "byok", byok_id: items.find(one => one.model === "own")?.id };
  site.models.reply({ status: 401 });
  const fail = async (fields: object) =>
    JSON.stringify(await say(other, { app_id: "night-baker", conversation_id, query: "买面包", ...fields }));
  expect(await fail({})).toContain("请换一个模型，或稍后再试。");
  expect(await fail(own)).toContain("密钥无效");
});

test("a turn goes on when its connection breaks, and can be asked for", async () => {
  site.models.reply("灯亮了。");
  const { id } = await begin(reader, "third-summer");
  const request_id = crypto.randomUUID();
  const end = site.order("POST /apps/chat-messages", { breakAfter: 1 });
  const turn = { app_id: "third-summer", conversation_id: id, query: "给老树浇水", request_id };
  await expect(say(reader, turn)).rejects.toThrow();
  end();
  await expect
    .poll(() => reader.get(`/operations/${request_id}`))
    .toMatchObject({ state: "completed", status: 200, body: expect.stringContaining('"message_end"') });
  expect((await say(reader, turn)).at(-1)).toMatchObject({ event: "message_end", data: { answer: "灯亮了。" } });
  expect((await messages(reader, id)).items.filter(row => row.query)).toHaveLength(1);
});

test("a running reply is stopped by its task alone", async () => {
  const { id } = await begin(reader, "lamp-keeper");
  let release = () => {};
  site.models.reply(async () => {
    await new Promise<void>(done => (release = done));
    return "太迟了。";
  });
  const response = await reader.fetch("/api/apps/chat-messages", {
    method: "POST",
    body: JSON.stringify({ app_id: "lamp-keeper", conversation_id: id, query: "你是谁？" }),
  });
  const start = new TextDecoder().decode((await response.body?.getReader().read())?.value);
  const { task_id } = JSON.parse(start.slice("data: ".length)).data;
  await reader.post("/apps/chat-stop", { task_id });
  await expect.poll(async () => (await messages(reader, id)).items.filter(row => row.query)).toHaveLength(0);
  release();
  site.models.reply();
});

test("a correction that its reader gives up ends there, and changes nothing", async () => {
  const { id: conversation_id } = await begin(other, "lamp-keeper");
  site.models.reply("等天亮。");
  await say(other, { app_id: "lamp-keeper", conversation_id, query: "你在等谁？" });
  const rows = async () => (await messages(other, conversation_id)).items.map(({ query, answer }) => query || answer);
  const before = await rows();
  site.models.reply({ fault: "hang" });
  const asked = site.models.requests.length;
  const stop = new AbortController();
  const action = (await messages(other, conversation_id)).items.findLast(row => row.query);
  const body = JSON.stringify({ id: action?.id, kind: "query", content: "你是谁？", request_id: crypto.randomUUID() });
  const edit = other.fetch("/api/messages/edit", { method: "POST", body, signal: stop.signal });
  await expect.poll(() => site.models.requests.length).toBeGreaterThan(asked);
  stop.abort();
  await expect(edit).rejects.toThrow();
  await expect.poll(() => site.models.requests[asked]?.isDropped).toBe(true);
  expect(await rows()).toEqual(before);
  site.models.reply();
});

test("talks with a character as with a world", async () => {
  const { items } = await site.guest.get<{ items: { id: string }[] }>("/characters");
  expect(items.map(one => one.id)).toContain("night-baker");
  const { id } = await begin(other, "night-baker");
  expect((await messages(other, id)).items).toMatchObject([{ answer: expect.stringContaining("饼还热着") }]);
  for (const [query, refusal] of [
    [" ", "请填写内容。"],
    ["饼".repeat(10_001), "内容太长了。"],
  ])
    await expect(say(other, { app_id: "night-baker", conversation_id: id, query })).rejects.toThrow(refusal);
  await say(other, { app_id: "night-baker", conversation_id: id, query: "第四个。" });
  const rows = (await messages(other, id)).items;
  const { id: branch } = await other.post<Conversation>("/apps/branch", { message_id: rows.at(-1)?.id });
  expect((await messages(other, branch)).items).toHaveLength(3);
  const { code } = await other.post<{ code: string }>("/conversations/export", { conversation_id: id });
  const copy = await other.post<Conversation>("/conversations/import", { code, expected_app_id: "night-baker" });
  expect((await messages(other, copy.id)).items).toHaveLength(3);
});

test("whoever notes a talk with a character knows who spoke", async () => {
  const { id } = await begin(other, "night-baker");
  await other.post("/conversations/memory", { conversation_id: id, summary_on: 1 });
  await say(other, { app_id: "night-baker", conversation_id: id, query: "第五个。" });
  const isTold = ({ prompt }: { prompt: string }) => /玩家：第五个。\n阿萝：/.test(prompt);
  await vi.waitFor(() => expect(site.models.requests.some(isTold)).toBe(true));
});

test("an author writes a world, hands it in, and readers find it once it is approved", async () => {
  const { id } = await reader.post<{ id: string }>("/my/apps", { name: "潮汐簿", mode: "chat" });
  const view = await reader.put<DraftView>(`/my/apps/${id}`, {
    summary: "一卷记一个月的潮。",
    cover: "data:video/webm;base64,GkXfo59ChoEBQveBAULygQRC84EIQoKEd2VibQ==",
    tag_ids: ["tag-治愈"],
    config: {
      pre_prompt: "只写潮水、手和纸，不解释，不替玩家作决定，每次推进一小步。",
      opening_statement: "第一页是空的。",
    },
  });
  expect(view.app).toMatchObject({ creator_id: "reader", status: "draft", tags: [{ name: "治愈" }] });
  const points = async () => (await reader.get<{ user: SiteUser }>("/auth/me")).user.points;
  const before = await points();
  const trial = { method: "POST", body: JSON.stringify({ test_message: "翻开第一页" }) };
  expect(await (await reader.fetch(`/api/my/apps/${id}/preview`, trial)).text()).toContain('"done"');
  expect(await points()).toBe(before);
  const { app } = await reader.post<{ app: { status: string } }>(`/my/apps/${id}/publish`, {});
  expect(app.status).toBe("pending");
  const search = "/explore/search?ranking=latest&keywords=潮汐簿";
  expect(await other.get(search)).toMatchObject({ total: 0 });
  await expect(begin(other, id)).rejects.toMatchObject({ code: 400 });
  await begin(reader, id);

  const revision = site.site.revisions.find(one => one.status === "pending");
  decide(site.site, revision?.id ?? "", { isApproved: true, note: "写得很静。" });
  expect(await other.get(search)).toMatchObject({
    total: 1,
    apps: [{ id, author_name: "林舟", cover: expect.stringMatching(/^\/assets\/stored\/.*\.webm$/) }],
  });
  const conversation = await begin(other, id);
  const { items } = await reader.get<{ items: Notice[] }>("/user/notifications");
  expect(items[0]).toMatchObject({ content: "写得很静。", is_read: false });

  // Taken down and mended, it comes back with what its readers have made of it.
  await other.post("/apps/comments", { app_id: id, content: "像真的潮水。", rating: 10 });
  decide(site.site, revision?.id ?? "", { isApproved: false, note: "", mayTakeDown: true });
  await reader.put(`/my/apps/${id}`, { summary: "一卷记两个月的潮。" });
  await reader.post(`/my/apps/${id}/publish`);
  decide(site.site, site.site.revisions[0]?.id ?? "", { isApproved: true, note: "" });
  expect(await other.get(search)).toMatchObject({ apps: [{ rating_count: 1, rating_sum: 10 }] });

  await reader.del(`/my/apps/${id}`);
  expect(await other.get(search)).toMatchObject({ total: 0 });
  expect((await messages(other, conversation.id)).statement).toBe("第一页是空的。");
  expect(await other.get(`/apps/${id}`)).toMatchObject({ app: { is_deleted: 1, rating_count: 1 } });
  expect((await other.get<{ items: Experience[] }>("/experiences/recent")).items.map(one => one.id)).toContain(id);
});

test("a character greets as its author wrote it", async () => {
  const { id } = await reader.post<{ id: string }>("/my/apps", { char_card: true, char_name: "闻舟" });
  const opening_statement = "他抬头看你。\n\n“你来了。”";
  const pre_prompt = "你是摆渡人闻舟。话少，记得每个人欠的船钱。每次只说一两句。";
  await reader.put(`/my/apps/${id}`, { config: { pre_prompt, opening_statement } });
  await reader.post(`/my/apps/${id}/publish`, {});
  decide(site.site, site.site.revisions[0]?.id ?? "", { isApproved: true, note: "" });
  const { items } = await messages(other, (await begin(other, id)).id);
  expect(items).toMatchObject([{ query: "", answer: opening_statement }]);

  // Whoever looks for others, or comes after it was taken back, goes on with whom they know.
  const knows = async (visitor: Visitor) =>
    (await visitor.get<{ items: SiteCharacter[] }>("/characters")).items.some(one => one.id === id);
  Object.assign(site.site.worlds.get(id) ?? {}, { is_anonymous: true });
  await other.put("/user/settings", { hide_anonymous: true });
  expect(await knows(other)).toBe(true);
  await other.put("/user/settings", { hide_anonymous: false });
  await reader.del(`/my/apps/${id}`);
  const recent = await other.get<{ items: Experience[] }>("/experiences/recent");
  expect(recent.items.find(one => one.id === id)).toMatchObject({ mode: "chat", url: `/xiyu?character=${id}` });
  expect([await knows(other), await knows(reader), await knows(site.guest)]).toEqual([true, false, false]);
});

test("a world with a former title is found under both, and counted once", async () => {
  for (const keywords of ["第七排没有人", "第七排满座"])
    expect(await other.get(`/explore/search?keywords=${keywords}`)).toMatchObject({
      total: 1,
      apps: [{ name: "第七排没有人" }],
    });
});

test("an author's replacement rules change the reply, and a slow one holds nobody up", async () => {
  const { id } = await reader.post<{ id: string }>("/my/apps", { name: "改写的世界" });
  const { config } = await reader.get<DraftView>(`/my/apps/${id}`);
  const place = { app_id: id, preview: "draft" };
  const play = async (answer: string, rule: object) => {
    await reader.put(`/my/apps/${id}`, { config: { ...config, regex_replaces: [{ ...rule, target: "ai" }] } });
    const { id: conversation_id } = await reader.post<Conversation>("/apps/conversations", place);
    site.models.reply(answer);
    return JSON.stringify(await say(reader, { ...place, conversation_id, query: "看灯" }));
  };
  expect(await play("灯  亮着", { pattern: "\\s+", replacement: "还" })).toContain("灯还亮着");

  // More than there are threads, so that some wait for one.
  let slow = 6;
  const replies = Array.from({ length: slow }, () =>
    play("a".repeat(50), { pattern: "(a+)+b", replacement: "" }).finally(() => slow--),
  );
  const waits: number[] = [];
  while (slow > 0) {
    const start = performance.now();
    await site.guest.get("/system/models");
    waits.push(performance.now() - start);
    await new Promise(done => setTimeout(done, 10));
  }
  for (const reply of await Promise.all(replies)) expect(reply).toContain("作品的正则替换超时，请检查作者配置。");
  // On a busy machine single ones may take longer.
  expect(waits.sort((a, b) => a - b)[waits.length >> 1]).toBeLessThan(500);
});

test("a reader finds everything again that they had before, and its author what readers made of it", async () => {
  const { items } = await reader.get<{ items: Experience[] }>("/experiences/recent");
  const kept = ["umbrella-shop", "mist-harbor", "star-terrace"];
  expect(items.map(one => one.id).filter(id => kept.includes(id))).toEqual(kept);
  const [{ id } = { id: "" }] = (await reader.get<{ items: Conversation[] }>("/apps/conversations?app_id=mist-harbor"))
    .items;
  expect((await messages(reader, id)).items.at(-1)?.answer).toContain("今晚还有四十分钟");
  await say(reader, { app_id: "mist-harbor", conversation_id: id, query: "请闻舟撑船去白礁" });
  expect((await messages(reader, id)).items.at(-1)?.answer).toContain("谁来点灯，谁就是掌灯人");
  expect(await reader.get("/apps/free-chat-info?app_id=umbrella-shop")).toMatchObject({ per_app: 10, used_app: 10 });

  const { apps } = await reader.get<{ apps: CatalogueWork[] }>("/my/apps");
  const own = apps.find(app => app.name === "外婆的收音机只收昨天");
  expect(own).toMatchObject({ status: "published", creator_id: "reader", play_count: 1090 });
  expect(await other.get("/experiences/recent")).toEqual({ items: expect.not.arrayContaining(items) });
});

test("an invited friend who plays, and a day on the site, let a reader grow", async () => {
  const exp = async (visitor: Visitor) => (await visitor.get<{ user: SiteUser }>("/auth/me")).user.exp;
  const before = await exp(reader);
  const { token, user } = await site.guest.post<SignedIn>("/auth/register", {
    email: "friend@example.com",
    password: "long-enough",
    name: "受邀的人",
    ref: "reader",
    age_verified: true,
  });
  expect(user).toMatchObject({ points: 1000, exp: 10 });
  const friend = site.visitor(token);
  const { id } = await begin(friend, "beach-seven");
  for (const query of ["打开瓶子，读完那张纸", "把左脚的鞋放进浮筒，寄过去"])
    await say(friend, { app_id: "beach-seven", conversation_id: id, query });
  expect(await exp(friend)).toBe(11);
  // Level 45 gets 15 per cent more.
  expect(await exp(reader)).toBe(before + 58);
});
