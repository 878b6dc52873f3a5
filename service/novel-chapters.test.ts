// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Save, Turn } from "../contract/library";
import { smallSave } from "../story/fixtures";
import { prose, sourceChapters } from "./novel-chapters";

const texts: [value: unknown, text: string][] = [
  [undefined, ""],
  ["  雾 < 灯，1<2\n\n\n\n没有标签。 ", "雾 < 灯，1<2\n\n\n\n没有标签。"],
  ["<b>雾</b>起，甲 <b 乙 <c", "雾起，甲 <b 乙 <c"],
  ["若 x<y 则退。\n<p>潮位 3</p><!-- <i> -->", "若 x<y 则退。\n潮位 3"],
  ["<p>雾很浓。</p><p>灯灭了。</p><script>x()</script>", "雾很浓。\n\n灯灭了。"],
  ['<i onclick="if(a<b)x()">灯</i>灭了。', "灯灭了。"],
  ["<div>一<br>二</div>\n \n<BUTTON>继续</BUTTON><p>三 &amp; 四</p>", "一\n二\n\n三 & 四"],
  ["闻舟抬头。\n```HTML  \n<b>面板</b>\n```\n他没说话。", "闻舟抬头。\n\n他没说话。"],
  ["转开。\n\n```html\n<i>\n```\n\n```css\ni{}\n```\n\n又停住。", "转开。\n\n又停住。"],
  ["```json\n{}\n```", "```json\n{}\n```"],
  ["没说完\n```html\n<i", "没说完\n```html\n<i"],
];
test.each(texts)("%j reads %j", (value, text) => expect(prose(value)).toBe(text));

type Turns = (string | Partial<Turn>)[];
const untold = { action: "" };
const gathered: [name: string, turns: Turns, save: Partial<Save>, chapters: [title: string, text: string][]][] = [
  ["an opening alone", ["雾起。"], {}, [["码头", "雾起。"]]],
  [
    "five turns of one title",
    ["一", "二", "三", "四", "五"],
    {},
    [
      ["码头", "一\n\n等待\n\n二\n\n等待\n\n三\n\n等待\n\n四"],
      ["码头", "等待\n\n五"],
    ],
  ],
  [
    "more than fits into one chapter",
    [{ text: "雾".repeat(6000) }, { ...untold, text: "灯".repeat(501) }],
    {},
    [
      ["码头", "雾".repeat(6000)],
      ["码头", "灯".repeat(501)],
    ],
  ],
  [
    "turns without a title",
    [
      { title: "", text: "一" },
      { ...untold, title: "", text: "二" },
    ],
    {},
    [
      ["未题名章节", "一"],
      ["未题名章节", "二"],
    ],
  ],
  [
    "a choice that was taken by its number or letter",
    ["一", { action: "上船", replicaQuery: "选B", text: "二" }],
    {},
    [["码头", "一\n\n上船\n\n二"]],
  ],
  ["an imported transcript", ["旧开场", { ...untold, kind: "import", text: "抄本" }], {}, [["码头", "抄本"]]],
  [
    "an imported transcript with an opening",
    ["旧开场", { ...untold, kind: "import", text: "抄本" }],
    { replicaOpening: "新开场" },
    [["码头", "新开场\n\n抄本"]],
  ],
  [
    "hidden messages",
    [
      "一",
      { text: "看不见", replicaHideAnswer: true, replicaQuery: "我推门" },
      { text: "门开了", replicaHideQuery: true },
      { text: "", replicaHideQuery: true, title: "别处" },
      { ...untold, text: "有风" },
    ],
    {},
    [["码头", "一\n\n我推门\n\n门开了\n\n有风"]],
  ],
  [
    "replies with a status line",
    ["雾起。\n\n【状态】体力：10｜铜币：2\n\n灯亮着。\n【状态栏】潮位：低【/状态栏】"],
    {},
    [["码头", "雾起。\n\n灯亮着。"]],
  ],
];
test.each(gathered)("chapters of %s", (_name, turns, save, chapters) => {
  const made = sourceChapters(smallSave(turns, save), []);
  expect(made.map(({ title, text }) => [title, text])).toEqual(chapters);
});

test("a turn of a written chapter ends the chapter before it", () => {
  const written = [{ id: "turn-1", title: "旧", text: "旧", turnIds: ["turn-1"] }];
  const made = sourceChapters(smallSave(["一", "二", "三"]), written);
  expect(made.map(chapter => chapter.turnIds)).toEqual([["turn-0"], ["turn-2"]]);
});
