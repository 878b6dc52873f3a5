import type { ApiConfiguration, SiteModel } from "../../contract/online";
import type {
  ChatEvent,
  ChatTurnRequest,
  Conversation,
  MessageRow,
  MessagesAnswer,
  ModelOffer,
  PlayConfig,
  UnfinishedRequest,
  WorldApp,
  WritingWishes,
} from "../../contract/play";
import type { FormField } from "../../contract/site-config";
import { type UnsentLine, withoutPlayed } from "../../contract/unsent-line";
import { change, type Store } from "../controls/store";
import { remember } from "../requests/page-memory";
import { apiRequest, siteApi, streamPost } from "../requests/site-api";
import { onceConnected } from "../requests/stream-recovery";
import { createDisplayTexts, type DisplayTexts } from "./display-text";
import type { SendAttempts } from "./message-rows";
import { introKey, modelKey, type PlayPlace, placeFields, sheetKey } from "./play-place";
import { isTaken, keep, type OpenLine, openLine, takeFound, write } from "./unsent-line";

/** One page that plays a world. Its functions change the state, and components follow it. */
export interface Play extends Store<PlayState> {
  readonly place: PlayPlace;
  readonly manner: Manner;
  /** Nobody has signed in: the world shows itself, and no conversation can be had. */
  readonly isGuest: boolean;
  /** Another record each time the page starts anew, and none while it is away; an answer for an earlier one is dropped. */
  visit: object | null;
  /** The reply that is being written. */
  task: PlayTask | null;
  /** The latest one, also when it has ended. */
  lastTask: PlayTask | null;
  /** Conversations to which something is being sent, the one on the page or another, or which are being deleted. */
  readonly sending: Set<string>;
  /** What has been typed in the open conversation. */
  line: OpenLine;
  /** Sends that weren't acknowledged: repeated unchanged, they keep their request id. */
  readonly replayIds: SendAttempts;
  /** Replies are shown while they are being written. */
  isStreamed: boolean;
  /** The reader's own model, which then writes instead of the chosen one. */
  ownModel?: ApiConfiguration;
  /** Told of each new reply, once it is stored and on the page. */
  onReply?: (reply: MessageRow) => void;
  /** The player has put another picture behind the story. */
  onBackdrop?: () => void;
  /** Reads the author's form while it is on the page. */
  collectPreChatForm?: () => Promise<Record<string, unknown>>;
  /** Ends what is being written into a message, unless the reader wants to keep it. Absent before the first time. */
  stopEditing?: () => Promise<boolean>;
  /** The reader has been told that a refreshed reply doesn't come back. */
  knowsRefresh?: boolean;
  /** Others may have changed something while the page couldn't look. The next conversation that opens looks again. */
  hasNews?: boolean;
  /** The latest save of a message, which may have to wait for a new reply. */
  saving?: { stop: AbortController; isDone: Promise<boolean> };
}

/** What differs between the pages that hold conversations. */
export interface Manner {
  /** Asks for a reply. */
  stream(
    path: string,
    body: ChatTurnRequest & { request_id: string },
    onEvent: (event: ChatEvent) => void,
    signal: AbortSignal,
  ): Promise<void>;
  /** Stands in place of the reader's words when a reply is to be written anew. */
  again: string;
  /** Why a turn came to nothing, when nobody says. */
  broken: string;
  /** Where a conversation stands when it opens. */
  opensAt: Landing["at"];
  /** What arrives takes along whoever is at the end. Elsewhere the reader decides that. */
  isFollowed?: boolean;
}

export const playing: Manner = {
  stream: streamPost,
  again: "（重新生成所选回复）",
  broken: "回复中断，请重试本次行动。",
  opensAt: "latest",
};

export interface PlayTask {
  controller: AbortController;
  /** By which the service knows it, once it has been asked. */
  id?: string;
  /** Settles when the service has stopped too, or can't be told. */
  stopped?: Promise<unknown>;
}

export interface PlayState {
  world: WorldApp | null;
  /** The world is a draft that only its author may play. */
  isDraftOnly: boolean;
  /** The settings of the work as they hold for the open conversation. */
  config: PlayConfig | null;
  texts: DisplayTexts;
  models: (ModelOffer | SiteModel)[];
  preferences: PlayerPreferences;

  conversations: Conversation[];
  /** Id of the conversation on the page; empty for none. */
  openId: string;
  opening: Opening;
  messages: MessageRow[];
  hasOlder: boolean;
  /** What stands before the first message. */
  statement: string;
  /** The picture behind the story, and the message that brought it. */
  backdrop: MessagesAnswer["backdrop"];
  /** Moves when something has changed in the messages. Empty while others have changed some that are still to be read anew. */
  changedAt: string;
  /** Where the messages are to stand. Each new record moves them once. */
  landing: Landing | null;

