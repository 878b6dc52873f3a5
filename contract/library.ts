import type { UnsentLine } from "./unsent-line";

/** The library: the one persistent record that the main window holds in memory and the host writes. */
export interface Library {
  books: Book[];
  saves: Save[];
  bonds: Bond[];
  drafts: Draft[];
  office: OfficeStore;
  settings: Settings;
}

export type FlagValue = string | number | boolean | null;
export type Flags = Record<string, FlagValue>;

/** One flag key, a list of flag keys, or the exact values that flags must have. */
export type Requirement = string | string[] | Flags | null;

/** Flags to switch on, the two-part form, or (in older books) a flat map of values to set. */
export type Effects = string[] | { set?: Flags; add?: Record<string, number> } | Flags | null;

export type SceneMode = "choice" | "free" | "mixed";

export interface Choice {
  label: string;
  /** Id of the node that the choice leads to. */
  to: string;
  requires?: Requirement;
  effects?: Effects;
}

export interface StoryNode {
  id: string;
  title: string;
  text: string;
  /** Ids of the characters met here. */
  encounters?: string[];
  ending?: boolean;
  /** Ids of assets shown with the text. */
  media?: string[];
  /** A scene mode, or (read tolerantly, never written) a record that holds one. */
  narration?: string | { mode?: string };
  choices: Choice[];
}

export interface Character {
  id: string;
  name: string;
  description?: string;
  avatar?: string;
  aliases?: string[] | null;
  /** What the player and the character went through together. */
  shared?: string;
  identity?: string;
  /** Facts for the narrator only. */
  hidden?: string;
  voiceURI?: string;
}

export interface Asset {
  id: string;
  name: string;
  type: string;
  /** A data address, or a path of a shipped medium. */
  data: string;
}

export interface WorldEntry {
  id: string;
  name: string;
  text: string;
  aliases?: string[];
  /** Without keywords the entry always matches. */
  keywords?: string[];
  /** A note for the narrator only. */
  hidden?: string;
  priority?: number;
  visibility?: "public" | "narrator" | "private";
  requires?: Flags;
  refs?: string[];
}

export interface Opening {
  nodeId: string;
  label: string;
}

/** One row of the form in which a player says who they are. */
export interface IdentityField {
  id: string;
  label: string;
  options?: string[];
  required?: boolean;
  sourceKey?: string;
  defaultValue?: string;
}

/** A filled row of that form, kept with the save. */
export interface IdentityValue {
  id?: string;
  label: string;
  value: string;
}

export interface Panel {
  title: string;
  items: { key: string; label: string }[];
}

export interface Narration {
  mode?: SceneMode;
  perspective?: string;
  style?: string;
  structure?: string;
  /** Turns that the prompt looks back on. */
  memoryBudget?: number;
}

export interface PublishedMod {
  id: string;
  name: string;
  content: string;
  css: string;
  is_public?: boolean | number;
  creator_name?: string;
  created_at?: string | number;
}

/** The web studio's settings of a book, as whoever wrote them left them; `WorkConfig` is their exact form. */
export type SiteConfig = Record<string, unknown>;

export interface Book {
  id: string;
  version: string | number;
  title: string;
  author?: string;
  summary?: string;
  cover?: string;
  tags?: string[];
  /** Id of the opening node, or a text that stands before the first narration. */
  opening?: string;
  /** Jacket style of the sample worlds. */
  art?: string;
  playerIdentity?: string;
  nodes: StoryNode[];
  characters: Character[];
  assets?: Asset[];

  openingMode?: "fixed" | "select" | "random";
  openings?: Opening[];
  identityFields?: IdentityField[];
  worldEntries?: WorldEntry[];
  panels?: Panel[];
  /** Display names of flags. */
  flagLabels?: Record<string, string>;
  suggestedActions?: string[];
  /** Names of the models that the author lets continue the story; none means all. */
  allowedModels?: string[];
  narration?: Narration;
  theme?: "inherit" | "paper" | "night";
  catalogKind?: "world" | "character";
  language?: string;
  instructions?: string;
  releaseNotes?: string;
  licenseNotes?: string;
  allowRemix?: boolean;
  /** Ids of assets. */
  sceneArt?: string;
  sceneArtMobile?: string;
  motionCover?: string;
  /** Id of an asset. */
  bgm?: string;
  publishedMods?: PublishedMod[];
  /** The work that an imported book was made from. */
  source?: { id: string; title: string; author?: string; version?: string | number };
  siteConfig?: SiteConfig;
}

