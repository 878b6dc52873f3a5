import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { ReplyMedia } from "../../contract/library";
import type { SignedIn } from "../../contract/online";
import type { ConversationCode, MessageRow } from "../../contract/play";
import { type RunningSite, startSite } from "../../online/start";
import { newWorld } from "../../online/worlds/worlds";
import { smallBook } from "../../story/fixtures";
import { ask } from "../controls/ask";
import { change } from "../controls/store";
import { siteApi } from "../requests/site-api";
import { changeReader, readSiteToken, storeSiteToken } from "../requests/site-token";
import {
  ALL,
  beginConversation,
  beginVisit,
  deleteConversation,
  loadOlder,
  meetOthers,
  openConversation,
  placeMedia,
} from "./conversations";
import { noteEditing } from "./kept-edit";
import { deleteMessage, editableText, editMessage, importCode, saveEdit } from "./play-edits";
import {
  choosePlayModel,
  chosenModel,
  createPlay,
  endIntro,
  fillIn,
  type Play,
  type PlayState,
  setDraft,
  setPreferences,
} from "./play-state";
import { refreshReply, sendTurn, stopPlayReply } from "./play-turns";
import { leave } from "./unsent-line";

let site: RunningSite;
const storage = new Map<string, string>();
const database = new Map<string, unknown>();

vi.mock("../requests/browser-store", async () =>
  (await import("../requests/test-browser-store")).storeIn(() => database),
);

vi.mock("../controls/ask", () => ({ ask: vi.fn(async () => true) }));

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
async function visit({ words = "", world = "third-summer", isCharacter = false } = {}): Promise<Play> {
  const play = createPlay({ id: world, isPreview: false, isCharacter });
  beginVisit(play, words);
  await until(play, ({ opening }) => opening.state === "ready");
  return play;
}

/** Its reader closes the page. */
async function close(play: Play): Promise<void> {
  leave(play.line);
  await play.line.keeping;
}

async function say(play: Play, words: string): Promise<void> {
  setDraft(play, words);
  await sendTurn(play);
}

/** A model that has written so much, and then thinks for ever. */
const thinking = (text: string) =>
  site.models.reply(async function* () {
    yield text;
    await new Promise(() => {});
  });

const turnsIn = (requests: ReturnType<RunningSite["record"]>) =>
  requests.filter(({ path }) => path === "/apps/chat-messages").map(({ body }) => body);

/** Opens a copy of the conversation. */
async function bringIn(play: Play): Promise<void> {
  const answer = await siteApi.post<ConversationCode>("/conversations/export", placeOf(play));
  await importCode(play, answer.code);
}

/** Some states last only for a moment. */
const until = (play: Play, holds: (state: PlayState) => boolean) =>
  new Promise<void>(done => {
    const look = () => {
      if (!holds(play.state)) return;
      play.listeners.delete(look);
      done();
    };
    play.listeners.add(look);
    look();
  });
const placeOf = ({ place, state }: Play) => ({ app_id: place.id, conversation_id: state.openId });
const shown = ({ state }: Play) => state.messages.map(row => row.query || row.answer);

test("a turn is stored, and the story goes on from it", async () => {
  const play = await visit({ world: "mist-harbor" });
  await say(play, "去北堤，扶住小艇");
  expect(shown(play).slice(-2)).toEqual(["去北堤，扶住小艇", expect.stringContaining("北堤浪急")]);
  expect(play.state).toMatchObject({ draft: "", work: null, alert: "", arriving: "" });
  expect(play.state.config?.suggested_questions).toContain("请闻舟撑船去白礁");

  await say(play, "问他等了多久");
  // The stored rows bring what the end of the reply doesn't tell.
  await until(play, ({ messages }) => messages.at(-1)?.model === "MiniMax-M2.1");
});

test("a reply says who wrote it, also when its reader has gone on at once", async () => {
  const play = await visit();
  await sendTurn(play, "点灯");
  await until(play, ({ messages }) => !!messages.at(-1)?.model);
  await sendTurn(play, "再点一盏");
  site.models.reply(async function* () {
    await new Promise(done => setTimeout(done, 200));
    yield "灯都亮了。";
  });
  await sendTurn(play, "又点一盏");
  await until(play, ({ messages }) => messages.every(row => row.model));
});

test("only the latest turns of a long story stay on the page, and the others come back whole", async () => {
  const play = await visit();
  const actions = Array.from({ length: 43 }, (_, step) => `第${step}步`);
  for (const action of actions) await sendTurn(play, action);
  const actionsShown = () => play.state.messages.flatMap(({ query }) => query || []);
  expect(actionsShown()).toEqual(actions.slice(-40));
  // Whoever has scrolled to the top asks for some, and prints or copies all at once.
  await Promise.all([loadOlder(play, 1), loadOlder(play, ALL)]);
  expect(actionsShown()).toEqual(actions);
});

test("a greeting names the player as soon as the first turn has said who that is", async () => {
  const book = smallBook({
    id: "greeting",
    identityFields: [{ id: "name", label: "姓名", defaultValue: "旅人" }],
    nodes: [{ id: "quay", title: "码头", text: "雾。", choices: [] }],
    siteConfig: {
      ai_opening_statements: "{{name}}，来了？",
      pre_chat_form: [{ key: "name", label: "姓名", type: "text", default: "旅人" }],
    },
  });
  site.site.worlds.set(book.id, newWorld(book, "reader", 0));
  const play = await visit({ world: book.id });
  const other = await visit({ world: book.id });
  expect(shown(play)).toEqual(["旅人，来了？"]);
  change(play, { values: { name: "林舟" } });
  await say(play, "上船");
  await until(play, () => shown(play)[0] === "林舟，来了？");

  // The form of another window has never been touched.
  await meetOthers(other);
  await say(other, "坐下");
  await until(other, ({ messages }) => messages.at(-1)?.inputs.name === "林舟");
});

