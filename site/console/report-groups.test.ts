import { expect, test } from "vitest";
import type { ReportEntry, ReportKind } from "../../contract/administration";
import { groupReports } from "./report-groups";

const report = (target_type: ReportKind, target_id: string, user_id = "") =>
  ({ target_type, target_id, user_id }) as ReportEntry;

const cases: [what: string, reports: ReportEntry[], groups: [key: string, count: number][]][] = [
  [
    "by the reported thing, in the order of their first reports",
    [report("archive", "a"), report("forum", "p"), report("archive", "a"), report("archive", "a")],
    [
      ["archive:a", 3],
      ["forum:p", 1],
    ],
  ],
  [
    "by the author where the thing has no id",
    [report("comment", "", "u"), report("comment", "", "u")],
    [["comment:u", 2]],
  ],
  [
    "apart when their kinds differ",
    [report("app", "1"), report("forum", "1")],
    [
      ["app:1", 1],
      ["forum:1", 1],
    ],
  ],
];
for (const [what, reports, groups] of cases)
  test(`reports stand together ${what}`, () => {
    expect(groupReports(reports).map(one => [one.key, one.reports.length])).toEqual(groups);
  });
