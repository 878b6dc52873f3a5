import type { ModelOffer, PlayConfig, WorldApp } from "./play";

/**
 * What the pages of the browser edition and the online service say to each other beyond playing and writing worlds, which
 * `play.ts` and `studio.ts` describe. Times are unix seconds. Lists are always there, also when they are empty.
 */

/** The answer of "/auth/me"; signing in and registering give it with a token. */
export interface SiteUser {
  /** Equals `author_id`, `user_id` and `owner_id` elsewhere. */
  id: string;
  name: string;
  /** A picture's address, or a text that is shown as it is. Empty, the icon is drawn. */
  avatar: string;
  is_admin: boolean;
  is_minor: boolean;
  level: number;
  exp: number;
  points: number;
  stardust: number;
  shells: number;
  /** In thousandths. */
  fym: number;
  /** "t1" to "t10", "tshare". */
  title_key: string;
  /** "f1" to "f10", "fsuper", "fnoble". */
  frame_key: string;
  /** "fx_0" to "fx_9". */
  name_effect: string;
}

export interface SignedIn {
  token: string;
  user: SiteUser;
}

export interface Medal {
  medal_key: string;
  name: string;
  desc: string;
  /** 1 to 3: gold, silver, bronze. Above, it is plain. */
  def_level: number;
  worn: boolean;
}

/** "/user/profile" answers {profile}. */
export interface Profile {
  id: string;
  name: string;
  avatar: string;
  bio: string;
  email: string;
  /** 0 secret, 1 male, 2 female. */
  gender: number;
  is_minor: boolean;
  real_verified: boolean;
  has_realname: boolean;
  points: number;
  fans: number;
  following: number;
  app_count: number;
  medals: Medal[];
}

/** The answer of "/user/settings"; a change sends some of its members, and of `prefs` some keys. */
export interface UserSettings {
  /** 1 to 6. */
  font_size: number;
  gender_pref: number;
  accept_dm: boolean;
  hide_anonymous: boolean;
  prefs: Record<string, boolean>;
  blocked_notify_types: string[];
}

/** In lists of people. */
export interface Person {
  id: string;
  name: string;
  level: number;
  avatar: string;
}

/** "/system/announcements" answers {items}. */
export interface Announcement {
  id: string;
  title: string;
  content: string;
  is_important: boolean;
}

/** "/user/notifications" answers {items, unread}. */
export interface Notice {
  id: string;
  title: string;
  content: string;
  is_read: boolean;
  created_at: number;
}

/** What a notice is about, by the names with which a reader blocks them. */
export type NoticeKind =
  "tip" | "comment" | "mod_update" | "mod_comment" | "comment_reply" | "post_comment" | "referral" | "system";

/** Characters. */
export const longestTicket = { content: 2000, contact: 120 };

/** What somebody has written to the site's keepers. "/feedback" answers {items, total}. */
export interface Ticket {
  id: string;
  category: TicketCategory;
  content: string;
  contact: string;
  status: "pending" | "resolved" | "closed";
  /** Empty until it is answered. */
  reply: string;
  created_at: number;
}

export const ticketCategories = ["投诉", "建议", "其他"] as const;
export type TicketCategory = (typeof ticketCategories)[number];

/** What was played lately. "/experiences/recent" answers {items}. */
export interface Experience {
  id: string;
  mode: "chat" | "story";
  /** On this site. */
  url: string;
  title: string;
  detail: string;
}

/** What became of a request, by its `request_id`: the answer of "/operations/<request_id>". */
export interface Operation {
  state: "running" | "completed" | "interrupted";
  /** Of the request's own answer. */
  status: number;
  /** That answer's text: the events of a stream, or an envelope. */
  body: string;
}

/** A model that the reader has brought along. Its key never comes back. "/user/byok" answers {items, configured}. */
export interface ApiConfiguration {
  id: string;
  type: "text" | "image" | "tts";
  name: string;
  model: string;
  base_url: string;
  api_key_masked: string;
}

/** The answer of "/user/byok/test". */
export interface ModelHealth {
  health: "ok" | "failed";
  /** Why it failed. */
  hint: string;
  ms: number;
}

/** The answer of "/user/byok/models". */
export interface ModelList {
  /** Names of models by what they make: "text", "image", "tts" and others. */
  classified: Record<string, string[]>;
  total: number;
  hint: string;
}