test("the filled-in form goes along with a first action by button, as corrected, and comes back when nothing comes of it", async () => {
  const play = await visit();
  const sheet = "【角色设定】\n👤 名字：林默";
  change(play, { values: { name: "林墨" } });
  setDraft(play, `${sheet}\n先看看账`);
  site.models.reply({ status: 500 });
  await sendTurn(play, "点灯");
  expect(play.state.draft).toBe(`${sheet}\n点灯\n先看看账`);
  setDraft(play, `${sheet}\n先看看账`);
  site.models.reply("灯亮了。");
  const sent = site.record();
  await sendTurn(play, "点灯");
  expect([play.state.draft, turnsIn(sent)]).toMatchObject(["先看看账", [{ query: "点灯", inputs: { name: "林默" } }]]);
});

test("a filled-in form can still be corrected, and goes along with a button, after its page was closed", async () => {
  const first = await visit();
  change(first, { values: { 名字: "林墨" } });
  setDraft(first, "名字：林默");
  endIntro(first);
  await close(first);
  const play = await visit();
  const sent = site.record();
  await sendTurn(play, "点灯");
  expect([play.state.draft, turnsIn(sent)]).toMatchObject(["", [{ query: "点灯", inputs: { 名字: "林默" } }]]);
});

test("words of the page's address stand before what was typed earlier, until they have been sent", async () => {
  const first = await visit();
  setDraft(first, "点灯");
  await close(first);
  const play = await visit({ words: "看海" });
  expect(play.state.draft).toBe("看海");

  await sendTurn(play);
  await close(play);
  const again = await visit({ words: "看海" });
  expect(again.state.draft).toBe("点灯");
  await close(again);

  // Also when they are written on.
  const next = await visit({ words: "上船" });
  setDraft(next, "上船去");
  await sendTurn(next);
  expect(next.state.draft).toBe("点灯");
  await close(next);
  const last = await visit({ words: "下船" });
  for (const words of ["下船去", "下船"]) setDraft(last, words);
  await close(last);
  expect((await visit()).state.draft).toBe("下船\n点灯");
});

test("a refusal is said as it came, and the same words sent again are the same request", async () => {
  const play = await visit();
  const before = shown(play);
  const requests = site.record();
  site.models.reply({ fault: "cut" });
  await say(play, "等一等");
  expect(play.state).toMatchObject({ alert: expect.stringMatching(/。$/), draft: "等一等", work: null });
  expect(play.state.unfinished).not.toBe("");
  expect(shown(play)).toEqual(before);
  site.models.reply("\n\n");
  await sendTurn(play);
  expect(play.state).toMatchObject({ draft: "等一等", unfinished: "" });
  site.models.reply("灯停了。门开了。");
  await sendTurn(play);
  await say(play, "再等一等");

  const [first, second, third, other] = turnsIn(requests).map(({ request_id }) => request_id);
  expect([second, third]).toEqual([first, first]);
  expect(other).not.toBe(first);
});

test("a turn that the service has stored counts, also when the connection broke while it was written", async () => {
  let finish = () => {};
  site.models.reply(async function* () {
    yield "灯停了。";
    await new Promise<void>(done => (finish = done));
    yield "门开了。";
  });
  const requests = site.record();
  const play = await visit();
  site.order("POST /apps/chat-messages", { breakAfter: 0, times: 1 });
  const sent = say(play, "敲钟");
  await vi.waitFor(() => expect(requests.some(({ path }) => path.startsWith("/operations/"))).toBe(true));
  // Said again, it is to be played again.
  setDraft(play, "敲钟");
  finish();
  await sent;
  expect(shown(play).slice(-2)).toEqual(["敲钟", "灯停了。门开了。"]);
  expect(play.state).toMatchObject({ alert: "", draft: "敲钟" });
});

test("a reply that broke off here and was stored after all takes the place of what there was of it", async () => {
  const play = await visit();
  site.order("POST /apps/chat-messages", { breakAfter: 2, times: 1 });
  const end = site.order("GET /conversations/messages", { refuse: [503, "稍后再试。"] });
  await say(play, "敲钟");
  expect(play.state).toMatchObject({ draft: "敲钟", unfinished: expect.stringContaining("灯停了") });
  end();
  await meetOthers(play);
  expect(shown(play).slice(-2)).toEqual(["敲钟", "灯停了。门开了。"]);
  expect(play.state).toMatchObject({ draft: "", unfinished: "", alert: "" });
  // Said again, it is another turn.
  site.models.reply("钟又响了。");
  await say(play, "敲钟");
  expect(shown(play).slice(-2)).toEqual(["敲钟", "钟又响了。"]);
});

test("stopping works without the service, and drops what comes late", async () => {
  let [goOn, finish] = [() => {}, () => {}];
  site.models.reply(async function* () {
    yield "灯";
    await new Promise<void>(done => (goOn = done));
    yield "灭了";
    // A reply that is complete by now would be shown as what it is.
    await new Promise<void>(done => (finish = done));
  });
  const play = await visit();
  const end = site.order("POST /apps/chat-stop", { refuse: [503, "稍后再试。"] });
  setDraft(play, "点灯");
  const sent = sendTurn(play);
  await until(play, ({ arriving }) => arriving === "灯");
  setDraft(play, "然后下船");

  stopPlayReply(play);
  goOn();
  await sent;
  end();
  expect(play.state).toMatchObject({ work: null, alert: "", unfinished: "灯", draft: "点灯\n然后下船" });
  finish();
});

