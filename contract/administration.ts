import type { SiteContact, SiteLook, Ticket } from "./online";

/**
 * What the site's keepers ask and are told, all of it under "/admin/". Times are unix seconds, and lists answer {items} where
 * nothing else is said. In figures of use, `c` counts calls, `p` points, `t` tokens.
 */

/** The answer of "/admin/stats". */
export interface SiteStats {
  users: number;
  apps: number;
  published: number;
  pending: number;
  messages: number;
}

/** What the site's models were asked. The answer of "/admin/api-stats", with one page of the latest calls. */
export interface ModelUse {
  /** Since midnight; `pt` and `ct` are the tokens of questions and answers. */
  today: { c: number; p: number; pt: number; ct: number };
  /** Since the beginning. */
  all: { c: number; p: number };
  /** The last day by the hour, 0 to 23; hours without a call are left out. */
  hourly: { h: number; p: number; c: number }[];
  byModel: { model: string; provider: string; c: number; p: number; t: number }[];
  /** `k` is what the kind is called. */
  byType: { k: string; c: number; p: number }[];
  byApp: { app_id: string; name: string; c: number; p: number }[];
  recent: CallEntry[];
  recentTotal: number;
}

export interface CallEntry {
  id: string;
  created_at: number;
  user_name: string;
  app_name: string;
  app_id: string;
  model: string;
  prompt_tokens: number;
  completion_tokens: number;
  points_cost: number;
}

/** "/admin/users" answers {items, total}. */
export interface KeptUser {
  id: string;
  name: string;
  email: string;
  avatar: string;
  /** May be below 0. */
  points: number;
  level: number;
  is_admin: boolean;
  is_minor: boolean;
  created_at: number;
  is_banned: boolean;
}

/** How many days a ban lasts; 0 is for ever. */
export const banDays = [1, 3, 30, 365, 3650, 0] as const;
export type BanDays = (typeof banDays)[number];

/** Who somebody says they are. "/admin/realname". */
export interface RealNameCase {
  /** The user's. */
  id: string;
  name: string;
  email: string;
  real_name: string;
  masked_id: string;
  real_verified: boolean;
}

export type ReportKind = "app" | "forum" | "comment" | "archive";
export type ReportTab = "pending" | "processed";

/** "/admin/reports" answers {items, total, page, totals}: `totals` counts both tabs. */
export interface ReportEntry {
  id: string;
  target_type: ReportKind;
  target_id: string;
  /** Whom the report is about. */
  user_id: string;
  /** The name of who reports. */
  reporter: string;
  reason: string;
  detail: string;
  created_at: number;
  author_name: string;
  /** What the reported thing is called. */
  archive_title: string;
  /** Confirmed within a week, of its author. */
  violations_7d: number;
  reached_ban: boolean;
  status: "pending" | "confirmed" | "processed";
}

export type ReportAction = "confirm" | "ban_user" | "pass_archive" | "delete_archive";

/** The answer of "/admin/reports/archive". */
export interface ReportedArchive {
  archive: { id: string; title: string; blocked: boolean };
  author_name: string;
  messages: { created_at: number; model: string; query: string; answer: string; points_cost: number }[];
}

/** Somebody who may be banned for what they have done. "/admin/violations". */
export interface Violator {
  user_id: string;
  user_name: string;
  /** Confirmed violations within a week. */
  c: number;
  last_at: number;
}

/** "/admin/models" answers {models}. */
export interface KeptModel {
  id: string;
  label: string;
  model: string;
  provider: string;
  unit?: "tokens" | "char" | "image";
  /** Points for one unit; for tokens, for 1,000 of them. */
  price: number;
  is_recommend: boolean;
  /** Absent, it is. */
  is_enabled?: boolean;
  is_stable: boolean;
}

/** What somebody's service offers. "/admin/models/scan" answers {items, service, total}. */
export interface FoundModel {
  model: string;
  label: string;
  /** Under which the service remembers the address and the key. */
  scan_id: string;
}

/** A voice that a reader has had made. "/admin/voices". */
export interface KeptVoice {
  voice_id: string;
  /** Empty when the account is gone. */
  user_name: string;
  kind: "clone" | "design";
  charged: boolean;
  prompt: string;
  created_at: number;
  preview_url: string;
}

/** The answer of "/admin/ui"; a change sends the same. */
export interface KeptLook {
  ui: SiteLook;
  contact: SiteContact;
  /** Addresses of other servers. */
  peers: string[];
}

/** "/admin/feedback". */
export interface KeptTicket extends Ticket {
  user_name: string;
}

/** The picks of a week: the answer of "/admin/weekly". */
export interface WeeklyRecord {
  /** Its Monday. */
  week: string;
  currentWeek: string;
  app_ids: string[];
  apps: PickedWorld[];
  note: string;
  /** Absent for a week that was never saved. */
  updated_at?: number;
  updated_by?: string;
}

export interface PickedWorld {
  id: string;
  name: string;
  cover: string;
  /** It has been deleted. */
  missing: boolean;
}

export const MOST_PICKS = 6;

/** "/admin/review" answers {apps, total}. */
export interface ReviewEntry {
  id: string;
  name: string;
  /** "pending" and "published" can be decided on. */
  status: string;
  author_name: string;
  summary: string;
  review_revision_id: string;
}

/** Of why a world is sent back or taken down, in characters. */
export const LONGEST_REASON = 500;

/** A work as its author has written it: the answer of "/admin/review/app". */
export interface InspectedWork {
  app: {
    name: string;
    status: string;
    audience: string;
    age_rating: number | string;
    lang: string;
    summary: string;
    description: string;
    play_count: number;
    like_count: number;
    show_in_ranking: 0 | 1;
  };
  config: Record<string, unknown>;
  /** The same, with its lists as lists. */
  parsed: Record<string, unknown>;
  author_name: string;
  tags: string[];
}
