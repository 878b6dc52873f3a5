import { randomUUID } from "node:crypto";
import type { ReportEntry, ReportedArchive, ReportKind, Violator } from "../../contract/administration";
import type { ArchiveItem, Save } from "../../contract/library";
import { type Fields, numberOf, textOf } from "../../contract/loose-values";
import { unixNow } from "../../contract/unix-time";
import { messageRows } from "../../service/replica-play-data";
import { type ForumRecords, findPost } from "../community/forum";
import { reports as content } from "../content/reports";
import { violations } from "../content/violations";
import { earlierArchives } from "../libraries/beginnings";
import type { BillRecords } from "../libraries/bills";
import { type LibraryRecords, libraryOf } from "../libraries/libraries";
import { ban, findPerson, isBanned, nameOf } from "../readers/people";
import { alreadyHandled, existing, notFound, type Table, type UserCall } from "../requests/call";
import { pageOf, readOptional, readWords } from "../requests/fields";
import { findWorld } from "../worlds/worlds";

export interface ReportRecords extends LibraryRecords, ForumRecords, BillRecords {
  /** Newest first. */
  reports: Report[];
  /** Ids of archives that nobody may use. */
  sealedArchives: Set<string>;
}

/** What readers report, and what becomes of it. */
export const reports: Table<ReportRecords> = {
  writers: { "POST /reports": addReport },
  administrators: {
    "GET /admin/reports": listReports,
    "POST /admin/reports": decideReport,
    "GET /admin/reports/archive": ({ site }, { report_id }) => archiveView(site, findReport(site, report_id)),
    "GET /admin/violations": ({ site }) => ({ items: violatorsOf(site) }),
  },
};

export interface Report {
  id: string;
  target_type: ReportKind;
  target_id: string;
  /** What is reported may be gone before anybody looks. */
  target: Target;
  /** Who reports. */
  by: string;
  reason: string;
  detail: string;
  created_at: number;
  status: ReportEntry["status"];
}

interface Target {
  author_id: string;
  title: string;
}

// what readers say

const readTarget: Partial<Record<ReportKind, (site: ReportRecords, id: unknown) => Target>> = {
  app(site, id) {
    const { author_id, book } = findWorld(site, id);
    return { author_id, title: book.title };
  },
  forum(site, id) {
    const { author_id, title } = findPost(site, id);
    return { author_id, title };
  },
};

function addReport({ site, user }: UserCall<ReportRecords>, fields: Fields): void {
  const kind = (["app", "forum"] as const).find(one => one === fields.target_type);
  const target = kind && readTarget[kind]?.(site, fields.target_id);
  if (!target) throw new Error("无法举报这项内容。");
  site.reports.unshift({
    id: randomUUID(),
    target_type: kind,
    target_id: textOf(fields.target_id),
    target,
    by: user.id,
    reason: readWords(fields.reason, 200),
    detail: readOptional(fields.detail, 2000),
    created_at: unixNow(),
    status: "pending",
  });
}

// what its keepers see

const REPORTS_PAGE = 20;

/** Those about one thing stand together, or a page would cut them apart. */
function listReports({ site }: UserCall<ReportRecords>, fields: Fields) {
  const isPending = ({ status }: Report) => status === "pending";
  const wanted = fields.status !== "processed";
  const groups = new Map<string, Report[]>();
  for (const one of site.reports.filter(one => isPending(one) === wanted)) {
    const key = `${one.target_type}:${one.target_id}`;
    groups.set(key, [...(groups.get(key) ?? []), one]);
  }
  const found = [...groups.values()].flat();
  const pending = site.reports.filter(isPending).length;
  return {
    items: pageOf(found, { page: fields.page }, REPORTS_PAGE).map(one => entryOf(site, one)),
    total: found.length,
    page: Math.max(numberOf(fields.page), 1),
    totals: { pending, processed: site.reports.length - pending },
  };
}

function entryOf(site: ReportRecords, { by, target, ...report }: Report): ReportEntry {
  const violations_7d = violationsOf(site, target.author_id).length;
  return {
    ...report,
    user_id: target.author_id,
    reporter: nameOf(site.people, by),
    author_name: nameOf(site.people, target.author_id),
    archive_title: target.title,
    violations_7d,
    reached_ban: violations_7d >= BAN_LINE,
  };
}

const findReport = (site: ReportRecords, id: unknown): Report => existing(site.reports.find(one => one.id === id));

/** Without an action, this report alone is done with. A decision settles all that wait for it. */
function decideReport(
  { site, user }: UserCall<ReportRecords>,
  { report_id, action }: Fields,
): { deleted?: boolean } | undefined {
  const report = findReport(site, report_id);
  if (report.status !== "pending") throw alreadyHandled();
  if (!action) {
    report.status = "processed";
    return undefined;
  }
  const { target_type, target_id, target } = report;
  const settle = (status: Report["status"]) => {
    for (const one of site.reports)
      if (one.target_type === target_type && one.target_id === target_id && one.status === "pending")
        one.status = status;
  };
  if (action === "delete_archive") {
    const deleted = target_type === "archive" && removeArchive(site, target.author_id, target_id);
    if (deleted) noteViolation(site, target.author_id);
    settle(deleted ? "confirmed" : "processed");
    return { deleted };
  }
  if (target_type !== "archive") throw new Error("只有存档可以这样处理。");
  if (action === "ban_user") {
    ban(user, findPerson(site.people, target.author_id), 0);
    settle("confirmed");
  } else if (action === "confirm") {
    site.sealedArchives.add(target_id);
    noteViolation(site, target.author_id);
    settle("confirmed");
  } else if (action === "pass_archive") {
    site.sealedArchives.delete(target_id);
    settle("processed");
  } else throw new Error("请选择处理方式。");
  return undefined;
}