/** "/system/models" answers {models}. */
export interface SiteModel extends Omit<ModelOffer, "price"> {
  /** Points for 1,000 tokens. */
  price: number;
  is_recommend: boolean;
}

// a reader's own records

/** Why somebody's points have changed. */
export type PointsSource = "register_gift" | "chat_cost" | "checkin" | "lottery" | "refund" | "referral" | "admin";

/** "/user/points-logs" answers {items}, the newest first. */
export interface PointsEntry {
  id: string;
  created_at: number;
  delta: number;
  source: PointsSource;
  balance_after: number;
}

/** What lies in a reader's bag: refresh_card, retroactive_sign, lottery_ticket, rebate_card. "/user/props" answers {items}. */
export interface Prop {
  prop_key: string;
  quantity: number;
}

/** What some of it costs in the shop for stardust. */
export const stardustPrices = { refresh_card: 2, retroactive_sign: 5, lottery_ticket: 3 } as const;

/** The answer of "/user/medals": every medal of the site, and the reader's own. */
export interface MedalWall {
  all: { key: string; name: string; desc: string }[];
  medals: { medal_key: string; worn: boolean }[];
}

/** The answer of "/user/referral". */
export interface Referral {
  /** Invited friends who have played. */
  qualified: number;
  /** Those who have registered. */
  referrees: number;
  /** The experience that they have brought. */
  rewards: number;
  milestones: Milestone[];
}

export interface Milestone {
  kind: "title_share" | "frame_super" | "frame_noble";
  /** Friends who have played. */
  need: number;
  awarded: boolean;
  /** What a title is called. */
  display: string;
}

/** "/user/exp-stat" answers {items}: the points spent on talking on each of the last 14 days, the newest first. */
export interface DaySpending {
  d: string;
  chat: number;
}

/** The answer of "/user/privileges". */
export interface Privileges {
  level: number;
  exp: number;
  /** The experience within the level, and what passes it. */
  cur: number;
  need: number;
  /** 9999 means no limit. */
  dailyPostLimit: number;
  postIntervalSec: number;
  canEditOwn: boolean;
  richTitle: boolean;
  customBio: boolean;
  /** Per cent. */
  expBoost: number;
}

/** The answer of "/user/decor". */
export interface Decor {
  titles: Ornament[];
  frames: Ornament[];
  title_key: string;
  frame_key: string;
  name_effect: string;
  /** Up to which the reader may choose, from 0. */
  tier: number;
}

export interface Ornament {
  key: string;
  /** Frames by level have none. */
  name: string;
  tier: number;
  /** It is had by inviting friends, whatever the level. */
  special: boolean;
}

// checking in every day

/** The answer of "/user/checkin/calendar". Days turn with universal time. */
export interface CheckinCalendar {
  /** "YYYY-MM". */
  month: string;
  /** "YYYY-MM-DD". */
  signed: string[];
  /** Days in a row, up to today or yesterday. */
  consecutive: number;
  can_today: boolean;
}

/** The answer of "POST /user/checkin". */
export interface Checkin {
  points: number;
  consecutive: number;
  /** Follows directly on the count of days. */
  extra: string;
}

/** "/user/lottery/probability" answers {prizes}. */
export interface Prize {
  key: string;
  name: string;
  /** Per cent. */
  probability: number;
}

/** The answer of "POST /user/lottery/draw". */
export interface Draw {
  prize: Pick<Prize, "key" | "name">;
  tickets_left: number;
}

// the look of the site

export type ThemeColours = Record<"primary" | "primary2" | "gold" | "sidebar" | "panel" | "text" | "text2", string>;

/** "/site/ui" answers {ui, contact}. Every member may be missing; pages have defaults for all. */
export interface SiteLook {
  title?: string;
  theme?: Partial<ThemeColours>;
  background?: { type?: "none" | "image" | "video"; url?: string };
  mascot?: { type?: "emoji" | "image" | "video"; url?: string; name?: string; greeting?: string };
  logo?: { type?: "text" | "image"; front?: string; back?: string; url?: string };
  favicon?: string;
  /** By navigation key. */
  icons?: Record<string, string>;
  iconImgs?: Record<string, string>;
  /** By tool key. */
  tools?: Record<string, string>;
  toolImgs?: Record<string, string>;
  mascots?: { url: string; name: string }[];
  extras?: {
    heroKicker?: string;
    heroTitle?: string;
    heroSub?: string;
    brandCaption?: string;
    footerLine?: string;
    starfield?: boolean;
    serifTitle?: boolean;
  };
  /** Filing numbers. */
  icp?: string;
  police?: string;
  licenses?: string;
}

