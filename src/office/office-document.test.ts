// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { citationsOf, documentMarkup, withoutCitations } from "./office-document";

const documents: [text: string, markup: string][] = [
  [
    "**结论：**低潮，**“注意”**后 2 ** 3 ** 4",
    "<p><strong>结论：</strong>低潮，<strong>“注意”</strong>后 2 ** 3 ** 4</p>",
  ],
  ["**一 *二* 三** **`四`**", "<p><strong>一 <em>二</em> 三</strong> <strong><code>四</code></strong></p>"],
  ["2. 灯\n5. 塔", '<ol><li value="2"><span>灯</span></li><li value="5"><span>塔</span></li></ol>'],
  ["- [ ] 订船\n- [x] 买票", "<ul><li>☐ <span>订船</span></li><li>☑ <span>买票</span></li></ul>"],
  [
    "雾<br>散 `&amp;` &lt;b&gt;&nbsp;&mdash; &雾; <b>灯</b>",
    "<p>雾<br>散 <code>&amp;amp;</code> &lt;b&gt;\u00a0— &amp;雾; &lt;b&gt;灯&lt;/b&gt;</p>",
  ],
  ["[闻舟]: 你来了。", "<p>[闻舟]: 你来了。</p>"],
  ["[闻舟](低声) **走**。", "<p>[闻舟](低声) <strong>走</strong>。</p>"],
  ["嗯~好呀~等 1~3 天 ^_^ 好 ^_^", "<p>嗯~好呀~等 1~3 天 ^_^ 好 ^_^</p>"],
  [">_< 好疼", "<p>&gt;_&lt; 好疼</p>"],
  ["```他说\n走。\n```", "<pre>他说\n走。</pre>"],
  ["海上：\n| 灯 |\n|---|\n| 亮 | 不亮 |", "<p>海上：</p><p>| 灯 |\n|---|\n| 亮 | 不亮 |</p>"],
];
test.each(documents)("%j reads as %s", (text, markup) =>
  expect(documentMarkup(text, citationsOf([])).toString()).toBe(markup),
);

const cited: [text: string, plain: string][] = [
  ["收入 **41.2 万元** [S1:L39]，费用持平（[S1:L4][S2:L7]）。", "收入 **41.2 万元**，费用持平。"],
  ["收入持平。[S1:L4-L7]\n- [ ] 订船 [S3]；", "收入持平。\n- [ ] 订船；"],
  ["收入增长。[S1:L3] 费用持平。[S1:L4]", "收入增长。费用持平。"],
  ["根据 [S1:L3] 第四条，晚交 5 天（见 [S2:L4]，待确认）。", "根据《合同》第四条，晚交 5 天（见《周报》，待确认）。"],
  ["说法不一：[S1:L2] 称潮，[S2:L3, L5]、[S2:L9] 称雾。", "说法不一：《合同》称潮，《周报》称雾。"],
  ["提出意见 [S2:L1]。以 [S1:L2] 为准。详见 [S9:L2]。", "提出意见。以《合同》为准。详见《资料》。"],
  ["去年数据见 [S1:L3]，工作情况见 [S2:L4]。", "去年数据见《合同》，工作情况见《周报》。"],
  ["差距显而易见 [S1:L3]，客户洞见 [S1:L4]。漏洞见 [S2:L1]。", "差距显而易见，客户洞见。漏洞见《周报》。"],
  ["According to [S1:L3], losses rose [S2:L4]. See [S2].", "According to “合同”, losses rose. See “周报”."],
  ["| 灯 [S1:L2] | [S1:L2] |\n- [S2:L3] 灯", "| 灯 | 《合同》 |\n- 《周报》灯"],
];
test.each(cited)("%j is %j for those who have none of its sources", (text, plain) =>
  expect(withoutCitations(text, [{ name: "合同.docx" }, { name: "周报" }])).toBe(plain),
);
