import type { PointsSource, Prize } from "../../contract/online";

/** What readers have earned and spent before the start, besides their check-ins. `reader` is an id of `people.ts`. */
export interface AccountContent {
  reader: string;
  /** Every day of this month up to yesterday, and these days before its first. */
  checkedIn: number[];
  /** The newest first. Their sum, with the check-ins, is what the reader has. */
  points: [daysAgo: number, delta: number, source: PointsSource][];
  props: Record<string, number>;
}

export const accounts: AccountContent[] = [
  {
    reader: "reader",
    checkedIn: [1, 2, 3, 4, 7, 8, 9, 10, 11, 12, 13, 14],
    points: [
      [0.1, -36, "chat_cost"],
      [0.4, -12, "chat_cost"],
      [1.2, 50, "lottery"],
      [1.3, -48, "chat_cost"],
      [1.9, -27, "chat_cost"],
      [2.5, 50, "referral"],
      [3.1, -84, "chat_cost"],
      [4.4, 24, "refund"],
      [4.5, -24, "chat_cost"],
      [5.2, -31, "chat_cost"],
      [7.3, -105, "chat_cost"],
      [8.1, 20, "lottery"],
      [8.6, -18, "chat_cost"],
      [10.2, -62, "chat_cost"],
      [11.7, -9, "chat_cost"],
      [13.4, -40, "chat_cost"],
      [19.2, 200, "lottery"],
      [26.5, 3000, "admin"],
      [61.3, 50, "referral"],
      [96.8, 5000, "admin"],
      [412, 1000, "register_gift"],
    ],
    props: { refresh_card: 3, retroactive_sign: 1, lottery_ticket: 2, rebate_card: 1 },
  },
];

/** What the wheel gives. The shares make 100, and the colours of the page reach for eleven. */
export const prizes: (Prize & { gives: Gift })[] = [
  { key: "points-20", name: "积分 +20", probability: 26, gives: { points: 20 } },
  { key: "points-50", name: "积分 +50", probability: 18, gives: { points: 50 } },
  { key: "refresh-card", name: "刷新卡", probability: 14, gives: { prop: "refresh_card" } },
  { key: "stardust-1", name: "紫晶 +1", probability: 11, gives: { stardust: 1 } },
  { key: "retroactive-sign", name: "补签卡", probability: 8, gives: { prop: "retroactive_sign" } },
  { key: "rebate-card", name: "返利卡", probability: 6, gives: { prop: "rebate_card" } },
  { key: "lottery-ticket", name: "抽奖券", probability: 5, gives: { prop: "lottery_ticket" } },
  { key: "shell-1", name: "贝壳 +1", probability: 5, gives: { shells: 1 } },
  { key: "points-200", name: "积分 +200", probability: 4, gives: { points: 200 } },
  { key: "stardust-5", name: "紫晶 +5", probability: 2, gives: { stardust: 5 } },
  { key: "points-1000", name: "积分 +1000", probability: 1, gives: { points: 1000 } },
];

export interface Gift {
  points?: number;
  stardust?: number;
  shells?: number;
  prop?: string;
}
