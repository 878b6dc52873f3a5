import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ChatTurnRequest, Conversation } from "../../contract/play";
import { change } from "../controls/store";
import { newRecord } from "../stand-in/record";
import type { Routes } from "../stand-in/routes";
import { asFetch, createService } from "../stand-in/service";
import { beginConversation, beginVisit, deleteConversation, openConversation } from "./conversations";
import { deleteMessage, editMessage, saveEdit } from "./play-edits";
import type { PlayPlace } from "./play-place";
import { createSession, type PlaySession, type PlayState, setDraft } from "./play-session";
import { PENDING, refreshReply, sendTurn, stopReply } from "./play-turns";

const storage = new Map<string, string>();

beforeEach(() => {
  storage.clear();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => storage.set(key, value),
    removeItem: (key: string) => storage.delete(key),
  });
});
afterEach(() => vi.unstubAllGlobals());

/** The page of the stand-in world, with its conversation open. */
async function visit(
  routes: Routes = {},
  record = newRecord(),
  words = "",
  kind: Partial<PlayPlace> = {},
): Promise<PlaySession> {
  vi.stubGlobal("fetch", asFetch(createService(routes, record)));
  const session = createSession({ id: "mist-harbor", isPreview: false, ...kind });
  beginVisit(session, words);
  await until(session, ({ opening }) => opening.state === "ready");
  return session;
}

/** Every request for a turn, as the service gets it, and how it is answered. */
function turns(answer: (turn: ChatTurnRequest, send: (event: string, data: object) => void) => unknown) {
  const seen: ChatTurnRequest[] = [];
  const routes: Routes = {
    "POST /apps/chat-messages": ({ members, onEvent }) => {
      seen.push(members as unknown as ChatTurnRequest);
      return answer(members as unknown as ChatTurnRequest, (event, data) => onEvent({ event, data }));
    },
  };
  return { seen, routes };
}

const until = (session: PlaySession, holds: (state: PlayState) => boolean) =>
  vi.waitFor(() => expect(holds(session.state)).toBe(true), { timeout: 5000, interval: 5 });
const shown = ({ state }: PlaySession) => state.messages.map(row => row.query || row.answer);
const refuse = () => {
  throw new Error("会话不存在或与作品不匹配。");
};

test("a turn is stored, and the story goes on from it", async () => {
  const session = await visit();
  setDraft(session, "把船靠过去。");

  await sendTurn(session);

  expect(shown(session).slice(-2)).toEqual(["把船靠过去。", expect.stringContaining("闻舟把这句话重复了一遍")]);
  expect(session.state).toMatchObject({ draft: "", work: null, alert: "", arriving: "" });
  expect(session.state.config?.suggested_questions).toContain("是送来的");
  // The stored rows bring what the end of the reply doesn't tell.
  await until(session, ({ messages }) => messages.at(-1)?.model === "narrator");
});

test("words of the page's address stand before what was typed earlier, until they have been sent", async () => {
  const record = newRecord();
  setDraft(await visit({}, record), "点灯");
  const session = await visit({}, record, "看海");
  expect(session.state.draft).toBe("看海");
  expect([...storage.values()]).toContain("点灯");

  await sendTurn(session);
  expect((await visit({}, record, "看海")).state.draft).toBe("");
});

test("a refusal is said as it came, and the same words sent again are the same request", async () => {
  const refusal = "请先在澜庭汐屿的设置中连接文本模型，再回来继续本次会话。";
  const { seen, routes } = turns((_, send) => {
    send("text", { delta: "灯停了" });
    send("error", { msg: refusal });
  });
  const session = await visit(routes);
  const before = shown(session);
  setDraft(session, "等一等");

  await sendTurn(session);
  expect(session.state).toMatchObject({ alert: refusal, draft: "等一等", unfinished: "灯停了", work: null });
  expect(shown(session)).toEqual(before);
  await sendTurn(session);
  setDraft(session, "再等一等");
  await sendTurn(session);

  const [first, second, third] = seen.map(({ request_id }) => request_id);
  expect(second).toBe(first);
  expect(third).not.toBe(first);
});

test("a turn that the service has stored counts, also when its end never came", async () => {
  const record = newRecord();
  const { routes } = turns(({ request_id }) => {
    const [row] = record.messages.get("first") ?? [];
    if (row) record.messages.get("first")?.push({ ...row, id: "late", query: "敲钟", answer: "", request_id });
  });
  const session = await visit(routes, record);
  setDraft(session, "敲钟");

  await sendTurn(session);

  expect(shown(session).at(-1)).toBe("敲钟");
  expect(session.state).toMatchObject({ alert: "", draft: "" });
});

test("stopping works without the service, and drops what comes late", async () => {
  let send = (_event: string, _data: object) => {};
  const { routes } = turns((_, to) => {
    send = to;
    to("start", { task_id: "t" });
    to("text", { delta: "灯" });
    return new Promise(() => {});
  });
  const session = await visit({ ...routes, "POST /apps/chat-stop": refuse });
  setDraft(session, "点灯");
  const sent = sendTurn(session);
  await until(session, ({ arriving }) => arriving === "灯");
  setDraft(session, "然后下船");

  stopReply(session);
  send("text", { delta: "灭了" });
  await sent;

  expect(session.state).toMatchObject({ work: null, alert: "", unfinished: "灯", draft: "点灯\n然后下船" });
});

