import type { PageContext, SettingsTab } from "./page-context";

export function settings(ctx: PageContext, _initial: SettingsTab = "models"): HTMLDialogElement {
  return ctx.modal({ title: "设置", cancelLabel: "" });
}
