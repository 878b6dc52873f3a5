import type { ReplyMedia } from "../../contract/library";
import type {
  ConfigAnswer,
  Conversation,
  MessageRow,
  MessagesAnswer,
  PlayConfig,
  SearchAnswer,
  WorldAnswer,
  WorldApp,
} from "../../contract/play";
import { change } from "../controls/store";
import { allMarks, dropMark } from "../requests/lasting-marks";
import { recall, remember } from "../requests/page-memory";
import { describeRequestError, RequestFailure, siteApi } from "../requests/site-api";
import { whileRunning } from "../requests/stream-recovery";
import { prepareRichText } from "../texts/message";
import { plainProse } from "../texts/prose";
import { createDisplayTexts, type DisplayTexts } from "./display-text";
import { updateRows } from "./message-rows";
import {
  inPreviewScope,
  introKey,
  modelKey,
  type PlayPlace,
  placeFields,
  playConversationKey,
  replyKey,
  sheetKey,
} from "./play-place";
import {
  dropStored,
  endTask,
  type Landing,
  leaveDeleted,
  newState,
  nothingTold,
  type Play,
  type PlayState,
  type PreferencesAnswer,
  sameView,
  setDraft,
  showFound,
} from "./play-state";
import { awaitLeaving, keep, leave, leaveBehind, openLine } from "./unsent-line";

/** Turns that are asked for at a time. */
const PAGE = 40;
/** As many as there are. */
export const ALL = 0;

/** Loads the page unless that has begun, and gives what ends the visit. The words are the first draft. */
export function beginVisit(play: Play, words = ""): () => void {
  if (!play.visit) void beginAnew(play, words);
  return () => {
    leave(play.line);
    play.visit = null;
    endTask(play);
  };
}

/**
 * Asks for a world, also while its page is still being made, or once more when that has failed. Settles when the page can
 * show it.
 */
export function beginAnew(play: Play, words: string): Promise<void> {
  // What has been typed in a conversation waits there.
  const draft = play.state.openId ? "" : words;
  // After a failure, the line may be about to find what was left there.
  if (!play.visit || play.state.openId) {
    leave(play.line);
    play.line = openLine(play.place, "", draft);
  }
  play.visit = {};
  change(play, { ...newState, draft });
  return load(play);
}

async function load(play: Play): Promise<void> {
  const { place, visit } = play;
  if (play.isGuest) return loadForGuest(play);
  const holds = sameView(play);
  const world = loadPlayApp(place);
  // The conversations of a draft depend on its version.
  const conversations = place.isPreview ? null : listConversations(play);
  conversations?.catch(() => {});
  const last = place.isPreview ? null : recall(playConversationKey(place));
  const early = last ? { ...askFor(place, last), id: last } : undefined;
  if (last && last !== play.line.conversation) play.line = openLine(place, last, play.line.brought);
  void loadModels(play);
  void loadPreferences(play);
  try {
    const { app, isPrivate } = await world;
    if (play.visit !== visit) return;
    if (!place.isPreview && (isPrivate || app.status !== "published")) {
      change(play, { isDraftOnly: true });
      return;
    }
    change(play, { world: app });
    const found = await (conversations ?? listConversations(play));
    if (holds()) return await showLast(play, found, { asked: early });
    // Whoever has begun a new one meanwhile stays there.
    const { conversations: begun } = play.state;
    const others = found.filter(({ id }) => !begun.some(one => one.id === id));
    if (play.visit === visit) change(play, { conversations: [...begun, ...others] });
  } catch (error) {
    if (play.visit === visit) change(play, { alert: describeRequestError(error) });
  }
}

/** The world and how it begins. */
async function loadForGuest(play: Play): Promise<void> {
  const { place } = play;
  const holds = sameView(play);
  try {
    if (place.isPreview) throw new Error("登录有编辑权限的账号后才能查看私有草稿预览。");
    const { app, config } = await siteApi.get<WorldAnswer>(`/apps/${place.id}`);
    const texts = createDisplayTexts(config.regex_replaces);
    await showable(texts, [], config.opening_statement);
    if (holds()) change(play, { world: app, config, texts, introDone: true });
  } catch (error) {
    if (holds()) change(play, { alert: describeRequestError(error) });
  }
}

