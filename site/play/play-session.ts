import type { ReplyMedia } from "../../contract/library";
import type {
  ConfigAnswer,
  Conversation,
  MessageRow,
  MessagesAnswer,
  ModelOffer,
  PlayConfig,
  SearchAnswer,
  WorldAnswer,
  WorldApp,
} from "../../contract/play";
import type { FormField } from "../../contract/site-config";
import { describeRequestError, RequestFailure, siteApi } from "../core/site-api";
import { type SendAttempts, updateRows } from "./message-media";
import {
  belongsTo,
  conversationKey,
  draftKey,
  introKey,
  modelKey,
  type PlayPlace,
  placeFields,
  recall,
  remember,
} from "./play-place";

/** One page that plays a world. Its functions change the state, and components follow it. */
export interface PlaySession {
  readonly place: PlayPlace;
  state: PlayState;
  readonly listeners: Set<() => void>;
  /** Another record each time the page starts anew; an answer for an earlier one is dropped. */
  visit: object;
  /** The reply that is being written. */
  task: PlayTask | null;
  /** Conversations to which something is being sent, the one on the page or another. */
  readonly sending: Set<string>;
  /** Sends that weren't acknowledged: repeated unchanged, they keep their request id. */
  readonly attempts: SendAttempts;
  /** Replies are shown while they are being written. */
  isStreamed: boolean;
  /** The player has put another picture behind the story. */
  onBackdrop?: () => void;
  /** Reads the author's form while it is on the page. */
  readForm?: () => Promise<Record<string, unknown>>;
}

export interface PlayTask {
  controller: AbortController;
  /** By which the service knows it, once it has begun. */
  id?: string;
}

export interface PlayState {
  world: WorldApp | null;
  /** The world is a draft that only its author may play. */
  isDraftOnly: boolean;
  /** The settings of the work as they hold for the open conversation. */
  config: PlayConfig | null;
  models: ModelOffer[];
  preferences: PlayerPreferences;

  conversations: Conversation[];
  /** Id of the conversation on the page; empty for none. */
  openId: string;
  opening: Opening;
  messages: MessageRow[];
  hasOlder: boolean;
  /** The picture behind the story, and the message that brought it. */
  backdrop: MessagesAnswer["backdrop"];
  /** Where the messages are to stand. Each new record moves them once. */
  landing: Landing | null;

  /** What stands in the input. */
  draft: string;
  work: "turn" | "refresh" | null;
  /** The reply so far. */
  arriving: string;
  /** What there is of a reply that broke off. It isn't stored. */
  unfinished: string;
  refreshed: RefreshNote | null;
  editing: Editing | null;

  /** The model that writes: the id of its connection, or its name. Empty leaves it to the settings. */
  model: string;
  memoryBoost: boolean;
  /** 0 leaves it to the work. */
  memoryRounds: number;
  /** What the reader sets in place of the work's own parameters. */
  params: Record<string, number>;

  /** The rows of the form before the first turn. */
  fields: FormField[];
  /** What the reader entered there, by the key of the row. */
  values: Record<string, unknown>;
  introDone: boolean;
  /** The form shows although there are messages. */
  showIntro: boolean;

  info: string;
  alert: string;
  /** Why the service refused an action for its content. */
  violation: string;
}

export interface PlayerPreferences {
  /** From 1. */
  fontSize: number;
  autoScroll: boolean;
  autoCopy: boolean;
}

type Opening = { state: "none" | "loading" | "ready" } | { state: "failed"; message: string };

export interface Landing {
  /** The last action and its reply, the first message, or below everything. */
  at: "latest" | "start" | "end";
}

export type RefreshNote =
  { id: string; state: "busy"; text: string; preview: string } | { id: string; state: "done" | "failed"; text: string };

export interface Editing {
  id: string;
  kind: "query" | "answer";
  text: string;
  isSaving: boolean;
}

/** Turns that are asked for at a time. */
const PAGE = 40;

const newState: PlayState = {
  world: null,
  isDraftOnly: false,
  config: null,
  models: [],
  preferences: { fontSize: 2, autoScroll: false, autoCopy: false },
  conversations: [],
  openId: "",
  opening: { state: "none" },
  messages: [],
  hasOlder: false,
  backdrop: null,
  landing: null,
  draft: "",
  work: null,
  arriving: "",
  unfinished: "",
  refreshed: null,
  editing: null,
  model: "",
  memoryBoost: false,
  memoryRounds: 0,
  params: {},
  fields: [],
  values: {},
  introDone: false,
  showIntro: false,
  info: "",
  alert: "",
  violation: "",
};

