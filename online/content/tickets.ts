import type { TicketCategory } from "../../contract/online";

/** What readers have written to the site's keepers, the newest first. `by` is an id of `people.ts`. */
export interface TicketContent {
  by: string;
  category: TicketCategory;
  content: string;
  contact?: string;
  hoursAgo: number;
  /** Answered, it is resolved. */
  reply?: string;
  isClosed?: boolean;
}

export const tickets: TicketContent[] = [
  { by: "guoba", category: "其他", content: "请问潮水退后的征文，可以写没有海的世界吗？", hoursAgo: 2 },
  {
    by: "reader",
    category: "建议",
    content: "希望长一点的存档可以自己分章，给每一章起个名字。",
    contact: "reader@example.com",
    hoursAgo: 6,
  },
  { by: "tangli", category: "建议", content: "能不能让橘座也在首页上班。", hoursAgo: 21 },
  { by: "anhe", category: "投诉", content: "有人在评论里连着发同一句广告，已经举报了，麻烦看一下。", hoursAgo: 30 },
  {
    by: "reader",
    category: "其他",
    content: "手机上竖着看封面时，书名正好压住了灯塔。",
    hoursAgo: 75,
    reply: "谢谢你发现它。封面的裁切已经改过，灯塔现在露出来了。",
  },
  {
    by: "xuwanzhou",
    category: "建议",
    content: "作者想知道读者在哪一幕停下来最久，不需要知道是谁。",
    hoursAgo: 120,
    reply: "这个想法很好，我们先在作品统计里加上每天的游玩次数，停留的位置还在想怎么做才不打扰人。",
  },
  { by: "moyu", category: "投诉", content: "为什么封我，我只是发了三十遍。", hoursAgo: 140, isClosed: true },
  {
    by: "luyao",
    category: "其他",
    content: "换了一台电脑，没发出去的那句话还在吗？",
    hoursAgo: 200,
    reply: "还在。离开那段对话以后，没发出去的话会留在它的输入框里，换哪台电脑打开都能接着写。",
  },
  {
    by: "reader",
    category: "投诉",
    content: "周日维护时，有一条回复写到一半停了。",
    hoursAgo: 310,
    reply: "已经补上了，它在那一轮的最后。没有扣积分。",
  },
];
