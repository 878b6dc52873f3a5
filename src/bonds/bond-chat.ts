import type { DesktopBridge } from "../../contract/bridge";
import { failureText } from "../kit/failures";
import { html, stage } from "../kit/markup";
import type { PageContext } from "../kit/page-context";

export function bonds(ctx: PageContext): void {
  const count = ctx.db.bonds.length;
  const names = ctx.db.bonds.map(({ character }) => character.name).join("、");
  const kept =
    count > 0 &&
    html`<p>已从存档邀请 ${count} 位角色，他们的初遇与记忆都保存在本机。</p><p translate="no">${names}</p>`;
  stage(
    ctx,
    html`<div class="wr-empty"><h1>vozi</h1><p>与角色的长期聊天尚未完成，这个版本可以先在存档里邀请遇见的人。</p>${kept}</div>`,
    {},
  );
}

/** Shows the bonds page; the chat of one bond has no view of its own yet. */
export function openBond(ctx: PageContext, _bondId: string): void {
  ctx.go("bonds");
}

export function openCharacterLibrary(ctx: PageContext): void {
  ctx.go("bonds");
}

export function watchLetters(_ctx: PageContext): void {}

export function mountCharacterStudio(_ctx: PageContext, _host: HTMLElement): void {}

/** The panel can't open yet, but whoever asks gets an answer. */
export function connectCompanion(ctx: PageContext, _refreshBonds: () => void): void {
  const desktop: Pick<DesktopBridge, "onCompanion" | "answerCompanion"> = ctx.api;
  desktop.onCompanion(({ id }) => {
    desktop
      .answerCompanion({ id, error: "这个版本的助手还不能回应。" })
      .catch(error => console.error(failureText(error)));
  });
}
