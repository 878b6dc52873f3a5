import type { ArchiveItem, RefreshStatus, RelationshipEvent, ReplyMedia, ScenePerson, WorldHit } from "./library";
import type { CgImage, FormField, QuickCommand, RegexRule, WorkConfig } from "./site-config";
import type { UnsentLine } from "./unsent-line";

/** What pages and the service that answers them say to each other about playing. */

/** Custom properties for the jacket that stands in for a missing picture. */
export type JacketStyle = Record<
  "--jacket-image" | "--jacket-position" | "--jacket-accent" | "--jacket-ground",
  string
>;

/** A work as the play page shows it. */
export interface WorldApp {
  id: string;
  name: string;
  summary: string;
  description: string;
  cover: string;
  /** What the world wears where it has no picture, as on the shelf. Absent on the site, whose cards paint a scene. */
  jacket?: JacketStyle;
  creator_name: string;
  author_name: string;
  creator: { id: string; name: string };
  status: "published" | "draft";
  /** 0 for a published work. */
  draft_version: number;
  char_card: 0 | 1;
  mode: "advanced" | "chat";
  audience: string;
  tags: { id: string; name: string }[];
  /** 1 for a world that was withdrawn, which only those see who have begun to play it. */
  is_deleted: 0 | 1;
  /** How many have rated the work, and the sum of what they gave. Only in the answer of "/apps/<id>". */
  rating_count?: number;
  rating_sum?: number;
}

/** The answer of "/apps/<id>". */
export interface WorldAnswer {
  app: WorldApp;
  cfg: PlayConfig;
  config: PlayConfig;
}

/** The settings of a work with what playing needs, every medium as an address that the page may load. */
export interface PlayConfig extends WorkConfig {
  opening_statement: string;
  /** In a scripted book the labels of the open choices. */
  suggested_questions: string[];
  pre_chat_form: FormField[];
  preset_chats: string[];
  quick_commands: QuickCommand[];
  regex_replaces: RegexRule[];
  /** Addresses, empty where there is none. */
  bg_image: string;
  bg_mobile: string;
  bgm_url: string;
  char_avatar: string;
  cg_images: CgImage[];
  workflow_billing: { enabled: boolean; extra_steps: number; covered_by_free_reply: boolean };
  /** Only in the answer for a conversation. */
  memory_enabled?: boolean;
}

export interface ConfigAnswer {
  config: PlayConfig;
  /** Name of the model that wrote the latest reply, else the author's; empty when the settings decide. */
  model: string;
  app_mode: "advanced" | "chat";
  app?: WorldApp;
  preview?: "draft";
  preview_version?: number;
}

/** A save, as the play page lists it. Times are unix seconds. */
export interface Conversation {
  id: string;
  name: string;
  created_at: number;
  updated_at: number;
  model: string;
  /** The save that it was branched from. */
  branch_root: string | null;
  /** The author's form has been filled in or passed over. */
  intro_done: boolean;
  preview?: "draft";
  preview_version?: number;
}

export interface MessagesAnswer {
  items: MessageRow[];
  /** Older messages than these exist. */
  more: boolean;
  /** The statement with which the story begins, and which is no message. Empty where a message begins it. */
  statement: string;
  /** The picture behind the story, also when its message isn't among the items. */
  backdrop: { message: string; item: string } | null;
  /** What an earlier version has kept of the unsent line. Pages that have been open since then still show it. */
  draft: string;
  /** Names this state of the messages. With another text, something in them has changed. */
  changed_at: string;
}

/** The body of "/conversations/unfinished": what has changed of it. */
export interface UnfinishedRequest {
  conversation_id: string;
  /** What a page has typed. */
  line?: UnsentLine;
  /** Lines that others have left, as they were when their words came to stand in this one. */
  over?: Pick<UnsentLine, "name" | "at">[];
  /** The page wants to have what others have left. */
  isAsking?: boolean;
  /** The page writes no more on it. */
  isLeft?: boolean;
  /** The form before the first turn has been passed. */
  intro_done?: true;
  /** What the reader entered there. */
  inputs?: Record<string, unknown>;
}

export interface UnfinishedAnswer {
  /** What others have left, for the page that has asked. */
  found: UnsentLine[];
  /** What the page has told again stands on somebody else's line by now. */
  isTaken: boolean;
}