test("a reply that is stopped without a connection isn't written to its end", async () => {
  const play = await visit();
  thinking("灯");
  const sent = say(play, "点灯");
  await until(play, ({ arriving }) => arriving === "灯");
  const { fetch } = globalThis;
  const isAsked = new Promise<void>(asked =>
    vi.stubGlobal("fetch", async () => {
      asked();
      throw new TypeError("Failed to fetch");
    }),
  );
  stopPlayReply(play);
  await isAsked;
  vi.stubGlobal("fetch", fetch);
  await sent;
  expect(play.state).toMatchObject({ work: null, draft: "点灯" });
  await vi.waitFor(() => expect(site.models.requests.at(-1)?.isDropped).toBe(true));
});

test("a reply that is stopped before the service has answered isn't played, and its words can be sent with others", async () => {
  let finish = () => {};
  const isAsked = new Promise<void>(asked =>
    site.models.reply(async () => {
      asked();
      await new Promise<void>(done => (finish = done));
      return "灯亮了。";
    }),
  );
  const play = await visit();
  const answer = site.hold("POST /apps/chat-messages");
  const sent = say(play, "点灯");
  await isAsked;
  stopPlayReply(play);
  await sent;
  finish();
  answer();
  site.models.reply("灯停了。门开了。");
  await say(play, `${play.state.draft}，下船`);
  await meetOthers(play);
  expect(shown(play).slice(-2)).toEqual(["点灯，下船", "灯停了。门开了。"]);
  expect(shown(play)).not.toContain("点灯");
  expect(play.state).toMatchObject({ alert: "", draft: "" });
});

test("whoever changes words that were played although they had stopped that is told why these aren't", async () => {
  const play = await visit();
  let finish = () => {};
  site.models.reply(async function* () {
    yield "灯";
    await new Promise<void>(done => (finish = done));
    yield "亮了。";
  });
  site.order("POST /apps/chat-stop", { refuse: [503, "稍后再试。"], times: 1 });
  const sent = say(play, "点灯");
  await until(play, ({ arriving }) => arriving === "灯");
  stopPlayReply(play);
  await sent;
  finish();
  const stored = () => siteApi.get("/conversations/messages", placeOf(play)).then(JSON.stringify);
  await vi.waitFor(async () => expect(await stored()).toContain("灯亮了。"));
  await say(play, "点灯，下船");
  expect(play.state).toMatchObject({ draft: "点灯，下船", alert: "会话已改变，本轮没有写入。" });
});

test("another conversation knows nothing of the reply that was being written", async () => {
  const play = await visit();
  const { openId: first } = play.state;
  await beginConversation(play);
  const { openId: second } = play.state;
  await openConversation(play, first);
  thinking("灯");
  setDraft(play, "点灯");
  const sent = sendTurn(play);
  await until(play, ({ arriving }) => arriving === "灯");

  await openConversation(play, second);
  await sent;
  expect(play.state).toMatchObject({ openId: second, work: null, arriving: "", draft: "", alert: "" });

  await openConversation(play, first);
  expect(play.state.draft).toBe("点灯");
});

test("what was sent and what was typed since both wait for whoever went away, until the turn is stored", async () => {
  let finish = () => {};
  const play = createPlay({ id: "third-summer", isPreview: false });
  const leave = beginVisit(play);
  await until(play, ({ opening }) => opening.state === "ready");
  await say(play, "看海");
  site.models.reply(async () => {
    await new Promise<void>(done => (finish = done));
    return "灯亮了。";
  });
  const requests = site.record();
  setDraft(play, "点灯");
  void sendTurn(play);
  await vi.waitFor(() => expect(turnsIn(requests)).toHaveLength(1));
  setDraft(play, "下船");
  leave();
  await play.line.keeping;
  const back = await visit();
  expect(back.state.draft).toBe("点灯\n下船");

  // Also under a correction that has been begun meanwhile.
  await editMessage(back, back.state.messages[0] as MessageRow);
  finish();
  await until(back, ({ draft }) => draft === "下船");
  expect(shown(back).slice(-2)).toEqual(["点灯", "灯亮了。"]);
  await close(back);
  expect((await visit()).state.draft).toBe("下船");
});

test.each<[string, (play: Play, rows: MessageRow[]) => Promise<unknown>]>([
  ["is written anew", (play, rows) => refreshReply(play, rows.at(-1)?.id ?? "")],
  ["answers an action that was sent once more", (play, rows) => sendTurn(play, rows[0]?.query, rows[0])],
])("a reply that %s comes also for whoever has looked elsewhere meanwhile", async (_, ask) => {
  const play = await visit();
  await say(play, "看海");
  const { messages } = play.state;
  const asked = new Promise<() => void>(tell =>
    site.models.reply(async () => {
      await new Promise<void>(tell);
      return "风停了。";
    }),
  );
  void ask(play, messages);
  const write = await asked;
  beginVisit(play)();
  const back = await visit();
  expect(shown(back)).toEqual(shown(play).slice(0, messages.length));
  write();
  await until(back, ({ messages }) => !!messages.at(-1)?.answer.startsWith("风停了。"));
});

