import { useEffect, useRef, useState } from "react";
import { MOST_PICKS, type PickedWorld, type WeeklyRecord } from "../../contract/administration";
import type { WorldSummary } from "../../contract/online";
import { ask } from "../controls/ask";
import { siteApi } from "../requests/site-api";
import { isVideoUrl } from "../requests/uploads";
import { WorldCover } from "../worlds/world-cover";
import { worldStyleVars } from "../worlds/world-palette";
import { type AdminData, attempt, loadWeeklyPicks, put, searchPickCandidates, useAdmin, useCard } from "./admin-data";
import { Deed, dateTime, SearchField } from "./console-pieces";
import { type Edits, laidOver, remaining } from "./edits";

/** The worlds of a week: up to six, in the order in which readers find them. */
export function WeeklyPicks() {
  const admin = useAdmin();
  const { record, edits, wanted } = useCard("weekly");
  const { apps: candidates, words } = useCard("candidates");
  const shown = record && laidOver(record, edits);
  const apps = shown?.apps ?? [];
  // What is chosen while another week is on its way would be lost.
  const isReady = shown !== undefined && wanted === undefined;
  const isFull = apps.length >= MOST_PICKS;

  return (
    <section className="ad-card" id="weekly" aria-busy={wanted !== undefined}>
      <header>
        <h2>🗓 每周推荐</h2>
        <small>　每周一挑选 6 部优秀作品，展示在探索首页</small>
        <div className="ad-tools">
          <input
            type="date"
            title="选择要编辑的周（周一日期）"
            value={wanted ?? shown?.week ?? ""}
            onChange={({ target }) => target.value && void openWeek(admin, target.value)}
          />
          <button type="button" className="wr-btn text" onClick={() => void openWeek(admin, shown?.currentWeek)}>
            回到本周
          </button>
          <input
            value={shown?.note ?? ""}
            placeholder="推荐语（可选，如：本周精选）"
            aria-label="推荐语"
            translate="no"
            disabled={!isReady}
            onChange={({ target }) => edit(admin, { note: target.value })}
          />
          <Deed className="small" busy="保存中…" disabled={!isReady} act={() => saveWeeklyPicks(admin)}>
            💾 保存本周推荐
          </Deed>
        </div>
      </header>
      {shown && <StatusLine record={shown} />}
      <ol className="ad-slots" inert={!isReady}>
        {apps.map((app, place) => (
          <Slot key={app.id} app={app} place={place} isLast={place === apps.length - 1} />
        ))}
        {slots.slice(apps.length).map(slot => (
          <li key={slot} className="none">
            空位 {slot}
          </li>
        ))}
      </ol>
      <div className="ad-find">
        <h3>➕ 挑选作品</h3>
        <SearchField
          words={words}
          placeholder="搜索作品名称 / 简介"
          begins
          onWords={words => put(admin, "candidates", { words })}
          search={() => searchPickCandidates(admin)}
        />
        <small>点击下方作品加入本期推荐（按播放量排序，最多 6 部）</small>
      </div>
      {candidates?.length === 0 ? (
        <p className="ad-line">没有匹配的作品</p>
      ) : (
        <div className="ad-candidates">
          {candidates?.map((app, place) => {
            const isChosen = apps.some(one => one.id === app.id);
            const title = isChosen ? "已在推荐中" : isFull ? "已满 6 部" : "点击加入本周推荐";
            return (
              <button
                // A world stands here under each of its titles.
                // biome-ignore lint/suspicious/noArrayIndexKey: two entries can have one id
                key={`${app.id} ${place}`}
                type="button"
                title={title}
                disabled={!isReady || isChosen || isFull}
                onClick={() => addWeeklyPick(admin, app)}
              >
                <Cover app={app} />
                <b translate="no">{app.name}</b>
                <small>
                  ▶ {app.play_count ?? 0}
                  {isChosen && " · 已选"}
                </small>
              </button>
            );
          })}
        </div>
      )}
    </section>
  );
}

const slots = Array.from({ length: MOST_PICKS }, (_, place) => place + 1);

function StatusLine({ record: { week, currentWeek, apps, updated_at, updated_by } }: { record: WeeklyRecord }) {
  return (
    <p className="ad-line">
      本期：<b>{week || "-"}</b>
      {week === currentWeek && "（本周）"} · 已选 <b>{apps.length}</b>/{MOST_PICKS}
      {updated_at ? ` · 最近更新 ${dateTime(updated_at)}` : " · 尚未设置"}
      {updated_at && updated_by && `（${updated_by}）`}
      {apps.some(({ missing }) => missing) && <span className="bad"> · ⚠️ 有条目对应的作品已被删除，请移除后保存</span>}
    </p>
  );
}

