import { expect, test } from "vitest";
import { playRouteId } from "../contract/guest";
import type { Book, Draft, Save } from "../contract/library";
import type {
  ConfigAnswer,
  Conversation,
  GuestInvited,
  GuestList,
  MemoryAnswer,
  MessagesAnswer,
  ScenesRead,
  ScenesToTake,
  WorldAnswer,
} from "../contract/play";
import { smallBook, smallSave } from "../story/fixtures";
import { playWindow } from "./test-play";

const conversation_id = "save";

const refusals: [method: "GET" | "POST" | "PUT", path: string, members: Record<string, string>, message: string][] = [
  ["GET", "/apps/conversations", { app_id: "other" }, "这个窗口无法打开其他作品。"],
  ["GET", "/apps/conversations", { preview: "draft" }, "找不到指定的作品草稿。"],
  ["GET", "/conversations/messages", { conversation_id: "x" }, "会话不存在或与作品不匹配。"],
  ["GET", "/messages/cost", { id: "save|x|answer" }, "消息不存在或与作品不匹配。"],
  ["GET", "/conversations/memory", {}, "缺少会话。"],
  ["POST", "/apps/chat-refund", {}, "本地软件使用自己的模型连接，没有网站积分交易。"],
  ["POST", "/apps/rating", { rating: "7.5" }, "评分范围为 1 到 10。"],
  ["PUT", "/apps/conversations", {}, "此操作不适用于当前游玩会话。"],
];
test.each(refusals)("%s %s with %j is refused", async (method, path, members, message) => {
  const window = playWindow({ saves: [smallSave()] });
  const ask = { GET: window.get, POST: window.post, PUT: window.put }[method];
  await expect(ask(path, members)).rejects.toThrow(message);
});

test("a window knows its own world and nothing else", async () => {
  const routeId = playRouteId("雾/港");
  const book = smallBook({ id: "雾/港", source: { id: "web", title: "" } });
  const window = playWindow({ books: [book, smallBook()], session: { bookId: "雾/港", routeId } });
  await window.post("/apps/rating", { rating: 9 });
  for (const id of ["web", routeId]) {
    const { app, config } = await window.get<WorldAnswer>(`/apps/${id}`);
    expect([app.id, app.rating_sum, config.opening_statement]).toEqual(["web", 9, "闻舟把一件蓑衣递给你。"]);
  }
  for (const path of ["/apps/harbour", "/archives/comments", "/operations/x"])
    await expect(window.get(path)).rejects.toThrow("这个功能依赖网站在线服务。");
});

test("the shelf's latest edition is played, and one that has left it from its saves", async () => {
  const editions = ["1.9", "1.10"].map(version => smallBook({ version }));
  const window = playWindow({ books: editions });
  await window.post("/apps/conversations");
  expect(window.db.saves[0]?.version).toBe("1.10");
  const remix = smallBook({ id: "remix", source: { id: "harbour", title: "雾港" } });
  window.db.books.splice(0, editions.length, remix);
  expect(await window.get("/apps/conversations")).toMatchObject({ items: [{ name: "新的对话-1" }] });
  const card = playWindow({ books: [smallBook({ catalogKind: "character" })] });
  await expect(card.get("/apps/conversations")).rejects.toThrow("这个窗口无法打开其他作品。");
});

test("two conversations that are begun in one moment have two names", async () => {
  const window = playWindow();
  const begin = () => window.post<Conversation>("/apps/conversations");
  const made = await Promise.all([begin(), begin()]);
  expect(made.map(({ name }) => name)).toEqual(["新的对话-1", "新的对话-2"]);
});

