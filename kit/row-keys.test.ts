import { expect, test } from "vitest";
import { followRows, rowKey, withRow } from "./row-keys";

const rowsOf = (...rows: string[]) =>
  rows.map(row => ({ category: "潮", name: row[0] === "無" ? "" : row[0], content: row.slice(1) }));

/** The rows of another window, and where each of them stood here; -1 for a new one. */
const cases: [change: string, rows: string[], before: number[]][] = [
  ["one is removed", ["乙二", "丙三", "無四"], [1, 2, 3]],
  ["one is moved and another one written in", ["丙三", "甲一", "乙五", "無四"], [2, 0, 1, 3]],
  ["one has another name", ["甲一", "丁二", "丙三", "無四"], [0, 1, 2, 3]],
  ["one without a name is written in", ["甲一", "乙二", "丙三", "無四五"], [0, 1, 2, 3]],
  ["one has gone and a new one has come", ["甲一", "戊五", "丙三", "無四"], [0, -1, 2, 3]],
  ["the last has gone and a new one has come", ["甲一", "乙二", "丙三", "戊五"], [0, 1, 2, -1]],
  ["one is doubled", ["甲一", "甲一", "乙二"], [0, -1, 1]],
];
test.each(cases)("rows are known in another window's settings when %s", (_change, rows, expected) => {
  const before = rowsOf("甲一", "乙二", "丙三", "無四");
  const keys = before.map(rowKey);
  // What has been saved has its members in another order, and empty ones beside them.
  const world_book = rowsOf(...rows).map(({ category, ...row }) => ({ ...row, keywords: "", category }));
  followRows({ world_book: before }, { world_book });
  expect(world_book.map(row => keys.indexOf(rowKey(row)))).toEqual(expected);
});

test("a row stays the same one when all of it is written anew", () => {
  const [row, other] = rowsOf("甲一", "乙二");
  if (!row || !other) throw new Error();
  const rows = withRow([other, row], row, { name: "丁", content: "四" });
  followRows({ rows: [other, row] }, { rows });
  expect(rows.map(rowKey)).toEqual([other, row].map(rowKey));
  expect(withRow([other], row, { name: "戊" })).toEqual([other]);
});

test("a row is known that has another name and another text, and a new one in its place isn't taken for it", () => {
  const row = { name: "灯塔", keywords: "灯", content: "亮着。", match_mode: "or" };
  const followed = (world_book: object[]) => {
    followRows({ world_book: [row] }, { world_book });
    return world_book.map(one => rowKey(one) === rowKey(row));
  };
  expect(followed([{ ...row, name: "旧灯塔", content: "灭了。" }])).toEqual([true]);
  expect(followed([{ name: "条目 1", keywords: "", content: "", match_mode: "or" }])).toEqual([false]);
});

test("a new row isn't taken for one beside it that no page has shown yet", () => {
  const [row, next] = rowsOf("甲一", "甲二");
  followRows({ rows: [row] }, { rows: [row, next] });
  expect(rowKey(next as object)).not.toBe(rowKey(row as object));
});

test("a row that comes back beside what has become of it is another one", () => {
  const [row] = rowsOf("甲一");
  const now = withRow([row as object], row as object, { content: "二" });
  const [key] = now.map(rowKey);
  const rows = [row as object, ...now];
  followRows({ rows: now }, { rows });
  expect(rows.map(one => rowKey(one) === key)).toEqual([false, true]);
});
