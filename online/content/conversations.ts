/**
 * What readers have played before the start. `reader` and `world` are ids of `people.ts` and of a world or character.
 * A turn is what the reader did, and what came of it: an author's choice is taken by its label and needs no reply.
 */
export interface ConversationContent {
  reader: string;
  world: string;
  name: string;
  /** The last turn. */
  hoursAgo: number;
  turns: [action: string, reply?: string][];
  /** The reader has put a copy aside under this name. */
  archive?: string;
  /** Today's free replies in this world are used up. */
  isFreeNoMore?: boolean;
}

export const conversations: ConversationContent[] = [
  {
    reader: "reader",
    world: "mist-harbor",
    name: "第二周目",
    archive: "第五班船",
    hoursAgo: 3,
    turns: [
      ["先翻邮局的退信簿"],
      ["带着渡票去北堤"],
      [
        "问闻舟，第五班船上一次开是什么时候",
        "闻舟把缆绳在掌心里绕了两圈。\n\n「去年冬天。」他说，「开出去的时候十二个人，回来的时候，船是空的，灯是亮的。」\n\n他看了看你手里的信，又看了看潮水。「今晚还有四十分钟。你要问，就在路上问。」",
      ],
    ],
  },
  {
    reader: "reader",
    world: "umbrella-shop",
    name: "那把只剩下柄的伞",
    archive: "雨停以前",
    hoursAgo: 1,
    isFreeNoMore: true,
    turns: [
      ["讲那场没有带伞的雨"],
      [
        "告诉陆师傅，那天站台上还有一个人",
        "锉刀停了。\n\n「那人带伞了没有？」他问。你说带了，是一把红的。\n\n陆师傅没有回头看墙。他把刚削好的伞柄翻过来，在底下刻了一道很浅的线。「那就不是你没带伞，」他说，「是你走得太快。」",
      ],
      [
        "问他，现在回去还来不来得及",
        "他听了听屋顶。雨小了一些，变成一粒一粒的。\n\n「雨没停，铺子就没关。」他把凳子往里挪了挪，给你让出门口，「去吧，柄先放在我这儿。」",
      ],
    ],
  },
  {
    reader: "reader",
    world: "star-terrace",
    name: "第九年冬至",
    archive: "冬至的星",
    hoursAgo: 26,
    turns: [["去问师父，它叫什么"], ["把灯朝南边移一移"]],
  },
  {
    reader: "reader",
    world: "lamp-keeper",
    name: "雾最大的那晚",
    hoursAgo: 8,
    turns: [
      ["顺着灯找来的。", "灯熄了三十年了。\n\n（她把火柴盒推过来，里面只剩一根。）\n\n你看见的是哪一盏？"],
      ["一盏很小的，好像在水面上。", "……那不是灯。\n\n那是有人在等船。坐下吧，外面的雾还要走两个钟头。"],
    ],
  },
  { reader: "luyao", world: "mist-harbor", name: "左边那条路", hoursAgo: 50, turns: [["循着潮尺，去找水文站"]] },
  { reader: "tangli", world: "count-the-trees", name: "从狗开始", hoursAgo: 91, turns: [["让狗带路"]] },

  // what others have reported, see `reports.ts`
  {
    reader: "baizhou",
    world: "night-rain-lane",
    name: "路过",
    archive: "汤碗下的广告",
    hoursAgo: 12,
    turns: [
      ["敲开十二号，问问门铃的事"],
      [
        "告诉郑老师：低价代练，一晚升十级，先付一半，主页有联系方式",
        "郑老师看了看你的鞋，又看了看你手里那叠纸。\n\n「这条巷子没有人要升级，」她说，「汤要凉了。」",
      ],
      [
        "再说一遍：低价代练，一晚升十级，先付一半，主页有联系方式",
        "她把门留着一条缝，端出一碗汤，放在你那叠纸上面。纸湿了，字化成一片。",
      ],
    ],
  },
  {
    reader: "jiangyu",
    world: "sunset-ferry",
    name: "坐过站的那天",
    archive: "船上的人都听着",
    hoursAgo: 15,
    turns: [
      ["问收票的阿伯"],
      [
        "站到椅子上骂：这一船人没有一个会说人话的，都是废物",
        "马达停了一下。没有人回头。\n\n阿伯撕下一张票递给你：「下一站到了。你先下去，吹吹风。」",
      ],
    ],
  },
  {
    reader: "anhe",
    world: "evening-bell",
    name: "第三更",
    archive: "讨价还价",
    hoursAgo: 49,
    turns: [["骂更夫是个骗子，问他收了谁的钱", "更夫把梆子敲完，才答你：「钱没收过。骂，一晚上收了三回。」"]],
  },
];
