import type { ReportEntry, ReportKind } from "../../contract/administration";

/** Reports about one thing. */
export interface ReportGroup {
  key: string;
  kind: ReportKind;
  targetId: string;
  reports: ReportEntry[];
  author_name: string;
  archive_title: string;
}

/** What has no id of its own is told apart by its author. Groups keep the order in which they first appear. */
export function groupReports(reports: ReportEntry[]): ReportGroup[] {
  const groups = new Map<string, ReportGroup>();
  for (const report of reports) {
    const { target_type: kind, target_id: targetId, user_id, author_name = "", archive_title = "" } = report;
    const key = `${kind}:${targetId || user_id}`;
    const known = groups.get(key);
    if (known) known.reports.push(report);
    else groups.set(key, { key, kind, targetId, reports: [report], author_name, archive_title });
  }
  return [...groups.values()];
}
