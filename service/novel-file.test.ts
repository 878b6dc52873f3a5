import { expect, test } from "vitest";
import { novelPage, novelText } from "./novel-file";

test("a bound novel shows what the story stressed, and no signs of Markdown", () => {
  const text = "　　**七支**蜡烛，*一支*没点。3*4*5\n\n***\n\n> 柳河湾。\n>\n> 渡口。\n>_< 好疼\n\n### 夜里\n\n***";
  const novel = { title: "雾港", chapters: [{ title: "码头", text, pictures: [] }] };
  expect(novelText(novel)).toContain(
    "\n\n　　七支蜡烛，一支没点。3*4*5\n\n***\n\n柳河湾。\n\n渡口。\n>_< 好疼\n\n夜里\n\n***",
  );
  const page = novelPage(novel);
  for (const line of [
    "<strong>七支</strong>蜡烛，<em>一支</em>没点。3*4*5",
    "柳河湾。",
    "渡口。<br>&gt;_&lt; 好疼",
    "夜里",
    "***",
  ])
    expect(page).toContain(`<p dir="auto">${line}</p>`);
});

const numbered: [titles: string[], headings: string[]][] = [
  [
    ["序章", "第一章 归航", "灯塔"],
    ["序章", "第一章 归航", "第 3 章　灯塔"],
  ],
  // One scene that was played for long.
  [
    ["第一章 归航", "第一章 归航"],
    ["第 1 章　第一章 归航", "第 2 章　第一章 归航"],
  ],
  [
    ["Prologue", "Chapter 1: The Harbour", "Глава 2. Туман", "The Lighthouse"],
    ["Prologue", "Chapter 1: The Harbour", "Глава 2. Туман", "4. The Lighthouse"],
  ],
];
test.each(numbered)("the chapters %j are headed so that readers can tell them apart", (titles, expected) => {
  const chapters = titles.map(title => ({ title, text: titles.join("\n"), pictures: [] }));
  const headings = novelText({ title: "雾港", chapters }).split("\n\n\n").slice(1);
  expect(headings.map(one => one.split("\n")[0])).toEqual(expected);
});
