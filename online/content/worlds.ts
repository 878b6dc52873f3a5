import type { Book } from "../../contract/library";
import type { WorkConfig } from "../../contract/site-config";
import { seedBooks } from "../../src/story/seed";

/** A world that finds its readers by genre wears one of these as its first tag. */
export const genres = ["科幻", "历史", "治愈", "爱情", "悬疑", "武侠", "修仙", "奇幻"] as const;
export type Genre = (typeof genres)[number];

/**
 * Every published world. Each is a small book that can be played: an opening, perhaps some scenes with choices, and
 * beyond them whatever the reader writes.
 *
 * - `id`: part of the world's address, a short text of letters, digits and "-" that never changes.
 * - `author`: the id of somebody in `people.ts`.
 * - `title` up to 30 characters; `summary` one sentence, two lines on a card. Without a summary a card says so itself.
 * - `description`: Markdown, or one HTML card, for the title page.
 * - `cover`: the address of a picture or video, such as "/assets/mist-harbor.webp". Without one a painted scene stands in.
 * - `opening` and the scenes' texts: paragraphs parted by a blank line. Choices are [label, id of the scene]; a scene
 *   without choices ends the story. `meets` names people who appear there.
 * - `guide`: how a model is to write on, at least 20 characters. `lore`: what it is told when a keyword falls.
 * - `book`: a whole book of the library, in place of all that.
 */
export interface WorldContent {
  id: string;
  title: string;
  author: string;
  genre: Genre;
  /** Beside the genre. */
  tags?: string[];
  summary?: string;
  description?: string;
  cover?: string;
  isAnonymous?: boolean;
  /** Readers may make novels of what they played. */
  allowDerivatives?: boolean;
  /** Since it was published. */
  daysAgo: number;
  /** Before the start: in the last day, week and month, and ever. What is played later is added. */
  plays?: [day: number, week: number, month: number, ever: number];
  likes?: number;
  favourites?: number;
  /** Number of ratings, and their average from 2 to 10. */
  ratings?: [count: number, average: number];

  opening?: string;
  scenes?: { id: string; title: string; text: string; choices?: Choice[]; meets?: string[] }[];
  choices?: Choice[];
  people?: { name: string; description: string }[];
  suggestions?: string[];
  guide?: string;
  lore?: { name: string; keywords: string; content: string }[];
  /** Steps that a model takes before each reply; all but the last cost extra. */
  workflow?: { name: string; prompt: string }[];
  mods?: { name: string; content: string }[];
  /** Anything else of the studio's settings. */
  config?: WorkConfig;
  book?: Book;
}

type Choice = [label: string, scene: string];

const [harbor, library, train] = seedBooks;

