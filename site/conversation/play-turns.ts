import type { RefreshStatus } from "../../contract/library";
import type { ChatEvent, ChatTurnRequest, MessageRow, PlayConfig, RefreshEnd, TurnEnd } from "../../contract/play";
import { unixNow } from "../../contract/unix-time";
import { choiceList, choiceNumber } from "../../story/world-scene";
import { copy } from "../controls/copy";
import { change } from "../controls/store";
import { remember } from "../requests/page-memory";
import { describeRequestError, LostAnswer } from "../requests/site-api";
import { whileRunning } from "../requests/stream-recovery";
import { latestOf, lookAfterReply, meetOthers, reloadMessages } from "./conversations";
import { sheetIn, valuesIn } from "./intro-form";
import { commitTurn, submitId } from "./message-rows";
import { renumberedChoices } from "./numbered-choices";
import { warningOf } from "./offences";
import { placeFields, replyKey, sheetKey } from "./play-place";
import {
  addToDraft,
  dropStored,
  endIntro,
  joined,
  nothingTold,
  type Play,
  type PlayState,
  type PlayTask,
  type RefreshNote,
  sameView,
  setDraft,
  tellOfStop,
  writingWishes,
} from "./play-state";

/** Id of the row that shows an action until it has been stored. */
export const PENDING = "tmp";

/**
 * Sends an action, by itself the one in the input, and shows the reply while it is being written. An earlier action
 * given as `again` is played once more at the end of the conversation, with its pictures. Gives the reply, or null when
 * none was stored or the page shows something else by then.
 */
export async function sendTurn(play: Play, text?: string, again?: MessageRow): Promise<MessageRow | null> {
  // Nobody has seen yet what the words would answer.
  if (play.state.opening.state !== "ready") return null;
  const { place, manner, line } = play;
  const { openId, draft, fields, values, preferences } = play.state;
  const said = (text ?? draft).trim();
  const number = choiceNumber(said);
  const query = (number && renumberedChoices(play.state).get(number)) || said;
  if (!query) return null;
  if (!isIdle(play)) {
    // What was said aloud, or pressed while a reply is written anew, waits there for its turn. Pressed twice, it waits once.
    if (text && !again && !`\n${draft}`.endsWith(`\n${text}`)) addToDraft(play, text);
    return null;
  }
  const isSame = sameView(play);
  // Whoever has gone elsewhere and come back has another line, where the words stand until their turn is stored.
  const holds = () => isSame() && play.line === line;
  const seen = seenBy(play.state, query);
  const task = beginTask(play, "turn");
  play.sending.add(openId);
  // A button, and what is said aloud, leave alone what is being typed.
  const isTyped = text === undefined;
  // The form goes along with any first message.
  const sheet = isTyped || hasBegun(play.state) ? "" : sheetIn(draft, fields, values);
  const words = isTyped ? draft : joined(sheet, query);
  if (!again) {
    line.underway = words;
    // What was typed before the page's address brought these words stands there again.
    const rest = isTyped ? line.covered : sheet ? draft.slice(sheet.length + 1) : draft;
    if (isTyped) Object.assign(line, { brought: "", covered: "" });
    setDraft(play, rest);
  }
  // Safari copies only at once.
  if (preferences.autoCopy) void copy(query).catch(() => {});
  const inputs = (await play.collectPreChatForm?.()) ?? entered(play.state, words);
  const pending = pendingRow(openId, query, again?.images ?? []);
  const attemptKey = again?.id ?? openId;
  const requestId = submitId(play.replayIds, attemptKey, query, pending.images, inputs);
  if (holds()) {
    const messages = [...withoutChoices(play.state), pending];
    change(play, { values: inputs, ...latestOf(messages, play.state), landing: { at: "end" } });
    endIntro(play);
    if (!again) setDraft(play, play.state.draft, [...line.written.line.sent, { request: requestId, words }]);
  }

  const request = { ...seen, query, inputs, images: pending.images, request_id: requestId };
  // Before its first word a model may write line breaks, which are nothing to read when it stops there.
  const { end, failure } = await requestReply(play, task, request, piece =>
    change(play, { arriving: (play.state.arriving + piece).trimStart() }),
  );
  if (end && holds()) showTurn(play, pending, end);
  const isStored = !!end || (holds() && (await wasStored(play, requestId)));
  play.sending.delete(openId);
  if (isStored) {
    play.replayIds.delete(attemptKey);
    remember(sheetKey(place, openId), null);
  }
  // Elsewhere, nothing is known of a turn that the page has given up. The conversation asks when it is opened again.
  if (!holds()) {
    if (isSame()) void meetOthers(play);
    return null;
  }
  if (!again) line.underway = "";
  if (isStored)
    change(play, {
      unfinished: "",
      info: end?.notice ?? (again && !place.isCharacter ? "已重发到当前会话末尾" : ""),
    });
  else takeBack(play, task, failure || manner.broken);
  // What has been typed meanwhile comes after words that come back.
  setDraft(play, joined(isStored || again ? "" : words, play.state.draft), isStored ? [] : undefined);
  dropStored(play);
  endWork(play, task);
  lookAfterReply(play);
  const reply = isStored && play.state.messages.findLast(row => row.answer);
  if (!reply) return null;
  play.onReply?.(reply);
  return reply;
}

