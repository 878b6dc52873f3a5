import type { JacketStyle } from "./play";
import type { WorkConfig } from "./site-config";

/**
 * What the studio's pages and the service that answers them say to each other about writing worlds. Times are unix seconds.
 * Pictures and sounds are addresses that the page can load and send back (see `storedMediumPath`); a file that leaves
 * this machine needs them whole, which `withEmbeddedMedia` of the site's core does.
 */

/** A main prompt of fewer characters is too short for a work that needs one. */
export const SHORTEST_PROMPT = 20;

/** A work as the studio shows it. */
export interface StudioApp {
  /** The id in the studio's addresses. */
  id: string;
  creator_id: string;
  name: string;
  summary: string;
  description: string;
  author: string;
  /** The work stands on the shelf and was never written here, so the shelf manages it. */
  shelf_backed: boolean;
  on_shelf: boolean;
  /** Title of the version on the shelf, empty when there is none. */
  shelf_title: string;
  /** The chapter editor has something to show. */
  has_story_nodes: boolean;
  /** Publishing needs a main prompt of some length. */
  requires_prompt: boolean;
  mode: WorkMode;
  char_card: 0 | 1;
  /** Of the person on a card, as in `NewWork`. */
  char_name?: string;
  initial_memory?: string;
  /** A picture or a video. */
  cover: string;
  lang: string;
  audience: string;
  collection: string;
  is_anonymous: 0 | 1;
  disable_css_mod: 0 | 1;
  /** 0 to 3. */
  mod_permission: number;
  tags: StudioTag[];
  tip_goal: number;
  age_rating: number;
  /** Rises with every save that changes the work. */
  draft_version: number;
  published_version: number | null;
  /** Of the current draft version. */
  status: WorkStatus;
  /** Of the work, whichever version is out. */
  public_status: "published" | "draft";
  pending_version: number | null;
  review_revision_id: string | null;
  review_note: string;
  /** 0 when no publication is booked. */
  scheduled_at: number;
  scheduled_revision_id: string | null;
  /** 0 when unknown. */
  created_at: number;
  updated_at: number;
  /** Saves of the work, and the player's actions in them. */
  play_count: number;
  message_count: number;
}

export type WorkMode = "advanced" | "chat";
/** Only where works are reviewed there are those that wait for it, and those that were refused. */
export type WorkStatus = "draft" | "pending" | "rejected" | "approved_scheduled" | "published";

export interface StudioTag {
  id: string;
  name: string;
  group_id: string;
}

/** "/explore/tag-groups" answers {items}. */
export interface TagGroup {
  id: string;
  name: string;
  children: StudioTag[];
}

/** These lists are always there, also when the work has nothing in them. */
export type StudioList =
  | "world_book"
  | "regex_replaces"
  | "pre_chat_form"
  | "suggested_questions"
  | "workflow"
  | "knowledge_base"
  | "banned_words"
  | "quick_commands"
  | "preset_chats"
  | "cg_images";

export type StudioConfig = WorkConfig &
  Required<Pick<WorkConfig, StudioList | "completion_params" | "memory_limit" | "memory_type" | "preset_type">>;

/** The answer of "/my/apps/<id>", to opening and to saving. */
export interface DraftView {
  app: StudioApp;
  config: StudioConfig;
}

/** "/my/apps" answers {apps}, newest first. */
export interface CatalogueWork extends StudioApp {
  /** The book's picture, when it has one. */
  jacket_poster: string;
  /** What it wears where it has no picture. */
  jacket: JacketStyle;
}

/** The body of POST "/my/apps"; the answer has id, name and mode. */
export interface NewWork {
  name?: string;
  mode?: WorkMode;
  char_card?: boolean | 0 | 1;
  audience?: string;
  char_avatar?: string;
  char_voice_id?: string;
  /** Of the person on a card, who is called like the card when it is absent. */
  char_name?: string;
  /** What the person remembers of the first meeting. */
  initial_memory?: string;
  /** The text of a world-book file, from which the work goes on. Everything else is then said in there. */
  world_package?: string;
}

/** The body of PUT "/my/apps/<id>". What is absent stays as it is. */
export interface WorkChange {
  name?: string;
  summary?: string;
  description?: string;
  cover?: string;
  lang?: string;
  audience?: string;
  collection?: string;
  is_anonymous?: boolean | 0 | 1;
  disable_css_mod?: boolean | 0 | 1;
  mod_permission?: number;
  /** Only to make sure of the kind, which can't change. */
  char_card?: boolean | 0 | 1;
  /** The first ten that are known. */
  tag_ids?: string[];
  /** The names of all tags of a work that comes from a file. Nobody needs to know them, and its texts may be longer. */
  tags?: string[];
  tip_goal?: number;
  config?: WorkConfig;
  /** The draft version that the page has changed; another one's work isn't overwritten. */
  expected_version?: number;
}

