import type { ModelConnection } from "../../contract/library";
import type { StepStatus, TaskMode, TaskStatus } from "../../contract/office";
import { showInDialog } from "../kit/dialogs";
import { markShown } from "../kit/failures";
import { html, type Markup, runActs, trusted } from "../kit/markup";
import type { PageContext } from "../kit/page-context";
import { dialog } from "../kit/world-ui";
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
export function date(time: number): string {
  const moment = new Date(time);
  const [month, day, hour, minute] = [
    moment.getMonth() + 1,
    moment.getDate(),
    moment.getHours(),
    moment.getMinutes(),
  ].map(number => String(number).padStart(2, "0"));
  return `${month}/${day} ${hour}:${minute}`;
}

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

export const option = (value: unknown, label: unknown, isChosen = false, translate: "yes" | "no" = "yes"): Markup =>
  html`<option value="${value}" translate="${translate}" ${isChosen && trusted("selected")}>${label}</option>`;

export const ticked = (isTicked: unknown): Markup | false => !!isTicked && trusted("checked");

/** The office's dialog. Without a label for its button it only shows. */
export type Popup = (
  title: string | Markup,
  body: Markup,
  submit?: string,
  onSubmit?: (form: FormData, dialog: HTMLDialogElement) => unknown,
) => HTMLDialogElement;

/** A form in a dialog. What goes wrong stands in it, and it stays open. */
export function showDialog(ctx: PageContext, ...[title, body, submit, onSubmit]: Parameters<Popup>): HTMLDialogElement {
  if (!submit) return dialog(ctx, title, body);
  const run = async (form: FormData, box: HTMLDialogElement) => {
    box.querySelector(".dlg-body > .dlg-alert")?.remove();
    try {
      await onSubmit?.(form, box);
    } catch (error) {
      showInDialog(box, error);
      markShown(error);
      throw error;
    }
  };
  return dialog(ctx, title, body, run, submit);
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

export interface FieldOptions {
  value?: unknown;
  required?: boolean;
  max?: number;
  placeholder?: string;
  /** Lines of a text area; a single line when absent. */
  rows?: number;
  /** Words that a person writes stand in the hand face, those that are read in the book face. */
  face?: "hand" | "book";
}

export function textField(name: string, label: string, options: FieldOptions = {}): Markup {
  const { value = "", required, max, placeholder, rows, face } = options;
  const rules = html`name="${name}" ${required && trusted("required")} ${max && html`maxlength="${max}"`} ${placeholder && html`placeholder="${placeholder}"`}`;
  return html`<label class="ui-field"><span>${label}</span>${
    rows
      ? html`<textarea class="${face && `of-sheet ${face}`}" rows="${rows}" style="--lines: ${rows}" ${rules}>${value}</textarea>`
      : html`<input value="${value}" ${rules}>`
  }</label>`;
}

export const numberField = (name: string, label: string, value: number, least: number, most: number): Markup =>
  html`<label class="ui-field"><span>${label}</span><input type="number" name="${name}" value="${value}" min="${least}" max="${most}" step="1" required></label>`;

export const selectField = (name: string, label: string, choices: Markup): Markup =>
  html`<label class="ui-field"><span>${label}</span><select name="${name}">${choices}</select></label>`;

/** A box to tick, named by the user where the label is markup. */
export const tick = (name: string, value: unknown, label: unknown, isTicked: unknown = false): Markup =>
  html`<label class="ui-tick"><input type="checkbox" name="${name}" value="${value}" ${ticked(isTicked)}><span>${label}</span></label>`;

/** What was typed into a field of a form. */
export const entry = (form: FormData, name: string): string => String(form.get(name) ?? "");

export const entries = (form: FormData, name: string): string[] => form.getAll(name).map(String);
