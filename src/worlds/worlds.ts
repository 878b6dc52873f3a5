import { studioRouteId } from "../../contract/guest";
import { keptBeside } from "../../contract/kept-beside";
import type { Book, Library, Save } from "../../contract/library";
import { rememberPlace } from "../../kit/dialogs";
import { type Acts, html, type Markup, nothing, stage } from "../../kit/markup";
import { openNovel } from "../../kit/novel-editor";
import type { PageContext } from "../../kit/page-context";
import { showTexts } from "../../kit/reply-text";
import { pageActions, pageState } from "../../kit/world-pagination";
import { redraw } from "../../kit/world-redraw";
import { titleOf } from "../../kit/world-titles";
import { button } from "../../kit/world-ui";
import { novelRequest, savedNovelRequest } from "../../service/save-novel";
import { startSave } from "../../story/world-engine";
import {
  type BooksTab,
  booksTab,
  cataloguePage,
  chooseDisplay,
  drawCatalogue,
  drawShowcase,
  fillBooksTab,
  shelfNow,
} from "./books-tab";
import { compareSaves } from "./compare-saves";
import { manageBook } from "./manage-book";
import { archiveSave, filterSaves, renameSave, type SavesTab, savesTab } from "./saves-tab";
import { hasTag, isWrittenStory, shelfLists } from "./shelf-lists";
import {
  openShelfSearches,
  type ShelfCriteria,
  type ShelfScope,
  type ShelfSort,
  shelfCriteria,
} from "./shelf-searches";
import { playMotionCover } from "./site-media";
import { worldDetail } from "./world-detail";
import { startDialog } from "./world-options";
import { renderReader } from "./world-reader";

/** Where the user is on the shelf. It lives as long as the window's page. */
interface Shelf extends BooksTab, SavesTab {
  screen: "shelf" | "detail" | "reader";
  tab: "books" | "saves";
  /** The world of the detail screen. */
  bookId?: string;
  /** The save of the reader. */
  saveId?: string;
  /** A new save is being written. */
  isStarting?: boolean;
}

const ADD_ONS = "./assets/site-ui";

const shelfOf = keptBeside(
  (_db: Library): Shelf => ({
    ...shelfCriteria(null),
    screen: "shelf",
    tab: "books",
    featured: 0,
    saveSearch: "",
  }),
);

/** Draws the page from the shelf's state. A world or a save that is gone gives way to the shelf. */
export function worlds(ctx: PageContext): void {
  const { db } = ctx;
  const shelf = shelfOf(db);
  if (shelf.screen === "reader") {
    const save = db.saves.find(one => one.id === shelf.saveId && !one.replicaDeleted);
    if (save) {
      renderReader(ctx, save, moves(ctx));
      return;
    }
    ctx.toast("存档已移除。");
  }
  if (shelf.screen === "detail") {
    const book = listedBook(db, shelf.bookId);
    if (book) {
      const section = draw(ctx, `detail ${book.id}`, worldDetail(book, timelinesOf(db, book.id)));
      section.removeAttribute("aria-labelledby");
      section.ariaLabel = titleOf(book);
      showTexts(section);
      return;
    }
    ctx.toast("作品不存在或已删除。");
  }
  // Whoever was in what is gone goes on with the shelf.
  const goOn = shelf.screen === "shelf" ? undefined : rememberPlace();
  shelf.screen = "shelf";
  if (shelf.tab === "books") drawBooks(ctx, shelf);
  else drawSaves(ctx, shelf);
  goOn?.();
}

/** In a mere group, the screen reader Orca would take the new drop-down fields for the reader's choice and go to them. */
function drawBooks(ctx: PageContext, shelf: Shelf): void {
  const section = draw(
    ctx,
    "books",
    html`<section class="wr-shelf">${masthead("books")}${booksTab(ctx, shelf)}</section>`,
  );
  section.querySelector<HTMLElement>(".wr-shelf")?.style.removeProperty("min-block-size");
  fillBooksTab(ctx, shelf);
}

