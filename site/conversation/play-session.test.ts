import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { SignedIn } from "../../contract/online";
import { type RunningSite, startSite } from "../../online/start";
import { newWorld } from "../../online/worlds/worlds";
import { smallBook } from "../../story/fixtures";
import { change } from "../controls/store";
import { storeSiteToken } from "../requests/site-token";
import { beginConversation, beginVisit, deleteConversation, openConversation } from "./conversations";
import { deleteMessage, editMessage, saveEdit } from "./play-edits";
import { createSession, type PlaySession, type PlayState, setDraft } from "./play-session";
import { refreshReply, sendTurn, stopReply } from "./play-turns";

let site: RunningSite;
const storage = new Map<string, string>();

beforeAll(async () => void (site = await startSite()));
afterAll(() => site.close());
/** Each test has a reader of its own. */
beforeEach(async () => {
  const email = `${crypto.randomUUID()}@example.com`;
  const account = { email, password: "lantingxiyu", name: "读者", age_verified: true };
  const { token } = await site.guest.post<SignedIn>("/auth/register", account);
  storage.clear();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => storage.set(key, value),
    removeItem: (key: string) => storage.delete(key),
  });
  storeSiteToken(token);
  const { fetch } = globalThis;
  vi.stubGlobal("fetch", (path: string, init?: RequestInit) => fetch(new URL(path, site.address), init));
  site.models.reply("灯停了。门开了。");
});
afterEach(() => vi.unstubAllGlobals());

/** The page of a world, with a conversation open. */
async function visit({ words = "", world = "third-summer", isCharacter = false } = {}): Promise<PlaySession> {
  const session = createSession({ id: world, isPreview: false, isCharacter });
  beginVisit(session, words);
  await until(session, ({ opening }) => opening.state === "ready");
  return session;
}

async function say(session: PlaySession, words: string): Promise<void> {
  setDraft(session, words);
  await sendTurn(session);
}

/** A model that has written so much, and then thinks for ever. */
const thinking = (text: string) =>
  site.models.reply(async function* () {
    yield text;
    await new Promise(() => {});
  });

const turnsIn = (requests: ReturnType<RunningSite["record"]>) =>
  requests.filter(({ path }) => path === "/apps/chat-messages").map(({ body }) => body);
const until = (session: PlaySession, holds: (state: PlayState) => boolean) =>
  vi.waitFor(() => expect(holds(session.state)).toBe(true), { timeout: 5000, interval: 5 });
const shown = ({ state }: PlaySession) => state.messages.map(row => row.query || row.answer);

test("a turn is stored, and the story goes on from it", async () => {
  const session = await visit({ world: "mist-harbor" });
  await say(session, "去北堤，扶住小艇");
  expect(shown(session).slice(-2)).toEqual(["去北堤，扶住小艇", expect.stringContaining("北堤浪急")]);
  expect(session.state).toMatchObject({ draft: "", work: null, alert: "", arriving: "" });
  expect(session.state.config?.suggested_questions).toContain("请闻舟撑船去白礁");

  await say(session, "问他等了多久");
  // The stored rows bring what the end of the reply doesn't tell.
  await until(session, ({ messages }) => messages.at(-1)?.model === "MiniMax-M2.1");
});

test("a greeting names the player as soon as the first turn has said who that is", async () => {
  const book = smallBook({
    id: "greeting",
    identityFields: [{ id: "name", label: "姓名", defaultValue: "旅人" }],
    nodes: [{ id: "quay", title: "码头", text: "雾。", choices: [] }],
    siteConfig: { ai_opening_statements: "{{name}}，来了？" },
  });
  site.site.worlds.set(book.id, newWorld(book, "reader", 0));
  const session = await visit({ world: book.id });
  expect(shown(session)).toEqual(["旅人，来了？"]);
  change(session, { values: { name: "林舟" } });
  await say(session, "上船");
  await until(session, () => shown(session)[0] === "林舟，来了？");
});

test("words of the page's address stand before what was typed earlier, until they have been sent", async () => {
  setDraft(await visit(), "点灯");
  const session = await visit({ words: "看海" });
  expect(session.state.draft).toBe("看海");

  await sendTurn(session);
  expect((await visit({ words: "看海" })).state.draft).toBe("点灯");
});

test("a refusal is said as it came, and the same words sent again are the same request", async () => {
  const session = await visit();
  const before = shown(session);
  const requests = site.record();
  site.models.reply({ fault: "cut" });
  await say(session, "等一等");
  expect(session.state).toMatchObject({ alert: expect.stringMatching(/。$/), draft: "等一等", work: null });
  expect(session.state.unfinished).not.toBe("");
  expect(shown(session)).toEqual(before);
  await sendTurn(session);
  await say(session, "再等一等");

  const [first, second, third] = turnsIn(requests).map(({ request_id }) => request_id);
  expect(second).toBe(first);
  expect(third).not.toBe(first);
});

test("a turn that the service has stored counts, also when the connection broke while it was written", async () => {
  let finish = () => {};
  site.models.reply(async function* () {
    yield "灯停了。";
    await new Promise<void>(done => (finish = done));
    yield "门开了。";
  });
  const requests = site.record();
  const session = await visit();
  site.order("POST /apps/chat-messages", { breakAfter: 0, times: 1 });
  const sent = say(session, "敲钟");
  await vi.waitFor(() => expect(requests.some(({ path }) => path.startsWith("/operations/"))).toBe(true));
  finish();
  await sent;
  expect(shown(session).slice(-2)).toEqual(["敲钟", "灯停了。门开了。"]);
  expect(session.state).toMatchObject({ alert: "", draft: "" });
});

