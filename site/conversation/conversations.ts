import type { ReplyMedia } from "../../contract/library";
import type {
  ConfigAnswer,
  Conversation,
  MessageRow,
  MessagesAnswer,
  SearchAnswer,
  WorldAnswer,
  WorldApp,
} from "../../contract/play";
import { change } from "../controls/store";
import { marksOfOthers, pageName, recall, remember, tabKey } from "../requests/page-memory";
import { describeRequestError, RequestFailure, siteApi } from "../requests/site-api";
import { whileRunning } from "../requests/stream-recovery";
import { prepareRichText } from "../texts/message";
import { plainProse } from "../texts/prose";
import { createDisplayTexts, type DisplayTexts } from "./display-text";
import { updateRows } from "./message-rows";
import {
  belongsTo,
  conversationKey,
  draftKey,
  introKey,
  modelKey,
  type PlayPlace,
  placeFields,
  sentKey,
} from "./play-place";
import {
  dropStored,
  endTask,
  forgetSent,
  type Landing,
  newState,
  type PlaySession,
  type PlayState,
  type PreferencesAnswer,
  readSent,
  returnSent,
  sameView,
  takeBackSent,
} from "./play-session";
import { leave, takeAbandoned, takeUp, tellMark, tellOwnMark, type UnsentLine } from "./unsent-line";

/** Turns that are asked for at a time. */
const PAGE = 40;

/** Loads the page unless that has begun, and gives what ends the visit. The words are the first draft. */
export function beginVisit(session: PlaySession, words = ""): () => void {
  if (!session.visit) void beginAnew(session, words);
  return () => {
    leave(session.place, session.line);
    session.visit = null;
    endTask(session);
  };
}

/**
 * Asks for a world, also while its page is still being made, or once more when that has failed. Settles when the page can
 * show it.
 */
export function beginAnew(session: PlaySession, draft: string): Promise<void> {
  session.visit = {};
  change(session, { ...newState, draft });
  return load(session);
}

async function load(session: PlaySession): Promise<void> {
  const { place } = session;
  if (session.isGuest) return loadForGuest(session);
  const holds = sameView(session);
  const world = findWorld(place);
  // The conversations of a draft depend on its version.
  const conversations = place.isPreview ? null : listConversations(session);
  conversations?.catch(() => {});
  const last = place.isPreview ? null : recall(conversationKey(place));
  const early = last ? askToOpen(place, last) : undefined;
  void loadModels(session);
  void loadPreferences(session);
  try {
    const { app, isPrivate } = await world;
    if (!holds()) return;
    if (!place.isPreview && (isPrivate || app.status !== "published")) {
      change(session, { isDraftOnly: true });
      return;
    }
    change(session, { world: app });
    const found = await (conversations ?? listConversations(session));
    if (holds()) await showLast(session, found, { asked: early });
  } catch (error) {
    if (holds()) change(session, { alert: describeRequestError(error) });
  }
}

/** The world and how it begins. */
async function loadForGuest(session: PlaySession): Promise<void> {
  const { place } = session;
  const holds = sameView(session);
  try {
    if (place.isPreview) throw new Error("登录有编辑权限的账号后才能查看私有草稿预览。");
    const { app, config } = await siteApi.get<WorldAnswer>(`/apps/${place.id}`);
    const texts = createDisplayTexts(config.regex_replaces);
    await showable(texts, [], config.opening_statement);
    if (holds()) change(session, { world: app, config, texts, introDone: true });
  } catch (error) {
    if (holds()) change(session, { alert: describeRequestError(error) });
  }
}

/** A work that isn't on the shelf can still be one's own draft. */
async function findWorld(place: PlayPlace): Promise<{ app: WorldApp; isPrivate: boolean }> {
  const ownPath = `/my/apps/${place.id}`;
  if (place.isPreview) return { ...(await siteApi.get<WorldAnswer>(ownPath)), isPrivate: false };
  try {
    return { ...(await siteApi.get<WorldAnswer>(`/apps/${place.id}`)), isPrivate: false };
  } catch (error) {
    if (!(error instanceof RequestFailure) || error.code !== 404) throw error;
    return { ...(await siteApi.get<WorldAnswer>(ownPath)), isPrivate: true };
  }
}

/** Shows what is said of the world now, such as its rating. */
export async function refreshWorld(session: PlaySession): Promise<void> {
  const { visit } = session;
  const answer = await findWorld(session.place).catch(() => null);
  if (answer && session.visit === visit) change(session, { world: answer.app });
}

