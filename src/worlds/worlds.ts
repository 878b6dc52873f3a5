import type { Book } from "../../contract/library";
import { html, stage } from "../shell/markup";
import type { PageContext } from "../shell/page-context";

export function worlds(ctx: PageContext): void {
  stage(ctx, html`<div class="wr-empty"><h1>书架</h1></div>`, {});
}

export function showImportedWorld(ctx: PageContext, _book: Book, _wasOnShelf: boolean): void {
  ctx.go("worlds");
}