const hasBegun = ({ messages }: PlayState): boolean => messages.some(row => row.query);

/** Once the story has begun it knows who the player is, and may have learnt better than the form on this page. */
function entered(state: PlayState, said: string): PlayState["values"] {
  const { values, fields } = state;
  if (hasBegun(state)) return {};
  // An empty answer takes an earlier one back, which only the message itself can mean.
  const given = Object.entries(values).filter(([, value]) => value !== "");
  return { ...Object.fromEntries(given), ...valuesIn(said, fields, values) };
}

/** What the player acts on. The service refuses an action behind another scene. */
function seenBy({ messages, config }: PlayState, action: string): Pick<ChatTurnRequest, "last_message_id" | "choice"> {
  const number = choiceNumber(action);
  return {
    last_message_id: messages.at(-1)?.id ?? "",
    choice: number ? config?.suggested_questions[number - 1] : undefined,
  };
}

/** With the choice the list of choices goes, as it does in the record. Later it would move what is being read. */
export function withoutChoices({ messages, config }: PlayState): MessageRow[] {
  const last = messages.at(-1);
  const list = choiceList(config?.suggested_questions ?? []);
  // In what was corrected or brought in, the same list is part of the text.
  if (!list || !last?.answer.endsWith(list) || last.edited || last.plain_text) return messages;
  return messages.with(-1, { ...last, answer: last.answer.slice(0, -list.length) });
}

/** Writes one reply anew, in its place. `pays` says with what, where that is a question. */
export async function refreshReply(
  play: Play,
  id: string,
  pays: Pick<ChatTurnRequest, "refresh_mode"> = {},
): Promise<void> {
  if (!isIdle(play)) return;
  const isOpen = () => play.task === task;
  const shownReply = () => withoutChoices(play.state).find(row => row.id === id);
  const before = shownReply()?.answer;
  const task = beginTask(play, "refresh");
  const note = (refreshNote: RefreshNote) => change(play, { refreshNote });
  let preview = "";
  const noteProgress = () => note({ id, state: "busy", text: "正在重做这条回复…", preview });
  noteProgress();
  const request = {
    ...pays,
    query: play.manner.again,
    inputs: {},
    regenerate: true,
    message_id: id,
    before,
    request_id: crypto.randomUUID(),
  };
  const { end, failure } = await requestReply(play, task, request, piece => {
    preview += piece;
    noteProgress();
  });
  // It may have been written before the service was told to stop, or have got lost on its way here.
  if (!end) await reloadMessages(play, isOpen).catch(() => {});
  if (!isOpen()) return;
  const now = shownReply();
  // What somebody has written there meanwhile has come of no refresh.
  if (now && !now.by_hand && now.answer !== before) note({ id, state: "done", text: refreshTexts.generated });
  else if (task.controller.signal.aborted) note({ id, state: "failed", text: "已停止刷新。" });
  else if (end?.message_id !== id || !end.answer || !("refresh_status" in end))
    note({ id, state: "failed", text: `刷新失败：${failure || "没有收到完整的刷新结果。"}` });
  else {
    showRefreshed(play, end);
    note({ id, state: "done", text: end.notice ?? refreshTexts[end.refresh_status] });
  }
  endWork(play, task);
  lookAfterReply(play);
}

const refreshTexts: Record<RefreshStatus, string> = {
  generated: "已刷新这条回复。",
  same_result: "模型已完成刷新，返回的文字与原回复相同。",
  authored_variant: "已切换为这段剧情的另一版叙述。",
  authored_restored: "已恢复这个剧情节点的作者原文。",
  authored_unchanged: "当前是作者写定的原文。要生成不同的叙述，请在设置中连接文本模型。",
};

/** Stops the reply that is being written. The action comes back once it is certain that it hasn't been stored. */
export function stopPlayReply(play: Play): void {
  const { task } = play;
  if (!task || task.controller.signal.aborted) return;
  tellOfStop(task);
  task.controller.abort();
  change(play, { work: "stopping", unfinished: play.state.arriving, arriving: "" });
}

/** A conversation is open, and nothing is being written or sent to it. */
const isIdle = ({ state, task, sending }: Play): boolean =>
  !task && state.opening.state === "ready" && !sending.has(state.openId);

