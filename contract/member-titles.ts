import { levelExpBefore, levelExpNeed, levelOfExp } from "./member-levels";

export interface LevelTitle {
  /** The level with which it begins. */
  from: number;
  name: string;
  desc: string;
}

/** A title for every ten levels. */
export const memberLevelTitles = [
  { from: 1, name: "初露锋芒", desc: "刚加入，开始熟悉" },
  { from: 11, name: "小有所成", desc: "已融入社区" },
  { from: 21, name: "渐入佳境", desc: "稳定活跃" },
  { from: 31, name: "出类拔萃", desc: "表现突出" },
  { from: 41, name: "锋芒毕露", desc: "有一定影响力" },
  { from: 51, name: "名动一方", desc: "社区内小有名气" },
  { from: 61, name: "炉火纯青", desc: "经验丰富" },
  { from: 71, name: "登峰造极", desc: "核心成员" },
  { from: 81, name: "一代宗师", desc: "大佬级别" },
  { from: 91, name: "超凡入圣", desc: "满级传说" },
] as const satisfies readonly LevelTitle[];

export const levelTitle = (level: number): LevelTitle =>
  memberLevelTitles.findLast(({ from }) => from <= level) ?? memberLevelTitles[0];

/** How far somebody has come within their level. */
export function levelProgress(total: unknown) {
  const exp = Number(total) || 0;
  const level = levelOfExp(exp);
  const cur = exp - levelExpBefore(level);
  const need = levelExpNeed(level);
  return { level, exp, cur, need, pct: Math.min(cur / need, 1), title: levelTitle(level) };
}

/** What stands for a title: its words, and the number of its picture. Keys are "t1" to "t10" and "tshare". */
export interface TitleBadge {
  tier: number;
  key: string;
  name: string;
  desc: string;
  badge: number | "share";
}

export function badgeOfTitle(key: string | undefined): TitleBadge {
  if (key === "tshare")
    return { tier: 10, key, name: "分享达人", desc: "成功邀请 3 位好友完成注册并游玩", badge: "share" };
  const tier = tierOf(/^t(\d+)$/, key);
  const { name, desc } = levelTitle(tier * 10 + 1);
  return { tier, key: `t${tier + 1}`, name, desc, badge: tier + 1 };
}

/** The style class of an avatar's frame. Keys are "f1" to "f10", "fsuper" and "fnoble". */
export function frameClassOf(key: string | undefined): string {
  if (key === "fsuper") return "fs";
  if (key === "fnoble") return "fn";
  return `r${tierOf(/^f(\d+)$/, key)}`;
}

/** Keys count from 1, tiers from 0 to 9. */
const tierOf = (form: RegExp, key = ""): number => Math.min(Math.max(Number(form.exec(key)?.[1] ?? 1) - 1, 0), 9);

/** How a name may be written from a tier on, which is a tenth of the level. */
export const nameEffects = [
  { key: "fx_0", tier: 0, label: "默认·素雅" },
  { key: "fx_1", tier: 1, label: "银光呼吸" },
  { key: "fx_2", tier: 2, label: "鎏金不朽" },
  { key: "fx_3", tier: 3, label: "青蓝之雾" },
  { key: "fx_4", tier: 4, label: "紫电惊雷" },
  { key: "fx_5", tier: 5, label: "烈焰燃心" },
  { key: "fx_6", tier: 6, label: "极光幻境" },
  { key: "fx_7", tier: 7, label: "星辉满天" },
  { key: "fx_8", tier: 8, label: "龙腾金沙" },
  { key: "fx_9", tier: 9, label: "虹彩流转" },
] as const;
