import { expect, test } from "vitest";
import type { WorkContent } from "../../contract/works";
import { applyOutlineToChapters } from "./desk-outline";

const novel = (chapters: string[], outline: string[], text = "") => ({
  kind: "novel" as const,
  content: {
    chapters: chapters.map(title => ({ title, text })),
    production: {
      outline: outline.map(title => ({ title, brief: `写${title.trim()}` })),
      chapter_briefs: { "0": "旧目标" },
    },
  } satisfies WorkContent,
});

const shown = ({ chapters = [], production }: WorkContent) =>
  chapters.map(({ title }, index) => `${title}:${production?.chapter_briefs?.[index] ?? ""}`).join(" ");

const cases: [what: string, work: ReturnType<typeof novel>, after: string][] = [
  ["follow what is written", novel(["甲"], ["乙", "丙"], "正文"), "甲:旧目标 乙:写乙 丙:写丙"],
  [
    "aren't added again under another spelling",
    novel(["Fog"], [" fOG ", "Tide", "tide"], "正文"),
    "Fog:旧目标 Tide:写Tide",
  ],
  [
    "aren't added again with a number",
    novel(["退潮", "第二章 补船"], ["第一章：退潮", "补船", "第三章 涨潮"], "正文"),
    "退潮:旧目标 第二章 补船: 第三章 涨潮:写第三章 涨潮",
  ],
  ["without a title are left out", novel(["甲"], [" ", "乙"], "正文"), "甲:旧目标 乙:写乙"],
  [
    "beyond the twelfth are left out",
    novel([], [..."一二三四五六七八九十子丑寅"]),
    [..."一二三四五六七八九十子丑"].map(title => `${title}:写${title}`).join(" "),
  ],
];
test.each(cases)("planned chapters %s", (_, work, after) => {
  const { content, needsConfirmation } = applyOutlineToChapters(work);
  expect(shown(content)).toBe(after);
  expect(needsConfirmation).toBe(false);
});

test("chapters that are all blank are replaced only after a question, and what adds nothing changes nothing", () => {
  const blank = novel(["甲", "乙"], ["丙", "丙"], " \n");
  expect(applyOutlineToChapters(blank)).toEqual({ content: blank.content, needsConfirmation: true });
  expect(shown(applyOutlineToChapters(blank, true).content)).toBe("丙:写丙 丙:写丙");
  const known = novel(["甲"], ["甲"], "正文");
  expect(applyOutlineToChapters(known).content).toBe(known.content);
});
