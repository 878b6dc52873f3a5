import type { Save, Turn } from "../../contract/library";
import { icon } from "../../kit/icons";
import { html, type Markup } from "../../kit/markup";
import { button } from "../../kit/world-ui";

/** Every save of one world, as a forest of branches. */
export interface Timelines {
  /** In the order of display: each root, then what forked from it. */
  lines: Timeline[];
  /** The saves that forked from the current one, by the turn where they did. */
  branchesAt: Map<string, Save[]>;
  byId: Map<string, Save>;
  /** Index of the turn at which the current save itself forked; -1 for none. */
  shared: number;
}

interface Timeline {
  save: Save;
  /** 0 for a root. */
  depth: number;
  /** The save that it forked from, while that still exists. */
  parent?: Save;
  /** Index of the fork turn in this save; -1 for none. */
  shared: number;
  /** Index of the fork turn in the save that it forked from. */
  at: number;
}

export interface TurnRecord {
  turn: Turn;
  /** From 0. */
  index: number;
  checkpoints: string[];
}

const worldOf = (save: Save): string => save.bookId || save.book.id;

/** A branch keeps the ids of the turns that it shares with its source; that is how its place is found. */
export function worldTimelines(saves: Save[], current: Save): Timelines {
  const world = worldOf(current);
  const timelines = saves.filter(save => !save.replicaDeleted && worldOf(save) === world && save.turns.length > 0);
  const byId = new Map(timelines.map(save => [save.id, save]));
  const children = new Map<string, Save[]>();
  const branchesAt = new Map<string, Save[]>();
  for (const save of timelines) {
    const { parent } = save;
    if (!parent || !byId.has(parent.saveId)) continue;
    addTo(children, parent.saveId, save);
    if (parent.saveId === current.id) addTo(branchesAt, parent.turnId, save);
  }

  const positionOf = turnPositions();
  const lines: Timeline[] = [];
  const visited = new Set<Save>();
  function walk(root: Save): void {
    const waiting = [{ save: root, depth: 0 }];
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const { save, depth } = next;
      if (visited.has(save)) continue;
      visited.add(save);
      const parent = byId.get(save.parent?.saveId ?? "");
      const shared = positionOf(save, save.parent?.turnId);
      const at = parent ? positionOf(parent, save.parent?.turnId) : -1;
      lines.push({ save, depth, parent, shared, at: at < 0 ? shared : at });
      for (const child of (children.get(save.id) ?? []).toReversed()) waiting.push({ save: child, depth: depth + 1 });
    }
  }
  for (const save of timelines) if (!byId.has(save.parent?.saveId ?? "")) walk(save);
  // The timelines that are left stand in a ring of parents.
  for (const save of timelines) walk(save);
  return { lines, branchesAt, byId, shared: positionOf(current, current.parent?.turnId) };
}

function addTo(lists: Map<string, Save[]>, key: string, save: Save): void {
  const list = lists.get(key);
  if (list) list.push(save);
  else lists.set(key, [save]);
}

/** Finds turns by their id; each save is indexed once. */
function turnPositions(): (save: Save, turnId: string | undefined) => number {
  const positions = new Map<Save, Map<string, number>>();
  return (save, turnId) => {
    if (!turnId) return -1;
    let known = positions.get(save);
    if (!known) positions.set(save, (known = new Map(save.turns.map((turn, index) => [turn.id, index]))));
    return known.get(turnId) ?? -1;
  };
}

/** "第 3 回合", its words apart from the figure so that they can be translated. */
export const turnNumber = (number: number): Markup =>
  html`<span class="wr-turn-number"><span>第</span> <span dir="ltr">${number}</span> <span>回合</span></span>`;

/** How many turns a save has, such as "5 回合". */
export const turnCount = ({ turns }: Save): Markup =>
  html`<span dir="ltr">${turns.length}</span> <span class="la-fixed">回合</span>`;

/** All timelines of the world, with where each one forked. */
export function timelineRail({ lines }: Timelines, current: Save): Markup {
  return html`
    <aside class="rt-rail" aria-label="本作时间线">
      <header><h2>本作时间线</h2><span class="l-muted">${lines.length}</span></header>
      <ol aria-label="本作时间线">${lines.map(line => railEntry(line, line.save === current))}</ol>
    </aside>`;
}

function railEntry(line: Timeline, isCurrent: boolean): Markup {
  const { save, depth } = line;
  const label = html`<b translate="no">${save.name}</b>
    <span class="rt-caption">${forkLabel(line)}${save.archived && html` · <span>已归档</span>`}</span>`;
  const entry = isCurrent
    ? html`<div class="rt-line" aria-current="page">${label}<span class="rt-marks">当前</span></div>`
    : html`<button type="button" class="rt-line" data-act="line" data-id="${save.id}">${label}</button>`;
  return html`<li style="--depth:${Math.min(depth, 4)}">${entry}</li>`;
}

function forkLabel({ save: { parent: origin }, parent, at }: Timeline): Markup {
  if (!origin?.saveId) return html`<span>独立开局</span>`;
  return html`<span>分自</span> <span translate="no">${parent?.name ?? origin.name}</span>${
    at >= 0 && html` · ${turnNumber(at + 1)}`
  }${!parent && html` · <span>来源存档缺失</span>`}`;
}

/** One turn of the history, with its marks and what can be done from there. */
export function turnRow(
  save: Save,
  { turn, index, checkpoints }: TurnRecord,
  { shared, branchesAt }: Timelines,
): Markup {
  const isLast = index === save.turns.length - 1;
  const branches = branchesAt.get(turn.id) ?? [];
  const marks = [
    isLast && "当前回合",
    (index === shared || branches.length > 0) && "分歧点",
    index < shared && "继承自来源时间线",
    index === 0 && "开场",
  ].filter(mark => mark !== false);
  return html`
    <li class="rt-turn" data-turn-id="${turn.id}" ${isLast && html`aria-current="true"`}>
      <div class="rt-turn-meta">${turnNumber(index + 1)}${marks.map(mark => html`<span class="rt-marks">${mark}</span>`)}</div>
      <h3 translate="no">${turn.title}</h3>
      ${turn.action && html`<p class="rt-action" translate="no">${turn.action}</p>`}
      ${checkpoints.map(
        name =>
          html`<p class="rt-check rt-caption">${icon("bookmark", 15)}<span>检查点</span> · <span translate="no">${name}</span></p>`,
      )}
      ${
        branches.length > 0 &&
        html`<p class="rt-child-links"><span>由此分出</span>${branches.map(
          branch =>
            html`<button type="button" class="wr-btn text" data-act="line" data-id="${branch.id}" translate="no">${branch.name}</button>`,
        )}</p>`
      }
      <div class="wr-tools-line" role="group" aria-label="${turn.title}">
        ${button("review", "回看", turn.id, "text small")}
        ${index > 0 && button("replay", "改写并分支", turn.id, "text small")}
        ${button("branch", "从此分支", turn.id, "text small")}
      </div>
    </li>`;
}
