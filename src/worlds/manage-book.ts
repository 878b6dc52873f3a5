import { mediumType } from "../../contract/guest";
import type { Book } from "../../contract/library";
import { asDanger } from "../../kit/dialogs";
import { html, runActs } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { titleOf } from "../../kit/world-titles";
import { button, dialog } from "../../kit/world-ui";
import { prefs } from "./world-options";

/** The dialog for a world on the shelf. `shelf` shows the whole shelf, `redraw` the page as it is. */
export function manageBook(ctx: PageContext, book: Book, shelf: () => void, redraw: () => void): void {
  const { db } = ctx;
  const versions = db.books.filter(one => one.id === book.id);
  const saveCount = db.saves.filter(save => save.bookId === book.id && !save.replicaDeleted).length;
  const marks = prefs(ctx, book.id);
  // A new version can bring the world back while the dialog stands here. Each button does what it says.
  const { favorite, archived } = marks;
  const size = sizeOf(ctx, versions) / 1024;
  const box = dialog(
    "管理作品",
    html`
      <p><span translate="no">${titleOf(book)}</span> · ${size.toFixed(1)} KB <span class="la-fixed">作品数据</span></p>
      <p class="l-muted">本机版本：${versions.map(one => `v${one.version}`).join("、")}。关联 ${saveCount} 个存档，存档内保留各自版本的快照。</p>
      <div class="ui-actions wr-manage">
        ${button("favorite", favorite ? "取消收藏" : "收藏作品")}
        ${button("archive", archived ? "恢复到书架" : "从书架归档")}
        ${button("remove", "卸载本机书架版本")}
      </div>`,
  );
  const closeAndThen = (act: () => unknown) => () => {
    box.close();
    return act();
  };
  runActs(ctx, box, {
    // The page changes at once; the save queue tells of a failure, and the next save holds the mark too.
    favorite: closeAndThen(() => {
      marks.favorite = !favorite;
      redraw();
      return ctx.save(db.settings, "worldLibrary");
    }),
    archive: closeAndThen(() => {
      marks.archived = !archived;
      shelf();
      return ctx.save(db.settings, "worldLibrary");
    }),
    remove: closeAndThen(() => confirmRemoval(ctx, book, versions.length, saveCount, shelf)),
  });
}

/** Bytes of the JSON text. Pictures and sounds only tell their length: writing them out can take seconds. */
function sizeOf({ lengthOf }: PageContext, books: Book[]): number {
  let media = 0;
  const rest = JSON.stringify(books, (_name, value) => {
    if (typeof value !== "string" || !mediumType(value)) return value;
    media += lengthOf(value);
    return "";
  });
  return media + new TextEncoder().encode(rest).length;
}

function confirmRemoval(
  ctx: PageContext,
  book: Book,
  versionCount: number,
  saveCount: number,
  shelf: () => void,
): void {
  const { db, writes } = ctx;
  const box = dialog(
    "卸载书架中的作品？",
    html`
      <p>将移除 ${versionCount} 个发行版本。已有 ${saveCount} 个存档仍可从「我的存档」继续，已邀请的角色保留。</p>
      <p class="l-muted">如需留存作品文件，可先从创作工坊导出本地副本。</p>`,
    async () => {
      await writes.turn(writes => {
        const versions = db.books.filter(one => one.id === book.id);
        // At once they go out in one write: all of them, or none.
        return Promise.all(versions.map(version => writes.remove(db.books, version)));
      });
      box.addEventListener("close", shelf);
    },
    "卸载作品",
  );
  asDanger(box);
}
