import { expect, test } from "vitest";
import type { GenerationJob } from "../../contract/works";
import {
  type Arranged,
  addRow,
  canAddRows,
  duplicateRows,
  pendingCandidate,
  removeRows,
  shiftTargets,
} from "./desk-rows";

const novel = (titles: string) => ({
  kind: "novel" as const,
  content: { chapters: [...titles].map(title => ({ title, text: "" })) },
});

const cases: [what: string, arranged: Arranged, titles: string, selected: number, ticked: number[]][] = [
  ["added", addRow(novel("甲乙")), "甲乙-", 2, []],
  ["doubled", duplicateRows(novel("甲乙丙"), [0, 2]), "甲甲乙丙丙", 1, []],
  ["the last one, removed while it is open", removeRows(novel("甲乙丙"), [2], 2), "甲乙", 1, []],
  ["an earlier one, removed", removeRows(novel("甲乙丙"), [0], 1), "乙丙", 0, []],
  ["the only one, removed", removeRows(novel("甲"), [0], 0), "", 0, []],
  ["moved without ticks", shiftTargets(novel("甲乙丙"), [], 1, 1), "甲丙乙", 2, []],
  ["ticked and moved", shiftTargets(novel("甲乙丙"), [1, 2], 0, -1), "乙丙甲", 0, [0, 1]],
];
test.each(cases)("a chapter: %s", (_, { content, selected, rowSelection }, titles, shown, ticked) => {
  expect(content.chapters?.map(({ title }) => title || "-").join("")).toBe(titles);
  expect([selected, rowSelection]).toEqual([shown, ticked]);
});

test("a novel ends at 500 chapters", () => {
  expect(canAddRows(novel("章".repeat(500)))).toBe(false);
  expect(canAddRows(novel("章".repeat(499)))).toBe(true);
  expect(canAddRows(novel("章".repeat(499)), 2)).toBe(false);
});

test("the newest result that fits the work waits, until it is taken or set aside", () => {
  const job = (id: string, changes: Partial<GenerationJob>) =>
    ({ id, status: "succeeded", version: 3, applied_at: null, ...changes }) as GenerationJob;
  const jobs = [
    job("running", { status: "running" }),
    job("old", { version: 2 }),
    job("taken", { applied_at: 9 }),
    job("a", {}),
    job("b", {}),
  ];
  expect(pendingCandidate(jobs, 3, [])?.id).toBe("a");
  expect(pendingCandidate(jobs, 3, ["a"])?.id).toBe("b");
  expect(pendingCandidate(jobs, 4, [])).toBeUndefined();
});