export interface Turn {
  id: string;
  nodeId: string;
  title: string;
  /** What the player did to get here; empty for the opening. */
  action: string;
  text: string;
  flags: Flags;
  /** Ids of the characters met in this turn. */
  encounters: string[];
  kind: "story" | "model" | "handwritten" | "manual" | "import" | "pending";
  /** ISO 8601, UTC. */
  createdAt: string;
  /** The service ended the model's reply before it was finished. */
  truncated?: boolean;
  /** Present when the save's relationship switch was off. */
  relationshipTracking?: false;
  /** What a model read from the turn. */
  relationshipEvents?: RelationshipEvent[];
  // written by conversational play
  /** The player's text as sent, where `action` holds what it stands for. */
  replicaQuery?: string;
  /** Who the player was when the turn was made: values by identity field, and the identity itself. */
  replicaInputs?: Record<string, string>;
  replicaIdentity?: string;
  replicaImages?: string[];
  replicaHits?: WorldHit[];
  /** Name of the model that wrote the reply; empty for an author's. */
  replicaModel?: string;
  /** Id of the request that made the turn, so that a repeated one makes no second. */
  replicaRequest?: string;
  replicaRefreshRequest?: string;
  replicaRefreshStatus?: RefreshStatus;
  replicaEditedQuery?: boolean;
  replicaEditedAnswer?: boolean;
  replicaHideQuery?: boolean;
  replicaHideAnswer?: boolean;
  /** The turn came from a transcript and is shown exactly as it stands there. */
  replicaExactTranscript?: boolean;
  replyMedia?: ReplyMedia[];
}

/** What came of writing a reply anew: by a model, or between the author's own tellings. */
export type RefreshStatus =
  "generated" | "same_result" | "authored_variant" | "authored_restored" | "authored_unchanged";

/** Who did what to whom, with the sentence that shows it. */
export interface RelationshipEvent {
  source: string;
  target: string;
  label: string;
  evidence: string;
  storyTime: string;
}

/** An entry of the world book that a turn called up. */
export interface WorldHit {
  name: string;
  content: string;
}

export interface ReplyMedia {
  /** Id of the request that made or imported it. */
  id: string;
  kind: "image" | "audio";
  type: string;
  /** A data address or, once stored, its path. */
  url: string;
  name: string;
  createdAt?: string;
  /** What it was made from; absent for an import. */
  settings?: Record<string, unknown>;
  /** The player placed the picture as an illustration. */
  illustration?: boolean;
  backdrop?: boolean;
}

export interface Checkpoint {
  id: string;
  turnId: string;
  name: string;
}

export interface Save {
  id: string;
  bookId: string;
  version: string | number;
  /** The save's own copy: later edits on the shelf never reach a running story. */
  book: Book;
  name: string;
  identity: string;
  identityFields?: IdentityValue[];
  createdAt: string;
  updatedAt: string;
  /** Never empty, only ever appended to. */
  turns: Turn[];
  checkpoints: Checkpoint[];
  /** The action being typed. */
  input?: string;
  /** Where a branch was forked from, and the name of that save then. */
  parent?: { saveId: string; turnId: string; name: string };
  archived?: boolean;
  /** People whom the reader registered in this save. */
  localCharacters?: Character[];
  /** By "opening", or a turn id, ":" and the widget's place in the reply; in conversational play by message id. */
  widgetStates?: Record<string, unknown>;
  /** A reply that the model has not finished. */
  responseDraft?: { turnId: string; action: string; text: string };
  /** What the player is writing by hand as the outcome of an action. */
  handwritten?: { action: string; text: string };
  /** Model parameters of this save. */
  playOptions?: Record<string, unknown>;
  // written by conversational play
  /** False until the first turn, while the author's form is still open. */
  replicaIntro?: boolean;
  /** What is typed in conversational play and not sent yet; `input` is that of the reader. */
  replicaLines?: UnsentLine[];
  /** The same in earlier versions, which kept one text for all pages. */
  replicaInput?: string;
  /** The author's form has been filled in or passed over. The first turn still takes its answers. */
  replicaIntroPassed?: boolean;
  /** The greeting in place of the opening's text. Empty: none is shown. Absent: the opening's text is shown. */
  replicaOpening?: string;
  /** Name of the model that wrote the latest reply. */
  replicaModel?: string;
  /** Deleted by the player: archived too, and never shown in conversational play again. */
  replicaDeleted?: boolean;
  /** In a draft's preview: the version of the draft, and the work as it then was. */
  replicaPreviewVersion?: number;
  replicaPreviewApp?: unknown;
  /** Requests that made the save, so that a repeated one makes no second. */
  replicaTxtImport?: string;
  replicaArchiveImport?: { id: string; request: string };
  replicaMemory?: MemoryRecord;
  /** The memory as it was before the last turn was recorded into it. */
  replicaMemoryAnchor?: { turnId: string; base: MemoryRecord; revision: number } | null;
}