/** Without the list, the settings decide which model writes. */
async function loadModels(session: PlaySession): Promise<void> {
  const { visit } = session;
  const answer = await siteApi.get<{ models: PlayState["models"] }>("/system/models").catch(() => null);
  if (answer && session.visit === visit) change(session, { models: answer.models });
}

async function loadPreferences(session: PlaySession): Promise<void> {
  const { visit } = session;
  const answer = await siteApi.get<PreferencesAnswer>("/user/settings").catch(() => null);
  if (!answer || session.visit !== visit) return;
  const { font_size = newState.preferences.fontSize, prefs = {} } = answer;
  change(session, {
    preferences: {
      fontSize: font_size,
      autoScroll: prefs.auto_scroll === true,
      autoCopy: prefs.auto_copy === true,
      autoMusic: prefs.auto_bgm === true,
    },
  });
}

/** The version of the draft whose conversations are on the page. */
const previewVersion = ({ place, state }: PlaySession): number | undefined =>
  place.isPreview ? state.world?.draft_version || undefined : undefined;

export async function listConversations(session: PlaySession): Promise<Conversation[]> {
  const { place } = session;
  const version = previewVersion(session);
  const { items } = await siteApi.get<{ items: Conversation[] }>("/apps/conversations", {
    app_id: place.id,
    ...placeFields(place),
    ...(version && { preview_version: version }),
  });
  return items.filter(one => belongsTo(place, one, version));
}

export const searchConversations = (session: PlaySession, text: string, offset: number): Promise<SearchAnswer> => {
  const version = previewVersion(session);
  return siteApi.get("/conversations/search", {
    app_id: session.place.id,
    q: text,
    offset,
    ...placeFields(session.place),
    ...(version && { preview_version: version }),
  });
};

/** Opens the conversation of last time, the latest one, or a first one. */
async function showLast(
  session: PlaySession,
  conversations: Conversation[],
  wishes: OpeningWishes = {},
): Promise<void> {
  change(session, { conversations });
  const remembered = recall(conversationKey(session.place, previewVersion(session)));
  const conversation = conversations.find(({ id }) => id === remembered) ?? conversations[0];
  if (conversation) await openConversation(session, conversation.id, wishes);
  else await beginConversation(session);
}

/** A new conversation starts with the form in which readers say who they are. */
export async function beginConversation(session: PlaySession): Promise<void> {
  const { place, visit } = session;
  if ((await session.stopEditing?.()) === false) return;
  try {
    const made = await siteApi.post<Conversation>("/apps/conversations", { app_id: place.id, ...placeFields(place) });
    if (session.visit !== visit) return;
    if (!belongsTo(place, made)) throw new Error("会话模式不匹配，请重新打开预览。");
    const others = session.state.conversations.filter(({ id }) => id !== made.id);
    change(session, { conversations: [made, ...others] });
    await openConversation(session, made.id, { isNew: true });
  } catch (error) {
    if (session.visit === visit) change(session, { alert: describeRequestError(error) });
  }
}

interface OpeningWishes {
  isNew?: boolean;
  /** A message that must be among those on the page. The caller goes there itself. */
  reach?: string;
  /** Where it stands, when it isn't where the page usually opens one. */
  at?: Landing["at"];
  /** What has been asked for already. It doesn't count when it is of another conversation. */
  asked?: Asked;
}

/** The answers with which a conversation can be shown. */
interface Asked {
  id: string;
  messages: Promise<MessagesAnswer>;
  config: Promise<ConfigAnswer>;
}

/** What the tab could no longer tell before it was loaded anew goes first. */
const askToOpen = (place: PlayPlace, id: string, wishes?: MessageWishes): Asked =>
  askFor(place, id, wishes, tellOwnMark(place, id));

function askFor(place: PlayPlace, id: string, wishes: MessageWishes = {}, first?: Promise<void>): Asked {
  const ask = () => askForMessages(place, id, wishes);
  const messages = first ? first.then(ask) : ask();
  const config = siteApi.get<ConfigAnswer>("/apps/config", {
    app_id: place.id,
    conversation_id: id,
    ...placeFields(place),
  });
  for (const answer of [messages, config]) answer.catch(() => {}); // perhaps nobody needs it
  return { id, messages, config };
}