function drawSaves(ctx: PageContext, shelf: Shelf): void {
  const { saves } = shelfLists(ctx.db);
  if (saves.length === 0) shelf.saveSearch = "";
  const section = draw(
    ctx,
    "saves",
    html`<div class="wr-shelf">${masthead("saves")}${savesTab(ctx, saves, shelf.saveSearch)}</div>`,
  );
  filterSaves(section, shelf);
}

function masthead(tab: "books" | "saves"): Markup {
  return html`
    <header class="ui-head">
      <h1>汐屿轮回</h1>
      <div class="wr-tabs">
        <button type="button" data-act="books-tab" aria-pressed="${tab === "books"}">作品书架</button>
        <button type="button" data-act="saves-tab" aria-pressed="${tab === "saves"}">我的存档</button>
      </div>
      <div class="ui-actions">
        ${tab === "books" && button("shelf-display", "书架显示", "", "text")}
        ${button("import", "导入作品", "", "small", "download")}
      </div>
    </header>`;
}

/** Draws a screen, or changes what differs when it stands there already: fields, folds and pictures stay. */
function draw(ctx: PageContext, screen: string, page: Markup): HTMLElement {
  let section = ctx.root.querySelector<HTMLElement>(":scope > [data-screen]");
  if (section?.dataset.screen !== screen) {
    section = stage(ctx, nothing, pageActs(ctx));
    section.dataset.screen = screen;
    // What an input method still composes is no search yet, and must survive a redraw.
    section.addEventListener("compositionstart", ({ target }) => {
      (target as HTMLElement).dataset.composing = "";
    });
    section.addEventListener("compositionend", event => {
      delete (event.target as HTMLElement).dataset.composing;
      readField(ctx, event);
    });
    section.addEventListener("input", event => (event as InputEvent).isComposing || readField(ctx, event));
    section.addEventListener("toggle", event => readFold(ctx, event), true);
  }
  redraw(section, page);
  return section;
}

function readField(ctx: PageContext, { target }: Event): void {
  const shelf = shelfOf(ctx.db);
  const { name, value } = target as HTMLInputElement | HTMLSelectElement;
  if (name === "saveSearch") {
    shelf.saveSearch = value;
    filterSaves(ctx.root, shelf);
    return;
  }
  pageState(shelf).page = 0;
  if (name === "search" || name === "tag") {
    shelf[name] = value;
    keepPlace(ctx, () => drawCatalogue(ctx, shelf));
  } else if (name === "filter") {
    shelf.filter = value as ShelfScope;
    shelf.featured = 0;
    if (!shelfNow(ctx.db, shelf).inScope.some(book => hasTag(book, shelf.tag))) shelf.tag = "全部";
    worlds(ctx);
  } else if (name === "sort") {
    shelf.sort = value as ShelfSort;
    worlds(ctx);
  }
}

/** A search unfolds by itself what it finds. */
function readFold({ db }: PageContext, { target }: Event): void {
  const shelf = shelfOf(db);
  const fold = target as HTMLDetailsElement;
  if (fold.matches(".wr-archived-saves") && !shelf.saveSearch.trim()) shelf.showsArchived = fold.open;
}

/** Keeps the page as long as it is scrolled: a shorter list must not pull the field away under the one who types. */
function keepPlace(ctx: PageContext, change: () => void): void {
  const area = stageOf(ctx);
  const page = ctx.root.querySelector<HTMLElement>(".wr-shelf");
  if (page) page.style.minBlockSize = `${area.scrollTop + area.clientHeight}px`;
  change();
}

/** Lends the other pages what they want of this one. */
export function connectWorlds(ctx: PageContext): void {
  ctx.startPlaythrough = startDialog;
  ctx.showReader = renderReader;
  ctx.showImportedWorld = (book, alreadyOnShelf) => showImportedWorld(ctx, book, alreadyOnShelf);
}

