import { type Acts, html, type Markup, nothing } from "./markup";

export interface PageState {
  /** From 0; infinity follows the newest page. */
  page: number;
  query: string;
  /** Scroll offset of the owner's page; absent where the page decides itself. */
  scroll?: number;
}

export interface PageResult<Row> {
  items: Row[];
  page: number;
  last: number;
  /** Rows that match. */
  count: number;
}

/** Ends with the save, bond or page whose list it pages. */
const states = new WeakMap<object, PageState>();

export function pageState(owner: object, newest = false): PageState {
  const state = states.get(owner) ?? { page: newest ? Number.POSITIVE_INFINITY : 0, query: "" };
  states.set(owner, state);
  return state;
}

/** The state stays as it is, so that a list at its newest page keeps following while rows are added. */
export function paginate<Row>(
  rows: Row[],
  state: PageState,
  matches: (row: Row, term: string) => boolean,
  size = 50,
): PageResult<Row> {
  const term = state.query.trim().toLocaleLowerCase();
  const found = term ? rows.filter(row => matches(row, term)) : rows;
  const last = Math.max(0, Math.ceil(found.length / size) - 1);
  const page = Math.min(Math.max(state.page, 0), last);
  return { items: found.slice(page * size, (page + 1) * size), page, last, count: found.length };
}

export function controls(prefix: string, { page, last }: PageResult<unknown>): Markup {
  if (last === 0) return nothing;
  // Letters and turns run from the oldest to the newest.
  const [first, end] = ["chat", "history"].includes(prefix) ? ["最早", "最新"] : ["首页", "末页"];
  const move = (name: string, label: string | undefined, isOff: boolean) =>
    html`<button type="button" class="wr-btn small" data-act="${prefix}-${name}" data-steps ${isOff && "disabled"}>${label}</button>`;
  return html`<div class="ui-pager">${move("first", first, page === 0)}${move("prev", "上一页", page === 0)}
    <span dir="ltr">${page + 1} / ${last + 1}</span>
    ${move("next", "下一页", page === last)}${move("last", end, page === last)}</div>`;
}

export function pageActions(
  prefix: string,
  state: PageState,
  latest: () => PageResult<unknown>,
  repaint: () => void,
): Acts {
  const move = (target: () => number) => (_id: string, button: HTMLElement) => {
    state.page = target();
    state.scroll = Number.isFinite(state.page) ? 0 : undefined;
    repaint();
    // At either end of the list the button rests, and the keyboard goes on with the one that leads back.
    if (!button.matches(":disabled")) return;
    const back = `[data-act=${prefix}-prev]:enabled, [data-act=${prefix}-next]:enabled`;
    button.parentElement?.querySelector<HTMLElement>(back)?.focus({ preventScroll: true });
  };
  const toNext = () => {
    const next = latest().page + 1;
    return next >= latest().last ? Number.POSITIVE_INFINITY : next;
  };
  return {
    [`${prefix}-first`]: move(() => 0),
    [`${prefix}-prev`]: move(() => Math.max(0, latest().page - 1)),
    [`${prefix}-next`]: move(toNext),
    [`${prefix}-last`]: move(() => Number.POSITIVE_INFINITY),
  };
}