test("what somebody writes without a rest is kept too", async () => {
  const play = await visit();
  const requests = site.record();
  const isKept = () =>
    requests.some(({ path, body }) => path === "/conversations/unfinished" && JSON.stringify(body.line).includes("雾"));
  for (let words = "雾"; !isKept() && words.length < 100; words += "雾") {
    setDraft(play, words);
    await new Promise(done => setTimeout(done, 50));
  }
  expect(isKept()).toBe(true);
});

test("what was typed waits for its writer on every device when somebody else has signed in over it", async () => {
  const play = await visit();
  const own = readSiteToken();
  const signIn = (token: string) => {
    changeReader();
    storeSiteToken(token);
  };
  setDraft(play, "等潮水退去");
  signIn((await site.signIn("reader@example.com")).token);
  await close(play);
  signIn(own);
  database.clear();
  expect((await visit()).state.draft).toBe("等潮水退去");
});

test("what is said during a reply waits in the input", async () => {
  const play = await visit();
  const first = sendTurn(play, "点灯");
  expect([await sendTurn(play, "看海"), play.state.draft]).toEqual([null, "看海"]);
  await sendTurn(play, "看海"); // the second press of a double click
  expect((await first)?.answer).toBeTruthy();
  expect(play.state.draft).toBe("看海");
});

test("whoever writes on while the service is slow has sent what stood there", async () => {
  const play = await visit();
  const requests = site.record();
  const { fetch } = globalThis;
  let answer = () => {};
  vi.stubGlobal("fetch", async (path: string, init?: RequestInit) => {
    if (path.includes("/unfinished")) await new Promise<void>(done => (answer = done));
    return fetch(path, init);
  });
  setDraft(play, "点灯");
  void sendTurn(play);
  setDraft(play, `${play.state.draft}再看海`);
  await vi.waitFor(() => {
    answer();
    expect(turnsIn(requests)).toMatchObject([{ query: "点灯" }]);
  });
  expect(play.state.draft).toBe("再看海");
  vi.stubGlobal("fetch", fetch);
});

test("a conversation that is turned to twice while it opens has one line, with what was typed meanwhile", async () => {
  const play = await visit();
  const { openId } = play.state;
  setDraft(play, "敲钟");
  await beginConversation(play);
  const openings = [openId, play.state.openId, openId, openId].map(id => openConversation(play, id));
  // It may be there within a few milliseconds.
  while (play.state.openId !== openId) await Promise.resolve();
  setDraft(play, "等潮");
  await until(play, ({ opening }) => opening.state === "ready");
  const { line } = play;
  await Promise.all(openings);
  expect(play.line).toBe(line);
  expect(play.state.draft).toBe("敲钟\n等潮");
});

test("a model that is chosen while another conversation opens holds there, too", async () => {
  const play = await visit();
  const { openId } = play.state;
  await beginConversation(play);
  // When only the words that wait there are still missing.
  const choosing = new Promise(done => setTimeout(done, 200)).then(() => choosePlayModel(play, "deepseek-v3.2"));
  const end = site.order("POST /conversations/unfinished", { until: choosing });
  await openConversation(play, openId);
  end();
  expect(play.state).toMatchObject({ openId, model: "deepseek-v3.2", opening: { state: "ready" } });
});

test("what is typed while a new conversation is being made belongs to it, or stays when it can't be made", async () => {
  const play = await visit();
  const { openId } = play.state;
  const beginWriting = async (words: string) => {
    const making = beginConversation(play);
    await until(play, ({ opening }) => opening.state === "loading");
    setDraft(play, words);
    await making;
  };
  setDraft(play, "敲钟");
  await beginWriting("等潮");
  expect(play.state.draft).toBe("等潮");
  site.order("POST /apps/conversations", { refuse: [503, "稍后再试。"], times: 1 });
  await beginWriting("点灯");
  expect(play.state).toMatchObject({ draft: "等潮\n点灯", alert: "稍后再试。", opening: { state: "ready" } });
  await openConversation(play, openId);
  expect(play.state.draft).toBe("敲钟");
});

test("words that the service never heard of are kept, whatever is typed while it can't be reached", async () => {
  const play = await visit();
  const { openId } = play.state;
  const down = ["POST /conversations/unfinished", "GET /conversations/messages"];
  setDraft(play, "敲钟");
  const ends = down.map(line => site.order(line, { refuse: [503, "稍后再试。"] }));
  await beginConversation(play);
  const opening = openConversation(play, openId);
  await until(play, state => state.openId === openId);
  setDraft(play, "等潮");
  await opening;
  for (const end of ends) end();
  const kept = [...database].filter(([name]) => name.includes(openId));
  expect(JSON.stringify(kept)).toMatch(/等潮.*敲钟|敲钟.*等潮/);
});

test("a conversation that can't be opened shows no other one's messages", async () => {
  const play = await visit();
  await say(play, "看海");
  const refusal = "会话不存在或与作品不匹配。";
  const end = site.order("GET /conversations/messages", { refuse: [400, refusal] });
  await openConversation(play, "stayed");
  end();
  expect(play.state).toMatchObject({
    openId: "stayed",
    messages: [],
    opening: { state: "failed", message: refusal },
  });
});

test("a story stays on the page when its reader wants a new one and nothing can be reached, and goes on once it can", async () => {
  const play = await visit();
  await say(play, "看海");
  const { messages } = play.state;
  const down = ["POST /apps/conversations", "GET /conversations/messages"];
  const ends = down.map(line => site.order(line, { refuse: [503, "稍后再试。"] }));
  await beginConversation(play);
  for (const end of ends) end();
  expect(play.state).toMatchObject({ messages, opening: { state: "failed" } });
  await meetOthers(play);
  expect(play.state.opening).toEqual({ state: "ready" });
});

