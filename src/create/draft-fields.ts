import { choices, hasLines, type Option } from "../../kit/form-fields";
import { html, type Markup } from "../../kit/markup";

/** Fields of the authors' page: the name in the margin, what is written in the column. */

export interface FieldOptions {
  /** What the value is: a short setting, a text for the model, a text that players read, or code. */
  kind?: "line" | "hand" | "book" | "code" | "number";
  hint?: string;
  rows?: number;
  most?: number;
  range?: [least: number, most: number, step?: number];
}

/** `path` names what the field edits. */
export function draftField(path: string, label: string, value: unknown, options: FieldOptions = {}): Markup {
  return html`<div class="st-field" data-key="${path}">${draftLabel(label, path)}${control(path, value, options)}</div>`;
}

/** What stands in brackets behind a name is a remark under it. */
const draftLabel = (label: string, path: string): Markup =>
  html`<div class="st-label"><label for="${idOf(path)}">${label
    .split(/(?=（)/)
    .map((part, index) => (index === 0 ? html`<b>${part}</b>` : html`<small>${part}</small>`))}</label></div>`;

export function control(
  path: string,
  value: unknown,
  { kind = "line", hint, rows, most, range }: FieldOptions = {},
): Markup {
  const shared = html`id="${idOf(path)}" data-path="${path}" placeholder="${hint}" ${most && html`maxlength="${most}"`}`;
  if (kind === "number") {
    const [least, largest, step = 1] = range ?? [];
    return html`<input class="st-short" type="number" ${shared} min="${least}" max="${largest}" step="${step}" value="${value}">`;
  }
  if (kind === "line" && !hasLines(value)) return html`<input ${shared} value="${value}">`;
  return html`<textarea class="st-sheet ${kind}" ${shared} style="--rows:${rows ?? 3}">${value}</textarea>`;
}

export const draftSelect = (path: string, label: string, value: unknown, options: Option[]): Markup =>
  html`<div class="st-field" data-key="${path}">${draftLabel(label, path)}${select(path, value, options)}</div>`;

export const select = (path: string, value: unknown, options: Option[]): Markup =>
  html`<select id="${idOf(path)}" data-path="${path}">${choices(options, value)}</select>`;

/** A heading over the fields that belong together. */
export const section = (title: unknown, note = "", tools?: Markup): Markup =>
  html`<div class="la-section"><div><h2>${title}</h2>${note && html`<p class="la-note">${note}</p>`}</div>${
    tools && html`<div class="ui-actions">${tools}</div>`
  }</div>`;

export const act = (
  name: string,
  label: unknown,
  id: unknown = "",
  kind = "text",
  extra: Markup | false = false,
): Markup =>
  html`<button type="button" class="wr-btn ${kind}" data-act="${name}" data-id="${id}" ${extra}>${label}</button>`;

const idOf = (path: string): string => `draft-${path}`;