/** Shows a conversation, and says on the page why when it can't. False when the reader goes on rewriting a message. */
export async function openConversation(session: PlaySession, id: string, wishes: OpeningWishes = {}): Promise<boolean> {
  if (id !== session.state.openId && (await session.stopEditing?.()) === false) return false;
  await open(session, id, wishes);
  return true;
}

async function open(session: PlaySession, id: string, wishes: OpeningWishes): Promise<void> {
  const { isNew = false, reach, asked, at = isNew ? "start" : session.manner.opensAt } = wishes;
  const { place, state } = session;
  const isAnother = id !== state.openId;
  // The page's address can bring words along before any conversation is open.
  const brought = state.openId ? "" : state.draft;
  if (!isAnother && state.opening.state === "ready") {
    // Nothing is to be read anew, and a reply that is being written goes on.
    if (reach && !state.messages.some(one => one.id === reach)) await goBackTo(session, reach);
    return;
  }
  const conversation = state.conversations.find(one => one.id === id);
  if (conversation && !belongsTo(place, conversation)) {
    change(session, { alert: "不能在当前模式打开这个会话。" });
    return;
  }
  endTask(session);
  leave(place, session.line);
  // Nobody fills in a form before speaking to somebody.
  const introDone =
    !!place.isCharacter || (!isNew && (recall(introKey(place, id)) === "1" || !!conversation?.intro_done));
  change(session, {
    openId: id,
    opening: { state: "loading" },
    editing: null,
    showIntro: isNew,
    introDone,
    alert: "",
    ...(isAnother && {
      messages: [],
      hasOlder: false,
      statement: "",
      backdrop: null,
      unfinished: "",
      refreshed: null,
      memoryBoost: false,
      draft: brought,
    }),
  });
  remember(conversationKey(place, conversation?.preview_version ?? previewVersion(session)), id);
  const holds = sameView(session);
  try {
    const { messages, config } = asked?.id === id ? asked : askToOpen(place, id, reach ? { reach } : {});
    const answer = await messages;
    const settings = readConfig(session, await config);
    await showable(settings.texts, answer.items, answer.statement || settings.config?.opening_statement || "");
    if (!holds()) return;
    session.line = openLine(session, answer.draft);
    // The page may have been loaded anew since the words in its address were sent.
    const isSent = !!brought && brought === answer.items.findLast(row => row.query)?.query;
    const { draft } = session.state;
    change(session, {
      ...settings,
      draft: (isSent && draft === brought ? "" : draft) || session.line.words,
      ...shownMessages(answer),
      opening: { state: "ready" },
      landing: reach ? null : { at },
    });
    takeBackSent(session, answer.items);
    dropStored(session, answer.items);
    void meetReturned(session);
    void inherit(session);
  } catch (error) {
    if (!holds()) return;
    const opening = { state: "failed", message: describeRequestError(error) } as const;
    change(session, { messages: [], opening, landing: { at: "start" } });
  }
}

function openLine(session: PlaySession, words: string): UnsentLine {
  const line: UnsentLine = {
    conversation: session.state.openId,
    words,
    kept: words,
    at: 0,
    isOpen: false,
    isHeld: false,
    onWords(words, before) {
      const { openId, draft } = session.state;
      // Another conversation may be opening.
      if (session.line === line && openId === line.conversation && draft === before) change(session, { draft: words });
    },
  };
  return line;
}

/** Brings what was being sent and typed in a tab or window that is gone. */
async function inherit(session: PlaySession): Promise<void> {
  const { place, state, line } = session;
  const holds = sameView(session);
  const sent = sentKey(place, state.openId);
  const marks = marksOfOthers(sent);
  for (const mark of marks.values()) await whileRunning(readSent(mark).request, holds);
  const rows = marks.size > 0 ? await reloadMessages(session).catch(() => null) : [];
  if (rows) for (const mark of await takeAbandoned(sent, holds)) returnSent(session, mark, rows);
  const typed = await takeAbandoned(draftKey(place, state.openId), holds);
  for (const mark of typed) await tellMark(place, state.openId, mark);
  if (typed.length === 0 || !holds()) return;
  if (line.isOpen) await takeUp(place, Object.assign(line, { isHeld: false }));
  else await meetOthers(session);
}

/** A story goes on while its reader is away. Whoever comes back before the end of a reply sees it when it is there. */
async function meetReturned(session: PlaySession): Promise<void> {
  const { returned } = session;
  if (!returned?.request) return;
  const holds = sameView(session);
  await whileRunning(returned.request, holds);
  if (holds() && session.returned === returned) await meetOthers(session);
}

