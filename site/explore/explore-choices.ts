/** The lists of worlds, in the order in which they are offered. */
export const exploreRankings = [
  { key: "recommended", name: "推荐" },
  { key: "latest", name: "最新发布" },
  { key: "following", name: "关注" },
  { key: "history", name: "历史" },
  { key: "daily", name: "日榜" },
  { key: "weekly", name: "周榜" },
  { key: "monthly", name: "月榜" },
  { key: "overall", name: "总榜" },
  { key: "favorite", name: "我的收藏" },
  { key: "personal_tailor", name: "为你推荐" },
] as const;

export type Ranking = (typeof exploreRankings)[number]["key"];

export const exploreGenres = ["科幻", "历史", "治愈", "爱情", "悬疑", "武侠", "修仙", "奇幻"] as const;

/** Empty for all. */
export type Genre = (typeof exploreGenres)[number] | "";

/** The lists that belong to whoever is signed in, and what the others are offered there. */
export const personalRankings = { favorite: "我的收藏", history: "游玩历史", following: "关注的作者" } as const;

export const isSignInRanking = (key: unknown): key is keyof typeof personalRankings =>
  typeof key === "string" && Object.hasOwn(personalRankings, key);

export const rankingLink = (key: string): string => `/?ranking=${encodeURIComponent(key)}`;
