import type { WorldHit } from "./library";
import type { WorkConfig } from "./site-config";

/** What the pages of guest windows and the local service say to each other about playing. */

/** A work as the play page shows it. */
export interface WorldApp {
  id: string;
  name: string;
  summary: string;
  description: string;
  cover: string;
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
  is_deleted: 0;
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
  suggested_questions: string[];
  bg_image: string;
  bg_mobile: string;
  workflow_billing: { enabled: boolean; extra_steps: number; covered_by_free_reply: false };
  /** Only in the answer for a conversation. */
  memory_enabled?: boolean;
}

export interface ConfigAnswer {
  config: PlayConfig;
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
  points_cost: 0;
  input_cost: 0;
  output_cost: 0;
  truncated: 0;
  refunded: 0;
  request_id?: string;
  edited?: boolean;
  refreshable?: boolean;
  illustrations?: { id: string; name: string }[];
  /** Id of the picture that lies behind the story from here on. */
  backdrop?: string;
}

/** The body of "/apps/chat-messages". */
export interface ChatTurnRequest {
  app_id?: string;
  expected_app_id?: string;
  preview?: "draft";
  conversation_id: string;
  query?: string;
  inputs?: Record<string, unknown>;
  images?: string[];
  /** A send that is repeated under its id is answered with what the first one made. */
  request_id?: string;
  regenerate?: boolean;
  /** The reply to regenerate. */
  message_id?: string;
  /** Id of a model connection. */
  byok_id?: string;
  /** Name of a model or id of a connection; absent, the settings decide. */
  model?: string;
  provider?: string;
  params?: Record<string, number>;
  memory_rounds?: number;
  memory_boost?: boolean;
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
  cost: 0;
  total_cost: 0;
  input_cost: 0;
  output_cost: 0;
  free: true;
  reply_free: true;
  truncated: 0;
  suggested_questions?: string[];
}

export type RefreshStatus =
  "generated" | "same_result" | "authored_variant" | "authored_restored" | "authored_unchanged";

export interface RefreshEnd extends TurnEnd {
  refresh_status: RefreshStatus;
  refresh_meta: { world_hits: WorldHit[]; model: string; inputs: Record<string, string> };
}

export interface FailedEnd {
  answer: "";
  finish_reason: "error";
  err_msg: string;
}
