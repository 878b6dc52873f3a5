/** What readers were told before the start, the newest first. `to` is an id of `people.ts`. */
export interface NoticeContent {
  to: string;
  title: string;
  content: string;
  hoursAgo: number;
  isRead?: boolean;
}

export const notices: NoticeContent[] = [
  {
    to: "reader",
    title: "许晚舟回复了你的评论",
    content: "第一周目他就叫过，在雾最大的那一段。回去听听。",
    hoursAgo: 1.4,
  },
  { to: "reader", title: "唐梨评论了《外婆的收音机只收昨天》", content: "我把后半句唱完了！", hoursAgo: 20 },
  {
    to: "reader",
    title: "你的反馈有了回音",
    content: "谢谢你发现它。封面的裁切已经改过，灯塔现在露出来了。",
    hoursAgo: 60,
  },
  {
    to: "reader",
    title: "《外婆的收音机只收昨天》已通过审阅",
    content: "声音写得真好。已经上架，愿它被听见。",
    hoursAgo: 15 * 24,
    isRead: true,
  },
];