test("another conversation knows nothing of the reply that was being written", async () => {
  const { routes } = turns((_, send) => {
    send("text", { delta: "灯" });
    return new Promise(() => {});
  });
  const session = await visit(routes);
  setDraft(session, "点灯");
  const sent = sendTurn(session);
  await until(session, ({ arriving }) => arriving === "灯");

  await openConversation(session, "stayed");
  await sent;
  expect(session.state).toMatchObject({ openId: "stayed", work: null, arriving: "", draft: "", alert: "" });
  expect(shown(session)).toHaveLength(3);

  await openConversation(session, "first");
  expect(session.state.draft).toBe("点灯");
});

test("what was sent and what was typed since both wait for whoever went away, unless the turn was stored", async () => {
  const record = newRecord();
  const { seen, routes } = turns(() => new Promise(() => {}));
  const leave = async () => {
    const session = await visit(routes, record);
    setDraft(session, "点灯");
    void sendTurn(session);
    await until(session, ({ messages }) => messages.at(-1)?.id === PENDING);
    await vi.waitFor(() => expect(seen.at(-1)?.query).toBe("点灯"));
    setDraft(session, "下船");
  };
  await leave();
  const back = await visit(routes, record);
  expect(back.state.draft).toBe("点灯\n下船");

  await leave();
  const [row] = record.messages.get("first") ?? [];
  const stored = { id: "late", query: "点灯", answer: "", request_id: seen.at(-1)?.request_id };
  if (row) record.messages.get("first")?.push({ ...row, ...stored });
  expect((await visit(routes, record)).state.draft).toBe("下船");
});

test("a conversation that can't be opened shows no other one's messages", async () => {
  const session = await visit({
    "GET /conversations/messages": ({ members }) =>
      members.conversation_id === "stayed" ? refuse() : { items: [], more: false, backdrop: null },
  });

  await openConversation(session, "stayed");

  expect(session.state).toMatchObject({
    openId: "stayed",
    messages: [],
    opening: { state: "failed", message: "会话不存在或与作品不匹配。" },
  });
});

test("a world without conversations begins one, and asks who the reader is only there", async () => {
  const record = newRecord();
  record.conversations = [];
  record.config.pre_chat_form = [{ key: "trade", label: "行当", default: "邮差" }];
  const { seen, routes } = turns(() => {});
  const session = await visit(routes, record);
  expect(session.state).toMatchObject({ introDone: false, showIntro: true, values: { trade: "邮差" } });
  const [made] = session.state.conversations as [Conversation];

  setDraft(session, "开门");
  await sendTurn(session);
  await beginConversation(session);
  await openConversation(session, made.id);
  setDraft(session, "点灯");
  await sendTurn(session);

  // The story knows by now, and the form's defaults would overwrite it.
  expect(seen.map(({ inputs }) => inputs)).toEqual([{ trade: "邮差" }, {}]);
});

test("a failed edit keeps its words, and one that branches opens the branch", async () => {
  let answer: () => object = refuse;
  const session = await visit({ "POST /messages/edit": () => answer() });
  const action = session.state.messages.find(row => row.query);
  if (!action) throw new Error("The stand-in world has no action.");
  await editMessage(session, action);
  change(session, { editing: session.state.editing && { ...session.state.editing, text: "烧掉信" } });

  await saveEdit(session);
  expect(session.state.editing).toMatchObject({ text: "烧掉信", isSaving: false });
  expect(session.state.alert).toBe("会话不存在或与作品不匹配。");

  answer = () => ({ branch_id: "stayed", message_id: "" });
  await saveEdit(session);
  expect(session.state).toMatchObject({ openId: "stayed", editing: null, info: "已进入改写分支，原时间线已保留" });
});

test("a reply is written anew in its place", async () => {
  const { routes } = turns(({ message_id, regenerate }, send) => {
    if (!regenerate) return;
    send("text", { delta: "门" });
    const refresh_meta = { world_hits: [], model: "writer", inputs: {} };
    const end = { message_id, answer: "门开了。", finish_reason: "normal", refresh_status: "generated", refresh_meta };
    send("message_end", end);
  });
  const session = await visit(routes);
  const id = session.state.messages.at(-1)?.id ?? "";

  await refreshReply(session, id);

  expect(session.state.messages.at(-1)).toMatchObject({ id, answer: "门开了。", model: "writer" });
  expect(session.state.refreshed).toEqual({ id, state: "done", text: "已刷新这条回复。" });
  await deleteMessage(session, id);
  expect(session.state.messages.some(row => row.id === id)).toBe(false);
});

test("what is said aloud to a character leaves alone what is being typed, and comes back when nobody answers", async () => {
  const answering = await visit({}, newRecord(), "", { isCharacter: true });
  setDraft(answering, "还没写完");
  expect(await sendTurn(answering, "点灯")).toMatchObject({ answer: expect.stringContaining("闻舟") });
  expect(answering.state.draft).toBe("还没写完");

  const silent = await visit(turns(refuse).routes, newRecord(), "", { isCharacter: true });
  expect(await sendTurn(silent, "点灯")).toBe(null);
  expect(silent.state.draft).toBe("点灯\n还没写完");
});

test("a character is never without a conversation", async () => {
  const record = newRecord();
  const session = await visit({}, record, "", { isCharacter: true });
  for (const { id } of [...record.conversations]) await deleteConversation(session, id);
  expect(session.state.conversations).toHaveLength(1);
  expect(session.state).toMatchObject({ openId: record.conversations[0]?.id, opening: { state: "ready" } });
});