test("a new conversation greets the player, or leaves the opening to the page", async () => {
  const greeted: Partial<Book> = { siteConfig: { ai_opening_statements: " 来了？\r\n\n" } };
  for (const [book, texts, statement] of [
    [{}, [], "闻舟把一件蓑衣递给你。"],
    [greeted, ["来了？\n\n1. 上船"], ""],
  ] as const) {
    const window = playWindow({ books: [smallBook(book)] });
    const { id, intro_done } = await window.post<Conversation>("/apps/conversations");
    const answer = await window.get<MessagesAnswer>("/conversations/messages", { conversation_id: id });
    expect([answer.items.map(row => row.answer), answer.statement, intro_done]).toEqual([texts, statement, false]);
  }
});

test("conversations are listed with the open one first, and deleted ones never again", async () => {
  const saves = ["a", "b", "c"].map((id, day) => smallSave(["雾"], { id, updatedAt: `2026-01-0${day + 1}` }));
  const window = playWindow({ saves });
  const list = async () =>
    (await window.get<{ items: Conversation[] }>("/apps/conversations")).items.map(({ id }) => id);
  await window.get("/conversations/messages", { conversation_id: "a" });
  (saves[0] as Save).archived = true;
  expect(await list()).toEqual(["a", "c", "b"]);
  await window.post("/conversations/delete", { conversation_id: "a" });
  expect(await list()).toEqual(["c", "b"]);
  expect(window.db.saves).toHaveLength(3);
});

test("deleting a conversation stops its reply", async () => {
  const window = playWindow({ saves: [smallSave()] });
  window.connect();
  window.answer = async () => {
    await window.post("/conversations/delete", { conversation_id });
    return "晚了。";
  };
  const events = await window.play({ conversation_id, query: "走" });
  expect(events.at(-1)?.data).toMatchObject({ finish_reason: "error" });
  expect(window.db.saves[0]).toMatchObject({ replicaDeleted: true, turns: { length: 1 } });
});

test("messages come in pages of whole turns", async () => {
  const backdrop = { id: "p", kind: "image", type: "image/png", url: "", name: "", backdrop: true } as const;
  const save = smallSave(["雾", { text: "一", replyMedia: [backdrop] }, "二", "三", "四"], { replicaOpening: "" });
  const window = playWindow({ saves: [save] });
  const page = async (query: Record<string, string>) => {
    const answer = await window.get<MessagesAnswer>("/conversations/messages", { conversation_id, ...query });
    return [answer.items.map(row => row.answer[0]).join(""), answer.more, answer.backdrop?.item];
  };
  expect(await page({})).toEqual(["一二三四", false, "p"]);
  expect(await page({ turns: "2" })).toEqual(["三四", true, "p"]);
  expect(await page({ turns: "2", before: "save|turn-3|query" })).toEqual(["一二", true, "p"]);
  expect(await page({ turns: "1", reach: "save|turn-2|answer" })).toEqual(["二三四", true, "p"]);
});

test("the memory is edited by one window at a time", async () => {
  const window = playWindow({ saves: [smallSave(["你遇见了闻舟。"])] });
  const edit = (fields: object) => window.post<MemoryAnswer>("/conversations/memory", { conversation_id, ...fields });
  const { memory } = await edit({ summary: "雾", summary_on: 1, expected_revision: 0 });
  expect(memory).toMatchObject({ summary: "雾", world_on: 1, revision: 1, graphPending: false });
  expect(memory.graph.events[0]?.messageId).toBe("save|turn-0|answer");
  await expect(edit({ summary: "灯", expected_revision: 0 })).rejects.toThrow("本轮回的记忆已经更新");
  const config = await window.get<ConfigAnswer>("/apps/config", { conversation_id });
  expect(config.config.memory_enabled).toBe(true);
});

