// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { formatReply, passageOf, showTexts, soFar, takeStates } from "./reply-text";

const replies: [text: string, markup: string][] = [
  ["　　雾很浓。\n\n他说：「**走**吧。」\n", "<p>雾很浓。</p><p></p><p>他说：「<strong>走</strong>吧。」</p>"],
  ["## 北堤\r\n##### 北堤\n#北堤", "<h4>北堤</h4><p>##### 北堤</p><p>#北堤</p>"],
  ["他*低声*说，3*4*5 * 6", "<p>他<em>低声</em>说，3*4*5 * 6</p>"],
  ["哼(*￣▽￣*)，*（低声）走*", "<p>哼(*￣▽￣*)，<em>（低声）走</em></p>"],
  ["```他说\n走\n```", "<pre><code>他说\n走\n</code></pre>"],
  ["1 < 2 & <未知>", "<p>1 &lt; 2 &amp; &lt;未知&gt;</p>"],
  ["前\n```css\nb{}\n```\n后", "<p>前</p><pre><code>b{}\n</code></pre><p>后</p>"],
  ["前\n```html\n<b>门</b>\n```\n```css\nb{}\n```\n```json\n{}\n```", "<p>前</p><pre><code>{}\n</code></pre>"],
  ['<b onclick="x()">走</b><script>x()</script>\n<a href="x">信</a><img src="x">', "<p><b>走</b></p><p>信</p>"],
  ["<html><head><title>题</title></head><body><b>灯</b></body></html>", "<p><b>灯</b></p>"],
  ["<h1>一</h1><h2>二</h2><div>三<br>四</div>", "<p>一</p><h2>二</h2><div><p>三</p><p>四</p></div>"],
  ["<p>&lt;script&gt;</p>\n<ul>\n<li>灯</li>\n</ul>", "<p>&lt;script&gt;</p><ul>\n<li>灯</li>\n</ul>"],
  ["&emsp;&emsp;雾起。", "<p>雾起。</p>"],
  ["若a<b，b<c 则 a<c。", "<p>若a&lt;b，b&lt;c 则 a&lt;c。</p>"],
  [
    "## 北堤\n**别动**，若a<b。\n<div>潮位</div>",
    "<h4>北堤</h4><p><strong>别动</strong>，若a&lt;b。</p><div><p>潮位</p></div>",
  ],
  ['<i onclick="if(a<b)x()">灯</i>灭了。', "<p><i>灯</i>灭了。</p>"],
  ["号码138****8000和139****8001", '<p class="ragged">号码138****8000和139****8001</p>'],
  ["P**8**了，F**k", "<p>P<strong>8</strong>了，F**k</p>"],
  ["好呀*^_^* *挥手*", "<p>好呀*^_^* <em>挥手</em></p>"],
  ["  \n ", ""],
];
test.each(replies)("%j reads as %s", (text, markup) => expect(formatReply(text).markup.toString()).toBe(markup));

test("a passage that is read outside of its story holds neither tags nor state lines", () =>
  expect(passageOf('<p style="color: red">雾。</p>\n【状态】体力：3').toString()).toBe("<p>雾。</p>"));

test("bold in bold is bold, and boxes in boxes come to an end", () => {
  expect(formatReply("<b>雾<b>散<b>了").markup.toString()).toBe("<p><b>雾散了</b></p>");
  expect(formatReply("<div>".repeat(300)).markup.toString().length).toBeLessThan(300);
});

/** Each paragraph would begin all of them anew. */
const openFormats = `<p>${Array.from({ length: 1000 }, (_, index) => `<b ${index}>`).join("")}${"<p>雾".repeat(2000)}`;
const hostile: [name: string, text: string][] = [
  ["a thousand formats that never end", openFormats.repeat(15)],
  ["backticks", "`".repeat(200_000)],
  ["fences", "```\n".repeat(50_000)],
  ["bold that never ends", "<b>雾\n".repeat(33_000)],
  ["short lines", "雾\n".repeat(200_000)],
  ["one endless line", "雾很大，灯还亮着。".repeat(222_223)],
];
test.each(hostile)("a reply of %s is drawn piece by piece", (_name, text) => {
  const start = process.cpuUsage();
  const place = document.body.appendChild(document.createElement("div"));
  place.innerHTML = formatReply(takeStates(text).text).markup.toString();
  expect(place.querySelectorAll(":not(.wr-piece)").length).toBeLessThan(5000);
  expect(place.querySelectorAll(".wr-piece").length).toBeGreaterThan(9);
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(5000);
  place.remove();
});

test("the pieces of a long reply read as the whole, also while it arrives", () => {
  const text = `${"雾很大。\n".repeat(3000)}\`\`\`json\n${'{"灯":1}\n'.repeat(3000)}\`\`\`\n**完**`;
  for (const isArriving of [false, true]) {
    const place = document.body.appendChild(document.createElement("div"));
    place.innerHTML = formatReply(text, isArriving).markup.toString();
    showTexts(place);
    const count = (selector: string) => place.querySelectorAll(selector).length;
    expect([count("p"), count("strong"), count("[data-writer]")]).toEqual([3001, 1, 0]);
    expect([...place.querySelectorAll("pre")].map(one => one.textContent).join("")).toHaveLength(3000 * 8);
    place.remove();
  }
});

const states: [text: string, rest: string, states: string[]][] = [
  ["走。\n【状态】姓名：阿澄｜体力：3\n门开了。", "走。\n\n门开了。", ["姓名：阿澄｜体力：3"]],
  ["【状态】良好", "【状态】良好", []],
  ["【状态栏】\n时刻：四点\n所在：北堤\n【/状态栏】走。", "走。", ["时刻：四点\n所在：北堤"]],
  ["【状态栏】时刻：四点【/状态】", "【状态栏】时刻：四点【/状态】", []],
  ["```\n【状态】姓名：阿澄\n```", "```\n【状态】姓名：阿澄\n```", []],
];
test.each(states)("the states in %j", (text, rest, found) =>
  expect(takeStates(text)).toEqual({ text: rest, states: found }),
);

test("whatever has arrived shows nothing that the whole reply won't show", () => {
  const reply =
    "雾散了。\n```html\n<button>门铃</button>\n```\n他笑了。\n【状态栏】\n时刻：四点\n【/状态栏】\n【状态】体力：3\n「走吧。」";
  const read = (text: string) =>
    formatReply(takeStates(text).text)
      .markup.toString()
      .replace(/<[^>]*>/g, "");
  for (let length = 1; length <= reply.length; length++)
    expect(read(reply)).toContain(read(soFar(reply.slice(0, length))).replace(/`{1,2}$/, ""));
});