/** The body of "/my/apps/<id>/publish". */
export interface PublishRequest {
  version?: number;
  /** 0 or absent: now. */
  scheduled_at?: number;
}

export interface PublishAnswer {
  app: StudioApp;
  status: Exclude<WorkStatus, "draft">;
  version: number;
  revision_id: string;
  scheduled_at: number;
}

/** The answer of "/my/apps/<id>/world-package": a file for the author to keep. */
export interface WorldPackage {
  name: string;
  text: string;
}

/** "/my/apps/<id>/stats" answers {days}, the newest first. */
export interface PlayDay {
  /** YYYY-MM-DD. */
  d: string;
  cnt: number;
  cost: number;
}

// writing with a model's help

export type AssistField =
  | "name"
  | "summary"
  | "description"
  | "pre_prompt"
  | "opening"
  | "suggested"
  | "world"
  | "pre_text"
  | "post_text"
  | "form";

interface AssistRequest {
  field: AssistField | "all";
  /** The work's id in the studio's addresses. The model is told of the people in it, whom the page doesn't know. */
  app_id?: string;
  /** Of the work, only members named after fields, and `lang`, `knowledge` and `form_html`, reach the model. */
  current?: Record<string, unknown>;
  context?: Record<string, unknown>;
  provider?: "byok";
  /** Id of a model connection. */
  byok_id?: string;
  /** Name of a model or id of a connection; absent, the settings decide. */
  model?: string;
  model_name?: string;
}

/** The body of "/studio/ai-fill". */
export interface FillRequest extends AssistRequest {
  /** 1 to 1200 characters. */
  info: string;
}

export type FillAnswer = ({ field: "all"; payload: FilledFields } | { field: AssistField; value: unknown }) & {
  /** Why the model has written less than it was asked for. */
  notice?: string;
};

export interface FilledFields {
  name?: string;
  summary?: string;
  description?: string;
  pre_prompt?: string;
  pre_text?: string;
  post_text?: string;
  opening?: string;
  suggested?: string[];
  world?: SuggestedEntry[] | string;
}

export interface SuggestedEntry {
  name: string;
  keywords: string;
  content: string;
}

/** So many characters of what an author says at once are read. */
export const LONGEST_WISH = 3000;

/** The body of "/studio/ai-chat". */
export interface AssistChatRequest extends AssistRequest {
  history: { role: "user" | "assistant"; content: string }[];
}

export interface AssistChatAnswer {
  reply: string;
  /** By the names that the configuration and the work use, such as `opening_statement`, `suggested_questions`, `world`. */
  update: Record<string, unknown>;
}

// trying a turn

/** The body of "/my/apps/<id>/preview", whose answer is streamed. */
export interface PreviewRequest {
  test_message: string;
  inputs?: Record<string, unknown>;
  params?: Record<string, number>;
  model_name?: string;
  byok_id?: string;
}

/** The relay's own "error", for a request that has failed as a whole, has `msg` too. */
export type PreviewEvent =
  | { event: "text"; data: { delta: string } }
  | { event: "error"; data: { msg: string } }
  | { event: "stopped"; data: object }
  | { event: "done"; data: { len: number } };

// pictures and voices

/** The body of "/upload" and "/uploads/image": a data address, or a form with the file itself. */
export interface UploadRequest {
  data_url?: string;
  file?: { name: string; data: string };
  name?: string;
}

export interface UploadAnswer {
  url: string;
  kind: "image" | "audio" | "video";
}

/** "/image/library" answers {items}; a POST with an id takes that one away. */
export interface LibraryImage {
  id: string;
  url: string;
  prompt: string;
  model: string;
  cost: number;
  /** For people, such as "42 KiB". */
  size: string;
  created_at: number;
}

/** "/my/voices" answers {items}. */
export interface StudioVoice {
  voice_id: string;
  name: string;
  kind: string;
  lang: string;
  trial_url: string;
  created_at: number;
}

/** Characters of the texts in an encounter. */
export const longestEncounter = { title: 50, name: 40, description: 500, opening: 2000, label: 80, text: 2000 };

/** The body of "/my/encounter-template"; the answer has the new draft's id. */
export interface EncounterForm {
  title: string;
  name: string;
  description: string;
  opening: string;
  branches: { label: string; text: string }[];
}