const READ_FIRST = 6;
const LONGEST_WAIT_MS = 300;

/** What is read first already stands as its author's slow rules make it, so that it doesn't change under the eyes. */
async function showable(texts: DisplayTexts, rows: MessageRow[], statement: string): Promise<void> {
  const slow = rows.slice(-READ_FIRST).flatMap(({ query, answer }) => {
    const text = query || answer;
    return texts.find(text) === null ? [texts.complete(text)] : [];
  });
  if (slow.length > 0) await Promise.race([Promise.all(slow), new Promise(done => setTimeout(done, LONGEST_WAIT_MS))]);
  const written = [statement, ...rows.flatMap(({ query, answer }) => [query, answer])].filter(text => text);
  if (written.some(text => plainProse(texts.find(text) ?? texts.quickly(text)) === null))
    await prepareRichText().catch(console.warn);
}

const shownMessages = ({ items, more, statement, backdrop, changed_at }: MessagesAnswer): Partial<PlayState> => ({
  messages: items,
  hasOlder: more,
  statement,
  backdrop,
  changedAt: changed_at,
});

interface MessageWishes {
  before?: string;
  reach?: string;
  turns?: number;
}

const askForMessages = (place: PlayPlace, id: string, wishes: MessageWishes): Promise<MessagesAnswer> =>
  siteApi.get("/conversations/messages", {
    conversation_id: id,
    page: pageName(),
    ...placeFields(place),
    turns: PAGE,
    ...wishes,
  });

const getMessages = ({ place, state }: PlaySession, wishes: MessageWishes = {}): Promise<MessagesAnswer> =>
  askForMessages(place, state.openId, wishes);

/** Reads the messages on the page once more, and what may be played now, after something other than a turn has changed them. */
export async function reloadMessages(session: PlaySession): Promise<MessageRow[]> {
  const holds = sameView(session);
  const { place, state } = session;
  const wishes = { turns: Math.max(PAGE, state.messages.length) };
  const { messages, config } = askFor(place, state.openId, wishes);
  const [answer, settings] = await Promise.all([messages, config]);
  if (holds()) {
    change(session, { ...shownMessages(answer), config: settings.config });
    dropStored(session, answer.items);
  }
  return answer.items;
}

/** Brings the page up to date in place. Whoever sends or corrects something here isn't disturbed; the end of that looks. */
export async function meetOthers(session: PlaySession): Promise<void> {
  if (!canMeet(session)) return;
  const holds = sameView(session);
  void loadModels(session);
  void loadPreferences(session);
  const latest = askLatest(session);
  try {
    const conversations = await listConversations(session);
    if (!holds()) return;
    change(session, { conversations });
  } catch (error) {
    if (holds() && isGone(error)) change(session, { world: null, alert: describeRequestError(error) });
    return;
  }
  await meetLatest(session, latest);
}

/**
 * Brings what the end of a reply doesn't tell: who wrote it, and what the world remembered for it. What others have done
 * meanwhile can wait until the reader reads.
 */
export function lookAfterReply(session: PlaySession): void {
  if (canMeet(session)) void meetLatest(session, askLatest(session));
  setTimeout(() => void meetOthers(session), READING_MS);
}

const READING_MS = 1000;

const canMeet = (session: PlaySession): boolean =>
  !!session.visit &&
  !!session.state.world &&
  !session.isGuest &&
  !isBusy(session) &&
  session.state.opening.state !== "loading";

const isBusy = ({ task, sending, state }: PlaySession): boolean =>
  !!task || sending.has(state.openId) || !!state.editing;

function askLatest(session: PlaySession): Promise<MessagesAnswer> | null {
  const { openId, messages } = session.state;
  // With the first turn a greeting learns who the player is.
  const turns = messages.filter(row => row.query).length > 1 ? 1 : 2;
  const latest = openId ? getMessages(session, { turns }) : null;
  latest?.catch(() => {});
  return latest;
}

async function meetLatest(session: PlaySession, latest: Promise<MessagesAnswer> | null): Promise<void> {
  const holds = sameView(session);
  try {
    const answer = await latest;
    if (answer && holds() && !isBusy(session)) await meetMessages(session, answer);
  } catch (error) {
    if (holds() && isGone(error)) close(session, describeRequestError(error));
  }
}

/** The service knows it no more. Nobody has asked, so any other failure waits for the next time. */
const isGone = (error: unknown): boolean => error instanceof RequestFailure && [400, 404].includes(error.code);