export const worlds: WorldContent[] = [
  {
    id: "mist-harbor",
    title: "雾港来信",
    author: "wenzhou",
    genre: "悬疑",
    daysAgo: 210,
    plays: [38, 240, 910, 12_400],
    likes: 1860,
    favourites: 940,
    ratings: [312, 9.1],
    allowDerivatives: true,
    book: harbor,
  },
  {
    id: "mountain-library",
    title: library?.title ?? "",
    author: "shenzhao",
    genre: "奇幻",
    daysAgo: 180,
    plays: [21, 160, 700, 8200],
    likes: 1220,
    favourites: 610,
    ratings: [204, 8.8],
    book: library,
  },
  {
    id: "last-star-train",
    title: train?.title ?? "",
    author: "wenzhou",
    genre: "科幻",
    daysAgo: 150,
    plays: [30, 190, 640, 6900],
    likes: 980,
    favourites: 520,
    ratings: [177, 8.9],
    book: train,
  },
  {
    id: "evening-bell",
    title: "永宁坊晚钟",
    author: "shenzhao",
    genre: "历史",
    tags: ["长安"],
    summary: "晚钟敲过一百零八下，坊门落锁，你还差一份口供。",
    description:
      "一座坊，一百零八声钟，一夜。\n\n你是永宁坊新来的坊丁。钟响完之前，得弄清楚是谁从井里打走了最后一桶水。",
    cover: "/assets/jacket-city.webp",
    daysAgo: 64,
    plays: [44, 310, 1200, 5100],
    likes: 870,
    favourites: 460,
    ratings: [143, 8.7],
    allowDerivatives: true,
    opening: "第九十一声钟。\n\n坊正把灯笼塞进你手里：「井绳是湿的，井边没有脚印。关门前，给我一个名字。」",
    people: [
      { name: "坊正", description: "管着永宁坊的门与钟，耳背，却听得出每一声钟是谁敲的。" },
      { name: "阿萝", description: "胡饼铺的女儿，夜里睡不着，数得清巷子里过了几个人。" },
    ],
    choices: [
      ["去井边再看一眼", "well"],
      ["敲开胡饼铺的门", "bakery"],
    ],
    scenes: [
      {
        id: "well",
        title: "湿的井绳",
        text: "井台上落着一圈细沙，沙上有桶底的印子，却没有鞋印。有人是踩着井沿走的。\n\n钟还剩十一声。",
        choices: [["去问胡饼铺的阿萝", "bakery"]],
      },
      {
        id: "bakery",
        title: "数脚步的人",
        text: "阿萝隔着门板说：「过去三个，回来两个。少的那个，提着水。」\n\n她把一块热饼从门缝里推出来，饼上压着一枚坊正的腰牌。",
        meets: ["阿萝"],
      },
    ],
    guide: "用第二人称写唐代坊市的一夜，句子短，多写声音和器物。人物只说自己知道的事，不解释谜底，也不替玩家作决定。",
    lore: [{ name: "井下暗渠", keywords: "井,水,暗渠", content: "井底有一条通往东市的暗渠，只有坊正和修井人知道。" }],
  },
  {
    id: "third-summer",
    title: "苹果园的第三个夏天",
    author: "hexi",
    genre: "治愈",
    tags: ["田园"],
    summary: "外婆留下一园苹果和一本账，账上欠的全是人情。",
    daysAgo: 23,
    plays: [52, 330, 980, 1900],
    likes: 640,
    favourites: 380,
    ratings: [96, 9.3],
    opening: "账本第一页写着：王婶，半篮早熟的，换一句实话。\n\n果园的门没有锁，风把叶子翻成银色的一面。",
    suggestions: ["带着半篮苹果去找王婶", "把账本翻到最后一页", "先给最老的那棵树浇水"],
    guide: "写一个安静的夏天：劳作、食物、邻里之间说了一半的话。没有反派，也没有倒计时；每次回应只推进一件小事。",
    mods: [{ name: "雨天", content: "每隔几轮下一场雨，雨里只能做屋檐下的事。" }],
  },
  {
    id: "paper-lantern",
    title: "纸灯渡",
    author: "hexi",
    genre: "爱情",
    isAnonymous: true,
    summary: "每年只渡一次的船上，你认出了去年没有上岸的人。",
    cover: "/assets/jacket-river.webp",
    daysAgo: 9,
    plays: [61, 290, 420, 420],
    likes: 210,
    favourites: 150,
    ratings: [40, 8.4],
    opening: "船头挂着一盏纸灯，灯上是你的字。\n\n撑船的人没有回头：「去年你说，等灯灭了再告诉我名字。」",
    suggestions: ["说出自己的名字", "问他灯为什么没有灭", "伸手去取那盏灯"],
    guide: "两个人，一条船，一夜。写克制的试探和没有说出口的话，用动作代替告白，不替玩家说出心意。",
  },
  {
    id: "sword-inn",
    title: "断剑客栈",
    author: "shenzhao",
    genre: "武侠",
    summary: "住店不收银子，只收一柄断剑和它的来历。",
    cover: "/assets/jacket-nocturne.webp",
    daysAgo: 41,
    plays: [25, 140, 520, 1600],
    likes: 330,
    favourites: 170,
    ratings: [71, 8.2],
    opening: "掌柜把你的剑横在柜上，看了看断口：「三年前断的。断它的人，今晚住天字二号。」",
    suggestions: ["要一间天字一号", "先坐下喝一碗热酒", "问掌柜凭什么认得"],
    guide: "写旧式武侠：快的是剑，慢的是话。胜负常在出手以前已经分了，输的人也有体面。打斗不超过三句。",
    workflow: [
      { name: "推演", prompt: "只用三句话推演客栈里每个人此刻在做什么、想什么，不写正文。" },
      { name: "正文", prompt: "依据推演写出这一轮的正文。" },
    ],
  },
  {
    id: "cloud-ledger",
    title: "云上账房",
    author: "wenzhou",
    genre: "修仙",
    summary: "宗门三百年没对过账。今天轮到你，从一颗不翼而飞的丹药算起。",
    daysAgo: 4,
    plays: [70, 180, 180, 180],
    likes: 95,
    favourites: 60,
    ratings: [18, 8.9],
    opening:
      "账房在云上，算盘珠子是凝过的露水。\n\n师兄指着第一页：「筑基丹，入三十，出二十九，余零。你看看，是不是少了点什么？」",
    suggestions: ["去丹房清点炉子", "问师兄昨晚在哪里", "把算盘翻过来看看背面"],
    guide: "写一个讲道理的修仙世界：灵气可以记账，因果要有凭据。语气轻快，设定严密，每个奇迹都有代价。",
  },
];
