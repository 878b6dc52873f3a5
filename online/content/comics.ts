import type { CameraMove } from "../../contract/works";
import type { NovelContent } from "./novel";

type About = Omit<NovelContent, "chapters">;

export interface ComicContent extends About {
  /** [address of the picture, what stands under it]. */
  pages: [picture: string, caption: string][];
}

export interface MotionComicContent extends About {
  scenes: {
    caption: string;
    picture?: string;
    seconds?: number;
    camera?: CameraMove;
    /** The sea is heard while it is shown. */
    hasSound?: boolean;
  }[];
  /** The film that was made of the scenes, and its subtitles. */
  film?: string;
  subtitles?: string;
}

/** Drawn by `npm run art comics`. */
const drawn = (name: string): string => `/assets/comics/${name}.webp`;

export const comics: ComicContent[] = [
  {
    id: "no-doors-at-sea",
    author: "wenzhou",
    title: "海上没有门牌",
    summary: "送信的船只认灯。灯灭的那一晚，信还是送到了。",
    cover: "/assets/comics/no-doors-3.webp",
    daysAgo: 38,
    pages: [
      [drawn("no-doors-1"), "灯塔的灯每十二秒转过来一次。\n送信的人就在那十二秒里，划十一下桨。"],
      [drawn("no-doors-2"), "第十二下，他停住了。\n灯没有转过来。"],
      [drawn("no-doors-3"), "他把自己的灯举起来，朝黑的地方晃了晃。\n黑的地方，有人也晃了晃。"],
      [drawn("no-doors-4"), "信封上只写着三个字：亮着的。"],
    ],
  },
  {
    id: "cat-of-the-ward",
    author: "zhouji",
    title: "坊里的猫",
    summary: "一只猫认识一百零八坊的每一道墙。人只认识门。",
    cover: "/assets/comics/ward-cat-2.webp",
    allowDerivatives: true,
    daysAgo: 70,
    pages: [
      [drawn("ward-cat-1"), "晚钟一响，坊门落锁。\n猫不走门。"],
      [drawn("ward-cat-2"), "它每晚去看一个等信的人。\n那个人以为，是自己在养猫。"],
      [drawn("ward-cat-3"), "天亮以前，它从一百零八道墙上走过。\n没有人知道，城是这样缝起来的。"],
    ],
  },
  {
    id: "surveyors-notes",
    author: "hedu",
    title: "测绘员手记",
    summary: "没有一句对白，只有潮声。",
    cover: "/assets/comics/surveyor-1.webp",
    daysAgo: 16,
    pages: [
      [drawn("surveyor-1"), ""],
      [drawn("surveyor-2"), ""],
      [drawn("surveyor-3"), ""],
    ],
  },
  {
    id: "window-post-office",
    author: "xuwanzhou",
    title: "窗台邮局",
    summary: "营业时间：有太阳的时候。局长不识字，但是从来没有送错过。",
    cover: "/assets/comics/window-post-1.webp",
    daysAgo: 6,
    pages: [
      [drawn("window-post-1"), "局长每天坐在窗台上，看船。\n船拐弯的时候，它就知道有信了。"],
      [
        drawn("window-post-2"),
        "最远的一封走了三个月，路上换过两匹骆驼。\n信里夹着一片苹果花。局长闻了闻，盖了个爪印。",
      ],
    ],
  },
];

export const motionComics: MotionComicContent[] = [
  {
    id: "after-the-ebb",
    author: "wenzhou",
    title: "退潮以后",
    summary: "船离岸的时候没有声音。",
    cover: "/assets/comics/ebb-1.webp",
    daysAgo: 10,
    film: "/assets/comics/ebb.webm",
    subtitles: "/assets/comics/ebb.vtt",
    scenes: [
      { picture: drawn("ebb-1"), caption: "船离岸的时候没有声音。", seconds: 4 },
      { picture: drawn("ebb-2"), caption: "他把篙横在膝上，让退潮替他划。", seconds: 4, camera: "zoom_out" },
      { picture: drawn("ebb-3"), caption: "岸上有人喊了一句，喊的是别人的名字。", seconds: 4 },
      { picture: drawn("ebb-4"), caption: "他还是回了头。", seconds: 4, camera: "zoom_out" },
      { picture: drawn("ebb-5"), caption: "潮水会回来的。它只是去告诉大家一声。", seconds: 4 },
    ],
  },
  {
    id: "last-street-lamp",
    author: "shenyan",
    title: "最后一盏路灯",
    summary: "全城的灯都换成了新的，只有这一盏，修灯的人一直说零件还没有到。",
    cover: "/assets/comics/last-lamp-1.webp",
    daysAgo: 24,
    scenes: [
      { picture: drawn("last-lamp-1"), caption: "修灯的人每晚来一次。", seconds: 5, camera: "zoom_in", hasSound: true },
      {
        picture: drawn("last-lamp-2"),
        caption: "「零件还没有到。」他对灯说。",
        seconds: 4,
        camera: "pan_left",
        hasSound: true,
      },
      {
        picture: drawn("last-lamp-3"),
        caption: "新的灯很亮，照得见每一块砖，照不见人。",
        seconds: 6,
        camera: "pan_right",
        hasSound: true,
      },
      {
        picture: drawn("last-lamp-4"),
        caption: "有几个孩子爬上屋顶，数还剩几盏黄的。",
        seconds: 5,
        camera: "zoom_out",
      },
      { picture: drawn("last-lamp-5"), caption: "一盏。", seconds: 3, camera: "still", hasSound: true },
    ],
  },
  {
    id: "sand-script",
    author: "luyao",
    title: "写在沙上的脚本",
    summary: "还没有画完。先把话写在这里。",
    daysAgo: 2,
    scenes: [
      { picture: drawn("sand-1"), caption: "列车停在沙丘脚下。没有人下车。" },
      { caption: "第一个镜头：一双鞋。" },
      { caption: "第二个镜头：鞋走了。" },
    ],
  },
];
