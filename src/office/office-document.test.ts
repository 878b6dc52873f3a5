// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { renderCitations } from "./citations";
import { documentMarkup } from "./office-document";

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
  ["通知\n\n    五一放假。\n\n    请遵照执行。", "<p>通知</p><p>五一放假。</p><p>请遵照执行。</p>"],
  ["[闻舟]: 你来了。", "<p>[闻舟]: 你来了。</p>"],
  ["[闻舟](低声) **走**。", "<p>[闻舟](低声) <strong>走</strong>。</p>"],
  ["嗯~好呀~等 1~3 天 ^_^ 好 ^_^", "<p>嗯~好呀~等 1~3 天 ^_^ 好 ^_^</p>"],
  [">_< 好疼", "<p>&gt;_&lt; 好疼</p>"],
  [">=90 分：优\n>=80 分：良", "<p>&gt;=90 分：优\n&gt;=80 分：良</p>"],
  ["（____）代，字（____）", "<p>（____）代，字（____）</p>"],
  ["\\\\server\\share", "<p>\\\\server\\share</p>"],
  ["```他说\n走。\n```", "<pre>他说\n走。</pre>"],
  ["海上：\n| 灯 |\n|---|\n| 亮 | 不亮 |", "<p>海上：</p><p>| 灯 |\n|---|\n| 亮 | 不亮 |</p>"],
];
test.each(documents)("%j reads as %s", (text, markup) =>
  expect(documentMarkup(text, renderCitations([])).toString()).toBe(markup),
);
