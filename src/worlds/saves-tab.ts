import type { Save } from "../../contract/library";
import type { Novel } from "../../contract/novel";
import { html, type Markup, nothing, showMatches } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { lastTitle, titleOf } from "../../kit/world-titles";
import { button, dialog, dotted, empty, field, versionLabel, when } from "../../kit/world-ui";
import { refuseDeleted } from "./reader-dialogs";
import { branchedFrom, saveName } from "./world-detail";
import { turnCount } from "./world-timelines";

/** What the tab shows. */
export interface SavesTab {
  saveSearch: string;
  /** The reader has unfolded the saves that were put away. */
  showsArchived?: boolean;
}

/** All saves of all worlds, then the novels made from them. */
export function savesTab(ctx: PageContext, saves: Save[], search: string): Markup {
  const { novelManuscripts } = ctx.db.settings;
  const manuscripts: Novel[] = Array.isArray(novelManuscripts) ? novelManuscripts : [];
  if (saves.length === 0)
    return html`${novels(manuscripts)}${empty(
      "尚未留下存档",
      "从书架选一部作品，进入故事便会自动存档。",
      button("books-tab", "前往书架", "", "primary"),
    )}`;
  const archived = saves.filter(save => save.archived);
  return html`
    <div class="ui-section">
      <h2>存档与分支</h2><span>${saves.length}</span>
      <div class="wr-tools">
        ${saves.length > 1 && button("compare", "周目对照", "", "text")}
        <span class="wr-search">
          <input type="search" name="saveSearch" aria-label="搜索存档" placeholder="存档名、作品名、身份或当前章节" value="${search}">
          ${button("clear-save-search", "清空搜索", "", "text")}
        </span>
      </div>
    </div>
    <p class="wr-found l-muted" role="status"></p>
    <div class="wr-saves">${saves.filter(save => !save.archived).map(saveRow)}</div>
    ${
      archived.length > 0 &&
      html`<details class="wr-archived-saves"><summary><span><span>已归档的存档</span> <span class="l-muted">${archived.length}</span></span></summary><div class="wr-saves">${archived.map(saveRow)}</div></details>`
    }
    ${novels(manuscripts)}`;
}

function saveRow(save: Save): Markup {
  return html`
    <div class="ui-line" data-key="${save.id}" data-search="${searchText(save)}">
      <div>
        ${saveName(save)}
        <small translate="no">${dotted(`《${titleOf(save.book)}》`, save.identity, lastTitle(save))}</small>
        <small>${dotted(branchedFrom(save), versionLabel(save.version), turnCount(save), when(save.updatedAt))}</small>
      </div>
      <div class="ui-actions" role="group" aria-label="${save.name}">
        ${button("read", "继续", save.id, "text")}
        ${button("novel", "整理成小说", save.id, "text")}
        ${button("readLocal", "时间线", save.id, "text")}
        ${button("rename", "重命名", save.id, "text")}
        ${button("archive", save.archived ? "还原" : "归档", save.id, "text")}
      </div>
    </div>`;
}

function novels(manuscripts: Novel[]): Markup {
  if (manuscripts.length === 0) return nothing;
  return html`
    <section>
      <div class="ui-section"><h2>已保存的小说</h2><span>${manuscripts.length}</span></div>
      ${manuscripts.toReversed().map(
        ({ saveId, title, source, chapters }) => html`
          <div class="ui-line">
            <div><b translate="no">${title}</b><small translate="no">${dotted(`${chapters.length} 章`, source)}</small></div>
            <div class="ui-actions" role="group" aria-label="${title}">${button("manuscript", "打开书稿", saveId, "text")}</div>
          </div>`,
      )}
    </section>`;
}

/** Hides the saves that don't match what is typed, and unfolds those that do. */
export function filterSaves(page: HTMLElement, { saveSearch, showsArchived }: SavesTab): void {
  if (!page.querySelector("[data-search]")) return;
  const term = saveSearch.trim();
  const found = showMatches(page, saveSearch);
  (page.querySelector("[data-act=clear-save-search]") as HTMLElement).hidden = !saveSearch;
  (page.querySelector(".wr-found") as HTMLElement).textContent = !term
    ? ""
    : found > 0
      ? `找到 ${found} 个存档`
      : "没有匹配的存档";

  const archive = page.querySelector<HTMLDetailsElement>(".wr-archived-saves");
  if (!archive) return;
  archive.hidden = !archive.querySelector("[data-search]:not([hidden])");
  archive.open = !!term || !!showsArchived;
}

const searchText = (save: Save): string =>
  [save.name, save.book.title, save.identity, lastTitle(save)].filter(Boolean).join("\n");

export function renameSave(ctx: PageContext, save: Save, refresh: () => void): void {
  const rename = async (form: FormData) => {
    const name = String(form.get("name")).trim();
    if (!name) throw new Error("请填写名称");
    await nameAnew(ctx, save, name);
    refresh();
  };
  dialog("重命名存档", field("name", "存档名称", save.name), rename, "保存名称");
}

/** People who were taken along bear the name of the save that they come from: it may be gone some day. */
function nameAnew({ db, writes }: PageContext, save: Save, name: string): Promise<void> {
  return writes.turn(async writes => {
    refuseDeleted(save);
    // At once they go out in one write: all of them, or none.
    await Promise.all([
      writes.change(save, { name }),
      ...db.bonds.filter(({ saveId }) => saveId === save.id).map(bond => writes.change(bond, { saveName: name })),
    ]);
  });
}

/** Puts a save away or brings it back; the keyboard goes on with its neighbour. */
export function archiveSave(ctx: PageContext, save: Save, refresh: () => void): Promise<void> {
  const rowOf = () => ctx.root.querySelector(`[data-key="${CSS.escape(save.id)}"]`);
  const row = rowOf();
  const nextTo = [row?.nextElementSibling, row?.previousElementSibling];
  save.archived = !save.archived;
  refresh();
  const buttons = [...nextTo, rowOf()].map(one => one?.querySelector<HTMLElement>("[data-act=archive]"));
  // The save itself may now lie in a closed fold.
  const fold = ctx.root.querySelector<HTMLElement>(".wr-archived-saves > summary");
  [...buttons, fold].find(one => one?.checkVisibility())?.focus({ preventScroll: true });
  return ctx.save(save, "archived");
}
