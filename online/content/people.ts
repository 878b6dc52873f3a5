import type { SiteUser, UserSettings } from "../../contract/online";

/**
 * Everybody who has an account, the accounts to sign in with first. Others find them as authors, in comments, rooms and
 * posts, always by `id`: a short text without ":" that never changes.
 *
 * Only `id` and `name` (2 to 20 characters) are needed. Without `password` nobody can sign in as them. The level follows
 * from `exp`: 11 begins at 1,000, 21 at 3,000, 31 at 7,000, 41 at 15,000, 45 at 21,400, 62 at 69,400.
 */
export interface PersonContent extends Partial<Omit<SiteUser, "level" | "id" | "name">> {
  id: string;
  name: string;
  email?: string;
  password?: string;
  bio?: string;
  gender?: 0 | 1 | 2;
  /** How long ago they registered. */
  daysHere?: number;
  /** For ever, or for so many days from the start. */
  ban?: { days?: number };
  settings?: Partial<UserSettings>;
  /** Ids of others. Friends know each other on both sides. */
  following?: string[];
  friends?: string[];
  blocked?: string[];
}

const password = "lantingxiyu";

export const people: PersonContent[] = [
  {
    id: "admin",
    name: "守灯人",
    email: "admin@example.com",
    password,
    is_admin: true,
    exp: 70_000,
    points: 100_000,
    title_key: "t7",
    frame_key: "f7",
    name_effect: "fx_6",
    bio: "灯亮着，就有人回来。",
    daysHere: 900,
  },
  {
    id: "reader",
    name: "林舟",
    email: "reader@example.com",
    password,
    exp: 22_000,
    points: 8640,
    stardust: 26,
    shells: 12,
    fym: 3500,
    title_key: "t5",
    frame_key: "f5",
    name_effect: "fx_4",
    bio: "替人送信，也替人读信。",
    daysHere: 412,
    following: ["wenzhou", "shenzhao"],
  },
  { id: "new", name: "初来的人", email: "new@example.com", password, points: 1000 },
  { id: "banned", name: "停在岸上的人", email: "banned@example.com", password, ban: {}, daysHere: 120 },
  { id: "wenzhou", name: "闻舟", exp: 16_200, title_key: "t5", bio: "北堤摆渡，不问去处。", daysHere: 530 },
  { id: "shenzhao", name: "沈昭", exp: 8100, title_key: "t4", bio: "只写没有发生过的天气。", daysHere: 341 },
  { id: "hexi", name: "何栖", exp: 3600, title_key: "t3", daysHere: 96 },
];
