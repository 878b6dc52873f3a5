import type { Settings } from "../../contract/library";
import { type Acts, html, type Markup, runActs } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { redraw } from "../../kit/world-redraw";
import { button, dialog, dotted } from "../../kit/world-ui";

export const shelfScopes = ["全部", "网站作品", "已游玩", "收藏", "归档"] as const;
export const shelfSorts = ["推荐顺序", "最近游玩", "最近添加"] as const;
export type ShelfScope = (typeof shelfScopes)[number];
export type ShelfSort = (typeof shelfSorts)[number];

/** What the catalogue of the shelf is narrowed down to. */
export interface ShelfCriteria {
  search: string;
  filter: ShelfScope;
  /** A tag, or "全部". */
  tag: string;
  sort: ShelfSort;
}

export interface ShelfSearch {
  id: string;
  name: string;
  criteria: ShelfCriteria;
}

/** Without an id a new search; with one, that search is replaced or removed. */
type ShelfSearchChange = { id?: string; name: string; criteria: unknown } | { id: string; remove: true };

const MOST_SEARCHES = 5;
const LONGEST_NAME = 40;

/** Complete criteria from whatever is stored. */
export function shelfCriteria(value: unknown): ShelfCriteria {
  const { search, filter, tag, sort } = (value ?? {}) as Record<string, unknown>;
  return {
    search: typeof search === "string" ? search : "",
    filter: shelfScopes.find(scope => scope === filter) ?? "全部",
    tag: typeof tag === "string" && tag ? tag : "全部",
    sort: shelfSorts.find(one => one === sort) ?? "推荐顺序",
  };
}

/** Changes follow one another, each on the list that the one before has left. */
export function changeShelfSearch(
  { db, writes }: Pick<PageContext, "db" | "writes">,
  change: ShelfSearchChange,
): Promise<void> {
  return writes.turn(writes =>
    writes.setSetting("shelfSearches", changedSearches(storedSearches(db.settings), change)),
  );
}

function storedSearches({ shelfSearches }: Settings): ShelfSearch[] {
  return Array.isArray(shelfSearches) ? shelfSearches.filter(search => search?.id && search.name) : [];
}

function changedSearches(searches: ShelfSearch[], change: ShelfSearchChange): ShelfSearch[] {
  const place = searches.findIndex(search => search.id === change.id);
  if (change.id !== undefined && place < 0) throw new Error("这组搜索已删除。");
  if ("remove" in change) return searches.toSpliced(place, 1);

  const name = change.name.trim();
  if (!name || name.length > LONGEST_NAME) throw new Error("请填写 1 至 40 个字的搜索名称。");
  if (searches.some((search, index) => index !== place && search.name === name))
    throw new Error("已有同名搜索，请换个名称。");
  const search = { id: change.id ?? crypto.randomUUID(), name, criteria: shelfCriteria(change.criteria) };
  if (place >= 0) return searches.with(place, search);
  if (searches.length >= MOST_SEARCHES) throw new Error("已保存五组搜索。请选择要替换的一组。");
  return [...searches, search];
}

/** The user's searches. `apply` gets the criteria of the one that is chosen. */
export function openShelfSearches(
  ctx: PageContext,
  current: ShelfCriteria,
  apply: (criteria: ShelfCriteria) => void,
): void {
  const criteria = shelfCriteria(current);
  const manager = dialog("我的搜索", html`<div class="wr-searches"></div>`);
  const list = manager.querySelector(".wr-searches") as HTMLElement;
  const draw = () => redraw(list, managerPage(storedSearches(ctx.db.settings), criteria));

  /** An act for a search that may be gone since the list was drawn. */
  const withSearch = (act: (search: ShelfSearch) => void) => (id: string) => {
    const search = storedSearches(ctx.db.settings).find(one => one.id === id);
    if (search) act(search);
    else draw();
  };
  const acts: Acts = {
    "search-new": () => editSearch(ctx, criteria, undefined, draw),
    "search-apply": withSearch(search => {
      manager.close();
      apply(shelfCriteria(search.criteria));
    }),
    "search-replace": withSearch(search => editSearch(ctx, criteria, search, draw)),
    "search-remove": withSearch(search => {
      const remove = async () => {
        await changeShelfSearch(ctx, { id: search.id, remove: true });
        draw();
      };
      dialog(`删除「${search.name}」`, description(shelfCriteria(search.criteria)), remove, "确认删除");
    }),
  };
  runActs(ctx, list, acts);
  draw();
}

const managerPage = (searches: ShelfSearch[], current: ShelfCriteria): Markup => html`
  <div class="ui-line">
    ${description(current)}
    ${
      searches.length < MOST_SEARCHES
        ? button("search-new", "保存当前搜索", "", "small")
        : html`<p class="l-muted">已保存五组。选择「替换」可用当前条件更新其中一组。</p>`
    }
  </div>
  ${searches.map(
    ({ id, name, criteria }) => html`<div class="ui-line" data-key="${id}">
      <div><b translate="no">${name}</b>${description(shelfCriteria(criteria))}</div>
      <div class="ui-actions" role="group" aria-label="${name}">
        ${button("search-apply", "应用", id, "text")}
        ${button("search-replace", "替换", id, "text")}
        ${button("search-remove", "删除", id, "text")}
      </div>
    </div>`,
  )}`;

const description = (criteria: ShelfCriteria): Markup => html`<p class="l-muted">${describeCriteria(criteria)}</p>`;

/** Scope and sort are our own words and can be translated. */
export function describeCriteria({ search, filter, tag, sort }: ShelfCriteria): Markup {
  const own = (words: string) => html`<span translate="no">${words}</span>`;
  const scope = filter === "全部" ? "全部作品" : filter;
  return dotted(
    search && own(`“${search}”`),
    html`<span>${scope}</span>`,
    tag !== "全部" && own(tag),
    html`<span>${sort}</span>`,
  );
}

/** Gives a name to the current criteria, as a new search or in place of an old one. */
function editSearch(
  ctx: PageContext,
  criteria: ShelfCriteria,
  old: ShelfSearch | undefined,
  onSaved: () => void,
): void {
  const body = html`
    <div class="wr-fields">
      <label class="ui-field">
        <span>搜索名称</span>
        <input name="name" required maxlength="${LONGEST_NAME}" value="${old?.name}">
      </label>
      <div class="ui-field"><span>当前条件</span>${description(criteria)}</div>
    </div>`;
  const save = async (form: FormData) => {
    await changeShelfSearch(ctx, { id: old?.id, name: String(form.get("name")), criteria });
    onSaved();
  };
  const title = old ? `替换「${old.name}」` : "保存当前搜索";
  const editor = dialog(title, body, save, old ? "确认替换" : "保存");
  editor.querySelector<HTMLInputElement>("[name=name]")?.select();
}