/** A turn gives at most two: what the player did (`query`), and the reply (`answer`). The other text is empty. */
export interface MessageRow {
  id: string;
  conversation_id: string;
  parent_id: string | null;
  created_at: number;
  query: string;
  answer: string;
  inputs: Record<string, string>;
  images: string[];
  world_hits: WorldHit[];
  /** Shown exactly as it stands, without Markdown. */
  plain_text: boolean;
  model: string;
  /** In points. The application's own service asks none, and leaves out the last three. */
  points_cost: number;
  input_cost: number;
  output_cost: number;
  total_cost?: number;
  workflow_cost?: number;
  reply_free?: boolean;
  /** Of a reply: 1 when the service ended it before it was finished. */
  truncated: 0 | 1;
  refunded: 0 | 1;
  /** Of what the player did: the id of the request that sent it, or an empty text. */
  request_id?: string;
  edited?: boolean;
  /** Of a reply: a person has put these words there, and no model would write them again. */
  by_hand?: boolean;
  /** Of a reply: it can be written anew. */
  refreshable?: boolean;
  /** Of a reply: a model wrote it. */
  generated?: boolean;
  /** Of the latest reply: the story ends with it. */
  is_end?: boolean;
  /** Of a reply: the pictures placed into it. */
  illustrations?: { id: string; name: string }[];
  /** Of a reply: id of its picture that lies behind the whole story, or an empty text. */
  backdrop?: string;
}

/** The body of "/apps/chat-messages". */
export interface ChatTurnRequest {
  app_id?: string;
  expected_app_id?: string;
  preview?: "draft";
  conversation_id: string;
  query?: string;
  /** The last message that the player saw, or an empty text. An action isn't played behind another one. */
  last_message_id?: string;
  /** The choice that a typed number stood for on the page. */
  choice?: string;
  inputs?: Record<string, unknown>;
  images?: string[];
  /** A send that is repeated under its id is answered with what the first one made. */
  request_id?: string;
  regenerate?: boolean;
  /** The reply to regenerate. */
  message_id?: string;
  /** The text of that reply as the player saw it, without the choices under it. Another one isn't replaced. */
  before?: string;
  /** Id of a model connection. */
  byok_id?: string;
  /** Name of a model or id of a connection; absent, the settings decide. */
  model?: string;
  provider?: string;
  params?: Record<string, number>;
  memory_rounds?: number;
  memory_boost?: boolean;
  /** On the site a reply that is written anew is paid with points, or with a card from the bag. */
  refresh_mode?: "points" | "card";
  response_mode?: "blocking" | "streaming";
}

export type ChatEvent =
  | { event: "start"; data: { task_id: string } }
  | { event: "text"; data: { delta: string } }
  | { event: "error"; data: { msg: string } }
  | { event: "message_end"; data: TurnEnd | RefreshEnd | FailedEnd };

export interface TurnEnd {
  message_id: string;
  input_message_id: string;
  input_text: string;
  conversation_id: string;
  /** The reply as it is stored; it takes the place of what was streamed. */
  answer: string;
  finish_reason: "normal";
  cost: number;
  total_cost: number;
  input_cost: number;
  output_cost: number;
  free: boolean;
  reply_free: boolean;
  truncated: 0 | 1;
  /** Why the reply ends too early. */
  notice?: string;
  /** As the messages have it now. */
  changed_at: string;
  /** The same before this turn, unless the request came a second time. Whoever knows another one has missed a change. */
  changed_from?: string;
  suggested_questions?: string[];
}

export interface RefreshEnd extends TurnEnd {
  refresh_status: RefreshStatus;
  refresh_meta: { world_hits: WorldHit[]; model: string; inputs: Record<string, string>; generated: boolean };
}

export interface FailedEnd {
  answer: "";
  finish_reason: "error";
  err_msg: string;
}

/** One for each model connection, in the answer of "/system/models". */
export interface ModelOffer {
  /** Id of the connection. */
  id: string;
  label: string;
  model: string;
  provider: string;
  price: string;
}

/** How a reply is to be written, and by whom. */
export type WritingWishes = Pick<
  ChatTurnRequest,
  "model" | "provider" | "byok_id" | "params" | "memory_rounds" | "memory_boost"
>;

/** The body of "/messages/edit". The wishes are for the reply that is written anew. */
export interface EditRequest extends WritingWishes {
  id: string;
  content: string;
  /** The text with which the correction began. Another one isn't replaced. */
  before?: string;
  kind?: "query" | "answer";
  /** What the player says of themselves in the new words. */
  inputs?: Record<string, unknown>;
}

export type EditAnswer =
  /** Changed in its place. `refreshed` is the new reply to an edited action, or an empty text. */
  | { message_id: string; refreshed: string /** Where the reply has led. */; suggested_questions?: string[] }
  /** The action is played again in a conversation of its own; the message is the action there. */
  | { branch_id: string; message_id: string };

/** What a save remembers of itself. A type, not an interface, so that it fits the save's looser record. */
export type SaveMemory = {
  /** The save's id. */
  conversation_id: string;
  /** Numbered lines. */
  summary: string;
  /** Notes on the relationships. */
  world: string;
  summary_on: 0 | 1;
  world_on: 0 | 1;
  /** Rises with every change, so that two editors notice each other. */
  revision: number;
  /** Seconds since 1970. */
  updated_at: number;
};

