import type { PageContext, PageKey } from "./page-context";
import type { Page } from "./shell";

export interface QuickParts {
  ctx: PageContext;
  pages: Page[];
  navigate(key: PageKey): void;
  go(key: PageKey): void;
}

export function quick({ ctx }: QuickParts): void {
  ctx.modal({ title: "快速前往", cancelLabel: "" });
}
