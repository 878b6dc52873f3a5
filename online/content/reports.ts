import type { ReportEntry, ReportKind } from "../../contract/administration";

/**
 * What readers have reported. A world is named by its id, a post by its title, a comment by its first words, and an archive
 * by the name that its owner gave it in `conversations.ts`. `by` are ids of `people.ts`.
 */
export interface ReportContent {
  about: [kind: ReportKind, named: string];
  said: [by: string, reason: string, hoursAgo: number, detail?: string][];
  /** Absent, they wait. */
  status?: ReportEntry["status"];
}

export const reports: ReportContent[] = [
  {
    about: ["archive", "汤碗下的广告"],
    said: [
      ["shenyan", "广告", 2.1, "从第二回合起全是代练的价目表。"],
      ["luyao", "广告", 2.4],
      ["zhiliao", "广告", 3.2, "同一段话贴了很多遍。"],
      ["qinhe", "内容违规", 5.5],
      ["mianmian", "其他", 6.1, "我点进来想看故事的。"],
      ["hexi", "广告", 9],
    ],
  },
  {
    about: ["archive", "船上的人都听着"],
    said: [
      ["xuwanzhou", "引战谩骂", 4.6, "对着船上的每个人骂了一遍，连收票的阿伯也没放过。"],
      ["tangli", "引战谩骂", 5],
      ["linxiaoman", "引战谩骂", 11.3],
      ["guoba", "内容违规", 12],
    ],
  },
  {
    about: ["comment", "不敢在退潮的时候玩"],
    said: [
      ["baizhou", "其他", 7, "影响我做生意。"],
      ["jiangyu", "其他", 7.4],
    ],
  },
  {
    about: ["app", "clause-nine"],
    said: [
      ["anhe", "侵权", 8.2, "合同第九条和我们公司的一模一样。"],
      ["yanqiu", "侵权", 15],
      ["jiangyu", "其他", 31],
    ],
  },
  {
    about: ["forum", "把灯塔写塌的十种办法"],
    said: [
      ["baizhou", "内容违规", 10, "教人拆灯塔。"],
      ["guoba", "其他", 13.5, "点错了，对不起，我只是想收藏。"],
      ["jiangyu", "内容违规", 40],
    ],
  },
  {
    about: ["archive", "第五班船"],
    said: [
      ["anhe", "剧透", 14, "把结局写在存档名里了。"],
      ["baizhou", "剧透", 19],
    ],
  },
  {
    about: ["app", "row-seven"],
    said: [
      ["mianmian", "内容违规", 16, "太吓人了，我没敢关灯。"],
      ["tangli", "内容违规", 18.2, "我也没敢。"],
      ["anhe", "其他", 22],
      ["zhiliao", "内容违规", 35, "建议标一下年龄。"],
    ],
  },
  {
    about: ["forum", "橘座到底有没有工牌"],
    said: [
      ["jiangyu", "灌水", 20],
      ["baizhou", "灌水", 21.5],
      ["yanqiu", "灌水", 50, "讨论了四十层，还是没有工牌。"],
    ],
  },
  {
    about: ["app", "second-best"],
    said: [
      ["baizhou", "侵权", 24, "书名是我先想到的。"],
      ["anhe", "其他", 60],
      ["jiangyu", "侵权", 72],
    ],
  },
  {
    about: ["archive", "讨价还价"],
    status: "confirmed",
    said: [
      ["nanzhi", "引战谩骂", 30.5, "从第一句开始就在骂人。"],
      ["hedu", "引战谩骂", 31],
      ["acheng", "内容违规", 33, "将军（狗）也听不下去。"],
      ["luyao", "引战谩骂", 38],
      ["qinhe", "引战谩骂", 41],
      ["songjibai", "其他", 47],
    ],
  },
  {
    about: ["comment", "玩完去看了一眼自己的鞋"],
    status: "processed",
    said: [
      ["mianmian", "剧透", 17, "现在我也去看了。"],
      ["baizhou", "其他", 17.5],
      ["tangli", "剧透", 25],
    ],
  },
  {
    about: ["forum", "把一百五十六个错字抄了一遍"],
    status: "processed",
    said: [
      ["jiangyu", "灌水", 52],
      ["anhe", "其他", 55, "第九十一个没有错。"],
      ["baizhou", "灌水", 58],
      ["yanqiu", "其他", 66],
      ["guoba", "其他", 70, "其实写得很好，我想问能不能撤回举报。"],
      ["zhouji", "其他", 81],
    ],
  },
];
