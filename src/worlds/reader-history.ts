import type { Save } from "../../contract/library";
import { followScroll } from "../../kit/follow-scroll";
import { html, type Markup, nothing } from "../../kit/markup";
import { showTexts, withoutEmphasis } from "../../kit/reply-text";
import { controls, type PageResult, pageState, paginate } from "../../kit/world-pagination";
import { redraw } from "../../kit/world-redraw";
import { button } from "../../kit/world-ui";
import { latestTurn } from "../../story/world-scene";
import { openSave } from "./open-save";
import type { ReaderPlace } from "./reader-dialogs";
import { type Timelines, type TurnRecord, timelineRail, turnRow, worldTimelines } from "./world-timelines";

/** The reader's page, with the history as it was drawn last. */
export interface HistoryPlace extends ReaderPlace {
  section: HTMLElement;
  history?: History;
}

interface History {
  timelines: Timelines;
  rows: TurnRecord[];
  page: PageResult<TurnRecord>;
}

export function historyTab({ save, history }: HistoryPlace): Markup {
  if (!history) return nothing;
  const { timelines } = history;
  const first = timelines.shared >= 0 && save.turns[timelines.shared + 1];
  return html`
    <div class="rt-page">
      ${timelineRail(timelines, save)}
      <section class="rt-history" aria-label="经历与分支">
        <header class="rt-head">
          <div><p class="rt-caption">当前时间线</p><h2 tabindex="-1" translate="no">${save.name}</h2></div>
          ${button("resume", "继续此线", "", "primary")}
        </header>
        ${
          first &&
          html`<p class="rt-diverged"><span>分支后的首次行动</span><span translate="no">${first.action || first.title}</span></p>`
        }
        <div class="rt-find"><input type="search" aria-label="搜索经历" placeholder="搜索章节、行动与检查点" value="${pageState(save, true).query}"></div>
        <div class="rt-list"></div>
      </section>
    </div>`;
}

/** The list alone; its newest page opens at its end. */
export function drawTurns({ save, section, history }: HistoryPlace): void {
  const list = section.querySelector(".rt-list");
  if (!history || !list) return;
  const { timelines, rows } = history;
  const open = openSave(save);
  const turnId = latestTurn(save).id;
  const isNew = followScroll(list, offset => {
    open.historyPosition = { turnId: latestTurn(save).id, offset };
  });
  const before = history.page;
  const page = (history.page = findTurns(save, rows));
  redraw(
    list,
    html`
      ${controls("history", page)}
      ${
        page.count === 0
          ? html`<p class="l-muted">没有匹配的记录。</p>`
          : html`<ol class="rt-turns">${page.items.map(row => turnRow(save, row, timelines))}</ol>`
      }`,
  );
  showTexts(section);
  if (!isNew && page.page === before.page) return;
  // Whoever comes back from another tab goes on looking where they were, unless they have played on.
  const left = isNew && open.historyPosition?.turnId === turnId ? open.historyPosition.offset : pageState(save).scroll;
  list.scrollTop = left ?? list.scrollHeight;
}

export function readHistory({ ctx, save }: ReaderPlace): History {
  const rows = save.turns.map((turn, index): TurnRecord => ({ turn, index, checkpoints: [] }));
  const byId = new Map(rows.map(row => [row.turn.id, row]));
  for (const { turnId, name } of save.checkpoints ?? []) byId.get(turnId)?.checkpoints.push(name);
  return { timelines: worldTimelines(ctx.db.saves, save), rows, page: findTurns(save, rows) };
}

export const findTurns = (save: Save, rows: TurnRecord[]): PageResult<TurnRecord> =>
  paginate(rows, pageState(save, true), ({ turn, index, checkpoints }, term) =>
    [turn.title, turn.action, turn.text, withoutEmphasis(turn.text), ...checkpoints, String(index + 1)].some(text =>
      text.toLocaleLowerCase().includes(term),
    ),
  );
