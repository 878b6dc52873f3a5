import { html, stage } from "../kit/markup";
import type { PageContext } from "../kit/page-context";

export function office(ctx: PageContext): void {
  stage(
    ctx,
    html`<div class="wr-empty"><h1>澜庭办公</h1><p>办公工作台尚未完成，这个版本还不能布置任务。</p></div>`,
    {},
  );
}

export function startOfficeSchedules(_ctx: PageContext): void {}

export async function stopOfficeJobs(): Promise<void> {}

export const officeBusy = (): boolean => false;