/** Shows what has come in: a new world first on the whole shelf, one that was there already by itself. */
function showImportedWorld(ctx: PageContext, book: Book, alreadyOnShelf: boolean): void {
  const shelf = shelfOf(ctx.db);
  Object.assign(shelf, shelfCriteria({ sort: "最近添加" }), {
    screen: alreadyOnShelf ? "detail" : "shelf",
    bookId: book.id,
    tab: "books",
    featured: 0,
  });
  pageState(shelf).page = 0;
  ctx.go("worlds");
  stageOf(ctx).scrollTop = 0;
}

function moves(ctx: PageContext) {
  const shelf = shelfOf(ctx.db);
  const place = pageState(shelf);
  const move = (to: Partial<Shelf>) => {
    const area = stageOf(ctx);
    const left = shelf.screen === "detail" ? shelf.bookId : shelf.saveId;
    if (shelf.screen === "shelf") place.scroll = area.scrollTop;
    Object.assign(shelf, to);
    worlds(ctx);
    // The user may have gone to another page while a save was being written.
    if (ctx.root.hidden) return;
    const isBack = shelf.screen === "shelf";
    area.scrollTop = (isBack && place.scroll) || 0;
    if (area.contains(document.activeElement) && document.activeElement !== area) return;
    if (!isBack) {
      ctx.root.querySelector<HTMLElement>(".wr-stage")?.focus({ preventScroll: true });
      return;
    }
    // The keyboard goes on from where it left.
    const links = ctx.root.querySelectorAll<HTMLElement>(
      `:is([data-act=detail], [data-act=read])[data-id="${CSS.escape(left ?? "")}"]`,
    );
    const link = [...links].findLast(one => isInView(area, one)) ?? [...links].at(-1);
    (link ?? area).focus({ preventScroll: true });
    link?.scrollIntoView({ block: "nearest" });
  };
  return {
    shelf: () => move({ screen: "shelf" }),
    detail: (bookId: string) => move({ screen: "detail", bookId }),
    read: (saveId: string) => move({ screen: "reader", saveId }),
    redraw: () => worlds(ctx),
  };
}

function isInView(area: HTMLElement, part: HTMLElement): boolean {
  const { top, bottom } = area.getBoundingClientRect();
  const place = part.getBoundingClientRect();
  return place.top >= top && place.bottom <= bottom;
}

const stageOf = ({ root }: PageContext): HTMLElement => root.closest<HTMLElement>("#stage") ?? root;

