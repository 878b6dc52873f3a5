import type { Library, Save } from "../../contract/library";
import { option, selectField, tick } from "../../kit/form-fields";
import { icon } from "../../kit/icons";
import { html, type Markup, nothing } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { showTexts } from "../../kit/reply-text";
import { speak } from "../../kit/speak";
import { prepareTypefaces } from "../../kit/typefaces";
import { worldStyle } from "../../kit/world-atmosphere";
import { controls, pageState, paginate } from "../../kit/world-pagination";
import { redraw } from "../../kit/world-redraw";
import { lastTitle, titleOf } from "../../kit/world-titles";
import { bookArt, button, dialog, dotted, empty } from "../../kit/world-ui";
import { displayLabel } from "../languages/localize";
import { card, catalogue, type ShelfDisplay } from "./shelf-catalogue";
import { booksInScope, hasTag, matchesTerm, shelfLists, tagChoices } from "./shelf-lists";
import type { ShelfCriteria } from "./shelf-searches";
import { showcase, showcaseOf } from "./shelf-showcase";
import { turnNumber } from "./world-timelines";

/** What the tab is narrowed down to and shows. */
export interface BooksTab extends ShelfCriteria {
  /** Chosen slide of the showcase, as long as the same book leads it. */
  featured: number;
  lead?: string;
}

const CARDS_PER_PAGE = 24;

/** After so long without another letter, a search is read out: the next one would cut it short. */
const TYPED_MS = 500;

/** Scenes of the story on show that are most likely read next. Their typefaces are fetched ahead. */
const SCENES_AHEAD = 12;

/** The showcase and the cards are put in by `fillBooksTab`. */
export function booksTab(ctx: PageContext, shelf: BooksTab): Markup {
  const { lists, inScope, display } = shelfNow(ctx.db, shelf);
  const inScopeIds = new Set(inScope.map(book => book.id));
  const latest = [...lists.latestSaves.values()].filter(save => inScopeIds.has(save.bookId));
  const hasBooks = lists.books.length > 0;
  return html`
    ${
      display.density === "detailed" &&
      inScope.length > 0 &&
      html`<section class="wr-showcase" aria-label="推荐"></section>`
    }
    ${shelf.filter === "全部" && resumeRow(latest.slice(0, 3), display.showImages)}
    ${hasBooks && catalogue(shelf, tagChoices(inScope, shelf.tag), display.density)}
    ${inScope.length === 0 && (hasBooks && shelf.filter !== "全部" ? emptyScope : emptyShelf)}`;
}

function resumeRow(saves: Save[], showImages: boolean): Markup {
  if (saves.length === 0) return nothing;
  return html`<section class="wr-resume" aria-label="继续游玩">${saves.map(
    save => html`
      <button type="button" data-act="read" data-id="${save.id}" style="${worldStyle(save.book)}"
        aria-label="继续游玩${save.name}">
        ${showImages && bookArt(save.book, true)}
        <b translate="no">${titleOf(save.book)}</b>
        <small>${dotted(html`<span translate="no">${lastTitle(save)}</span>`, turnNumber(save.turns.length))}</small>
        ${icon("arrow-right", 18)}
      </button>`,
  )}</section>`;
}

const emptyScope = empty(
  "此范围暂无作品",
  "可以切换书架范围，继续浏览其他作品。",
  button("clear-filters", "查看全部作品"),
);

const emptyShelf = empty(
  "书架还是空的",
  "导入作品文件，或从创作工坊发布第一部作品。",
  button("create", "打开创作工坊", "", "primary"),
);

export function fillBooksTab(ctx: PageContext, shelf: BooksTab): void {
  // A field that was used no longer follows its markup.
  for (const name of ["search", "filter", "tag", "sort"] as const) {
    const control = ctx.root.querySelector<HTMLInputElement>(`[name=${name}]`);
    if (control && !("composing" in control.dataset)) control.value = shelf[name];
  }
  drawShowcase(ctx, shelf);
  drawCatalogue(ctx, shelf);
}

