import { html, type Markup, nothing, trusted } from "./markup";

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
  const { value = "", required, rows, max = rows ? 16_000 : 150, placeholder, face } = options;
  const rules = html`name="${name}" ${required && trusted("required")} maxlength="${max}" ${placeholder && html`placeholder="${placeholder}"`}`;
  return html`<label class="ui-field"><span>${label}</span>${
    rows
      ? html`<textarea class="${face && `ui-sheet ${face}`}" rows="${rows}" style="--rows: ${rows}" ${rules}>${value}</textarea>`
      : html`<input value="${value}" ${rules}>`
  }</label>`;
}

export const numberField = (name: string, label: string, value: number, least: number, most: number): Markup =>
  html`<label class="ui-field"><span>${label}</span><input type="number" name="${name}" value="${value}" min="${least}" max="${most}" step="1" required></label>`;

export const selectField = (name: string, label: string, choices = nothing): Markup =>
  html`<label class="ui-field"><span>${label}</span><select name="${name}">${choices}</select></label>`;

export const option = (value: unknown, label: unknown, isChosen = false, translate: "yes" | "no" = "yes"): Markup =>
  html`<option value="${value}" translate="${translate}" ${isChosen && trusted("selected")}>${label}</option>`;

/** A box to tick. Several of one name hand over their values. */
export const tick = (name: string, label: unknown, isTicked: unknown = false, value: unknown = "yes"): Markup =>
  html`<label class="ui-tick"><input type="checkbox" name="${name}" value="${value}" ${!!isTicked && trusted("checked")}><span>${label}</span></label>`;

/** What was typed into a field of a form. */
export const entry = (form: FormData, name: string): string => String(form.get(name) ?? "");

export const entries = (form: FormData, name: string): string[] => form.getAll(name).map(String);