test("stopping works without the service, and drops what comes late", async () => {
  let finish = () => {};
  site.models.reply(async function* () {
    yield "灯";
    await new Promise<void>(done => (finish = done));
    yield "灭了";
  });
  const session = await visit();
  const end = site.order("POST /apps/chat-stop", { refuse: [503, "稍后再试。"] });
  setDraft(session, "点灯");
  const sent = sendTurn(session);
  await until(session, ({ arriving }) => arriving === "灯");
  setDraft(session, "然后下船");

  stopReply(session);
  finish();
  await sent;
  end();
  expect(session.state).toMatchObject({ work: null, alert: "", unfinished: "灯", draft: "点灯\n然后下船" });
});

test("another conversation knows nothing of the reply that was being written", async () => {
  const session = await visit();
  const { openId: first } = session.state;
  await beginConversation(session);
  const { openId: second } = session.state;
  await openConversation(session, first);
  thinking("灯");
  setDraft(session, "点灯");
  const sent = sendTurn(session);
  await until(session, ({ arriving }) => arriving === "灯");

  await openConversation(session, second);
  await sent;
  expect(session.state).toMatchObject({ openId: second, work: null, arriving: "", draft: "", alert: "" });

  await openConversation(session, first);
  expect(session.state.draft).toBe("点灯");
});

test("what was sent and what was typed since both wait for whoever went away, until the turn is stored", async () => {
  let finish = () => {};
  site.models.reply(async () => {
    await new Promise<void>(done => (finish = done));
    return "灯亮了。";
  });
  const requests = site.record();
  const session = createSession({ id: "third-summer", isPreview: false });
  const leave = beginVisit(session);
  await until(session, ({ opening }) => opening.state === "ready");
  setDraft(session, "点灯");
  void sendTurn(session);
  await vi.waitFor(() => expect(turnsIn(requests)).toHaveLength(1));
  setDraft(session, "下船");
  leave();
  const back = await visit();
  expect(back.state.draft).toBe("点灯\n下船");

  finish();
  await until(back, ({ draft }) => draft === "下船");
  expect(shown(back).slice(-2)).toEqual(["点灯", "灯亮了。"]);
  expect((await visit()).state.draft).toBe("下船");
});

test("a conversation that can't be opened shows no other one's messages", async () => {
  const session = await visit();
  await say(session, "看海");
  const refusal = "会话不存在或与作品不匹配。";
  const end = site.order("GET /conversations/messages", { refuse: [400, refusal] });
  await openConversation(session, "stayed");
  end();
  expect(session.state).toMatchObject({
    openId: "stayed",
    messages: [],
    opening: { state: "failed", message: refusal },
  });
});

test("a world without conversations begins one, and asks who the reader is only there", async () => {
  const requests = site.record();
  const session = await visit();
  expect(session.state).toMatchObject({ introDone: false, showIntro: true, values: { name: "" } });
  const { openId } = session.state;
  await say(session, "开门");
  await beginConversation(session);
  await openConversation(session, openId);
  await say(session, "点灯");
  // The story knows by now, and the form's defaults would overwrite it.
  expect(turnsIn(requests).map(({ inputs }) => inputs)).toEqual([{ name: "" }, {}]);
});

test("a failed edit keeps its words, and one that branches opens the branch", async () => {
  const session = await visit();
  await say(session, "把信收好");
  await say(session, "上船");
  const { openId } = session.state;
  const action = session.state.messages.find(row => row.query);
  if (!action) throw new Error("There is no action.");
  await editMessage(session, action);
  change(session, { editing: session.state.editing && { ...session.state.editing, text: "烧掉信" } });

  site.order("POST /messages/edit", { refuse: [400, "请稍后再改。"], times: 1 });
  await saveEdit(session);
  expect(session.state.editing).toMatchObject({ text: "烧掉信", isSaving: false });
  expect(session.state.alert).toBe("请稍后再改。");

  await saveEdit(session);
  expect(session.state).toMatchObject({ editing: null, info: "已进入改写分支，原时间线已保留" });
  expect(session.state.openId).not.toBe(openId);
  expect(shown(session)).toContain("烧掉信");
});

test("a reply is written anew in its place", async () => {
  const session = await visit();
  await say(session, "敲门");
  const id = session.state.messages.at(-1)?.id ?? "";
  site.models.reply("换了一个人来开门。");
  await refreshReply(session, id);
  expect(session.state.messages.at(-1)).toMatchObject({ id, answer: "换了一个人来开门。", model: "MiniMax-M2.1" });
  expect(session.state.refreshed).toEqual({ id, state: "done", text: "已刷新这条回复。" });
  await deleteMessage(session, id);
  expect(session.state.messages.some(row => row.id === id)).toBe(false);
});

test("what is said aloud to a character leaves alone what is being typed, and comes back when nobody answers", async () => {
  const session = await visit({ world: "night-baker", isCharacter: true });
  setDraft(session, "还没写完");
  expect(await sendTurn(session, "点灯")).toMatchObject({ answer: "灯停了。门开了。" });
  expect(session.state.draft).toBe("还没写完");

  site.order("POST /apps/chat-messages", { refuse: [400, "会话不存在或与作品不匹配。"], times: 1 });
  expect(await sendTurn(session, "点灯")).toBe(null);
  expect(session.state.draft).toBe("点灯\n还没写完");
});

test("a character is never without a conversation", async () => {
  const session = await visit({ world: "night-baker", isCharacter: true });
  await beginConversation(session);
  for (const { id } of [...session.state.conversations]) await deleteConversation(session, id);
  expect(session.state.conversations).toHaveLength(1);
  const [left] = session.state.conversations;
  expect(session.state).toMatchObject({ openId: left?.id, opening: { state: "ready" } });
});
