import { html, stage } from "../shell/markup";
import type { PageContext } from "../shell/page-context";

export function create(ctx: PageContext): void {
  stage(
    ctx,
    html`<div class="wr-empty"><h1>创作</h1><p>创作工坊尚未完成，这个版本可以先导入和导出世界书。</p></div>`,
    {},
  );
}