test("somebody met is invited from where the story stands", async () => {
  const save = smallSave([{ text: "雾", encounters: ["wen"] }]);
  const window = playWindow({ saves: [save] });
  const { people, anchor } = await window.get<GuestList>("/conversations/invite", { conversation_id });
  expect(people).toEqual([{ id: "wen", name: "闻舟", chapter: "码头" }]);
  const invite = (fields: object) =>
    window.post<GuestInvited>("/conversations/invite", { conversation_id, characterId: "wen", anchor, ...fields });
  const first = await invite({});
  expect(first).toMatchObject({ name: "闻舟", existing: false });
  const [bond] = window.db.bonds;
  Object.assign(bond as object, { archived: true });
  expect(await invite({})).toEqual({ ...first, existing: true });
  expect(window.db.bonds[0]).toBe(bond);
  expect(bond?.archived).toBe(false);
  await expect(invite({ characterId: "lin" })).rejects.toThrow("这个存档里还没有遇见该角色");
  await expect(invite({ anchor: "x" })).rejects.toThrow("存档已继续推进");
});

test("whoever is invited remembers the scenes that were chosen, of the story as it was read", async () => {
  const turns = [{ text: "闻舟在岸边。", encounters: ["wen"] }, "他给你一只哨子。你没有信他。", "你独自走了。"];
  const window = playWindow({ saves: [smallSave(turns)] });
  window.connect();
  const person = { conversation_id, characterId: "wen" };
  const path = "/conversations/invite/scenes";
  const offered = await window.get<ScenesToTake>(path, person);
  expect(offered).toMatchObject({ certain: [{ turnId: "turn-0" }], left: 3, existing: false });
  for (const left of ["0", "-1", "x", ""])
    expect(await window.get(`${path}/shared`, { ...person, left })).toMatchObject({ scenes: [] });
  expect(window.calls).toEqual([]);
  window.answer = () => '{"scenes":[{"scene":2,"unseen":[2]}]}';
  const { scenes, left } = await window.get<ScenesRead>(`${path}/shared`, { ...person, left: `${offered.left}` });
  expect([scenes, left]).toEqual([[{ turnId: "turn-1", unseen: [2] }], 0]);

  const invite = (fields: object) =>
    window.post<GuestInvited>("/conversations/invite", { ...person, anchor: "turn-2", scenes, ...fields });
  const edit = { id: "save|turn-1|answer", content: "你没有信他。他给你一只哨子。" };
  await window.post("/messages/edit", edit);
  await expect(invite({ words_mark: offered.words_mark })).rejects.toMatchObject({
    message: "故事刚刚有改动，请重新邀请并选择场景。",
    status: 409,
  });
  const { words_mark } = await window.get<ScenesToTake>(path, person);
  // A picture has been painted meanwhile.
  Object.assign(window.db.saves[0] as object, { updatedAt: "2026-02-01T00:00:00.000Z" });
  const nonsense = [
    null,
    "turn-2",
    { turnId: {} },
    { turnId: "gone", unseen: "x" },
    { turnId: "turn-0", unseen: ["x"] },
  ];
  await invite({ words_mark, scenes: [...nonsense, { turnId: "turn-1", unseen: [1] }] });
  const told = window.db.bonds[0]?.memories.map(({ text }) => text).join("\n");
  expect(told).toContain("他给你一只哨子。");
  expect(told).not.toMatch(/没有信他|独自/);
  // Another window had listed the scenes before.
  await invite({ words_mark, scenes: [{ turnId: "turn-2" }] });
  expect(window.db.bonds.map(({ memories }) => memories.at(-1)?.text)).toEqual(["你：等待\n你独自走了。"]);
  expect(await window.get(path, person)).toMatchObject({ existing: true });
});