export const createSession = (place: PlayPlace): PlaySession => ({
  place,
  state: newState,
  listeners: new Set(),
  visit: {},
  task: null,
  sending: new Set(),
  attempts: new Map(),
  isStreamed: true,
});

export function change(session: PlaySession, fields: Partial<PlayState>): void {
  session.state = { ...session.state, ...fields };
  for (const listener of session.listeners) listener();
}

/** Tells later whether the page still shows what it shows now. What was asked for another view is dropped. */
export function sameView(session: PlaySession): () => boolean {
  const { visit } = session;
  const { openId } = session.state;
  return () => session.visit === visit && session.state.openId === openId;
}

/** Loads the page, and gives what ends the visit. */
export function beginVisit(session: PlaySession): () => void {
  const visit = {};
  session.visit = visit;
  change(session, newState);
  void load(session);
  return () => {
    if (session.visit === visit) session.visit = {};
    endTask(session);
  };
}

async function load(session: PlaySession): Promise<void> {
  const { place } = session;
  const holds = sameView(session);
  void loadModels(session);
  void loadPreferences(session);
  try {
    const { app, isPrivate } = await findWorld(place);
    if (!holds()) return;
    if (!place.isPreview && (isPrivate || app.status !== "published")) {
      change(session, { isDraftOnly: true });
      return;
    }
    change(session, { world: app });
    await loadConversations(session);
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
    const own = await siteApi.get<WorldAnswer>(ownPath).catch(() => Promise.reject(error));
    return { ...own, isPrivate: true };
  }
}

/** Without the list, the settings decide which model writes. */
async function loadModels(session: PlaySession): Promise<void> {
  const { visit } = session;
  const answer = await siteApi.get<{ models: ModelOffer[] }>("/system/models").catch(() => null);
  if (answer && session.visit === visit) change(session, { models: answer.models });
}

interface SettingsAnswer {
  font_size?: number;
  prefs?: { auto_scroll?: boolean; auto_copy?: boolean };
}

async function loadPreferences(session: PlaySession): Promise<void> {
  const { visit } = session;
  const answer = await siteApi.get<SettingsAnswer>("/user/settings").catch(() => null);
  if (!answer || session.visit !== visit) return;
  const { font_size = newState.preferences.fontSize, prefs = {} } = answer;
  change(session, {
    preferences: {
      fontSize: font_size,
      autoScroll: prefs.auto_scroll === true,
      autoCopy: prefs.auto_copy === true,
    },
  });
}

/** They hold at once, also when the service can't keep them. */
export async function setPreferences(session: PlaySession, fields: Partial<PlayerPreferences>): Promise<void> {
  const preferences = { ...session.state.preferences, ...fields };
  change(session, { preferences });
  const { fontSize, autoScroll, autoCopy } = preferences;
  const body: SettingsAnswer =
    fields.fontSize === undefined
      ? { prefs: { auto_scroll: autoScroll, auto_copy: autoCopy } }
      : { font_size: fontSize };
  await siteApi.put("/user/settings", body).catch(() => {});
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
async function loadConversations(session: PlaySession): Promise<void> {
  const holds = sameView(session);
  const conversations = await listConversations(session);
  if (!holds()) return;
  change(session, { conversations });
  const remembered = recall(conversationKey(session.place, previewVersion(session)));
  const conversation = conversations.find(({ id }) => id === remembered) ?? conversations[0];
  if (conversation) await openConversation(session, conversation.id);
  else await beginConversation(session);
}

/** A new conversation starts with the form in which readers say who they are. */
export async function beginConversation(session: PlaySession): Promise<void> {
  const { place, visit } = session;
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
}

/** Shows a conversation, and says on the page why when it can't. */
export async function openConversation(
  session: PlaySession,
  id: string,
  { isNew = false, reach }: OpeningWishes = {},
): Promise<void> {
  const { place, state } = session;
  const isAnother = id !== state.openId;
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
  const introDone = !isNew && (recall(introKey(place, id)) === "1" || !!conversation?.intro_done);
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
      backdrop: null,
      unfinished: "",
      refreshed: null,
      memoryBoost: false,
      // The page's address can bring words along before any conversation is open.
      draft: (!state.openId && state.draft) || recall(draftKey(place, id)) || "",
    }),
  });
  remember(conversationKey(place, conversation?.preview_version ?? previewVersion(session)), id);
  const holds = sameView(session);
  try {
    const [answer, settings] = await Promise.all([getMessages(session, reach ? { reach } : {}), getConfig(session)]);
    if (!holds()) return;
    change(session, {
      ...settings,
      ...shownMessages(answer),
      opening: { state: "ready" },
      landing: reach ? null : { at: isNew ? "start" : "latest" },
    });
  } catch (error) {
    if (holds()) change(session, { messages: [], opening: { state: "failed", message: describeRequestError(error) } });
  }
}