function beginTask(play: Play, work: "turn" | "refresh"): PlayTask {
  play.task = play.lastTask = { controller: new AbortController() };
  change(play, { work, arriving: "", unfinished: "", refreshNote: null, ...nothingTold });
  return play.task;
}

/** Whoever goes elsewhere has given it up, and may have begun another. */
function endWork(play: Play, task: PlayTask): void {
  if (play.task !== task) return;
  play.task = null;
  change(play, { work: null, arriving: "" });
}

interface Reply {
  /** Only there when the service has stored the reply. */
  end?: TurnEnd | RefreshEnd;
  failure: string;
}

/** Settles when the service no longer writes. What comes in after the task has been stopped is dropped. */
async function requestReply(
  play: Play,
  task: PlayTask,
  request: Partial<ChatTurnRequest> & { request_id: string },
  onPiece: (piece: string) => void,
): Promise<Reply> {
  const { signal } = task.controller;
  task.id = request.request_id;
  const mark = replyKey(play.place, play.state.openId);
  remember(mark, task.id);
  const reply: Reply = { failure: "" };
  const take = ({ event, data }: ChatEvent): void => {
    if (signal.aborted || event === "start") return;
    if (event === "text") onPiece(data.delta);
    else if (event === "error") reply.failure = data.msg;
    else if (data.finish_reason === "error") reply.failure = data.err_msg || reply.failure || "生成失败，请重试";
    else reply.end = data;
  };
  try {
    const body = { ...turnFields(play), ...request };
    await play.manner.stream("/apps/chat-messages", body, take, signal);
  } catch (error) {
    if (!signal.aborted) reply.failure = describeRequestError(error);
    // It finishes a reply also when nobody listens any more.
    if (error instanceof LostAnswer) await whileRunning(task.id, () => !signal.aborted);
  }
  await task.stopped;
  // It goes on for whoever has turned away.
  if (!signal.aborted || task.stopped) remember(mark, null);
  return reply;
}

function turnFields(play: Play): ChatTurnRequest {
  const { place, state, isStreamed } = play;
  return {
    app_id: place.id,
    conversation_id: state.openId,
    ...placeFields(place),
    ...writingWishes(play),
    response_mode: isStreamed ? "streaming" : "blocking",
  };
}

const pendingRow = (conversationId: string, query: string, images: string[]): MessageRow => ({
  id: PENDING,
  conversation_id: conversationId,
  parent_id: null,
  created_at: unixNow(),
  query,
  answer: "",
  inputs: {},
  images,
  world_hits: [],
  plain_text: false,
  model: "",
  points_cost: 0,
  input_cost: 0,
  output_cost: 0,
  truncated: 0,
  refunded: 0,
});

/** The stored reply takes the place of what came in. */
function showTurn(play: Play, pending: MessageRow, end: TurnEnd): void {
  const { messages, config, changedAt } = play.state;
  const reply = { ...pending, id: end.message_id, query: "", answer: end.answer, images: [], created_at: unixNow() };
  change(play, {
    messages: commitTurn(messages, pending, reply, end),
    config: withSuggestions(config, end),
    changedAt: changedAt === end.changed_from ? end.changed_at : "",
    work: null,
    arriving: "",
  });
}

function showRefreshed(play: Play, end: RefreshEnd): void {
  const { messages, config, changedAt } = play.state;
  const isLatest = messages.findLast(row => !row.query)?.id === end.message_id;
  const fresh = { ...end.refresh_meta, answer: end.answer, edited: false, by_hand: false, plain_text: false };
  change(play, {
    changedAt: changedAt === end.changed_from ? end.changed_at : "",
    ...(end.refresh_status !== "authored_unchanged" && {
      messages: messages.map(row => (row.id === end.message_id ? { ...row, ...fresh } : row)),
    }),
    ...(isLatest && { config: withSuggestions(config, end) }),
  });
}

/** The settings with what may be played now. */
export const withSuggestions = (
  config: PlayConfig | null,
  { suggested_questions: questions }: Pick<TurnEnd, "suggested_questions">,
): PlayConfig | null =>
  config && questions
    ? { ...config, suggested_questions: questions, suggest_after_answer: questions.length > 0 }
    : config;

/** The reply broke off on its way here, yet the service may have finished the turn. */
async function wasStored(play: Play, requestId: string): Promise<boolean> {
  const rows = await reloadMessages(play).catch(() => []);
  return rows.some(row => row.request_id === requestId);
}

/** The action didn't happen. What there is of its reply can still be read. */
function takeBack(play: Play, task: PlayTask, failure: string): void {
  const { messages, arriving, unfinished } = play.state;
  const wasStopped = task.controller.signal.aborted;
  change(play, {
    messages: messages.filter(({ id }) => id !== PENDING),
    unfinished: unfinished || arriving,
    alert: wasStopped ? "" : failure,
    violation: warningOf(failure),
  });
}
