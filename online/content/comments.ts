/**
 * What readers have written under worlds, the newest first. `world` and `by` are ids of `worlds.ts` and `people.ts`;
 * a rating is 2, 4, 6, 8 or 10.
 */
export interface CommentContent {
  world: string;
  by: string;
  text: string;
  rating?: 2 | 4 | 6 | 8 | 10;
  isAnonymous?: boolean;
  hoursAgo: number;
  replies?: { by: string; text: string; hoursAgo: number; isAnonymous?: boolean }[];
}

export const comments: CommentContent[] = [
  {
    world: "mist-harbor",
    by: "acheng",
    text: "第三周目才发现，摆渡人从来没有问过我的名字。\n他一直知道。",
    rating: 10,
    hoursAgo: 2,
    replies: [
      { by: "xuwanzhou", text: "第一周目他就叫过，在雾最大的那一段。回去听听。", hoursAgo: 1.4 },
      { by: "reader", text: "我回去听了。鸡皮疙瘩。", hoursAgo: 0.6 },
    ],
  },
  { world: "mist-harbor", by: "anhe", text: "不敢在退潮的时候玩。", rating: 8, isAnonymous: true, hoursAgo: 9 },
  {
    world: "mist-harbor",
    by: "reader",
    text: "第二次才敢走栈道。潮水写得像会说话。",
    rating: 8,
    hoursAgo: 30,
    replies: [{ by: "atelier", text: "写那一段时，真的去量过潮位。", hoursAgo: 27 }],
  },
  {
    world: "mist-harbor",
    by: "shenyan",
    text: "退信簿第五行空着的时候，我停下来听了一会儿雾号。",
    rating: 10,
    hoursAgo: 52,
  },
  {
    world: "mist-harbor",
    by: "tangli",
    text: "为什么钟要停在四点十七分呀？",
    hoursAgo: 75,
    replies: [{ by: "luyao", text: "那天的低潮就是四点十七分。左边那条路上有答案。", hoursAgo: 74 }],
  },
  {
    world: "mist-harbor",
    by: "qinhe",
    text: "十二个名字我抄下来了，贴在冰箱上。第二天家里人问我这都是谁。",
    rating: 10,
    hoursAgo: 120,
  },
  { world: "mist-harbor", by: "zhouji", text: "三个结局都安静，难得。", rating: 8, hoursAgo: 160 },
  { world: "mist-harbor", by: "luyao", text: "怀表停在四点十分的那位，请看看第二章的站台。", hoursAgo: 222 },
  { world: "mist-harbor", by: "baizhou", text: "有点慢。但是慢得对。", rating: 6, hoursAgo: 300 },
  { world: "mist-harbor", by: "nanzhi", text: "钟声那一路，请务必带上铜票。", rating: 10, hoursAgo: 410 },
  { world: "mist-harbor", by: "zhiliao", text: "我给岛上写了回信，寄不出去，就放在这里：我们都好。", hoursAgo: 515 },
  { world: "mist-harbor", by: "songjibai", text: "建议外地朋友先看一眼潮汐表再进门。", rating: 8, hoursAgo: 700 },

  { world: "night-rain-lane", by: "reader", text: "玩完去看了一眼自己的鞋。", rating: 10, hoursAgo: 18 },
  {
    world: "night-rain-lane",
    by: "mianmian",
    text: "那碗汤到底能不能喝！",
    hoursAgo: 40,
    replies: [{ by: "shenyan", text: "白天来问我。", hoursAgo: 33 }],
  },
  { world: "sunset-ferry", by: "qinhe", text: "三年，十一句话，我数过，是真的十一句。", rating: 10, hoursAgo: 11 },
  { world: "sunset-ferry", by: "jiangyu", text: "下班路上玩的，坐过了站。", rating: 8, hoursAgo: 66 },
  { world: "cat-postmaster", by: "luyao", text: "已阅。已开罐头。", rating: 10, hoursAgo: 7 },
  { world: "cat-postmaster", by: "acheng", text: "将军（狗）表示不服，但是看完了。", rating: 10, hoursAgo: 29 },
  { world: "evening-bell", by: "reader", text: "数钟声数到忘了破案。", rating: 8, hoursAgo: 12 },
  { world: "misprints", by: "zhiliao", text: "把三年的错字抄出来那一下，我在地铁上哭了。", rating: 10, hoursAgo: 20 },
  { world: "count-the-trees", by: "tangli", text: "我也八岁过，我也会数到一千。", rating: 10, hoursAgo: 90 },
  { world: "yesterday-radio", by: "tangli", text: "我把后半句唱完了！", rating: 10, hoursAgo: 20 },
  { world: "earth-warranty", by: "guoba", text: "五颗星已点。", rating: 10, hoursAgo: 5 },
  {
    world: "third-summer",
    by: "anhe",
    text: "我在这里浇了一个星期的水，什么也没发生。谢谢。",
    rating: 10,
    hoursAgo: 36,
  },
];