/** What is longer is cut off where it is kept. */
export const longestMemory = { summary: 8000, world: 20_000 };

export interface RelationshipGraph {
  nodes: { id: string; name: string; isPlayer: boolean }[];
  /** One for each ordered pair of people; the label is that of their latest event. */
  edges: { source: string; target: string; count: number; label: string }[];
  events: GraphEvent[];
}

export interface GraphEvent extends RelationshipEvent {
  id: string;
  /** From 1. */
  turn: number;
  turnId: string;
  /** The reply that tells of it; empty for what stands before the first message. */
  messageId: string;
}

export type MemoryView = SaveMemory & {
  graph: RelationshipGraph;
  /** A model is still reading the latest turns. */
  graphPending: boolean;
};

export interface MemoryAnswer {
  memory: MemoryView;
}

/** The body of "/conversations/memory". What is left out stays. */
export interface MemoryEdit extends Partial<Pick<SaveMemory, "summary" | "world" | "summary_on" | "world_on">> {
  conversation_id: string;
  /** Refuses when the memory has changed since. */
  expected_revision?: number;
}

export interface GuestList {
  people: { id: string; name: string /** Title of the turn of the first meeting. */; chapter: string }[];
  saveName: string;
  /** Id of the turn on which the story stands. */
  anchor: string;
}

/** A scene that somebody remembers who is taken along. */
export interface SharedScene {
  turnId: string;
  /** Of its sentences, by their places, those that they can't know. */
  unseen?: number[];
}

export interface ScenesRead {
  scenes: SharedScene[];
  /** So many turns, from the first, are still unread. */
  left: number;
}

/** A scene to choose, as a player knows it again. */
export interface OfferedScene {
  turnId: string;
  name: string;
  beginning: string;
}

/** What somebody could remember who isn't taken along yet. */
export interface GuestScenes {
  scenes: OfferedScene[];
  /** Those in which the story says by itself that they meet the player. */
  certain: SharedScene[];
  /** So many turns a model can look through; none where no model is connected. */
  left: number;
}

export interface ScenesToTake extends GuestScenes {
  /** Changes with the story's words. Sentences are counted as they stood then. */
  words_mark: string;
  /** This person has been invited from here before, and comes back with what they remember. */
  existing: boolean;
}

export interface GuestInvited {
  name: string;
  bondId: string;
  /** This person had been invited from here before. */
  existing: boolean;
}

export interface SearchHit {
  conversation_id: string;
  name: string;
  /** ISO 8601, UTC. */
  updated_at: string;
  kind: "title" | "query" | "answer";
  /** Null when the conversation's name matches. */
  message_id: string | null;
  excerpt: string;
}

export interface SearchAnswer {
  items: SearchHit[];
  /** Offset of the next page. */
  next: number | null;
}

/** Characters of what is looked for. */
export const LONGEST_SEARCH = 128;

/** Of one picture. */
export const MOST_PEOPLE = 12;
/** Characters of what is said of each of them, and of what else a picture or a sound is made from. */
export const longestPerson = { name: 80, appearance: 1200 };
export const longestOrder = { prompt: 4000, text: 12_000, voice: 80 };

/** Bytes of a picture or a sound that is kept with a reply. */
export const LARGEST_MEDIUM = 8 * 1024 * 1024;

/** The style of a picture that is to look like its work. */
export const STYLE_OF_WORK = "跟随作品";

/** The answer of "/messages/<id>/media". */
export interface MediaAnswer {
  items: ReplyMedia[];
  /** The people whom the book's scenes share. */
  characters: ScenePerson[];
  /** What the reply tells, without tags and choices. */
  scene: string;
  /** Only on a site, whose models are paid with points. */
  prices?: MediaPrices;
}

/** Points for a picture, for a unit of speech, and for 1,000 tokens of a text. */
export interface MediaPrices {
  text: number;
  image: number;
  audio: number;
}

/** A conversation as a text that makes it again elsewhere. */
export interface ConversationCode {
  code: string;
  /** With its pictures and sounds it would have been too long. */
  without_media?: true;
}

/** Bytes of a conversation as a text. */
export const MAX_TRANSCRIPT_BYTES = 10 * 1024 * 1024;
/** Characters of its name. */
export const LONGEST_NAME = 150;

/** What "/conversations/import" tells of a text before it is imported. */
export interface TranscriptPreview {
  /** Turns. */
  count: number;
  /** Turns that lack one side. */
  partial: number;
  /** The first eight of them. */
  warnings: { round: number; missing: "玩家输入" | "AI 回复" }[];
  first: { query: string; answer: string };
}

/** An archived conversation in a list, without what it holds. */
export type ArchiveEntry = Omit<ArchiveItem, "snapshot" | "messages">;