test("a world without conversations begins one, and asks who the reader is only there", async () => {
  const requests = site.record();
  await visit();
  let play = await visit();
  expect(play.state).toMatchObject({ introDone: false, showIntro: true, values: { name: "" } });
  fillIn(play, { name: "林舟" });
  expect((await visit()).state).toMatchObject({ showIntro: true, values: { name: "林舟" } });
  // Also what an author's own form says as it is handed in.
  change(play, { values: { name: "林一舟" } });
  site.order("POST /apps/chat-messages", { refuse: [503, "稍后再试。"], times: 1 });
  await say(play, "开门");
  // Another browser has noted nothing.
  for (const name of storage.keys()) if (name.startsWith("bm_")) storage.delete(name);
  play = await visit();
  const { openId } = play.state;
  await say(play, "开门");
  await until(play, ({ messages }) => messages.at(-1)?.inputs.name === "林一舟");
  await beginConversation(play);
  await openConversation(play, openId);
  await say(play, "点灯");
  // The story knows by now, and the form's defaults would overwrite it.
  expect(turnsIn(requests).map(({ inputs }) => inputs)).toEqual([{ name: "林一舟" }, {}, {}]);
});

test("a story that has gone on elsewhere opens where it stands, not where it asked who its reader is", async () => {
  const play = await visit();
  const { openId, landing } = play.state;
  expect(landing).toEqual({ at: "start" });
  await beginConversation(play);
  storage.clear();
  const elsewhere = await visit();
  await openConversation(elsewhere, openId);
  expect(elsewhere.state).toMatchObject({ showIntro: false, introDone: false });
  await say(elsewhere, "点灯");
  storage.clear();
  await openConversation(play, openId);
  expect(play.state).toMatchObject({ landing: { at: play.manner.opensAt }, introDone: false });
});

test("a failed edit keeps its words, and one that branches opens the branch", async () => {
  const play = await visit();
  await say(play, "把信收好");
  await say(play, "上船");
  const { openId } = play.state;
  const action = play.state.messages.find(row => row.query);
  if (!action) throw new Error("There is no action.");
  await editMessage(play, action);
  change(play, { editing: play.state.editing && { ...play.state.editing, text: "烧掉信" } });

  // What the reader has set holds for this reply, too.
  change(play, { memoryRounds: 9, params: { temperature: 1.5 } });
  const requests = site.record();
  site.order("POST /messages/edit", { refuse: [400, "请稍后再改。"], times: 1 });
  await saveEdit(play);
  expect(requests.find(({ path }) => path === "/messages/edit")?.body).toMatchObject({
    memory_rounds: 9,
    params: { temperature: 1.5 },
  });
  expect(play.state.editing).toMatchObject({ text: "烧掉信", isSaving: false });
  expect(play.state.alert).toBe("请稍后再改。");

  // What is just being played stays on the page.
  thinking("船");
  const turn = say(play, "等船");
  await until(play, ({ arriving }) => arriving !== "");
  await saveEdit(play);
  expect(shown(play).at(-1)).toBe("等船");
  stopPlayReply(play);
  await turn;
  site.models.reply("灯停了。门开了。");

  // What was made needs no list to be shown.
  const end = site.order("GET /apps/conversations", { refuse: [503, "稍后再试。"] });
  await saveEdit(play);
  end();
  expect(play.state).toMatchObject({ editing: null, info: "已进入改写分支，原时间线已保留" });
  expect(play.state.openId).not.toBe(openId);
  expect(shown(play)).toContain("烧掉信");
});

test.each([
  ["门开了一半。", "点灯\n门开了一半。"],
  ["灯停了。门开了。", "点灯"],
])("of a reply that is found deleted, what its reader was writing goes on in the draft: %s", async (text, draft) => {
  const play = await visit();
  for (const words of ["敲门", "等一等"]) await say(play, words);
  const row = play.state.messages.findLast(({ answer }) => answer);
  if (!row) throw new Error("There is no reply.");
  await editMessage(play, row);
  change(play, { editing: play.state.editing && { ...play.state.editing, text } });
  await siteApi.post("/messages/delete", { id: row.id, ...placeOf(play) });
  site.models.reply({ status: 500 });
  await sendTurn(play, "点灯");
  expect(play.state).toMatchObject({ editing: null, draft });
  site.models.reply("灯停了。门开了。");
});

test("a correction is saved also when the answer is lost, and another one can follow at once", async () => {
  const play = await visit();
  await say(play, "敲门");
  site.order("POST /messages/edit", { breakAfter: 0, times: 1 });
  for (const text of ["门开了。\n", "门没有开。"]) {
    await editMessage(play, play.state.messages.at(-1) as MessageRow);
    change(play, { editing: play.state.editing && { ...play.state.editing, text } });
    await saveEdit(play);
    expect(play.state).toMatchObject({ editing: null, alert: "", info: "✓ 回复已修改" });
  }
});

test("a correction that gives way to another conversation while its question stands isn't saved", async () => {
  const play = await visit();
  await say(play, "敲门");
  const { openId } = play.state;
  await beginConversation(play);
  await say(play, "点灯");
  await editMessage(play, play.state.messages.at(-2) as MessageRow);
  change(play, { editing: play.state.editing && { ...play.state.editing, text: "吹灯" } });
  vi.mocked(ask).mockImplementationOnce(() => openConversation(play, openId));
  const requests = site.record();
  await saveEdit(play);
  expect(play.state.openId).toBe(openId);
  expect(requests.map(({ path }) => path)).not.toContain("/messages/edit");
});

