import { type Notices, showFailure } from "./failures";

const maker = Symbol("markup");

/** Text that may go into a page as it stands. Only `html` and `trusted` make it. */
export class Markup {
  readonly #text: string;
  constructor(key: typeof maker, text: string) {
    if (key !== maker) throw new Error("Markup is made by html.");
    this.#text = text;
  }
  toString(): string {
    return this.#text;
  }
}
const SIGNS: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };

/** Absent gives the empty text. */
export const esc = (value: unknown): string => String(value ?? "").replace(/[&<>"']/g, sign => SIGNS[sign] ?? sign);

/**
 * Markup from a template. Every value is escaped but the results of other templates; a list is joined;
 * absent and false leave nothing, so that `condition && html`…`` reads well.
 */
export function html(strings: TemplateStringsArray, ...values: unknown[]): Markup {
  return new Markup(
    maker,
    strings.reduce((text, part, at) => text + place(values[at - 1], strings[at - 1]) + part),
  );
}

/** Fixed markup of our own, such as the outlines of an icon. Never text from outside. */
export const trusted = (text: string): Markup => new Markup(maker, text);

export const nothing = trusted("");

function place(value: unknown, before = ""): string {
  if (value instanceof Markup) return value.toString();
  if (Array.isArray(value)) return value.map(one => place(one)).join("");
  // An attribute such as aria-pressed says "false" in so many letters.
  return value === false && !/ aria-[a-z]+="$/.test(before) ? "" : esc(value);
}

/** The first element of the markup, for the places that build a page piece by piece. */
export function element<Kind extends Element = HTMLElement>(markup: Markup): Kind {
  const template = document.createElement("template");
  template.innerHTML = markup.toString().trim();
  const first = template.content.firstElementChild;
  if (!first) throw new Error("The markup holds no element.");
  return document.importNode(first, true) as unknown as Kind;
}

/** Replaces what an element holds. */
export function fill(target: Element, markup: Markup): void {
  target.innerHTML = markup.toString();
}

/** By the name in `data-act`; the id is the element's `data-id`. */
export type Acts = Record<string, (id: string, target: HTMLElement, event: MouseEvent) => unknown>;

/** Puts a page into its root and looks each click up in one table. */
export function stage(
  ctx: Notices & { root: HTMLElement },
  markup: Markup,
  acts: Acts,
  onInput?: (target: HTMLInputElement, section: HTMLElement, event: InputEvent) => void,
): HTMLElement {
  const nameId = ctx.root.closest("main")?.getAttribute("aria-labelledby");
  const section = element(
    html`<section class="wr-stage" tabindex="-1" role="group" aria-labelledby="${nameId}">${markup}</section>`,
  );
  runActs(ctx, section, acts);
  if (onInput)
    section.addEventListener("input", event => onInput(event.target as HTMLInputElement, section, event as InputEvent));
  section.addEventListener("keydown", event => submitByKey(section, event));
  ctx.root.replaceChildren(section);
  return section;
}

/** Tells of each change in a search, but not of the letters of a word that is still being composed. */
export function onSearch(place: HTMLElement, search: (field: HTMLInputElement) => void): void {
  const listen = (event: Event) => {
    const field = event.target as HTMLInputElement;
    if (field.type === "search" && !(event as InputEvent).isComposing) search(field);
  };
  place.addEventListener("input", listen);
  place.addEventListener("compositionend", listen);
}

/** Hides the rows whose `data-search` doesn't hold what is looked for. Gives the number of the others. */
export function showMatches(place: Element, query: string): number {
  const term = query.trim().toLocaleLowerCase();
  const rows = [...place.querySelectorAll<HTMLElement>("[data-search]")];
  for (const row of rows) row.hidden = !row.dataset.search?.toLocaleLowerCase().includes(term);
  return rows.filter(row => !row.hidden).length;
}

/** Looks each click inside an area up in the table, waits for the function and shows its failure. */
export function runActs(ctx: Notices, area: HTMLElement, acts: Acts): void {
  area.addEventListener("click", event => void runAct(ctx, area, acts, event));
}

async function runAct(ctx: Notices, section: HTMLElement, acts: Acts, event: MouseEvent): Promise<void> {
  const target = (event.target as Element).closest<HTMLElement>("[data-act]");
  const name = target?.dataset.act ?? "";
  if (!target || !section.contains(target) || !Object.hasOwn(acts, name)) return;
  try {
    await acts[name]?.(target.dataset.id ?? "", target, event);
  } catch (error) {
    showFailure(ctx, error);
  }
}

/** Ctrl+Enter in a text area presses the button that its `data-submit` names. */
function submitByKey(section: HTMLElement, event: KeyboardEvent): void {
  const field = event.target as HTMLElement;
  const name = field.dataset.submit;
  if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey) || field.tagName !== "TEXTAREA" || !name) return;
  event.preventDefault();
  section.querySelector<HTMLElement>(`[data-act="${CSS.escape(name)}"]`)?.click();
}