  /** What stands in the input. */
  draft: string;
  /** What has been stopped may be stored all the same, so nothing else begins until that is known. */
  work: "turn" | "refresh" | "stopping" | null;
  /** The reply so far. */
  arriving: string;
  /** What there is of a reply that broke off. It isn't stored. */
  unfinished: string;
  refreshNote: RefreshNote | null;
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
  /** The form shows although the story has begun with a greeting: it was begun in this browser, on a page that asks. */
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
  /** The music of a world begins by itself where its author wants that. */
  autoMusic: boolean;
  /** Without a card that would pay for it, a reply is written anew at once. */
  refreshesUnasked: boolean;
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
  /** The text of the message as the reader knows it. */
  before: string;
  /** Another window has written that meanwhile. */
  isOthers?: boolean;
  isSaving: boolean;
}

/** With this begins each action that may tell something: what came of an earlier one doesn't matter any more. */
export const nothingTold = { info: "", alert: "" };

/** Before anything has come. */
export const newState: PlayState = {
  world: null,
  isDraftOnly: false,
  config: null,
  texts: createDisplayTexts([]),
  models: [],
  preferences: { fontSize: 2, autoScroll: false, autoCopy: false, autoMusic: false, refreshesUnasked: false },
  conversations: [],
  openId: "",
  opening: { state: "none" },
  messages: [],
  hasOlder: false,
  statement: "",
  backdrop: null,
  changedAt: "",
  landing: null,
  draft: "",
  work: null,
  arriving: "",
  unfinished: "",
  refreshNote: null,
  editing: null,
  model: "",
  memoryBoost: false,
  memoryRounds: 0,
  params: {},
  fields: [],
  values: {},
  introDone: false,
  showIntro: false,
  ...nothingTold,
  violation: "",
};

export const createPlay = (place: PlayPlace, isGuest = false, manner = playing): Play => ({
  place,
  isGuest,
  manner,
  state: newState,
  listeners: new Set(),
  visit: null,
  task: null,
  lastTask: null,
  sending: new Set(),
  line: openLine(place),
  replayIds: new Map(),
  isStreamed: true,
});

/** Tells later whether the page still shows what it shows now. What was asked for another view is dropped. */
export function sameView(play: Play): () => boolean {
  const { visit } = play;
  const { openId } = play.state;
  return () => play.visit === visit && play.state.openId === openId;
}

/** The preferences, as the service keeps them. */
export interface PreferencesAnswer {
  font_size?: number;
  prefs?: { auto_scroll?: boolean; auto_copy?: boolean; auto_bgm?: boolean; refresh_confirm?: boolean };
}

/** Preferences hold at once, also when the service can't keep them. */
export async function setPreferences(play: Play, fields: Partial<PlayerPreferences>): Promise<void> {
  change(play, { preferences: { ...play.state.preferences, ...fields } });
  const { fontSize, autoScroll, autoCopy } = fields;
  // The others may have been chosen elsewhere since, or be still on their way.
  const body: PreferencesAnswer =
    fontSize === undefined ? { prefs: { auto_scroll: autoScroll, auto_copy: autoCopy } } : { font_size: fontSize };
  await siteApi.put("/user/settings", body).catch(() => {});
}

export function choosePlayModel(play: Play, model: string): void {
  remember(modelKey(play.place), model);
  change(play, { model });
}

/**
 * The connection that writes, as long as there is one for the chosen model. Without a choice, a site goes on with the
 * model that wrote last or has one of its own; in the application the settings decide.
 */
export function chosenModel({ model, models }: PlayState): ModelOffer | SiteModel | undefined {
  const ofSite = models.filter(one => "is_recommend" in one);
  return (
    models.find(one => one.id === model) ??
    ofSite.find(one => one.model === model) ??
    ofSite.find(one => one.is_recommend)
  );
}

/** What the reader has set for the next reply, as a request says it. */
export const writingWishes = (play: Play): WritingWishes => ({
  ...modelFields(play),
  memory_boost: play.state.memoryBoost,
  ...(play.state.memoryRounds > 0 && { memory_rounds: play.state.memoryRounds }),
  ...(Object.keys(play.state.params).length > 0 && { params: play.state.params }),
});

function modelFields(play: Play): WritingWishes {
  const { ownModel, place, state } = play;
  if (ownModel) return { model: ownModel.model, provider: "byok", byok_id: ownModel.id };
  const chosen = chosenModel(state);
  if (!place.isCharacter) return chosen ? { model: chosen.id } : {};
  // The choice holds without the list too.
  const { model } = chosen ?? state;
  return { provider: /^minimax/i.test(model) ? "minimax" : "deepseek", model };
}