/** A work that isn't on the shelf can still be one's own draft. */
async function loadPlayApp(place: PlayPlace): Promise<{ app: WorldApp; isPrivate: boolean }> {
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
export async function refreshWorld(play: Play): Promise<void> {
  const { visit } = play;
  const answer = await loadPlayApp(play.place).catch(() => null);
  if (answer && play.visit === visit && play.state.world) change(play, { world: answer.app });
}

/** Without the list, the settings decide which model writes. */
async function loadModels(play: Play): Promise<void> {
  const { visit } = play;
  const answer = await siteApi.get<{ models: PlayState["models"] }>("/system/models").catch(() => null);
  if (answer && play.visit === visit) change(play, { models: answer.models });
}

async function loadPreferences(play: Play): Promise<void> {
  const { visit } = play;
  const ask = () => siteApi.get<PreferencesAnswer>("/user/settings").catch(() => null);
  const answer = await askNewest(play, "preferences", ask);
  if (!answer || play.visit !== visit) return;
  const { font_size = newState.preferences.fontSize, prefs = {} } = answer;
  change(play, {
    preferences: {
      fontSize: font_size,
      autoScroll: prefs.auto_scroll === true,
      autoCopy: prefs.auto_copy === true,
      autoMusic: prefs.auto_bgm === true,
      refreshesUnasked: prefs.refresh_confirm === true,
    },
  });
}

/** An answer that has been on its way while the reader changed something here may not know that yet. */
async function askNewest<Answer>(play: Play, part: keyof PlayState, ask: () => Promise<Answer>): Promise<Answer> {
  const before = play.state[part];
  const answer = await ask();
  return play.state[part] === before ? answer : askNewest(play, part, ask);
}

/** The version of the draft whose conversations are on the page. */
const previewVersion = ({ place, state }: Play): number | undefined =>
  place.isPreview ? state.world?.draft_version || undefined : undefined;

/** By which the service knows the conversations that the page can open. */
function ownConversations(play: Play): { app_id: string; preview_version?: number } {
  const version = previewVersion(play);
  return { app_id: play.place.id, ...placeFields(play.place), ...(version && { preview_version: version }) };
}

export async function listConversations(play: Play): Promise<Conversation[]> {
  const wanted = ownConversations(play);
  const items = await askNewest(play, "conversations", () => siteApi.list<Conversation>("/apps/conversations", wanted));
  return items.filter(one => inPreviewScope(play.place, one, wanted.preview_version));
}

export const searchConversations = (play: Play, text: string, offset: number): Promise<SearchAnswer> =>
  siteApi.get("/conversations/search", { ...ownConversations(play), q: text, offset });

/** Opens the conversation of last time, the latest one, or a first one. */
async function showLast(play: Play, conversations: Conversation[], wishes: OpeningWishes = {}): Promise<void> {
  change(play, { conversations });
  const remembered = recall(playConversationKey(play.place, previewVersion(play)));
  const conversation = conversations.find(({ id }) => id === remembered) ?? conversations[0];
  if (conversation) await openConversation(play, conversation.id, wishes);
  else await beginConversation(play);
}

/** A new conversation starts with the form in which readers say who they are. */
export async function beginConversation(play: Play): Promise<void> {
  const { place, visit } = play;
  if ((await play.stopEditing?.()) === false) return;
  const { openId, opening } = play.state;
  const isLeaving = opening.state === "ready";
  /** Whoever has opened another one meanwhile stays there. */
  const isWanted = () => play.visit === visit && ["", openId].includes(play.state.openId);
  change(play, nothingTold);
  if (isLeaving) {
    // What is typed from now on belongs to the new one.
    leave(play.line);
    play.line = openLine(place, "", "", openId);
    change(play, { opening: { state: "loading" }, draft: "" });
  }
  try {
    const made = await siteApi.post<Conversation>("/apps/conversations", { app_id: place.id, ...placeFields(place) });
    if (play.visit !== visit) return;
    if (!inPreviewScope(place, made)) throw new Error("会话模式不匹配，请重新打开预览。");
    const others = play.state.conversations.filter(({ id }) => id !== made.id);
    change(play, { conversations: [made, ...others] });
    // Whoever leaves the form untouched finds it again, too.
    if (!place.isCharacter) remember(sheetKey(place, made.id), "{}");
    if (isWanted()) await openConversation(play, made.id, { isNew: true });
  } catch (error) {
    if (!isWanted()) return;
    if (isLeaving && play.state.openId) {
      change(play, { opening: { state: "none" } });
      await openConversation(play, openId);
    }
    change(play, { alert: describeRequestError(error) });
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

function askFor(place: PlayPlace, id: string, wishes: MessageWishes = {}): Pick<Asked, "messages" | "config"> {
  const messages = askForMessages(place, id, wishes);
  const config = siteApi.get<ConfigAnswer>("/apps/config", {
    app_id: place.id,
    conversation_id: id,
    ...placeFields(place),
  });
  for (const answer of [messages, config]) answer.catch(() => {}); // perhaps nobody needs it
  return { messages, config };
}

/** Shows a conversation, and says on the page why when it can't. False when the reader goes on rewriting a message. */
export async function openConversation(play: Play, id: string, wishes: OpeningWishes = {}): Promise<boolean> {
  if (id !== play.state.openId && (await play.stopEditing?.()) === false) return false;
  await open(play, id, wishes);
  return true;
}

async function open(play: Play, id: string, wishes: OpeningWishes): Promise<void> {
  const { isNew = false, reach, asked } = wishes;
  const { place, state } = play;
  const isAnother = id !== state.openId;
  if (!isAnother && state.opening.state === "ready") {
    // Nothing is to be read anew, and a reply that is being written goes on.
    if (reach && !state.messages.some(one => one.id === reach)) await goBackTo(play, reach);
    return;
  }
  // Pressed twice, it opens once.
  if (!isAnother && state.opening.state === "loading" && !reach) return;
  const conversation = state.conversations.find(one => one.id === id);
  if (conversation && !inPreviewScope(place, conversation)) {
    change(play, { alert: "不能在当前模式打开这个会话。" });
    return;
  }
  endTask(play);
  const { line: before } = play;
  // What was typed before any conversation was open, or brought by the page's address, has waited for this one.
  const isForThis = !state.openId || ["", id].includes(before.conversation);
  const draft = isForThis ? state.draft : "";
  if (!before.conversation) leaveBehind(before);
  else if (before.conversation !== id) leave(before);
  // Nobody fills in a form before speaking to somebody.
  const introDone =
    !!place.isCharacter || (!isNew && (recall(introKey(place, id)) === "1" || !!conversation?.intro_done));
  const showIntro = isNew || !!recall(sheetKey(place, id));
  const opening = { state: "loading" } as const;
  change(play, {
    openId: id,
    opening,
    editing: null,
    showIntro,
    introDone,
    ...nothingTold,
    ...(isAnother && {
      messages: [],
      hasOlder: false,
      statement: "",
      backdrop: null,
      unfinished: "",
      refreshNote: null,
      memoryBoost: false,
    }),
    draft,
  });
  remember(playConversationKey(place, conversation?.preview_version ?? previewVersion(play)), id);
  const isSame = sameView(play);
  // The reader may have gone elsewhere and come back, which asks anew.
  const holds = () => isSame() && play.state.opening === opening;
  const early = asked?.id === id ? asked : undefined;
  const { messages, config } = early ?? askFor(place, id, reach ? { reach } : {});
  const line = before.conversation === id ? before : openLine(place, id);
  play.line = line;
  if (isForThis) line.brought = before.brought;
  if (draft !== line.brought) setDraft(play, draft);
  try {
    const answer = await messages;
    const told = await config;
    const texts = textsUnder(play.state, told.config);
    await showable(texts, answer.items, answer.statement || told.config.opening_statement);
    await keep(line);
    if (!holds()) return;
    // Only now, as the reader may have chosen another model meanwhile.
    const settings = readConfig(play, told);
    // The page may have been loaded anew since the words in its address were sent.
    const isSent = !!line.brought && line.brought === answer.items.findLast(row => row.query)?.query;
    if (isSent && play.state.draft === line.brought) {
      line.brought = "";
      setDraft(play, "");
    }
    // Above what was said first stands the form, until the story goes on.
    const isAtStart = isNew || (showIntro && !introDone && !answer.items.some(row => row.query));
    const { at = isAtStart ? "start" : play.manner.opensAt } = wishes;
    change(play, {
      ...settings,
      texts,
      ...shownMessages(answer),
      opening: { state: "ready" },
      landing: reach ? null : { at },
    });
    line.onFound = () => showFound(play, line);
    line.onFound();
    dropStored(play);
    void meetReturned(play);
    void awaitLeaving(line);
    if (play.hasNews) void meetOthers(play);
  } catch (error) {
    if (!holds()) return;
    const failure = { state: "failed", message: describeRequestError(error) } as const;
    // What was typed meanwhile comes with the conversation when that opens.
    change(play, { opening: failure, landing: { at: "end" } });
  }
}

/** A story goes on while its reader is away. Whoever comes back before the end of a reply sees it when it is there. */
async function meetReturned(play: Play): Promise<void> {
  const requests = play.line.written.line.sent.map(({ request }) => request);
  // What is written anew, or answers an action that was sent once more, has no words that wait.
  const mark = replyKey(play.place, play.state.openId);
  const reply = recall(mark);
  if (reply) requests.push(reply);
  if (requests.length === 0) return;
  const holds = sameView(play);
  for (const request of new Set(requests)) await whileRunning(request, holds);
  if (!holds()) return;
  remember(mark, null);
  // Also under a correction, or their words would stand there as if nobody had answered them.
  await lookAnew(play, holds);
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
    ...placeFields(place),
    turns: PAGE,
    ...wishes,
  });

const getMessages = ({ place, state }: Play, wishes: MessageWishes = {}): Promise<MessagesAnswer> =>
  askForMessages(place, state.openId, wishes);

/** Reads the messages on the page once more, and what may be played now, after something other than a turn has changed them. */
export async function reloadMessages(play: Play, holds = sameView(play)): Promise<MessageRow[]> {
  const { place, state } = play;
  const wishes = { turns: Math.max(PAGE, state.messages.length) };
  const { messages, config } = askFor(place, state.openId, wishes);
  const [answer, settings] = await Promise.all([messages, config]);
  if (holds()) {
    change(play, { ...shownMessages(answer), config: settings.config });
    dropStored(play);
    leaveDeleted(play);
  }
  return answer.items;
}

/** What is being answered isn't stored yet, and would go from the page; so would what was answered while this was asked. */
export async function lookAnew(play: Play, holds: () => boolean): Promise<void> {
  const { lastTask } = play;
  const isNewest = () => holds() && !play.task && play.lastTask === lastTask;
  await reloadMessages(play, isNewest).catch(() => {}); // what was done stays so
}

/** Brings the page up to date in place. Whoever sends or corrects something here isn't disturbed; the end of that looks. */
export async function meetOthers(play: Play): Promise<void> {
  play.hasNews = true;
  if (!canMeet(play)) return;
  const holds = sameView(play);
  void loadModels(play);
  void loadPreferences(play);
  const latest = askLatest(play);
  try {
    const conversations = await listConversations(play);
    if (!holds()) return;
    play.hasNews = false;
    change(play, { conversations });
  } catch (error) {
    if (holds() && isGone(error)) change(play, { world: null, alert: describeRequestError(error) });
    return;
  }
  await meetLatest(play, latest);
}

/**
 * Brings what the end of a reply doesn't tell: who wrote it, and what the world remembered for it. What others have done
 * meanwhile can wait until the reader reads.
 */
export function lookAfterReply(play: Play): void {
  if (canMeet(play)) void meetLatest(play, askLatest(play));
  setTimeout(() => void meetOthers(play), READING_MS);
}

const READING_MS = 1000;

const canMeet = (play: Play): boolean =>
  !!play.visit && !!play.state.world && !play.isGuest && !isBusy(play) && play.state.opening.state !== "loading";

const isBusy = ({ task, sending, state }: Play): boolean => !!task || sending.has(state.openId) || !!state.editing;

/** Tells later whether nothing has been sent here since: an older answer would take it off the page. */
function undisturbed(play: Play): () => boolean {
  const isSame = sameView(play);
  const { lastTask } = play;
  return () => isSame() && !isBusy(play) && play.lastTask === lastTask;
}

interface Latest {
  answer: Promise<MessagesAnswer>;
  /** Whether the answer may still be shown. */
  holds(): boolean;
  /** Of the messages that were on the page then. */
  changedAt: string;
}

function askLatest(play: Play): Latest | null {
  const { openId, messages, changedAt } = play.state;
  if (!openId) return null;
  // Replies that came in here and haven't been read since: whoever goes on at once doesn't wait for that.
  const fresh = messages.filter(row => row.answer && row.generated === undefined).length;
  // With the first turn a greeting learns who the player is.
  const turns = Math.max(fresh, messages.filter(row => row.query).length > 1 ? 1 : 2);
  const answer = getMessages(play, { turns });
  answer.catch(() => {});
  return { answer, holds: undisturbed(play), changedAt };
}

async function meetLatest(play: Play, latest: Latest | null): Promise<void> {
  if (!latest) return;
  const isSame = sameView(play);
  try {
    const answer = await latest.answer;
    if (latest.holds()) await meetMessages(play, answer);
    else if (isSame() && answer.changed_at !== latest.changedAt) change(play, { changedAt: "" });
  } catch (error) {
    if (latest.holds() && isGone(error)) close(play, describeRequestError(error));
  }
}

/** The service knows it no more. Nobody has asked, so any other failure waits for the next time. */
const isGone = (error: unknown): boolean => error instanceof RequestFailure && [400, 404].includes(error.code);

async function meetMessages(play: Play, latest: MessagesAnswer): Promise<void> {
  const { state } = play;
  // The service can be reached again.
  if (state.opening.state === "failed") return open(play, state.openId, {});
  if (latest.changed_at !== state.changedAt) {
    change(play, { changedAt: "" });
    await reloadMessages(play, undisturbed(play));
    return;
  }
  const stored = new Map(latest.items.map(row => [row.id, row]));
  change(play, { messages: state.messages.map(row => stored.get(row.id) ?? row), statement: latest.statement });
}

/** Nothing is open any more. What was typed waits for the conversation that opens next. */
function close(play: Play, alert = ""): void {
  endTask(play);
  leave(play.line);
  const { draft, conversations, openId: gone } = play.state;
  play.line = openLine(play.place, "", "", conversations.find(({ id }) => id !== gone)?.id);
  setDraft(play, draft);
  const { openId, opening, messages, hasOlder, statement, backdrop, unfinished, editing } = newState;
  change(play, { openId, opening, messages, hasOlder, statement, backdrop, unfinished, editing, alert });
}

/** Puts the older messages on the page as far back as one of them. */
async function goBackTo(play: Play, reach: string): Promise<void> {
  const holds = sameView(play);
  const answer = await getMessages(play, { reach });
  if (holds()) addOlder(play, answer);
}

/** Puts older messages before those on the page. */
export async function loadOlder(play: Play, turns = PAGE): Promise<void> {
  const holds = sameView(play);
  const first = play.state.messages[0]?.id;
  if (!first || !play.state.hasOlder) return;
  try {
    const answer = await getMessages(play, { before: first, turns });
    await showable(play.state.texts, answer.items, "");
    if (holds() && play.state.messages.some(({ id }) => id === first)) addOlder(play, answer);
  } catch (error) {
    if (holds()) change(play, { alert: describeRequestError(error) });
  }
}

/** Some of them, or all, may have come meanwhile. */
function addOlder(play: Play, { items, more }: MessagesAnswer): void {
  const { messages, hasOlder } = play.state;
  const present = new Set(messages.map(({ id }) => id));
  const older = items.filter(({ id }) => !present.has(id));
  change(play, { messages: [...older, ...messages], hasOlder: hasOlder && more });
}

/** Whoever goes on at the end has done with what was read, marked or searched far above: it would slow every turn down. */
export function latestOf(
  messages: MessageRow[],
  { hasOlder, editing }: PlayState,
): Pick<PlayState, "messages" | "hasOlder"> {
  const surplus = messages.length - 2 * PAGE;
  if (surplus <= 0 || editing) return { messages, hasOlder };
  // Older ones are asked for by the turn, which begins with an action.
  const start = messages.findIndex((row, index) => row.query && index >= surplus);
  return { messages: messages.slice(start), hasOlder: true };
}

/** How the rules of the work make texts look. Those that have been worked out stay so. */
function textsUnder(state: PlayState, { regex_replaces }: PlayConfig): DisplayTexts {
  const hasNewRules = JSON.stringify(regex_replaces) !== JSON.stringify(state.config?.regex_replaces);
  return hasNewRules ? createDisplayTexts(regex_replaces) : state.texts;
}

/** With it characters speak until the reader chooses another. */
const FIRST_MODEL = "MiniMax-M2.1";

/** The settings of the work for the open conversation, and what follows from them. */
function readConfig({ place, state }: Play, answer: ConfigAnswer): Partial<PlayState> {
  if (place.isPreview && (answer.preview !== "draft" || !answer.app))
    throw new Error("无法读取私有预览快照，请返回编辑后重新预览。");
  const { config } = answer;
  const { introDone, openId } = state;
  const blank = Object.fromEntries(config.pre_chat_form.map(field => [field.key, field.default ?? ""]));
  return {
    config,
    fields: config.pre_chat_form,
    // Once the form is over, the conversation itself knows who the reader is.
    values: { ...(introDone ? {} : blank), ...JSON.parse(recall(sheetKey(place, openId)) ?? "{}") },
    model: recall(modelKey(place)) ?? (place.isCharacter ? FIRST_MODEL : answer.model || config.model_name || ""),
    ...(place.isPreview && { world: { ...answer.app, draft_version: answer.preview_version } as WorldApp }),
  };
}

/** Shows what has become of the pictures of a reply. `newBackdrop` when one has just become what lies behind the story. */
export function placeMedia(play: Play, reply: MessageRow, items: ReplyMedia[], newBackdrop: boolean): void {
  const { id: message, conversation_id } = reply;
  const { messages, backdrop, openId } = play.state;
  // Another conversation may be open by now.
  if (conversation_id !== openId) return;
  const item = items.find(one => one.backdrop)?.id;
  const isOwn = backdrop?.message === message;
  change(play, {
    messages: updateRows(messages, message, items, newBackdrop),
    backdrop: item ? { message, item } : isOwn ? null : backdrop,
  });
  if (newBackdrop) play.onBackdrop?.();
}

export async function deleteConversation(play: Play, id: string): Promise<void> {
  const { place, visit, sending } = play;
  change(play, nothingTold);
  // Meanwhile the page doesn't look, and find it gone.
  sending.add(id);
  try {
    await siteApi.post("/conversations/delete", { conversation_id: id, ...placeFields(place) });
    // What this browser has noted of it: that its form is done, words, a correction.
    for (const mark of await allMarks()) if (mark.includes(`_${place.id}_${id}`)) dropMark(mark);
    if (play.visit !== visit) return;
    const conversations = play.state.conversations.filter(one => one.id !== id);
    change(play, { conversations });
    if (play.state.openId !== id) return;
    change(play, { draft: "" });
    close(play);
    // A character is never without a conversation.
    if (place.isCharacter) await showLast(play, conversations, { at: "start" });
  } catch (error) {
    if (play.visit === visit) change(play, { alert: describeRequestError(error) });
  } finally {
    sending.delete(id);
  }
}