test.each([
  ["comes back", meetOthers],
  ["brings in another", bringIn],
])("a conversation that is deleted while the list is on its way to who %s is gone from it", async (_, look) => {
  const play = await visit();
  const { openId } = play.state;
  await beginConversation(play);
  await say(play, "看海");
  const answer = site.hold("GET /apps/conversations");
  const requests = site.record();
  const looked = look(play);
  await expect.poll(() => requests.some(({ path }) => path === "/apps/conversations")).toBe(true);
  await deleteConversation(play, openId);
  answer();
  await looked;
  expect(play.state.conversations.map(({ id }) => id)).not.toContain(openId);
});

test("whoever deletes a conversation isn't told that it is gone, and takes along what they had typed there", async () => {
  const play = await visit();
  setDraft(play, "看海");
  const answer = site.hold("POST /conversations/delete");
  const deleted = deleteConversation(play, play.state.openId);
  await expect.poll(() => siteApi.list("/apps/conversations", { app_id: play.place.id })).toEqual([]);
  await meetOthers(play);
  answer();
  await deleted;
  expect(play.state).toMatchObject({ openId: "", draft: "", alert: "" });
});

test("a correction that is begun while its conversation is found deleted stays", async () => {
  const play = await visit();
  await say(play, "敲门");
  await siteApi.post("/conversations/delete", placeOf(play));
  const looked = meetOthers(play);
  await editMessage(play, play.state.messages.at(-1) as MessageRow);
  await looked;
  expect(play.state.editing).not.toBe(null);
});

test("why a conversation couldn't be deleted is no longer told once it is", async () => {
  const play = await visit();
  const { openId } = play.state;
  await beginConversation(play);
  site.order("POST /conversations/delete", { refuse: [503, "稍后再试。"], times: 1 });
  for (const alert of ["稍后再试。", ""]) {
    await deleteConversation(play, openId);
    expect(play.state.alert).toBe(alert);
  }
});

test("corrections that turn out not to be saved are all kept for whoever has gone to another page over them", async () => {
  await say(await visit(), "敲门");
  const texts = ["门开着。", "门没有开。"];
  const saves = [];
  for (const text of texts) {
    const play = await visit();
    await editMessage(play, play.state.messages.at(-1) as MessageRow);
    change(play, { editing: play.state.editing && { ...play.state.editing, text } });
    const answer = site.hold("POST /messages/edit", [503, "稍后再试。"]);
    saves.push({ saved: saveEdit(play), answer });
    const [endVisit, endNoting] = [beginVisit(play), noteEditing(play)];
    endVisit();
    endNoting();
  }
  for (const { saved, answer } of saves) {
    answer();
    await saved;
  }
  for (const text of texts) expect(JSON.stringify([...database])).toContain(text);
});

test("what comes of a press in one conversation changes nothing at another", async () => {
  const play = await visit();
  await say(play, "敲门");
  const reply = play.state.messages.at(-1) as MessageRow;
  const answer = site.hold("POST /messages/delete", [503, "稍后再试。"]);
  const deleted = deleteMessage(play, reply.id);
  await beginConversation(play);
  answer();
  await deleted;
  const items: ReplyMedia[] = [{ id: "灯", kind: "image", name: "灯", url: "", type: "image/png", backdrop: true }];
  placeMedia(play, reply, items, true);
  expect(play.state).toMatchObject({ alert: "", backdrop: null });
  await openConversation(play, reply.conversation_id);
  // It may be too far above by now to be among the messages.
  placeMedia(play, { ...reply, id: "earlier" }, items, true);
  expect(play.state.backdrop).toEqual({ message: "earlier", item: "灯" });
});

test("whoever opens another conversation while a new one is being made stays there, and finds that in the list", async () => {
  const play = await visit();
  const { openId } = play.state;
  await beginConversation(play);
  const answer = site.hold("POST /apps/conversations");
  const begun = beginConversation(play);
  await until(play, ({ opening }) => opening.state === "loading");
  await openConversation(play, openId);
  answer();
  await begun;
  expect(play.state).toMatchObject({ openId, opening: { state: "ready" } });
  expect(play.state.conversations).toHaveLength(3);
  await openConversation(play, play.state.conversations[0]?.id ?? "");
  expect(play.state.showIntro).toBe(true);

  const next = site.hold("POST /apps/conversations");
  const begunNext = beginConversation(play);
  await until(play, ({ opening }) => opening.state === "loading");
  await deleteConversation(play, play.state.openId);
  next();
  await begunNext;
  expect(play.state.openId).toBe(play.state.conversations[0]?.id);

  // Whoever wants it because another one couldn't be opened stays, too.
  const end = site.order("GET /conversations/messages", { refuse: [503, "稍后再试。"] });
  const [newest, other] = play.state.conversations.map(({ id }) => id);
  await openConversation(play, other ?? "");
  end();
  const last = site.hold("POST /apps/conversations");
  const begunLast = beginConversation(play);
  await openConversation(play, newest ?? "");
  last();
  await begunLast;
  expect(play.state.openId).toBe(newest);
});