function pageActs(ctx: PageContext): Acts {
  const { db } = ctx;
  const shelf = shelfOf(db);
  const { shelf: toShelf, detail, read: readLocal } = moves(ctx);
  const refresh = () => worlds(ctx);
  const toWholeShelf = () => {
    shelf.filter = "全部";
    toShelf();
  };
  const toCatalogue = () => {
    ctx.root.querySelector(".wr-catalogue-head")?.scrollIntoView({ block: "start" });
    focusSearch();
  };
  const focusSearch = () => ctx.root.querySelector<HTMLElement>("[name=search]")?.focus({ preventScroll: true });
  const applyCriteria = (criteria: ShelfCriteria) => {
    Object.assign(shelf, criteria, { featured: 0 });
    pageState(shelf).page = 0;
    refresh();
    focusSearch();
  };
  const showTab = (tab: Shelf["tab"]) => () => {
    shelf.tab = tab;
    refresh();
    ctx.root.querySelector<HTMLElement>(`[data-act=${tab}-tab]`)?.focus({ preventScroll: true });
  };
  const withBook = (act: (book: Book) => unknown) => (id: string) => {
    const book = listedBook(db, id);
    return book && act(book);
  };
  const withSave = (act: (save: Save) => unknown) => (id: string) => {
    const save = listedSave(db, id);
    return save && act(save);
  };

  const newGame = (book: Book) => void startDialog(ctx, book, readLocal);
  const enterChat = (book: Book) => ctx.openReplica({ kind: "play", bookId: book.id });
  const enter = (book: Book) => {
    if (!isWrittenStory(book)) return enterChat(book);
    const hasQuestions =
      !!book.identityFields?.length || book.openingMode === "select" || book.openingMode === "random";
    return hasQuestions ? newGame(book) : startNow(ctx, book, readLocal);
  };
  const paging = pageActions(
    "shelf",
    pageState(shelf),
    () => cataloguePage(db, shelf),
    () => keepPlace(ctx, () => drawCatalogue(ctx, shelf)),
  );

  return {
    ...paging,
    shelf: toShelf,
    detail,
    "books-tab": showTab("books"),
    "saves-tab": showTab("saves"),
    "browse-all": toCatalogue,
    "more-books": (...click) => {
      paging["shelf-next"]?.(...click);
      toCatalogue();
    },
    feature: id => {
      shelf.featured = Number(id);
      drawShowcase(ctx, shelf);
    },
    "clear-filters": () => applyCriteria({ ...shelfCriteria(null), sort: shelf.sort }),
    "saved-searches": () => openShelfSearches(ctx, shelf, applyCriteria),
    "shelf-display": () => chooseDisplay(ctx, refresh),
    import: () => ctx.importWorld(),
    create: () => ctx.go("create"),

    read: withSave(save => {
      const isConversation = save.replicaIntro !== undefined || save.replicaOpening !== undefined;
      if (isConversation) return ctx.openReplica({ kind: "play", bookId: save.bookId, saveId: save.id });
      return readLocal(save.id);
    }),
    readLocal,
    enter: withBook(enter),
    enterChat: withBook(enterChat),
    newGame: withBook(newGame),

    "play-cover": withBook(book => playMotionCover(book)),
    "edit-book": id => ctx.openReplica({ kind: "studio", editorId: studioRouteId(id) }),
    "book-manage": withBook(book => manageBook(ctx, book, toWholeShelf, refresh)),
    compare: () => compareSaves(shelfLists(db).saves),
    "compare-book": id => compareSaves(timelinesOf(db, id)),

    "clear-save-search": () => {
      const search = ctx.root.querySelector("[name=saveSearch]") as HTMLInputElement;
      search.value = shelf.saveSearch = "";
      filterSaves(ctx.root, shelf);
      search.focus();
    },
    rename: withSave(save => renameSave(ctx, save, refresh)),
    archive: withSave(save => archiveSave(ctx, save, refresh)),
    novel: withSave(save => {
      const { novelManuscripts } = db.settings;
      return openNovel(
        ADD_ONS,
        (data, signal) => novelRequest(ctx, save, data, signal),
        () => {
          refresh();
          // It stands below the saves, where nobody would look for what they have just made.
          if (db.settings.novelManuscripts !== novelManuscripts)
            ctx.root.querySelector<HTMLElement>(`[data-act=manuscript][data-id="${CSS.escape(save.id)}"]`)?.focus();
        },
      );
    }),
    manuscript: id => openNovel(ADD_ONS, (data, signal) => savedNovelRequest(ctx, id, data, signal), refresh),
  };
}

/** Starts a written story without asking anything. */
async function startNow(ctx: PageContext, book: Book, read: (saveId: string) => void): Promise<void> {
  const { db } = ctx;
  const shelf = shelfOf(db);
  if (shelf.isStarting) return;
  const round = db.saves.filter(save => save.bookId === book.id && !save.parent).length + 1;
  const save = startSave(book, `${titleOf(book)} · 第 ${round} 周目`, book.playerIdentity || "旅人", book.opening);
  shelf.isStarting = true;
  try {
    await ctx.writes.insert(db.saves, save);
  } finally {
    shelf.isStarting = false;
  }
  read(save.id);
}

const listedBook = (db: Library, id: string | undefined): Book | undefined =>
  shelfLists(db).books.find(book => book.id === id);

const listedSave = (db: Library, id: string): Save | undefined => shelfLists(db).saves.find(save => save.id === id);

const timelinesOf = (db: Library, bookId: string): Save[] =>
  shelfLists(db).saves.filter(save => save.bookId === bookId && !save.archived);