const strangers: [who: string, members: object, message: string][] = [
  ["somebody who wasn't met", { characterId: "lin" }, "这个存档里还没有遇见该角色"],
  ["another book's story", { conversation_id: "other" }, "会话不存在或与作品不匹配。"],
  ["no story", { conversation_id: "" }, "请选择当前作品的存档。"],
  ["a draft's preview", { preview: "draft", app_id: "draft" }, "私有预览不能读写正式作品存档。"],
];
test.each(strangers)("no scene is told or read for %s", async (_who, members, message) => {
  const draft: Draft = { id: "draft", updatedAt: "", mode: "simple", book: smallBook({ id: "draft" }) };
  draft.replicaPreviewSaves = [smallSave([""], { book: draft.book })];
  const other = smallSave([{ encounters: ["wen"] }], { id: "other", book: smallBook({ id: "other" }) });
  const saves = [smallSave([{ encounters: ["wen"] }]), other];
  const window = playWindow({ saves, drafts: [draft], session: "preview" in members ? {} : undefined });
  window.connect();
  const asked = { conversation_id, characterId: "wen", ...members };
  const path = "/conversations/invite/scenes";
  await expect(window.get(path, asked)).rejects.toThrow(message);
  await expect(window.get(`${path}/shared`, { ...asked, left: "1" })).rejects.toThrow(message);
  expect(window.calls).toEqual([]);
});

test("a conversation is put aside and begins again from there", async () => {
  const window = playWindow({ saves: [smallSave(["雾", "灯"])] });
  const { id } = await window.post<{ id: string }>("/archives", { conversation_id, title: " 灯下 " });
  await window.post("/archives/like", { id });
  expect(await window.get("/archives/list")).toMatchObject({ items: [{ id, title: "灯下", like_count: 1, views: 0 }] });
  expect(await window.get(`/archives/${id}`)).toMatchObject({ archive: { views: 1, text_only: false } });
  const restore = { format: "archive", archive_id: id, request_id: "r" };
  const made = await window.post<{ id: string }>("/conversations/import", restore);
  expect(await window.post("/conversations/import", restore)).toEqual(made);
  expect(window.db.saves[1]).toMatchObject({ id: made.id, name: "灯下 · 读档", turns: { length: 2 } });
  expect(window.db.saves).toHaveLength(2);
});

test("two drafts are tried at once, each in a window of the studio", async () => {
  const drafts = ["a", "b"].map((id): Draft => ({ id, updatedAt: "", mode: "simple", book: smallBook({ id }) }));
  const studio = playWindow({ books: [], drafts, session: {} });
  const begin = (app_id: string) => studio.post<Conversation>("/apps/conversations", { app_id, preview: "draft" });
  const [a, b] = [await begin("a"), await begin("b")];
  for (const { id } of [a, b])
    await studio.get<MessagesAnswer>("/conversations/messages", { conversation_id: id, preview: "draft" });
  const opening = drafts[0]?.replicaPreviewSaves?.[0]?.turns[0]?.id;
  await studio.get(`/messages/${a.id}|${opening}|answer/media`);
});

test("an author's trial of a draft stays apart from the library", async () => {
  const draft: Draft = {
    id: "harbour",
    updatedAt: "",
    mode: "simple",
    book: smallBook(),
    replicaStudio: { version: 2 },
  };
  const window = playWindow({ books: [], drafts: [draft], session: { bookId: "harbour", preview: true } });
  await expect(window.get("/apps/config")).rejects.toThrow("请先创建私有预览会话。");
  const { id, preview_version } = await window.post<Conversation>("/apps/conversations");
  expect([preview_version, window.db.saves, draft.replicaPreviewSaves?.length]).toEqual([2, [], 1]);
  expect(await window.get("/apps/config", { conversation_id: id })).toMatchObject({
    preview: "draft",
    preview_version: 2,
  });
  const events = await window.play({ conversation_id: id, query: "1" });
  expect(events.at(-1)?.data).toMatchObject({ answer: "灯亮了。" });
  draft.replicaStudio = { version: 3 };
  expect(await window.get("/apps/conversations")).toEqual({ items: [] });
  expect(await window.get("/apps/conversations", { preview_version: "2" })).toMatchObject({ items: [{ id }] });
  await expect(window.post("/conversations/export", { conversation_id: id })).rejects.toThrow(
    "私有预览不能读写正式作品存档。",
  );
  await expect(window.put("/apps/conversations")).rejects.toThrow("私有预览不能读写正式作品存档。");
});