async function meetMessages(session: PlaySession, latest: MessagesAnswer): Promise<void> {
  const { state, line } = session;
  // What this page has left may be written on elsewhere.
  if (!line.isOpen && !line.isHeld && state.draft === line.kept && line.words === line.kept) {
    line.words = line.kept = latest.draft;
    change(session, { draft: latest.draft });
  }
  if (latest.changed_at !== state.changedAt) {
    await reloadMessages(session);
    return;
  }
  const stored = new Map(latest.items.map(row => [row.id, row]));
  change(session, { messages: state.messages.map(row => stored.get(row.id) ?? row), statement: latest.statement });
}

/** Nothing is open any more. What was typed waits for the conversation that opens next. */
function close(session: PlaySession, alert = ""): void {
  endTask(session);
  const { openId, opening, messages, hasOlder, statement, backdrop, unfinished, editing } = newState;
  change(session, { openId, opening, messages, hasOlder, statement, backdrop, unfinished, editing, alert });
}

/** Puts the older messages on the page as far back as one of them. */
async function goBackTo(session: PlaySession, reach: string): Promise<void> {
  const holds = sameView(session);
  const { items, more } = await getMessages(session, { reach });
  if (!holds()) return;
  const present = new Set(session.state.messages.map(({ id }) => id));
  const older = items.filter(({ id }) => !present.has(id));
  change(session, { messages: [...older, ...session.state.messages], hasOlder: more });
}

/** Puts older messages before those on the page. */
export async function loadOlder(session: PlaySession): Promise<void> {
  const holds = sameView(session);
  const first = session.state.messages[0]?.id;
  if (!first || !session.state.hasOlder) return;
  try {
    const { items, more } = await getMessages(session, { before: first });
    const { messages } = session.state;
    if (holds() && messages[0]?.id === first) change(session, { messages: [...items, ...messages], hasOlder: more });
  } catch (error) {
    if (holds()) change(session, { alert: describeRequestError(error) });
  }
}

/** With it characters speak until the reader chooses another. */
const FIRST_MODEL = "MiniMax-M2.1";

/** The settings of the work for the open conversation, and what follows from them. */
function readConfig(
  { place, state }: PlaySession,
  answer: ConfigAnswer,
): Partial<PlayState> & Pick<PlayState, "texts"> {
  if (place.isPreview && (answer.preview !== "draft" || !answer.app))
    throw new Error("无法读取私有预览快照，请返回编辑后重新预览。");
  const { config } = answer;
  const { introDone } = state;
  const hasNewRules = JSON.stringify(config.regex_replaces) !== JSON.stringify(state.config?.regex_replaces);
  return {
    config,
    // Texts that have been worked out stay so.
    texts: hasNewRules ? createDisplayTexts(config.regex_replaces) : state.texts,
    fields: config.pre_chat_form,
    // Once a story has begun, its own record knows who the reader is.
    values: introDone ? {} : Object.fromEntries(config.pre_chat_form.map(field => [field.key, field.default ?? ""])),
    model: recall(modelKey(place)) ?? (place.isCharacter ? FIRST_MODEL : answer.model || config.model_name || ""),
    ...(place.isPreview && { world: { ...answer.app, draft_version: answer.preview_version } as WorldApp }),
  };
}

/** Shows what has become of the pictures of a reply. */
export function placeMedia(session: PlaySession, message: string, items: ReplyMedia[], isNewBackdrop: boolean): void {
  const { messages, backdrop } = session.state;
  const item = items.find(one => one.backdrop)?.id;
  const isOwn = backdrop?.message === message;
  change(session, {
    messages: updateRows(messages, message, items, isNewBackdrop),
    backdrop: item ? { message, item } : isOwn ? null : backdrop,
  });
  if (isNewBackdrop) session.onBackdrop?.();
}

export async function deleteConversation(session: PlaySession, id: string): Promise<void> {
  const { place, visit } = session;
  try {
    await siteApi.post("/conversations/delete", { conversation_id: id, ...placeFields(place) });
    remember(tabKey(draftKey(place, id)), null);
    forgetSent(session, id);
    const conversations = await listConversations(session);
    if (session.visit !== visit) return;
    change(session, { conversations });
    if (session.state.openId !== id) return;
    change(session, { draft: "" });
    close(session);
    // A character is never without a conversation.
    if (place.isCharacter) await showLast(session, conversations, { at: "start" });
  } catch (error) {
    if (session.visit === visit) change(session, { alert: describeRequestError(error) });
  }
}
