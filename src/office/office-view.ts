import type { ModelConnection } from "../../contract/library";
import type { StepStatus, TaskMode, TaskStatus } from "../../contract/office";
import { shortMoment } from "../../kit/dates";
import { asDanger, SENT, showInDialog } from "../../kit/dialogs";
import { option } from "../../kit/form-fields";
import { html, type Markup, runActs, trusted } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { statusText } from "./office-engine";

/** How a task is done, in the order in which it is offered. */
export const modeName: Record<TaskMode, string> = {
  team: "多 Agent 协作",
  direct: "主 Agent 直办",
  bot: "独立 Bot",
  local: "本地材料整理",
};

/** Words of the user or a model: the interface's translation leaves them alone. */
export const userText = (value: unknown): Markup => html`<span translate="no">${value}</span>`;

/** Such as 12/25 09:05, by the clock of the place where the computer is now. */
export const date = (time: number): string => shortMoment(new Date(time));

const tints: Partial<Record<string, string>> = {
  completed: "done",
  running: "running",
  failed: "failed",
  interrupted: "failed",
};

export const badge = (status: TaskStatus | StepStatus): Markup =>
  html`<span class="of-status ${tints[status]}">${statusText[status] ?? status}</span>`;

/** The choices of a selector over records, named by the user. */
export const options = (list: (Pick<ModelConnection, "id" | "name"> & { model?: string })[], chosen = ""): Markup =>
  html`${list.map(({ id, name, model }) => option(id, model ? `${name} · ${model}` : name, id === chosen, "no"))}`;

export const ticked = (isTicked: unknown): Markup | false => !!isTicked && trusted("checked");

/** Brings into sight what is new among the rows of a list: it stands behind all others. */
export function showNew<Row extends { id: string }>({ root }: PageContext, rows: Row[], before: Row[]): void {
  const row = rows.find(one => !before.includes(one));
  root.querySelector(`[data-key="${row?.id}"]`)?.scrollIntoView({ block: "nearest" });
}

/** The office's dialog. Without a label for its button it only shows. */
export type Popup = (
  title: string | Markup,
  body: Markup,
  submit?: string,
  onSubmit?: (form: FormData, dialog: HTMLDialogElement) => unknown,
) => HTMLDialogElement;

/** Whether somebody agrees to what can't be taken back. */
export function agrees(popup: Popup, title: string, text: string, label: string): Promise<boolean> {
  const box = popup(title, html`<p>${text}</p>`, label, () => {});
  asDanger(box);
  return new Promise(resolve => box.addEventListener("close", () => resolve(box.returnValue === SENT)));
}

/** Runs the buttons in a dialog's body. What goes wrong stands in the dialog. */
export function runInDialog(
  ctx: PageContext,
  box: HTMLDialogElement,
  acts: Record<string, (target: HTMLElement) => unknown>,
): void {
  const inside = Object.entries(acts).map(([name, act]) => [
    name,
    async (_id: string, target: HTMLElement) => {
      box.querySelector(".dlg-body > .dlg-alert")?.remove();
      try {
        await act(target);
      } catch (error) {
        showInDialog(box, error);
      }
    },
  ]);
  runActs(ctx, box, Object.fromEntries(inside));
}
