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
  /** The id of whoever invited them. */
  invitedBy?: string;
  /** The medals that they wear, by their keys in `medals.ts`. */
  medals?: string[];
  /** For ever, or for so many days from the start. */
  ban?: { days?: number };
  settings?: Partial<UserSettings>;
  /** Ids of others. Friends know each other on both sides. */
  following?: string[];
  friends?: string[];
  blocked?: string[];
  /** Ids of worlds. */
  favourites?: string[];
  likes?: string[];
}

const password = "lantingxiyu";

export const people: PersonContent[] = [
  {
    id: "admin",
    name: "守灯人",
    avatar: "/assets/avatars/admin.webp",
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
    medals: ["first-tide", "messenger"],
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
    following: ["xuwanzhou", "nanzhi", "shenyan"],
    friends: ["xuwanzhou", "acheng", "linxiaoman", "luyao", "tangli", "zhiliao"],
    blocked: ["moyu"],
    favourites: ["night-rain-lane", "umbrella-shop", "misprints", "beach-seven", "paper-lantern"],
    likes: ["mist-harbor", "night-rain-lane", "cat-postmaster", "umbrella-shop"],
  },
  { id: "new", name: "初来的人", email: "new@example.com", password, points: 1000 },
  {
    id: "banned",
    name: "停在岸上的人",
    email: "banned@example.com",
    password,
    ban: {},
    daysHere: 120,
    invitedBy: "reader",
  },

  // whose worlds and pages are worth a visit
  {
    id: "xuwanzhou",
    name: "许晚舟",
    avatar: "/assets/avatars/xuwanzhou.webp",
    exp: 33_400,
    points: 12_480,
    title_key: "t6",
    frame_key: "f6",
    name_effect: "fx_5",
    gender: 2,
    bio: "写慢一点的故事。\n六点十分的船，靠窗第二排。",
    medals: ["hundred-rivers", "old-friend", "writer"],
    daysHere: 720,
    following: ["nanzhi", "hedu", "linxiaoman", "reader"],
    favourites: ["star-terrace", "coral-surveyor", "count-the-trees", "unsent-star-map"],
    likes: ["star-terrace", "count-the-trees", "yesterday-radio", "storm-piano", "misprints"],
  },
  {
    id: "nanzhi",
    name: "南枝",
    avatar: "/assets/avatars/nanzhi.webp",
    exp: 41_000,
    points: 20_310,
    title_key: "t6",
    frame_key: "fnoble",
    name_effect: "fx_3",
    bio: "山上住过九年。养一只橘猫，听它的。",
    medals: ["hundred-rivers", "edge", "lamp-keeper"],
    daysHere: 810,
    following: ["xuwanzhou", "shenyan", "zhouji"],
    favourites: ["umbrella-shop", "evening-bell"],
    likes: ["sunset-ferry", "umbrella-shop", "evening-bell", "moon-tower"],
  },
  {
    id: "hedu",
    name: "何渡",
    avatar: "/assets/avatars/hedu.webp",
    exp: 24_600,
    points: 7300,
    title_key: "t5",
    frame_key: "f5",
    name_effect: "fx_4",
    gender: 1,
    bio: "画过十一年海图。现在只画没有的岛。",
    medals: ["writer", "old-friend"],
    daysHere: 655,
    following: ["xuwanzhou", "acheng"],
    favourites: ["mist-harbor", "sunset-ferry", "reed-crossing"],
    likes: ["sunset-ferry", "dragon-dentist"],
  },
  {
    id: "shenyan",
    name: "沈砚",
    avatar: "/assets/avatars/shenyan.webp",
    exp: 18_900,
    points: 9020,
    title_key: "t5",
    frame_key: "f4",
    name_effect: "fx_2",
    bio: "怪谈作者，怕黑。回复评论只在白天。",
    medals: ["writer", "hundred-rivers"],
    daysHere: 590,
    following: ["zhouji", "nanzhi"],
    favourites: ["row-seven", "shadow-cloakroom"],
    likes: ["row-seven", "shadow-cloakroom", "mist-harbor"],
  },
  {
    id: "linxiaoman",
    name: "林小满",
    avatar: "/assets/avatars/linxiaoman.webp",
    exp: 9400,
    points: 4150,
    title_key: "t4",
    frame_key: "fsuper",
    name_effect: "fx_3",
    gender: 2,
    bio: "会数到一千。果园的事归我管。",
    medals: ["morning-tide", "companion", "writer"],
    daysHere: 388,
    following: ["xuwanzhou", "reader", "tangli"],
    favourites: ["yesterday-radio", "cat-postmaster", "dragon-dentist"],
    likes: ["yesterday-radio", "cat-postmaster", "sunset-ferry"],
  },
  {
    id: "acheng",
    name: "阿澄",
    avatar: "/assets/avatars/acheng.webp",
    exp: 15_800,
    points: 5260,
    title_key: "tshare",
    frame_key: "f5",
    name_effect: "fx_4",
    bio: "负责好笑。不好笑的部分由将军（狗）负责。",
    medals: ["messenger", "writer", "old-friend"],
    daysHere: 501,
    following: ["hedu", "songjibai", "linxiaoman"],
    favourites: ["second-best", "tribulation-desk"],
    likes: ["second-best", "tribulation-desk", "clause-nine", "cat-postmaster"],
  },

  // authors
  {
    id: "atelier",
    name: "澜庭汐屿创作室",
    exp: 64_000,
    title_key: "t7",
    frame_key: "f7",
    bio: "三部样章，欢迎拆开了看。",
    daysHere: 900,
  },
  {
    id: "zhouji",
    name: "周既明",
    exp: 12_100,
    points: 3380,
    title_key: "t4",
    bio: "说书的，兼修旧地图。",
    daysHere: 470,
  },
  {
    id: "songjibai",
    name: "宋既白",
    avatar: "/assets/avatars/songjibai.webp",
    exp: 7300,
    points: 1920,
    title_key: "t4",
    bio: "走得慢，到得早。",
    daysHere: 433,
  },
  {
    id: "wenzhou",
    name: "闻舟",
    exp: 16_200,
    points: 2750,
    title_key: "t5",
    bio: "北堤摆渡，不问去处。",
    daysHere: 530,
  },
  {
    id: "shenzhao",
    name: "沈昭",
    exp: 8100,
    points: 3010,
    title_key: "t4",
    bio: "只写没有发生过的天气。",
    daysHere: 341,
  },
  { id: "hexi", name: "何栖", exp: 3600, points: 860, title_key: "t3", daysHere: 96 },

  // readers
  {
    id: "tangli",
    name: "唐梨",
    invitedBy: "reader",
    exp: 1240,
    points: 620,
    title_key: "t2",
    is_minor: true,
    bio: "作业写完了。",
    daysHere: 150,
  },
  {
    id: "luyao",
    name: "陆遥",
    avatar: "/assets/avatars/luyao.webp",
    invitedBy: "reader",
    exp: 4300,
    points: 1480,
    title_key: "t3",
    bio: "每个世界都走左边那条路。",
    daysHere: 265,
  },
  { id: "zhiliao", name: "知了", invitedBy: "reader", exp: 2050, points: 940, title_key: "t2", daysHere: 201 },
  { id: "jiangyu", name: "江屿", invitedBy: "reader", exp: 980, points: 310, daysHere: 88 },
  {
    id: "qinhe",
    name: "秦禾",
    invitedBy: "reader",
    exp: 5600,
    points: 2210,
    title_key: "t3",
    bio: "收藏了四十一个没有结局的故事。",
    daysHere: 312,
  },
  { id: "baizhou", name: "白昼", invitedBy: "reader", exp: 720, points: 1000, daysHere: 61 },
  { id: "mianmian", name: "棉棉", invitedBy: "reader", exp: 310, points: 540, is_minor: true, daysHere: 34 },
  { id: "anhe", name: "安禾", exp: 1500, points: 75, title_key: "t2", daysHere: 177 },
  {
    id: "yanqiu",
    name: "言秋",
    exp: 2600,
    points: -180,
    title_key: "t2",
    bio: "欠着几次回复，慢慢还。",
    daysHere: 240,
  },
  { id: "moyu", name: "墨鱼", exp: 130, points: 20, ban: { days: 3 }, daysHere: 19 },
  { id: "guoba", name: "锅巴", exp: 60, points: 1020, daysHere: 2 },
];