export function drawShowcase({ db, root }: PageContext, shelf: BooksTab): void {
  const { lists, inScope, display } = shelfNow(db, shelf);
  const area = root.querySelector(".wr-showcase");
  const lead = showcaseOf(lists, inScope, shelf, 0)?.hero.id;
  if (lead !== shelf.lead) Object.assign(shelf, { lead, featured: 0 });
  const shown = area && showcaseOf(lists, inScope, shelf, shelf.featured);
  if (!shown) return;
  redraw(area, showcase(shown, display.showImages));
  const turns = shown.save?.turns.slice(-SCENES_AHEAD) ?? [];
  const nodes = shown.hero.nodes.slice(0, SCENES_AHEAD);
  const choices = nodes.flatMap(node => node.choices ?? []);
  prepareTypefaces(
    [...turns, ...nodes].map(({ title, text }) => title + text).join(""),
    [...turns.map(({ action }) => action), ...choices.map(({ label }) => label)].join(""),
  );
}

/** Only the cards and what counts them: typing in the search touches nothing else. */
export function drawCatalogue({ db, root }: PageContext, shelf: BooksTab): void {
  const area = root.querySelector<HTMLElement>(".wr-catalogue");
  if (!area) return;
  const { lists, inScope, display } = shelfNow(db, shelf);
  const page = cataloguePage(db, shelf);
  redraw(area, html`${page.items.map(book => card(book, lists.latestSaves.get(book.id), display))}`);
  showTexts(area);
  const part = (name: string) => root.querySelector(`.wr-${name}`) as HTMLElement;
  redraw(part("pager"), controls("shelf", page));
  showCount(part("count"), page.count, shelf);
  part("no-match").hidden = page.count > 0 || inScope.length === 0;
  part("more").hidden = page.page === page.last;
}

/** Tells a changed number. A live region would be read out again whenever a dialog over the shelf closes. */
function showCount(place: HTMLElement, count: number, shelf: BooksTab): void {
  place.textContent = String(count);
  place.dataset.heard ??= place.textContent;
  const { search } = shelf;
  setTimeout(() => {
    if (shelf.search !== search || place.dataset.heard === place.textContent) return;
    place.dataset.heard = place.textContent;
    speak(count > 0 ? `${displayLabel("全部作品")} ${count}` : displayLabel("没有匹配的作品"));
  }, TYPED_MS);
}

export function cataloguePage(db: Library, shelf: BooksTab) {
  const { inScope } = shelfNow(db, shelf);
  const state = pageState(shelf);
  state.query = shelf.search;
  const eligible = inScope.filter(book => hasTag(book, shelf.tag));
  return paginate(eligible, state, matchesTerm, CARDS_PER_PAGE);
}

/** What the books tab is drawn from. */
export function shelfNow(db: Library, shelf: BooksTab) {
  const lists = shelfLists(db);
  return { lists, inScope: booksInScope(db, lists, shelf), display: displayOf(db) };
}

function displayOf({ settings }: Library): ShelfDisplay {
  const { density, showImages } = (settings.shelfDisplay ?? {}) as Partial<ShelfDisplay>;
  return { density: density === "compact" ? "compact" : "detailed", showImages: showImages !== false };
}

export function chooseDisplay(ctx: PageContext, refresh: () => void): void {
  const before = displayOf(ctx.db);
  const apply = async (form: FormData) => {
    const chosen = { density: String(form.get("density")), showImages: !form.has("hideImages") };
    if (chosen.density === before.density && chosen.showImages === before.showImages) return;
    await ctx.writes.setSetting("shelfDisplay", chosen);
    refresh();
  };
  dialog("书架显示", displayFields(before), apply, "应用");
}

const displayFields = ({ density, showImages }: ShelfDisplay): Markup => html`
  <div class="wr-fields">
    ${selectField(
      "density",
      "作品列表",
      html`${option("detailed", "详细卡片")}${option("compact", "简略列表", density === "compact")}`,
    )}
    ${tick("hideImages", "隐藏作品图片", !showImages)}
  </div>`;
