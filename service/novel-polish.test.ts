import { expect, test } from "vitest";
import { polishPieces } from "./novel-polish";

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
