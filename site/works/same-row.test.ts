import { expect, test } from "vitest";
import { meetRows, rowKey, writtenIn } from "./same-row";

const rows = (texts: string) => texts.split(" ").map(row => ({ title: row.charAt(0), text: row.slice(1) }));

const cases: [what: string, now: string, same: number[]][] = [
  ["added in front", "新 甲1 乙2 -", [-1, 0, 1, 2]],
  ["moved", "乙2 - 甲1", [1, 2, 0]],
  ["deleted", "- 乙2", [2, 1]],
  ["written in and another one added", "新 甲1 乙二 -", [-1, 0, 1, 2]],
  ["given another title while the one before it was deleted", "丁2 -", [1, 2]],
  ["written anew", "甲1 丁四 -", [0, 1, 2]],
  ["doubled", "甲1 甲1 乙2 -", [0, -1, 1, 2]],
];
test.each(cases)("a row that somebody else has %s is known again", (_, now, same) => {
  const known = rows("甲1 乙2 -");
  const keys = known.map(rowKey);
  expect(meetRows(rows(now), known).map(row => keys.indexOf(rowKey(row)))).toEqual(same);
});

test("a row stays the same while it is written, and a copy is another one", () => {
  const [row = { title: "", text: "" }] = rows("甲1");
  const written = writtenIn(row, { text: "一" });
  expect(rowKey(written)).toBe(rowKey(row));
  expect(rowKey({ ...written })).not.toBe(rowKey(row));
});
