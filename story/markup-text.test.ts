import { expect, test } from "vitest";
import { markupText } from "./markup-text";

// As a browser reads them.
const texts: [markup: string, text: string][] = [
  ["<p>一<p>二<div>三</div>四", "一\n\n二\n\n三\n\n四"],
  ["<ul><li>甲<li>乙</ul>丙", "甲\n\n乙\n\n丙"],
  [`<div class="a>b">内</div>外`, "内\n\n外"],
  ["甲<!-- 注 <b> -->乙<br/>丙", "甲乙\n丙"],
  ["<svg><text>字</text></svg>后<svg/>尾", "后尾"],
  ["<button>按<b>钮</b></button><script>x('<p>')</script>后", "后"],
  ["<section>一</section>二</section>三", "一\n\n二三"],
  ["1 < 2 &lt;b&gt; &#26126;&#x96fe;&hellip;&unknown;", "1 < 2 <b> 明雾…&unknown;"],
  ["<style>p{}", ""],
];
test.each(texts)("%j reads %j", (markup, text) => expect(markupText(markup)).toBe(text));

test("a long text is read once, however odd it is", () => {
  const began = process.cpuUsage();
  for (const odd of ["<svg>", "<b ", "<p title='", "&amp", "</p>"]) markupText(odd.repeat(100_000));
  expect(process.cpuUsage(began).user / 1000).toBeLessThan(2000);
});
