import { expect, test } from "vitest";
import { polishPieces, withoutTitle } from "./novel-polish";

const cuts: [text: string, lengths: number[]][] = [
  ["雾".repeat(13_000), [6000, 6000, 1000]],
  [`${"雾".repeat(5999)}\n${"灯".repeat(10)}`, [6000, 10]],
  [`${"雾".repeat(6000)}\n${"灯".repeat(10)}`, [6001, 10]],
  [`\n${"雾".repeat(6000)}`, [6000, 1]],
  [`${"雾".repeat(6000)}\n\n`, [6001]],
  ["🌊".repeat(6001), [12_000, 2]],
];
test.each(cuts)("a long text is cut after a line break where there is one", (text, lengths) =>
  expect(polishPieces(text).map(piece => piece.length)).toEqual(lengths),
);

const beginnings: [answer: string, text: string][] = [
  ["## 第三章 雾港\n\n船来了。", "船来了。"],
  ["**雾港**\n船来了。", "船来了。"],
  ["**三日后**\n\n船来了。", "**三日后**\n\n船来了。"],
  ["**第一节 码头**\n\n船来了。", "**第一节 码头**\n\n船来了。"],
  ["第三回合开始了——\n\n船来了。", "第三回合开始了——\n\n船来了。"],
  ["雾港", "雾港"],
];
test.each(beginnings)("a chapter is taken without the title that a model has put above it: %j", (answer, text) =>
  expect(withoutTitle(answer, "第二章 雾港")).toBe(text),
);