// archives

function archivesOf(site: ReportRecords, ownerId: string): ArchiveItem[][] {
  const owner = site.people.users.get(ownerId);
  const records = owner && libraryOf(site, owner, "shelf").db.settings.replicaPlayRecords;
  return Object.values(records ?? {}).map(({ archives }) => archives);
}

function removeArchive(site: ReportRecords, ownerId: string, id: string): boolean {
  for (const archives of archivesOf(site, ownerId)) {
    const place = archives.findIndex(one => one.id === id);
    if (place >= 0) return archives.splice(place, 1).length > 0;
  }
  return false;
}

function archiveView(site: ReportRecords, { target_type, target_id, target }: Report): ReportedArchive {
  const archive = archivesOf(site, target.author_id)
    .flat()
    .find(one => one.id === target_id);
  if (target_type !== "archive" || !archive) throw notFound();
  return {
    archive: { id: target_id, title: archive.title, blocked: site.sealedArchives.has(target_id) },
    author_name: nameOf(site.people, target.author_id),
    messages: archive.snapshot ? messagesOf(site, archive.snapshot) : [],
  };
}

const messagesOf = (site: ReportRecords, save: Save): ReportedArchive["messages"] =>
  save.turns.flatMap((_turn, place) => {
    const rows = messageRows(save, place, place + 1);
    const [row] = rows;
    if (!row) return [];
    return {
      created_at: row.created_at,
      model: row.model,
      query: rows.map(one => one.query).join(""),
      answer: rows.map(one => one.answer).join(""),
      points_cost: Math.max(...rows.map(one => site.replies.get(one.id)?.total_cost ?? 0)),
    };
  });

// who has done wrong

/** So many within a week, and somebody may be banned for it. */
const BAN_LINE = 10;
const WEEK_SECONDS = 7 * 86_400;

function noteViolation({ violations }: ReportRecords, userId: string): void {
  violations.push({ user_id: userId, at: unixNow() });
}

const isRecent = ({ at }: { at: number }): boolean => at > Date.now() / 1000 - WEEK_SECONDS;

const violationsOf = ({ violations }: ReportRecords, userId: string) =>
  violations.filter(one => one.user_id === userId && isRecent(one));

/** Those at the line who aren't banned yet, the worst first. */
function violatorsOf({ violations, people }: ReportRecords): Violator[] {
  const found = new Map<string, Pick<Violator, "c" | "last_at">>();
  for (const { user_id, at } of violations.filter(isRecent)) {
    const { c, last_at } = found.get(user_id) ?? { c: 0, last_at: 0 };
    found.set(user_id, { c: c + 1, last_at: Math.max(last_at, at) });
  }
  return [...found]
    .flatMap(([user_id, counted]) => {
      const user = people.users.get(user_id);
      return user && !isBanned(user) && counted.c >= BAN_LINE ? [{ user_id, user_name: user.name, ...counted }] : [];
    })
    .sort((a, b) => b.c - a.c);
}

// what stood there from the beginning

/** A mistake in the content is told at start, not when somebody opens that report. */
export function createReports(site: ReportRecords): Report[] {
  const find: Record<ReportKind, (named: string) => { id: string; target: Target } | undefined> = {
    app: id => ({ id, target: { author_id: findWorld(site, id).author_id, title: findWorld(site, id).book.title } }),
    forum(title) {
      const post = site.posts.find(one => one.title === title);
      return post && { id: post.id, target: { author_id: post.author_id, title } };
    },
    comment(words) {
      const comment = site.comments.find(one => one.content.startsWith(words));
      return comment && { id: comment.id, target: { author_id: comment.user_id, title: words } };
    },
    archive(title) {
      const archive = earlierArchives.find(one => one.title === title);
      return archive && { id: archive.id, target: { author_id: archive.reader, title } };
    },
  };
  return content
    .flatMap(({ about: [target_type, named], status = "pending", said }, group) => {
      const found = find[target_type](named);
      if (!found) throw new Error(`没有找到被举报的内容「${named}」。`);
      return said.map(
        ([by, reason, hoursAgo, detail = ""], place): Report => ({
          id: `report-${group + 1}-${place + 1}`,
          target_type,
          target_id: found.id,
          target: found.target,
          by,
          reason,
          detail,
          created_at: site.startedAt - Math.round(hoursAgo * 3600),
          status,
        }),
      );
    })
    .sort((a, b) => b.created_at - a.created_at);
}

export const earlierViolations = (startedAt: number): ReportRecords["violations"] =>
  violations.flatMap(({ by, times, hoursAgo }) =>
    // Some hours apart, and all within the week.
    Array.from({ length: times }, (_, place) => ({
      user_id: by,
      at: startedAt - Math.round((hoursAgo + place * 5) * 3600),
    })),
  );
