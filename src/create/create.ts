import type { Book } from "../../contract/library";
import { html, stage } from "../kit/markup";
import type { PageContext } from "../kit/page-context";
import { writeWorld } from "./world-files";

/** Until drafts can be written here, the page carries finished worlds in and out. */
export function create(ctx: PageContext): void {
  const { books } = ctx.db;
  stage(
    ctx,
    html`
      <div class="la-page">
        <header class="ui-head">
          <h1>创作</h1>
          <div class="ui-actions"><button type="button" class="wr-btn small" data-act="import">${ctx.icon("download", 16)}<span>导入世界书</span></button></div>
        </header>
        <p class="la-note">创作工坊尚未完成，这个版本可以先导入和导出世界书。</p>
        <div class="ui-section"><h2>书架作品</h2><span>${books.length}</span></div>
        ${books.map(bookRow)}
      </div>`,
    {
      import: () => ctx.importWorld(),
      "export-version": index => {
        const book = books[Number(index)];
        return book && writeWorld(ctx, book);
      },
    },
  );
}

const bookRow = ({ title, author, version }: Book, index: number) => html`
  <div class="ui-line">
    <div><b translate="no">${title || "未命名世界"}</b><small translate="no">${author || "未署名"} · v${version}</small></div>
    <div class="ui-actions" role="group" aria-label="${title}">
      <button type="button" class="wr-btn text" data-act="export-version" data-id="${index}"><span>导出此版</span></button>
    </div>
  </div>`;