test("no correction begins that a new conversation would take away", async () => {
  const play = await visit();
  await say(play, "敲门");
  const answer = site.hold("POST /apps/conversations", [503, "稍后再试。"]);
  const begun = beginConversation(play);
  await until(play, ({ opening }) => opening.state === "loading");
  const [row] = play.state.messages;
  if (row) await editMessage(play, row);
  const { editing } = play.state;
  answer();
  await begun;
  expect(play.state.editing).toEqual(editing);
});

test("a preference that is chosen while the settings are on their way holds, and takes none back that was chosen elsewhere", async () => {
  const play = await visit();
  await siteApi.put("/user/settings", { prefs: { auto_copy: true } });
  const answer = site.hold("GET /user/settings");
  const requests = site.record();
  void meetOthers(play);
  await expect.poll(() => requests.some(({ path }) => path === "/user/settings")).toBe(true);
  await setPreferences(play, { autoScroll: true });
  answer();
  await expect.poll(() => play.state.preferences).toMatchObject({ autoScroll: true, autoCopy: true });
});

test("a reply is written anew in its place", async () => {
  const play = await visit();
  await say(play, "敲门");
  const id = play.state.messages.at(-1)?.id ?? "";
  site.models.reply("换了一个人来开门。");
  await refreshReply(play, id);
  expect(play.state.messages.at(-1)).toMatchObject({ id, answer: "换了一个人来开门。", model: "MiniMax-M2.1" });
  expect(play.state.refreshNote).toEqual({ id, state: "done", text: "已刷新这条回复。" });
  await deleteMessage(play, id);
  expect(play.state.messages.some(row => row.id === id)).toBe(false);
});

test("a reply that was written anew before its reader stopped that isn't called stopped", async () => {
  const play = await visit();
  await say(play, "敲门");
  const id = play.state.messages.at(-1)?.id ?? "";
  site.models.reply("换了一个人来开门。");
  const answer = site.hold("POST /apps/chat-messages");
  const refreshed = refreshReply(play, id);
  const isStored = async () => JSON.stringify(await siteApi.get("/conversations/messages", placeOf(play)));
  await vi.waitFor(async () => expect(await isStored()).toContain("换了一个人来开门。"));
  stopPlayReply(play);
  await refreshed;
  answer();
  expect(play.state.messages.at(-1)?.answer).toBe("换了一个人来开门。");
  expect(play.state.refreshNote).toEqual({ id, state: "done", text: "已刷新这条回复。" });
});

test("a reply that was written by hand in another window isn't written anew unseen", async () => {
  const play = await visit();
  await say(play, "敲门");
  const id = play.state.messages.at(-1)?.id ?? "";
  await siteApi.post("/messages/edit", { id, content: "门自己开了。", ...placeOf(play) });
  await refreshReply(play, id);
  expect(shown(play).at(-1)).toBe("门自己开了。");
  expect(play.state.refreshNote).toEqual({
    id,
    state: "failed",
    text: "刷新失败：会话已改变，本次重做没有写入。",
  });
  site.models.reply("没有人应。");
  await refreshReply(play, id);
  expect(shown(play).at(-1)).toBe("没有人应。");
});

test("a reply that its writer ended with the choices is corrected and written anew as it stands", async () => {
  const play = await visit({ world: "mist-harbor" });
  await say(play, "敲门");
  const { id = "", answer = "" } = play.state.messages.at(-1) ?? {};
  await siteApi.post("/messages/edit", { id, content: answer, ...placeOf(play) });
  await meetOthers(play);
  expect(answer).toContain("1. ");
  expect(editableText(play, id)).toBe(answer);
  site.models.reply("没有人应。");
  await refreshReply(play, id);
  expect(play.state.refreshNote).toMatchObject({ state: "done" });
});

test("a refresh that fails isn't called done because the story has gone on elsewhere", async () => {
  const play = await visit({ world: "mist-harbor" });
  await say(play, "敲门");
  const { id = "", answer = "" } = play.state.messages.at(-1) ?? {};
  await say(await visit({ world: "mist-harbor" }), "进门");
  site.models.reply({ status: 500 });
  await refreshReply(play, id);
  expect(answer).toContain("1. ");
  expect(play.state.refreshNote).toMatchObject({ state: "failed" });
});

test("why a reply couldn't be written anew is no longer told below one that a correction has brought", async () => {
  const play = await visit();
  await sendTurn(play, "点灯");
  site.order("POST /apps/chat-messages", { refuse: [503, "稍后再试。"], times: 1 });
  await refreshReply(play, play.state.messages.at(-1)?.id ?? "");
  expect(play.state.refreshNote).toMatchObject({ state: "failed" });
  await editMessage(play, play.state.messages.at(-2) as MessageRow);
  change(play, { editing: play.state.editing && { ...play.state.editing, text: "点两盏灯" } });
  await saveEdit(play);
  expect(play.state).toMatchObject({ info: "✓ 已更新问题，AI 回复已自动刷新", refreshNote: null });
});

test("a reply is written anew also when the connection breaks on the way", async () => {
  const play = await visit();
  await say(play, "敲门");
  let finish = () => {};
  site.models.reply(async function* () {
    yield "换了一个人";
    await new Promise<void>(done => (finish = done));
    yield "来开门。";
  });
  const requests = site.record();
  site.order("POST /apps/chat-messages", { breakAfter: 0, times: 1 });
  const refreshed = refreshReply(play, play.state.messages.at(-1)?.id ?? "");
  await vi.waitFor(() => expect(requests.some(({ path }) => path.startsWith("/operations/"))).toBe(true));
  finish();
  await refreshed;
  expect(play.state.messages.at(-1)?.answer).toBe("换了一个人来开门。");
  expect(play.state.refreshNote).toMatchObject({ state: "done" });
});