/** What is typed stays with its conversation until it has been sent, also when the window closes. */
export function setDraft(play: Play, draft: string, sent?: UnsentLine["sent"]): void {
  const { line } = play;
  change(play, { draft });
  if (draft !== line.brought) line.brought = "";
  write(line, joined(line.underway, line.brought ? "" : draft, line.covered), sent);
}

/** What others have left in the conversation stands above what has been typed since, but not above what its address brings. */
export function showFound(play: Play, line: OpenLine): void {
  // What comes for somebody who has gone elsewhere waits on.
  if (play.line !== line || line.found.length === 0) return;
  const found = takeFound(line);
  const words = joined(...found.map(one => one.words));
  const sent = [...found.flatMap(one => one.sent), ...line.written.line.sent];
  if (line.brought) line.covered = joined(words, line.covered);
  setDraft(play, line.brought ? play.state.draft : joined(words, play.state.draft), sent);
  void keep(line);
}

/** The page was to end, or has rested for long, and its reader is here again. What others have taken up meanwhile is theirs. */
export async function comeBack(play: Play): Promise<void> {
  const { line } = play;
  const { line: own } = line.written;
  if (!own.words) return;
  const isOthers = await isTaken(line);
  // Whoever has written on has a line of their own already.
  if (play.line !== line || line.written.line !== own) return;
  if (isOthers) line.covered = "";
  setDraft(play, isOthers ? line.brought : play.state.draft);
}

/**
 * Words that came back leave the input again when their turn was stored after all, unless somebody has changed them. With the
 * last of them goes what there was of its reply, and why there was no more.
 */
export function dropStored(play: Play): void {
  const { line, state } = play;
  const { sent } = line.written.line;
  const isStored = (request: string) => state.messages.some(row => row.request_id === request);
  // Whoever says the same again means another turn.
  for (const [key, { id }] of play.replayIds) if (isStored(id)) play.replayIds.delete(key);
  const rest = withoutPlayed({ words: state.draft, sent }, isStored);
  if (line.underway || rest.sent.length === sent.length) return;
  setDraft(play, rest.words, rest.sent);
  if (rest.sent.at(-1) !== sent.at(-1)) change(play, { unfinished: "", alert: "" });
}

/** What was typed later stands on a line of its own. */
export const joined = (...texts: string[]): string => texts.filter(Boolean).join("\n");

/** Adds to the draft, on a line of its own. */
export const addToDraft = (play: Play, text: string): void => setDraft(play, joined(play.state.draft, text));

/** What was written into a message goes on in the draft when others have deleted that. */
export function leaveDeleted(play: Play): void {
  const { editing, messages } = play.state;
  if (!editing || messages.some(({ id }) => id === editing.id)) return;
  change(play, { editing: null });
  if (editing.text !== editing.before) addToDraft(play, editing.text);
}

/** Who somebody is stands above what they have already begun to say. */
export const putBeforeDraft = (play: Play, text: string): void => setDraft(play, joined(text, play.state.draft));

/** What stands on the sheet before the first turn. It stays with its conversation, as what is typed does. */
export function fillIn(play: Play, values: PlayState["values"]): void {
  remember(sheetKey(play.place, play.state.openId), JSON.stringify(values));
  change(play, { values });
}

/** The form before the first turn has been filled in or passed over. The conversation knows from then on who the reader is. */
export function endIntro(play: Play): void {
  const { place, state } = play;
  const { openId, introDone, values } = state;
  if (openId && !introDone) {
    remember(introKey(place, openId), "1");
    // It stands in the draft, where it can be corrected until the story has begun.
    remember(sheetKey(place, openId), JSON.stringify(values));
    const fields: UnfinishedRequest = { conversation_id: openId, intro_done: true, inputs: values };
    const body = { ...fields, ...placeFields(place) };
    // This page knows it. The next one asks again, with what has been said.
    apiRequest("/conversations/unfinished", { method: "POST", body, keepalive: true }).catch(() =>
      remember(introKey(place, openId), null),
    );
  }
  change(play, { introDone: true });
}

/** Unheard, the service would write the reply to its end. Whether or not it can stop, the page has. */
export function tellOfStop(task: PlayTask): void {
  const stop = () => apiRequest("/apps/chat-stop", { method: "POST", body: { task_id: task.id } });
  // The same words, sent again, have the same id, and are stopped anew.
  if (task.id) task.stopped = onceConnected(stop).catch(() => {});
}

/** Gives up the reply that is being written. What still arrives of it is dropped. */
export function endTask(play: Play): void {
  const { task, place } = play;
  // A story goes on for whoever comes back to it; a character doesn't speak to somebody who has turned away.
  if (task && place.isCharacter) tellOfStop(task);
  task?.controller.abort();
  play.task = null;
  if (play.state.work) change(play, { work: null, arriving: "", refreshNote: null });
}
