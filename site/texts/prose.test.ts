import { expect, test } from "vitest";
import { markdown } from "./markdown";
import { plainProse } from "./prose";

const parts = [
  "雾散开了。",
  "你听见钟声",
  "“谁？”",
  "「礁」……",
  "12",
  "a b",
  "　　",
  "\n",
  "\n\n",
  "\n\n\n",
  "，",
  " ",
  "——",
];

test("plain prose reads as Markdown would have it", () => {
  let plain = 0;
  for (let round = 0; round < 20_000; round++) {
    const text = Array.from({ length: 1 + (round % 7) }, () => parts[Math.floor(Math.random() * parts.length)]).join(
      "",
    );
    const drawn = plainProse(text);
    if (drawn === null) continue;
    plain++;
    expect([text, drawn]).toEqual([text, markdown.parse(text)]);
  }
  expect(plain).toBeGreaterThan(5000);
});

test("whatever Markdown could mean something by is left to it", () => {
  for (const text of [
    "*雾*",
    "1. 港",
    "# 港",
    "- 港",
    "<b>港",
    "港\n===",
    "    港",
    "www.a.com",
    "a&b",
    "a_b_",
    "~~港~~",
    "`港`",
    "",
  ])
    expect([text, plainProse(text)]).toEqual([text, null]);
});

test("faces keep all their signs, and figures multiply", () => {
  const words = [
    "哼(*￣▽￣*)",
    "(´・ω・`) 嗯 (*´▽`*)",
    "\\(^o^)/ 好耶 →_→",
    "（*）必填（*）可选",
    "共5*3*2枚",
    "*_* 好*^_^*",
    "_(:з」∠)_",
    "(`・ω・´) 嗯 (´・ω・`) ¯\\_(ツ)_/¯",
  ];
  for (const text of words) expect(markdown.parse(text)).toBe(`<p>${text}</p>\n`);
  expect(markdown.parse("他说：*（低声）走。*她走了")).toBe("<p>他说：<em>（低声）走。</em>她走了</p>\n");
  expect(markdown.parse("`a)` 和 `b`")).toBe("<p><code>a)</code> 和 <code>b</code></p>\n");
});

test("signs that hide something or belong to a name stay", () => {
  for (const text of ["138****8000 和 139****8001", "F**k. What the f**k?", "看 __init__.py", "src/**/*.ts"])
    expect(markdown.parse(text)).toContain(`>${text}</p>`);
});

test("waves are a tone of voice, also on a line of their own", () => {
  for (const text of ["好呀~~我来了~~", "~~~好开心~~~", "~~~"]) expect(markdown.parse(text)).toBe(`<p>${text}</p>\n`);
  expect(markdown.parse("~~才不是~~好吧")).toBe("<p><del>才不是</del>好吧</p>\n");
  expect(markdown.parse("~~~js\nrun()\n~~~")).toContain("<pre><code");
  expect(markdown.parse("~~~haha\n走吧。")).not.toContain("<code");
});

test("an indented paragraph is no code, and one with a line of strokes below it no heading", () =>
  expect(markdown.parse("    雾。\n---\n\n    灯。\n===")).toBe(
    "<p>雾。</p>\n<hr>\n<p></p>\n<p>灯。</p>\n<p>===</p>\n",
  ));

test("a paragraph that brings its indent isn't indented once more", () => {
  expect(markdown.parse("雾。\n　　**灯**。")).toBe('<p>雾。</p>\n<p class="indented">　　<strong>灯</strong>。</p>\n');
  expect(markdown.parse("&emsp;&emsp;灯。")).toBe('<p class="indented">&emsp;&emsp;灯。</p>\n');
});

test("what stands right below a table, a quotation or a list belongs to none of them", () => {
  const below = (text: string) => markdown.parse(`${text}\n他笑了。`, { async: false }).split("\n").at(-2);
  for (const text of ["| 名字 | 好感 |\n|---|---|\n| 闻舟 | 50 |", "> 快走。\n> 别回头。", "1. 走\n   快走\n\n2. 留"])
    expect(below(text)).toBe("<p>他笑了。</p>");
});

test("an address takes nothing along of the Chinese behind it", () => {
  for (const [text, address] of [
    ["见https://a.com/雾?b=c，点开看看。", "https://a.com/%E9%9B%BE?b=c"],
    ["www.a.com很好用", "http://www.a.com"],
  ])
    expect(markdown.parse(text ?? "")).toContain(`<a href="${address}">`);
});

test("a long line full of marks holds nobody up", () => {
  const started = process.cpuUsage();
  markdown.lexer("~a".repeat(50_000));
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(1000);
});

test("the numbers and strokes of a list stand where its lines begin", () => {
  for (const sign of ["1.", "-"]) {
    expect(markdown.parse(`${sign} اقفز\n`)).toMatch(/^<[ou]l dir="rtl">/);
    expect(markdown.parse(`${sign} 上船\n`)).toMatch(/^<[ou]l>/);
  }
});