const shownMessages = ({ items, more, backdrop }: MessagesAnswer): Partial<PlayState> => ({
  messages: items,
  hasOlder: more,
  backdrop,
});

export const getMessages = (
  { place, state }: PlaySession,
  wishes: { before?: string; reach?: string; turns?: number } = {},
): Promise<MessagesAnswer> =>
  siteApi.get("/conversations/messages", {
    conversation_id: state.openId,
    ...placeFields(place),
    turns: PAGE,
    ...wishes,
  });

/** Reads the messages on the page once more, after something other than a turn has changed them. */
export async function reloadMessages(session: PlaySession): Promise<MessageRow[]> {
  const holds = sameView(session);
  const answer = await getMessages(session, { turns: Math.max(PAGE, session.state.messages.length) });
  if (holds()) change(session, shownMessages(answer));
  return answer.items;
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

/** The settings of the work for the open conversation, and what follows from them. */
async function getConfig(session: PlaySession): Promise<Partial<PlayState>> {
  const { place } = session;
  const answer = await siteApi.get<ConfigAnswer>("/apps/config", {
    app_id: place.id,
    conversation_id: session.state.openId,
    ...placeFields(place),
  });
  if (place.isPreview && (answer.preview !== "draft" || !answer.app))
    throw new Error("无法读取私有预览快照，请返回编辑后重新预览。");
  const { config } = answer;
  const { introDone } = session.state;
  return {
    config,
    fields: config.pre_chat_form,
    // Once a story has begun, its own record knows who the reader is.
    values: introDone ? {} : Object.fromEntries(config.pre_chat_form.map(field => [field.key, field.default ?? ""])),
    model: recall(modelKey(place)) ?? (answer.model || config.model_name || ""),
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
    remember(draftKey(place, id), null);
    const conversations = await listConversations(session);
    if (session.visit !== visit) return;
    endTask(session);
    const nothingOpen = { openId: "", opening: newState.opening, messages: [], backdrop: null, draft: "" };
    change(session, { conversations, ...nothingOpen });
  } catch (error) {
    if (session.visit === visit) change(session, { alert: describeRequestError(error) });
  }
}

export function chooseModel(session: PlaySession, model: string): void {
  remember(modelKey(session.place), model);
  change(session, { model });
}

/** The connection that writes, as long as there is one for the chosen model. */
export const chosenModel = ({ model, models }: PlayState): ModelOffer | undefined =>
  models.find(one => one.id === model) ?? models.find(one => one.model === model);

/** What is typed stays with its conversation until it has been sent, also when the window closes. */
export function setDraft(session: PlaySession, draft: string): void {
  const { openId } = session.state;
  if (openId) remember(draftKey(session.place, openId), draft || null);
  change(session, { draft });
}

/** Adds to the draft, on a line of its own. */
export function addToDraft(session: PlaySession, text: string): void {
  const { draft } = session.state;
  setDraft(session, draft ? `${draft}\n${text}` : text);
}

/** The form before the first turn has been filled in or passed over. */
export function endIntro(session: PlaySession): void {
  const { openId } = session.state;
  if (openId) remember(introKey(session.place, openId), "1");
  change(session, { introDone: true, showIntro: false });
}

/** Gives up the reply that is being written. What still arrives of it is dropped. */
export function endTask(session: PlaySession): void {
  session.task?.controller.abort();
  session.task = null;
  if (session.state.work) change(session, { work: null, arriving: "", refreshed: null });
}