/** What a save remembers of itself; its fields belong to the memory module. */
export type MemoryRecord = Record<string, unknown>;

export interface BondMemory {
  id: string;
  text: string;
  pinned?: boolean;
  /** Where it came from, in words that the user reads. */
  source?: string;
  turnId?: string;
  /** Where in the story that is, in words. */
  scene?: string;
  /** When the scene was played, or the user wrote this by hand: ISO 8601, UTC. Absent in older memories. */
  at?: string;
  excerpt?: string;
  /** The message that it was kept from, and stands for. */
  messageId?: string;
  /** The memory's text is no longer the message's or the scene's, which then stays out of what the model is told. */
  corrected?: boolean;
  /** The user keeps it out of what the model is told. */
  excluded?: boolean;
}

export interface BondMessage {
  id: string;
  role: "user" | "assistant";
  text: string;
  /** ISO 8601, UTC. */
  at?: string;
  kind?: "model" | "handwritten" | "authored" | "letter";
  /** The user keeps it out of what the model is told. */
  excluded?: boolean;
}

/** When somebody writes by themselves. */
export interface LetterSchedule {
  enabled: boolean;
  /** Between two letters. */
  days: number;
  /** Local hours between which nothing comes; none when they are equal. */
  quietStart: number;
  quietEnd: number;
  /** Letters of one calendar month. */
  limit: number;
  /** Of one letter, at most. */
  tokens: number;
  /** Milliseconds; before it nothing comes. */
  next?: number;
  /** The month that `used` counts, as "2026-7". */
  period?: string;
  used?: number;
}

export interface Bond {
  id: string;
  saveId: string;
  bookId: string;
  version: string | number;
  title: string;
  saveName: string;
  identity: string;
  character: Character;
  inviteTurn?: string;
  inviteTitle?: string;
  /** In which the story is told. Older bonds don't say it. */
  language?: string;
  /** What a character card's world book says. Older bonds don't have it. */
  world?: string;
  identityFields?: IdentityValue[];
  origin: { turnId: string; title: string; encounter: string; excerpt?: string };
  memories: BondMemory[];
  messages: BondMessage[];
  /** The letter being written. */
  draft?: string;
  /** What had come of a reply that was broken off. */
  replyDraft?: string;
  createdAt?: string;
  updatedAt: string;
  archived?: boolean;
  pinned?: boolean;
  nickname?: string;
  /** A data address; without one the character's own is shown. */
  avatar?: string;
  /** Their looks, in the words that the portrait was taken with. */
  appearance?: string;
  /** How replies are heard in a voice call. */
  speechMode?: "auto" | "system" | "text";
  synthesisVoice?: string;
  mail?: LetterSchedule;
  /** The figure's order at the outside service. */
  meshTask?: FigureTask;
  cardDraftId?: string;
}

/** A figure that a service is making. */
export interface FigureTask {
  task: string;
  status: "PENDING" | "IN_PROGRESS" | "SUCCEEDED" | "FAILED" | "CANCELED";
  /** 0 to 100. */
  progress: number;
}

export interface Draft {
  /** The same as the book's. */
  id: string;
  updatedAt: string;
  mode: "simple" | "advanced";
  book: Book;
  /** A restore point of the book. */
  checkpoint?: Book;
  testSession?: Save;
  /** The conversations of its private preview. */
  replicaPreviewSaves?: Save[];
  /** The studio has made or opened the work. */
  replicaStudio?: StudioRecord;
  /** The people of its scenes, as they are in that preview. */
  sceneCharacters?: ScenePerson[];
  [field: string]: unknown;
}

/** What the studio keeps of a work beside its book. Times are unix seconds. */
export interface StudioRecord {
  createdAt?: number;
  /** Rises with every change of what the studio shows; 1 when absent. */
  version?: number;
  /** The version last put onto the shelf. */
  publishedVersion?: number | null;
  scheduled?: StudioJob | null;
  lastRevisionId?: string;
  /** Versions of the book that this draft has put onto the shelf. */
  releases?: string[];
  /** Made from a book of the shelf. */
  shelfBacked?: boolean;
  /** The book from which the draft was made had no site configuration. */
  nativeGraph?: boolean;
  /** The work may be published with a main prompt of any length. */
  allowShortPrompt?: boolean;
  tipGoal?: number;
  mods?: PublishedMod[];
}

