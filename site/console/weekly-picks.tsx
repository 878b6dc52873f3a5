import { useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { MOST_PICKS, type PickedWorld, type WeeklyRecord } from "../../contract/administration";
import type { WorldSummary } from "../../contract/online";
import { ask } from "../controls/ask";
import { TextButton } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { useEdits } from "../controls/use-edits";
import { isOutdated, siteApi } from "../requests/site-api";
import { isVideoUrl } from "../requests/uploads";
import { WorldCover } from "../worlds/world-cover";
import { worldStyleVars } from "../worlds/world-palette";
import { useAdmin, useCard, useCardState } from "./admin-data";
import { Deed, dateTime, SearchField } from "./console-pieces";

type Picks = Pick<WeeklyRecord, "apps" | "note">;

const none: WeeklyRecord = { week: "", currentWeek: "", app_ids: [], apps: [], note: "" };

/** The worlds of a week: up to six, in the order in which readers find them. */
export function WeeklyPicks() {
  const admin = useAdmin();
  const state = useCardState("weekly", { week: "", words: "" });
  const { week: wanted, words } = usePart(state, state => state);
  const card = useCard("weekly", () => loadWeeklyPicks(state.state.week), { part: wanted });
  const candidates = useCard("candidates", () => searchPickCandidates(state.state.words), { part: words }).value;
  const record = card.value ?? none;
  const { fields, isChanged, before, edit, drop } = useEdits(record, "edits of weekly");
  const { week } = record;
  // What has been chosen for one week isn't taken along to another.
  const isOfWeek = before.week === week;
  const { apps, note } = isOfWeek ? fields : record;
  // What is chosen while another week is on its way would be lost.
  const isReady = !!card.value && (card.value.wanted === wanted || !!card.failure);
  const isFull = apps.length >= MOST_PICKS;

  function write(picks: Partial<Picks>): void {
    if (!isOfWeek) drop(fields);
    edit(picks);
  }

  function addWeeklyPick({ id, name, cover }: WorldSummary): void {
    if (isFull) change(admin, { error: "每周推荐最多 6 部，请先移除一个" });
    else write({ apps: [...apps, { id, name, cover, missing: false }] });
  }

  const removeWeeklyPick = (id: string): void => write({ apps: apps.filter(one => one.id !== id) });

  function moveWeeklyPick(place: number, step: -1 | 1): void {
    const moved = [...apps];
    moved.splice(place + step, 0, ...moved.splice(place, 1));
    write({ apps: moved });
  }

  async function openWeek(week: string): Promise<void> {
    if (isOfWeek && isChanged && !(await ask("本期推荐还没有保存，切换后这些改动会丢失。仍要切换吗？", "切换"))) return;
    drop(fields);
    // It may not have come the last time.
    if (week === wanted) await card.reload();
    else change(state, { week });
  }

  async function saveWeeklyPicks(): Promise<string> {
    const app_ids = apps.flatMap(({ id, missing }) => (missing ? [] : id));
    const saved = await siteApi
      .post<Pick<WeeklyRecord, "week" | "app_ids">>("/admin/weekly", {
        week,
        app_ids,
        note,
        // When the picks were saved on which the changes rest.
        updated_at: before.updated_at ?? 0,
      })
      .catch((error: unknown) => {
        // Whoever saves once more has been told that they replace something.
        if (isOutdated(error)) drop({});
        throw error;
      });
    card.change(shown => (shown.week === week ? { ...shown, apps, note } : shown));
    await card.reload();
    // What has been changed since is still of this week.
    drop({ apps, note });
    return `每周推荐已保存：本期 ${saved.week}，共 ${saved.app_ids.length} 部（探索首页已生效）`;
  }

  return (
    <section className="ad-card" id="weekly" aria-busy={!isReady}>
      <header>
        <h2>🗓 每周推荐</h2>
        <small>　每周一挑选 6 部优秀作品，展示在探索首页</small>
        <div className="ad-tools">
          <WeekChoice week={isReady ? week : wanted} current={record.currentWeek} open={openWeek} />
          <input
            data-text-of={week}
            value={note}
            placeholder="推荐语（可选，如：本周精选）"
            aria-label="推荐语"
            translate="no"
            disabled={!isReady}
            onChange={({ target }) => write({ note: target.value })}
          />
          <Deed className="small" busy="保存中…" disabled={!isReady} act={saveWeeklyPicks}>
            💾 保存本周推荐
          </Deed>
        </div>
      </header>
      {card.value && <StatusLine record={{ ...record, apps }} />}
      <ol className="ad-slots" inert={!isReady}>
        {apps.map((app, place) => (
          <Slot
            key={app.id}
            app={app}
            place={place}
            isLast={place === apps.length - 1}
            move={step => moveWeeklyPick(place, step)}
            remove={() => removeWeeklyPick(app.id)}
          />
        ))}
        {slots.slice(apps.length).map(slot => (
          <li key={slot} className="none">
            空位 {slot}
          </li>
        ))}
      </ol>
      <div className="ad-find">
        <h3>➕ 挑选作品</h3>
        <SearchField words={words} placeholder="搜索作品名称 / 简介" search={words => change(state, { words })} />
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
                onClick={() => addWeeklyPick(app)}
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

interface ChoiceParts {
  week: string;
  /** This one's. */
  current: string;
  open(week: string): unknown;
}

/**
 * Each key of a date that is typed makes another date, and only the last is meant: the one that stands there when the keeper
 * leaves. One from the calendar opens at once.
 */
function WeekChoice({ week, current, open }: ChoiceParts) {
  const [typed, setTyped] = useState<string>();
  function go(chosen = typed === week ? "" : typed): void {
    // A question takes the focus from here, which would ask once more.
    flushSync(() => setTyped(undefined));
    if (chosen) void open(chosen);
  }
  return (
    // Whoever presses the button beside the field doesn't mean what was typed.
    <span role="group" onBlur={({ currentTarget, relatedTarget }) => currentTarget.contains(relatedTarget) || go()}>
      <input
        type="date"
        title="选择要编辑的周（周一日期）"
        value={typed ?? week}
        onKeyDown={({ key }) => (key === "Enter" ? go() : setTyped(typed ?? week))}
        onChange={({ target }) => {
          if (typed !== undefined) setTyped(target.value);
          else if (target.value) void open(target.value);
        }}
      />
      <TextButton onClick={() => go(current)}>回到本周</TextButton>
    </span>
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

interface SlotParts {
  app: PickedWorld;
  place: number;
  isLast: boolean;
  move(step: -1 | 1): void;
  remove(): void;
}

function Slot({ app, place, isLast, move, remove }: SlotParts) {
  const name = `${place + 1}. ${app.name}`;
  return (
    <li>
      <Cover app={app} />
      <div>
        <b title={app.name} translate="no">
          {name}
        </b>
        <TextButton aria-label={`${name} 前移`} disabled={place === 0} onClick={() => move(-1)}>
          ↑
        </TextButton>
        <TextButton aria-label={`${name} 后移`} disabled={isLast} onClick={() => move(1)}>
          ↓
        </TextButton>
        <TextButton title="移除" aria-label={`${name} 移除`} onClick={remove}>
          ✕
        </TextButton>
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

/** Without a week, this one's. */
async function loadWeeklyPicks(wanted: string) {
  const record = await siteApi.get<WeeklyRecord>("/admin/weekly", wanted ? { week: wanted } : undefined);
  return { ...none, ...record, wanted };
}

/** Without an answer there is nothing to choose from. */
async function searchPickCandidates(keywords: string): Promise<WorldSummary[]> {
  const params = { ranking: "overall", keywords, page: 1, limit: 50 };
  const answer = await siteApi.get<{ apps?: WorldSummary[] }>("/explore/search", params).catch(() => undefined);
  return answer?.apps ?? [];
}
