import { Fragment, type ReactNode, useState } from "react";
import type { ReportAction, ReportEntry, ReportedArchive, ReportTab } from "../../contract/administration";
import { ArrivingText } from "../controls/arriving";
import { ask } from "../controls/ask";
import { Dialog } from "../controls/dialog";
import { Failure } from "../controls/outcome";
import { Choices, TextButton } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { useLoaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";
import { askPage, forgetOutcome, type Listed, showPart, useAdmin, useCard, useCardState } from "./admin-data";
import { reportTargetKinds } from "./console-labels";
import { Decision, Deed, dateTime, Pager, shortId, Tag } from "./console-pieces";
import { groupReports } from "./report-groups";

const tabs: { tab: ReportTab; label: string; empty: string }[] = [
  { tab: "pending", label: "待处理", empty: "暂无待处理举报" },
  { tab: "processed", label: "已处理", empty: "暂无已处理举报" },
];

const PAGE_SIZE = 20;

interface Place {
  tab: ReportTab;
  page: number;
  /** The keys of groups. */
  opened: string[];
}

/** What readers report, by the reported thing. */
export function Reports() {
  const state = useCardState<Place>("reports", { tab: "pending", page: 1, opened: [] });
  const { tab: wanted, page, opened } = usePart(state, state => state);
  const card = useCard<Reported>("reports", before => loadReports(state.state, before), { part: `${wanted} ${page}` });
  const { value, refresh } = card;
  const [viewed, setViewed] = useState<ReportEntry>();
  const row = (report: ReportEntry) =>
    value?.tab === "pending" ? (
      <PendingReport report={report} view={() => setViewed(report)} />
    ) : (
      <ProcessedReport report={report} />
    );
  const flip = (key: string) =>
    change(state, { opened: opened.includes(key) ? opened.filter(one => one !== key) : [...opened, key] });
  return (
    <section className="ad-card" id="reports">
      <header>
        <h2>🔔 举报处理</h2>
        <div className="ad-tools">
          <div className="wr-tabs">
            <Choices
              of={tabs.map(({ tab, label }) => [tab, `${label}（${value?.totals[tab] ?? 0}）`])}
              chosen={value?.tab ?? wanted}
              onChoose={tab => showPart(state, { tab, page: 1 }, card)}
            />
          </div>
          <Deed act={refresh}>刷新</Deed>
        </div>
      </header>
      {value && (
        <>
          <Groups reports={value.items} tone={value.tab === "pending" ? "due" : "ok"} {...{ opened, flip, row }} />
          {value.items.length === 0 && <p className="ad-line">{tabs.find(({ tab }) => tab === value.tab)?.empty}</p>}
          <Pager {...{ state, card }} size={PAGE_SIZE} unit=" 条" />
        </>
      )}
      {viewed && <ArchiveDialog report={viewed} pending={value?.items ?? []} onClose={() => setViewed(undefined)} />}
    </section>
  );
}

type Totals = Partial<Record<ReportTab, number>>;

interface Reported extends Listed<ReportEntry> {
  tab: ReportTab;
  totals: Totals;
}

/** The tab that is asked for is open as soon as its list has come. Not every service counts the other one, too. */
async function loadReports({ tab, page }: Place, before?: Reported): Promise<Reported> {
  const list = await askPage(page, PAGE_SIZE, async page => {
    const params = { status: tab, page };
    const answer = await siteApi.get<Partial<Reported>>("/admin/reports", params);
    const { items = [], total, totals } = answer;
    return { items, totals, total: total || items.length };
  });
  const totals = { ...before?.totals, [tab]: list.total, ...list.totals };
  return { ...list, tab, totals };
}

interface GroupsParts {
  reports: ReportEntry[];
  tone: "ok" | "due";
  opened: string[];
  flip(key: string): void;
  row(report: ReportEntry): ReactNode;
}

function Groups({ reports, tone, opened, flip, row }: GroupsParts) {
  return (
    <ul>
      {groupReports(reports).map(({ key, kind, targetId, reports, author_name, archive_title }) => {
        const isOpen = opened.includes(key);
        return (
          <li key={key}>
            <button type="button" className="ad-group" aria-expanded={isOpen} onClick={() => flip(key)}>
              <i>{isOpen ? "▼" : "▶"}</i>
              <span>
                <b>{reportTargetKinds.get(kind) ?? kind}</b> 被举报{" "}
                <small translate="no">
                  {shortId(targetId)}…{archive_title && <bdi>「{archive_title}」</bdi>}
                  {author_name && (
                    <>
                      {" · 作者："}
                      <bdi>{author_name}</bdi>
                    </>
                  )}
                </small>
              </span>
              <Tag tone={tone}>{reports.length} 条</Tag>
            </button>
            {isOpen && (
              <ul className="ad-rows">
                {reports.map(report => (
                  <Fragment key={report.id}>{row(report)}</Fragment>
                ))}
              </ul>
            )}
          </li>
        );
      })}
    </ul>
  );
}

function Said({ report }: { report: ReportEntry }) {
  const { reporter, reason, detail, created_at, target_type, violations_7d, reached_ban, status } = report;
  const isArchive = target_type === "archive" && status === "pending";
  return (
    <span>
      <span translate="no">
        <b>
          <bdi>{reporter}</bdi>
        </b>{" "}
        举报 · <bdi>{reason}</bdi>
        {detail && (
          <>
            {" · "}
            <bdi>{detail}</bdi>
          </>
        )}
      </span>
      {"　"}
      <time>{dateTime(created_at)}</time>
      {isArchive && violations_7d > 0 && <Tag tone={reached_ban ? "bad" : ""}>7日内违规 ×{violations_7d}</Tag>}
      {isArchive && reached_ban && <Tag tone="bad">⚠ 已达封号线</Tag>}
    </span>
  );
}

const ProcessedReport = ({ report }: { report: ReportEntry }) => (
  <li>
    <Said report={report} />
    {report.status !== "pending" && <Tag tone="ok">{report.status === "confirmed" ? "已确认违规" : "已处理"}</Tag>}
  </li>
);

function PendingReport({ report, view }: { report: ReportEntry; view(): void }) {
  const admin = useAdmin();
  const isArchive = report.target_type === "archive";
  return (
    <li>
      <Said report={report} />
      {isArchive && (
        <>
          <TextButton
            onClick={() => {
              forgetOutcome(admin);
              view();
            }}
          >
            👁 查看当前存档
          </TextButton>
          <Decision act={() => deleteReportedArchive(report)}>🗑 删除当前存档</Decision>
          <Decision act={() => passReportedArchive(report)}>✅ 通过存档</Decision>
          <Decision act={() => confirmArchiveViolation(report)}>确认违规·封存</Decision>
          {report.reached_ban && <Decision act={() => banReportedAuthor(report)}>封号</Decision>}
        </>
      )}
      <Decision act={() => markReportHandled(report)}>标记已处理</Decision>
    </li>
  );
}

// deciding

async function decide({ id: report_id }: ReportEntry, action?: ReportAction): Promise<boolean> {
  const answer = await siteApi.post<{ deleted?: boolean } | null>("/admin/reports", {
    report_id,
    ...(action && { action }),
  });
  return !!answer?.deleted;
}

async function markReportHandled(report: ReportEntry): Promise<string> {
  await decide(report);
  return "举报已标记处理";
}

async function confirmArchiveViolation(report: ReportEntry): Promise<string | undefined> {
  const question = `确认「${report.reporter}」举报的存档已核实违规，将封禁该存档并计入作者一次违规？`;
  if (!(await ask(question, "封存"))) return undefined;
  await decide(report, "confirm");
  return "已确认违规并封禁该存档";
}

async function banReportedAuthor(report: ReportEntry): Promise<string | undefined> {
  const question = `该举报关联作者 7 日内已确认违规 ${report.violations_7d ?? 0} 次，确认为账号累计违规并封号？`;
  if (!(await ask(question, "封号"))) return undefined;
  await decide(report, "ban_user");
  return "已确认违规并封禁账号";
}

async function passReportedArchive(report: ReportEntry): Promise<string | undefined> {
  if (!(await ask("确认通过该存档（解除封禁，不记违规）？", "通过"))) return undefined;
  await decide(report, "pass_archive");
  return "已通过该存档";
}

async function deleteReportedArchive(report: ReportEntry): Promise<string | undefined> {
  const question = "确认删除该举报对应的存档？将删除存档记录与其对话内容，并计入作者违规一次。";
  if (!(await ask(question, "删除"))) return undefined;
  const isDeleted = await decide(report, "delete_archive");
  return isDeleted ? "存档已删除" : "已处理";
}

interface ArchiveParts {
  report: ReportEntry;
  pending: ReportEntry[];
  onClose(): void;
}

function ArchiveDialog({ report, pending, onClose }: ArchiveParts) {
  const admin = useAdmin();
  const error = usePart(admin, state => state.error);
  const loaded = useLoaded(
    () => siteApi.get<ReportedArchive>("/admin/reports/archive", { report_id: report.id }),
    report.id,
    { isReadOnce: true },
  );
  const view = loaded.value;
  const title = view?.archive.title || report.archive_title || shortId(report.target_id);
  // Whoever decides may have handled the first report of it meanwhile.
  const due = pending.find(one => one.target_id === view?.archive.id) ?? report;
  const decideWith = (decide: typeof passReportedArchive) => async () => {
    const told = await decide(due);
    if (told) onClose();
    return told;
  };
  return (
    <Dialog
      title={`👁 存档内容 · ${title}`}
      className="ad-archive"
      closeLabel="✕"
      onClose={onClose}
      tools={
        view && (
          <small>
            作者：<span translate="no">{view.author_name || "未知"}</span>
            {view.archive.blocked && " · 已封禁"}
          </small>
        )
      }
    >
      <ArrivingText of={loaded}>
        {({ messages }) => (
          <>
            {error && <Failure text={error} />}
            {messages.length === 0 && <p className="empty">该存档暂无对话内容</p>}
            {messages.map(({ created_at, model, query, answer, points_cost }, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a turn is its place
              <article key={place}>
                <small>
                  👤 玩家 {dateTime(created_at)}
                  {model && ` · ${model}`}
                </small>
                {query && (
                  <p className="wr-hand" translate="no">
                    {query}
                  </p>
                )}
                <small>🤖 AI · {points_cost} 积分</small>
                <p className="wr-prose" translate="no">
                  {answer}
                </p>
              </article>
            ))}
          </>
        )}
      </ArrivingText>
      {view && (
        <footer>
          <Decision className="" act={decideWith(passReportedArchive)}>
            ✅ 通过存档
          </Decision>
          <Decision className="danger" act={decideWith(deleteReportedArchive)}>
            🗑 删除存档
          </Decision>
        </footer>
      )}
    </Dialog>
  );
}