/** A publication that waits for its time. */
export interface StudioJob {
  id: string;
  /** Of the draft. */
  version: number;
  /** As it will stand on the shelf. */
  book: Book;
  /** 0: now. */
  at: number;
}

/** Who is on stage, for pictures of a scene. */
export interface ScenePerson {
  name: string;
  appearance: string;
}

/** What conversational play keeps for a book. */
export interface PlayRecord {
  archives: ArchiveItem[];
  /** 1 to 10; 0 for none. */
  rating: number;
  sceneCharacters?: ScenePerson[];
}

/** A copy of a conversation that the player put aside. */
export interface ArchiveItem {
  id: string;
  app_id: string;
  /** The save that it was made from. */
  conversation_id: string;
  title: string;
  /** Unix seconds. */
  created_at: number;
  author_name: string;
  views: number;
  like_count: 0 | 1;
  char_card: 0;
  source_type: "interactive";
  snapshot?: Save;
  /** In place of a snapshot, in archives from elsewhere. */
  messages?: { query?: string; answer?: string }[];
}

/** The office as it is stored; the shell creates it empty. Its page works with the exact records of `Office`. */
export interface OfficeStore {
  appointments?: Record<string, unknown>[];
  spaces?: Record<string, unknown>[];
  tasks?: Record<string, unknown>[];
  bots?: Record<string, unknown>[];
  plugins?: Record<string, unknown>[];
  flows?: Record<string, unknown>[];
  schedules?: Record<string, unknown>[];
  [field: string]: unknown;
}

export type Protocol = "openai" | "anthropic" | "gemini";
export type Currency = "CNY" | "USD" | "EUR";

export interface ModelConnection {
  id: string;
  name: string;
  /** Normalised. */
  baseUrl: string;
  model: string;
  /** Absent means "openai". */
  protocol?: Protocol;
  /** Whose service it is; connections made in the settings don't say. */
  provider?: string;
  /** A key is stored; the host refreshes it at every load. */
  hasKey?: boolean;
  /** Per million tokens. */
  inputPrice?: number | null;
  outputPrice?: number | null;
  currency?: Currency;
  /** Ask the service for its usage at the end of a stream. */
  streamUsage?: boolean;
}

export type MediaModelKind = "image" | "audio" | "transcription";

export interface UsageRecord {
  /** End of the call, ISO 8601. */
  time: string;
  group: string;
  model: string;
  ms: number;
  input: number | null;
  output: number | null;
  estimate?: number | null;
  currency?: Currency;
  /** Absent when the call succeeded. */
  status?: "cancelled" | "failed";
}

export interface UnsentEntry {
  text: string;
  /** What stood in the field before. */
  over: string;
}

export interface Settings {
  connections: ModelConnection[];
  /** Route group to connection id; empty means the first connection. */
  routes: Record<string, string>;
  mediaModels?: Partial<Record<MediaModelKind, { connectionId?: string; model?: string }>>;
  /** A language's own name, or empty. */
  generationLanguage: string;
  usage: UsageRecord[];
  /** The code of one of `uiLanguages`, and "zh" for Chinese. */
  uiLanguage: string;
  /** Per cent. */
  fontScale: number;
  reduceMotion: boolean;
  highContrast?: boolean;
  muted?: boolean;
  autoBackup: boolean;
  lastPage?: string;
  appVersion?: string;
  siteCatalogRevision?: string;
  companionBondId?: string;
  /** What was typed into dialogs that were closed before it was taken: by record and form, then by field. */
  unsentEntries?: Record<string, Record<string, UnsentEntry>>;
  /** The draft that the creation page opens. */
  authorEditor?: { draftId: string; tab?: string; node?: string };
  /** Reading preferences and shelf marks, by book id. */
  worldLibrary?: Record<string, Record<string, unknown>>;
  /** By "book:" and the encoded id of the book. */
  replicaPlayRecords?: Record<string, PlayRecord>;
  /** Novels made from saves; their form belongs to the manuscript module. */
  novelManuscripts?: unknown;
  /** Other modules keep records of their own here. */
  [field: string]: unknown;
}

/** As they stand until somebody changes them. */
export const firstSettings = (): Settings => ({
  connections: [],
  routes: {},
  reduceMotion: false,
  fontScale: 100,
  autoBackup: true,
  uiLanguage: "zh",
  generationLanguage: "",
  usage: [],
});

/** What every window follows. */
export const appearanceOf = ({ reduceMotion, highContrast, muted }: Settings) => ({
  reduceMotion: !!reduceMotion,
  highContrast: !!highContrast,
  muted: !!muted,
});
export type Appearance = ReturnType<typeof appearanceOf>;