function Slot({ app, place, isLast }: { app: PickedWorld; place: number; isLast: boolean }) {
  const admin = useAdmin();
  const name = `${place + 1}. ${app.name}`;
  return (
    <li>
      <Cover app={app} />
      <div>
        <b title={app.name} translate="no">
          {name}
        </b>
        <button
          type="button"
          className="wr-btn text"
          aria-label={`${name} 前移`}
          disabled={place === 0}
          onClick={() => moveWeeklyPick(admin, place, -1)}
        >
          ↑
        </button>
        <button
          type="button"
          className="wr-btn text"
          aria-label={`${name} 后移`}
          disabled={isLast}
          onClick={() => moveWeeklyPick(admin, place, 1)}
        >
          ↓
        </button>
        <button
          type="button"
          className="wr-btn text"
          title="移除"
          aria-label={`${name} 移除`}
          onClick={() => removeWeeklyPick(admin, app.id)}
        >
          ✕
        </button>
      </div>
    </li>
  );
}

/** A film plays while it is in view. */
function Cover({ app }: { app: Pick<WorldSummary, "id" | "name" | "cover"> }) {
  const box = useRef<HTMLSpanElement>(null);
  const [isSeen, setSeen] = useState(false);
  const isFilm = isVideoUrl(app.cover);
  useEffect(() => {
    if (!isFilm || !box.current || matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    const observer = new IntersectionObserver(seen => setSeen(!!seen.at(-1)?.isIntersecting));
    observer.observe(box.current);
    return () => observer.disconnect();
  }, [isFilm]);
  return (
    <span ref={box} className="ad-cover" style={worldStyleVars(app)}>
      {app.cover ? <WorldCover app={app} isPlaying={isSeen} /> : "🎭"}
    </span>
  );
}

// choosing

const picksOf = ({ state: { weekly } }: AdminData): PickedWorld[] =>
  weekly.record ? laidOver(weekly.record, weekly.edits).apps : [];

const edit = (admin: AdminData, fields: Partial<Pick<WeeklyRecord, "apps" | "note">>): void => {
  const { record, edits, basis } = admin.state.weekly;
  if (!record) return;
  put(admin, "weekly", {
    edits: remaining(record, { ...edits, ...fields }),
    basis: isUntouched(edits) ? (record.updated_at ?? 0) : basis,
  });
};

const isUntouched = (edits: Edits): boolean => Object.keys(edits).length === 0;

function addWeeklyPick(admin: AdminData, { id, name, cover }: WorldSummary): void {
  const apps = picksOf(admin);
  if (apps.some(one => one.id === id)) return;
  if (apps.length >= MOST_PICKS) put(admin, "status", { error: "每周推荐最多 6 部，请先移除一个" });
  else edit(admin, { apps: [...apps, { id, name, cover, missing: false }] });
}

const removeWeeklyPick = (admin: AdminData, id: string): void =>
  edit(admin, { apps: picksOf(admin).filter(one => one.id !== id) });

function moveWeeklyPick(admin: AdminData, place: number, step: -1 | 1): void {
  const apps = [...picksOf(admin)];
  const [moved] = apps.splice(place, 1);
  if (moved) apps.splice(place + step, 0, moved);
  edit(admin, { apps });
}

/** What has been chosen for one week isn't taken along to another. */
async function openWeek(admin: AdminData, week?: string): Promise<void> {
  const { edits } = admin.state.weekly;
  if (!isUntouched(edits) && !(await ask("本期推荐还没有保存，切换后这些改动会丢失。仍要切换吗？", "切换"))) return;
  put(admin, "weekly", { wanted: week ?? "" });
  await attempt(admin, async () => {
    await loadWeeklyPicks(admin, week);
    put(admin, "weekly", { edits: {} });
  });
  put(admin, "weekly", { wanted: undefined });
}

async function saveWeeklyPicks(admin: AdminData): Promise<string> {
  const { record, edits, basis } = admin.state.weekly;
  if (!record) throw new Error("请等待推荐加载完成。");
  const { week, note, apps } = laidOver(record, edits);
  const updated_at = isUntouched(edits) ? (record.updated_at ?? 0) : basis;
  const app_ids = apps.flatMap(({ id, missing }) => (missing ? [] : id));
  const saved = await siteApi
    .post<Pick<WeeklyRecord, "week" | "app_ids">>("/admin/weekly", { week, app_ids, note, updated_at })
    .catch(async (error: unknown) => {
      // Whoever saves once more has been told that they replace something.
      await loadWeeklyPicks(admin, week).catch(() => {});
      put(admin, "weekly", { basis: admin.state.weekly.record?.updated_at ?? 0 });
      throw error;
    });
  put(admin, "weekly", { edits: remaining(edits, admin.state.weekly.edits) });
  await loadWeeklyPicks(admin, saved.week).catch(() => {});
  return `每周推荐已保存：本期 ${saved.week}，共 ${saved.app_ids.length} 部（探索首页已生效）`;
}