export interface SiteContact {
  title?: string;
  qq?: string;
  wechat?: string;
  email?: string;
}

// worlds

/** A world in a list, such as {apps, total} of "/explore/search". What is anonymous names nobody, except to its author. */
export interface WorldSummary {
  id: string;
  name: string;
  summary: string;
  tags: { id: string; name: string }[];
  /** A picture or a video; empty, a painted scene stands in. */
  cover: string;
  /** Stands for a video until that plays. */
  jacket_poster?: string;
  is_anonymous: boolean;
  author_name?: string;
  creator?: { id: string; name: string };
  play_count: number;
  char_card: 0 | 1;
  source_type: "interactive" | "character";
  status: "published";
  rating_sum: number;
  rating_count: number;
}

/** The answer of "/apps/<id>": what the play page reads, and what only the site knows of the world. */
export interface SiteWorldAnswer {
  app: Omit<WorldApp, "creator" | "creator_name" | "author_name" | "rating_count" | "rating_sum"> &
    Pick<WorldSummary, "is_anonymous" | "author_name" | "creator" | "play_count" | "rating_sum" | "rating_count"> & {
      is_favorite: boolean;
      is_like: boolean;
      is_follow: boolean;
      fav_count: number;
    };
  cfg: PlayConfig;
  config: PlayConfig;
}

/** Somebody to talk with. "/characters" answers {items}. */
export interface SiteCharacter {
  id: string;
  name: string;
  summary: string;
  /** A picture's address or an emoji. */
  char_avatar: string;
  /** Empty, the first voice speaks. */
  char_voice_id: string;
  tags: string[];
  cover: string;
}

/** "/apps/comments" answers {items}. */
export interface WorldComment extends CommentReply {
  /** 0 for none, else 2 to 10. */
  rating: number;
  replies: CommentReply[];
}

export interface CommentReply {
  id: string;
  is_anonymous: boolean;
  /** Absent for what is anonymous, except to its author. */
  user_name?: string;
  created_at: number;
  content: string;
  can_delete: boolean;
}

/** The answer of "/apps/free-chat-info": today's free replies in this world and in all of them. */
export interface FreeReplies {
  level: number;
  per_app: number;
  used_app: number;
  daily_total: number;
  used_total: number;
  refresh_cards: number;
}

// rooms, forum, profiles

/** "/rooms" answers it. */
export interface RoomLists {
  publics: { id: string; name: string; msg_count: number }[];
  directs: { room_id: string; peer_id: string; peer_name: string }[];
}

/** In one message of a room. */
export const MOST_PICTURES = 4;

/** "/rooms/messages" answers {items}, oldest first. */
export interface RoomMessage {
  /** Counts upwards. */
  id: string;
  user_id: string;
  user_name: string;
  content: string;
  /** Addresses. */
  images: string[];
  created_at: number;
}

/** "/forum/sections" answers {items}. */
export interface ForumSection {
  id: string;
  name: string;
  count: number;
}

/** "/forum/posts" answers {items}. */
export interface ForumPost {
  id: string;
  title: string;
  section_name: string;
  author_name: string;
  author_effect: string;
  created_at: number;
  view_count: number;
  like_count: number;
  is_highlighted: boolean;
}

/** The answer of "/forum/posts/<id>", which counts as a visit. */
export interface OpenedPost {
  /** `view_count` is without this visit. */
  post: ForumPost & { content: string; author_id: string; revision: number };
  comments: { id: string; user_name: string; content: string }[];
}

/** Somebody as everybody sees them: the answer of "/user/public". */
export interface PublicProfile {
  profile: Pick<SiteUser, "name" | "avatar" | "name_effect" | "title_key" | "frame_key" | "level"> &
    Pick<Profile, "bio" | "following" | "fans"> & { is_followed: boolean };
  apps: WorldSummary[];
  medals: Pick<Medal, "medal_key" | "name">[];
}
