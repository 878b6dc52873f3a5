import { expect, test } from "vitest";
import { uncited, withoutCitations } from "./citations";

const cited: [text: string, plain: string][] = [
  ["收入 **41.2 万元** [S1:L39]，费用持平（[S1:L4][S2:L7]）。", "收入 **41.2 万元**，费用持平。"],
  ["收入持平。[S1:L4-L7]/[S2:L2]\n- [ ] 订船 [S3]；", "收入持平。\n- [ ] 订船；"],
  ["收入增长。[S1:L3] 费用持平。[S1:L4]", "收入增长。费用持平。"],
  ["根据 [S1:L3] 第四条，晚交 5 天（见 [S2:L4]，待确认）。", "根据《合同》第四条，晚交 5 天（见《周报》，待确认）。"],
  ["说法不一：[S1:L2] 称潮，[S2:L3, L5]、[S2:L9] 称雾。", "说法不一：《合同》称潮，《周报》称雾。"],
  ["提出意见 [S2:L1]。以 [S1:L2] 为准。详见 [S9:L2]。", "提出意见。以《合同》为准。详见《资料》。"],
  ["去年数据见 [S1:L3]，工作情况见 [S2:L4]。", "去年数据见《合同》，工作情况见《周报》。"],
  ["差距显而易见 [S1:L3]，客户洞见 [S1:L4]。漏洞见 [S2:L1]。", "差距显而易见，客户洞见。漏洞见《周报》。"],
  ["由 [S1:L3] 可知，限期 30 天，而[S2:L4]为 45 天。", "由《合同》可知，限期 30 天，而《周报》为 45 天。"],
  ["对比 [S1:L3]，少 5 天。两年对比 [S1:L4]，可参考 [S2:L1]。", "对比《合同》，少 5 天。两年对比，可参考《周报》。"],
  [
    "收入增长，[S1:L3] 费用持平，[S2:L4] 则称下降。[S1:L5] 没有写。",
    "收入增长，费用持平，《周报》则称下降。《合同》没有写。",
  ],
  [
    "限期 30 天 [S1:L3]，[S2:L4] 称 45 天；其中 [S1:L5] 较早 [S1:L6]，[S2:L7]。",
    "限期 30 天，《周报》称 45 天；其中《合同》较早。",
  ],
  ["低潮四小时 [S1:L3]，[S2:L4] 大风 [S1:L5]；与 [S2:L6] 不符。", "低潮四小时，大风；与《周报》不符。"],
  ["Revenue grew, [S1:L3] costs fell, [S2:L4] says.", "Revenue grew, costs fell, “周报” says."],
  [
    "除 [S1:L3] 外，收入 9 万 [S1:L3] 与支出 5% [S2:L4] 不符（来源 [S2:L4]）。周报 [S2:L5] 没有写。",
    "除（《合同》）外，收入 9 万（《合同》）与支出 5%（《周报》）不符（来源《周报》）。周报没有写。",
  ],
  ["The rent [S1:L3] is due, and 5 days late.", "The rent (“合同”) is due, and 5 days late."],
  ["关于 [S1:L3] 的期限，比 [S2:L4] 短。", "关于《合同》的期限，比《周报》短。"],
  ["According to [S1:L3], losses rose [S2:L4]. See [S2].", "According to “合同”, losses rose. See “周报”."],
  ["Based on [S1:L3], 30 days, but [S2:L4] says 45.", "Based on “合同”, 30 days, but “周报” says 45."],
  ["They disagree. [S1:L3] says 30 days. [S2:L4] Costs rose.", "They disagree. “合同” says 30 days. Costs rose."],
  ["| 灯 [S1:L2] | [S1:L2] |\n1. [S2:L3] 灯", "| 灯 | 《合同》 |\n1. 《周报》灯"],
];
test.each(cited)("%j is %j for those who have none of its sources", (text, plain) =>
  expect(withoutCitations(text, [{ name: "合同.docx" }, { name: "周报" }])).toBe(plain),
);

const taken: [text: string, there: string][] = [
  ["灯 4 [S1:L2]，油 3 [S1:L3]，甲方（[S2:L1]）。", "灯 4 [S2:L3]，油 3，甲方。"],
  ["灯 4 [S1:L3, S1:L2][S2]，根据 [S2:L1] 付款。", "灯 4 [S2:L3]，根据《合同》付款。"],
  ["灯 4 [S1:L2-L3]，甲方 [S2:L1]、[S1:L2]。油 3 [S1:L3]-[S2:L1]。", "灯 4 [S2:L3]，甲方 [S2:L3]。油 3。"],
];
test.each(taken)("%j is %j for those who have other sources, and one that has changed", (text, there) => {
  const file = (path: string, words: string) => ({ name: path, path, text: words });
  const before = [file("价目.csv", "品名\n灯 4\n油 3"), file("合同.docx", "甲方")];
  const now = [file("周报.md", "甲方\n灯 4"), file("价目.csv", "品名\n绳 1\n灯 4\n油 5")];
  expect(withoutCitations(text, before, now)).toBe(there);
});

test("a text from elsewhere stays in the form that it had", () =>
  expect(
    uncited(
      "### [S1:L3] 付款\n- [S1:L3]**限期** 30 天\n1. [S2:L4] 45 天\n- [ ] [S2:L4] 订船，收入增长 5% [S2:L5]，持平",
    ),
  ).toBe("### 付款\n- **限期** 30 天\n1. 45 天\n- [ ] 订船，收入增长 5%，持平"));
