import { textOf } from "../contract/loose-values";
import { html, type Markup, nothing, trusted } from "./markup";

export interface FieldOptions {
  value?: unknown;
  /** The value is only proposed: what somebody has left in the form takes its place. */
  isProposed?: boolean;
  required?: boolean;
  /** Characters. "Infinity" sets no limit. */
  max?: number;
  placeholder?: string;
  /** Lines of a text area. When absent, a single line, in which a text of several would lose its ends. */
  rows?: number;
  /** Words that a person writes stand in the hand face, those that are read in the book face. */
  face?: "hand" | "book";
}

export function textField(name: string, label: string | Markup, options: FieldOptions = {}): Markup {
  const { value = "", isProposed, required, max = options.rows ? 16_000 : 150, placeholder, face } = options;
  const rows = options.rows ?? (hasLines(value) ? 3 : undefined);
  const rules = html`name="${name}" ${required && trusted("required")} ${max < Infinity && html`maxlength="${max}"`} ${placeholder && html`placeholder="${placeholder}"`} ${isProposed && trusted("data-proposed")}`;
  return html`<label class="ui-field"><span>${label}</span>${
    rows
      ? html`<textarea class="${face && `ui-sheet ${face}`}" rows="${rows}" style="--rows: ${rows}" ${rules}>${value}</textarea>`
      : html`<input value="${value}" ${rules}>`
  }</label>`;
}

/** A single line would run them together. */
export const hasLines = (value: unknown): boolean => textOf(value).includes("\n");

export const numberField = (name: string, label: string, value: number, least: number, most: number): Markup =>
  html`<label class="ui-field"><span>${label}</span><input type="number" name="${name}" value="${value}" min="${least}" max="${most}" step="1" required></label>`;

/** The name under which a form hands the field over, or attributes by which the page finds it. */
type Place = string | Record<string, string>;

const placed = (place: Place): Markup =>
  Object.entries(typeof place === "string" ? { name: place } : place).reduce(
    (written, [name, value]) => html`${written} ${name}="${value}"`,
    nothing,
  );

export const selectField = (place: Place, label: string, options = nothing): Markup =>
  html`<label class="ui-field"><span>${label}</span><select ${placed(place)}>${options}</select></label>`;

export const option = (value: unknown, label: unknown, isChosen = false, translate: "yes" | "no" = "yes"): Markup =>
  html`<option value="${value}" translate="${translate}" ${isChosen && trusted("selected")}>${label}</option>`;

/** Names by users aren't translated. */
export type Option = [value: string | number, label: unknown, isName?: boolean];

/** The options of a list. A value that isn't among them any more shows as an empty choice. */
export function choices(list: Option[], chosen: unknown): Markup {
  const value = String(chosen ?? "");
  const isLost = value !== "" && !list.some(([one]) => String(one) === value);
  return html`${isLost && html`<option value="" hidden selected></option>`}${list.map(([one, label, isName]) =>
    option(one, label, String(one) === value, isName ? "no" : "yes"),
  )}`;
}

/** A box to tick. Several of one name hand over their values. */
export const tick = (place: Place, label: unknown, isTicked: unknown = false, value: unknown = "yes"): Markup =>
  html`<label class="ui-tick"><input type="checkbox" ${placed(place)} value="${value}" ${!!isTicked && trusted("checked")}><span>${label}</span></label>`;

/** What was typed into a field of a form. */
export const entry = (form: FormData, name: string): string => String(form.get(name) ?? "");

export const entries = (form: FormData, name: string): string[] => form.getAll(name).map(String);

/** The same without the blanks around it. */
export const trimmedEntry = (form: FormData, name: string): string => entry(form, name).trim();

/** The pieces of what was typed as a list. What stood there as one, `between` its neighbours, stays one with all its signs. */
export const lists = (text: unknown, known: unknown = [], between = "，"): string[] =>
  textOf(text)
    .split(between)
    .flatMap(piece => (Array.isArray(known) && known.includes(piece) ? piece : piece.split(/[,，、،\n]/)))
    .map(piece => piece.trim())
    .filter(Boolean);
