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
    by: "hexi",
    text: "退信簿第五行空着的时候，我真的停下来听了一会儿雾号。",
    rating: 10,
    hoursAgo: 5,
    replies: [{ by: "wenzhou", text: "雾号是照着真的写的，只是比真的慢半拍。", hoursAgo: 3 }],
  },
  { world: "mist-harbor", by: "reader", text: "第二次才敢走栈道。潮水写得像会说话。", rating: 8, hoursAgo: 30 },
  { world: "mist-harbor", by: "shenzhao", text: "三个结局都是安静的，难得。", isAnonymous: true, hoursAgo: 80 },
  { world: "evening-bell", by: "reader", text: "数钟声数到忘了破案。", rating: 8, hoursAgo: 12 },
];