test("what is said while a message is being deleted stays in sight", async () => {
  const play = await visit();
  for (const words of ["敲门", "等一等"]) await say(play, words);
  const requests = site.record();
  const answer = site.hold("POST /messages/delete");
  const deleted = deleteMessage(play, play.state.messages.find(({ query }) => query)?.id ?? "");
  await vi.waitFor(() => expect(requests.some(({ path }) => path === "/messages/delete")).toBe(true));
  thinking("船");
  const turn = say(play, "等船");
  await until(play, ({ arriving }) => arriving !== "");
  answer();
  await deleted;
  expect(shown(play)).not.toContain("敲门");
  expect(shown(play).at(-1)).toBe("等船");
  stopPlayReply(play);
  await turn;
  site.models.reply("灯停了。门开了。");
});

test("what is said and answered while the page looks at what a deletion has left stays in sight", async () => {
  const play = await visit();
  await say(play, "敲门");
  const requests = site.record();
  const answer = site.hold("GET /apps/config");
  const deleted = deleteMessage(play, play.state.messages.find(({ query }) => query)?.id ?? "");
  await vi.waitFor(() => expect(requests.some(({ path }) => path === "/apps/config")).toBe(true));
  await say(play, "等船");
  answer();
  await deleted;
  expect(shown(play).slice(-2)).toEqual(["等船", "灯停了。门开了。"]);
});

test("what is said at once behind a refresh that was stopped stays in sight", async () => {
  const play = await visit();
  await say(play, "敲门");
  thinking("换");
  const refreshed = refreshReply(play, play.state.messages.at(-1)?.id ?? "");
  await until(play, ({ refreshNote }) => refreshNote?.state === "busy" && refreshNote.preview === "换");
  const answer = site.hold("POST /apps/chat-stop");
  stopPlayReply(play);
  void say(play, "点灯");
  answer();
  await refreshed;
  expect([...shown(play), play.state.draft]).toContain("点灯");
});

test("the model that wrote last goes on on a site; in the application the settings decide until a reader chooses", () => {
  const play = createPlay({ id: "third-summer", isPreview: false, isCharacter: false });
  const offer = { id: "connection-1", label: "潮", model: "tide", provider: "openai", price: "自定" };
  const choose = (model: string, isSite: boolean) =>
    chosenModel({ ...play.state, model, models: [isSite ? { ...offer, price: 1, is_recommend: false } : offer] })?.id;
  expect([choose("tide", true), choose("tide", false), choose("connection-1", false)]).toEqual([
    "connection-1",
    undefined,
    "connection-1",
  ]);
});

test("a look at what others have changed that is answered late takes no turn off the page", async () => {
  const play = await visit();
  await say(play, "敲门");
  const other = await visit();
  site.models.reply("没有人应。");
  await refreshReply(other, other.state.messages.at(-1)?.id ?? "");
  site.models.reply("灯停了。门开了。");

  const requests = site.record();
  const answer = site.hold("GET /apps/config");
  const look = meetOthers(play);
  await vi.waitFor(() => expect(requests.some(({ path }) => path === "/apps/config")).toBe(true));
  await say(play, "进门");
  answer();
  await look;
  expect(shown(play).slice(-2)).toEqual(["进门", "灯停了。门开了。"]);
  // What the others have changed comes afterwards.
  await until(play, () => shown(play)[1] === "没有人应。");
  await say(play, "点灯");
  expect(play.state).toMatchObject({ draft: "", alert: "" });
});

test("a reply that was written anew on another device shows once the story goes on", async () => {
  const play = await visit();
  await say(play, "敲门");
  const other = await visit();
  site.models.reply("没有人应。");
  await refreshReply(other, other.state.messages.at(-1)?.id ?? "");
  await say(play, "进门");
  await until(play, () => shown(play)[1] === "没有人应。");
});

test("what is said aloud to a character leaves alone what is being typed, and comes back when nobody answers", async () => {
  const play = await visit({ world: "night-baker", isCharacter: true });
  setDraft(play, "还没写完");
  expect(await sendTurn(play, "点灯")).toMatchObject({ answer: "灯停了。门开了。" });
  expect(play.state.draft).toBe("还没写完");

  site.order("POST /apps/chat-messages", { refuse: [400, "会话不存在或与作品不匹配。"], times: 1 });
  expect(await sendTurn(play, "点灯")).toBe(null);
  expect(play.state.draft).toBe("点灯\n还没写完");
});

test("whoever begins a new conversation before the page has loaded finds the others beside it", async () => {
  await visit({ world: "night-baker", isCharacter: true });
  const play = createPlay({ id: "night-baker", isPreview: false, isCharacter: true });
  const answer = site.hold("GET /apps/night-baker");
  beginVisit(play);
  await beginConversation(play);
  answer();
  await until(play, ({ world, conversations }) => !!world && conversations.length === 2);
  expect(play.state.openId).toBe(play.state.conversations[0]?.id);
});

test("a character is never without a conversation", async () => {
  const play = await visit({ world: "night-baker", isCharacter: true });
  await beginConversation(play);
  for (const { id } of [...play.state.conversations]) await deleteConversation(play, id);
  expect(play.state.conversations).toHaveLength(1);
  const [left] = play.state.conversations;
  expect(play.state).toMatchObject({ openId: left?.id, opening: { state: "ready" } });
});
