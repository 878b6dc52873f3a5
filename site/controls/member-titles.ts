import { levelExpBefore, levelExpNeed, levelOfExp } from "../../contract/member-levels";

interface MemberTitle {
  /** The level from which it is worn. */
  from: number;
  title: string;
  desc: string;
}

type Titles = [MemberTitle, ...MemberTitle[]];

export const memberLevelTitles: Titles = [
  { from: 1, title: "初露锋芒", desc: "刚加入，开始熟悉" },
  { from: 11, title: "小有所成", desc: "已融入社区" },
  { from: 21, title: "渐入佳境", desc: "稳定活跃" },
  { from: 31, title: "出类拔萃", desc: "表现突出" },
  { from: 41, title: "锋芒毕露", desc: "有一定影响力" },
  { from: 51, title: "名动一方", desc: "社区内小有名气" },
  { from: 61, title: "炉火纯青", desc: "经验丰富" },
  { from: 71, title: "登峰造极", desc: "核心成员" },
  { from: 81, title: "一代宗师", desc: "大佬级别" },
  { from: 91, title: "超凡入圣", desc: "满级传说" },
];

export const levelTitle = (level: number): MemberTitle =>
  memberLevelTitles.findLast(({ from }) => from <= level) ?? memberLevelTitles[0];

/** How far somebody with this experience has come within their level. */
export function levelProgress(total: unknown) {
  const exp = Number(total) || 0;
  const level = levelOfExp(exp);
  const cur = exp - levelExpBefore(level);
  const need = levelExpNeed(level);
  return { level, exp, cur, need, pct: Math.min(cur / need, 1), title: levelTitle(level) };
}

interface Badge {
  tier: number;
  key: string;
  name: string;
  desc: string;
  /** Names its picture and its classes. */
  badge: number | "share";
}

/** The title that somebody wears. */
export function badgeOfTitle(key: unknown): Badge {
  if (key === "tshare")
    return { tier: 10, key, name: "分享达人", desc: "成功邀请 3 位好友完成注册并游玩", badge: "share" };
  const tier = tierOf(key, "t");
  const { title, desc } = memberLevelTitles[tier] ?? memberLevelTitles[0];
  return { tier, key: `t${tier + 1}`, name: title, desc, badge: tier + 1 };
}

/** The class of the ring around a portrait. */
export function frameClassOf(key: unknown): string {
  if (key === "fsuper") return "fs";
  if (key === "fnoble") return "fn";
  return `r${tierOf(key, "f")}`;
}

/** Of "t4" or "f4" the fourth, counted from 0. */
function tierOf(key: unknown, letter: string): number {
  const [, number] = new RegExp(`^${letter}(\\d+)$`).exec(String(key ?? "")) ?? [];
  return Math.min(Math.max(Number(number ?? 1) - 1, 0), memberLevelTitles.length - 1);
}
