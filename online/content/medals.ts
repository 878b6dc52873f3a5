/** What can be counted of somebody's time on the site. */
export type Measure =
  | "days"
  | "streak"
  | "level"
  | "worldsPlayed"
  | "turnsInOneWorld"
  | "comments"
  | "favourites"
  | "following"
  | "friendsInvited"
  | "worksPublished"
  | "playsOfWorks";

export interface MedalContent {
  key: string;
  name: string;
  desc: string;
  /** Gold, silver, bronze, plain. */
  metal: 1 | 2 | 3 | 4;
  needs: [measure: Measure, atLeast: number];
}

export const medals: MedalContent[] = [
  { key: "first-tide", name: "初见", desc: "完成第一次游玩", metal: 3, needs: ["worldsPlayed", 1] },
  { key: "wanderer", name: "远行客", desc: "走进 3 个不同的世界", metal: 2, needs: ["worldsPlayed", 3] },
  { key: "long-night", name: "长夜", desc: "在一个世界里走过 100 回合", metal: 1, needs: ["turnsInOneWorld", 100] },
  { key: "echo", name: "回声", desc: "写下第一条评论", metal: 4, needs: ["comments", 1] },
  { key: "morning-tide", name: "早潮", desc: "连续签到 7 天", metal: 3, needs: ["streak", 7] },
  { key: "lamp-keeper", name: "守灯人", desc: "连续签到 60 天", metal: 1, needs: ["streak", 60] },
  { key: "companion", name: "同行者", desc: "关注 3 位作者", metal: 4, needs: ["following", 3] },
  { key: "messenger", name: "引渡人", desc: "邀请 3 位好友完成第一次游玩", metal: 2, needs: ["friendsInvited", 3] },
  { key: "collector", name: "藏书人", desc: "收藏 20 个世界", metal: 2, needs: ["favourites", 20] },
  { key: "writer", name: "执笔人", desc: "发布第一部作品", metal: 2, needs: ["worksPublished", 1] },
  { key: "hundred-rivers", name: "百川", desc: "作品累计 10,000 次探索", metal: 1, needs: ["playsOfWorks", 10_000] },
  { key: "old-friend", name: "故人", desc: "来到这里满一年", metal: 2, needs: ["days", 365] },
  { key: "edge", name: "锋芒", desc: "达到 Lv.41", metal: 1, needs: ["level", 41] },
  { key: "summit", name: "炉火", desc: "达到 Lv.61", metal: 1, needs: ["level", 61] },
];
