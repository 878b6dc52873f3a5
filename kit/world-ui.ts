import { readDataAddress } from "../contract/data-address";
import { mediumType, nameOfStoredMedium } from "../contract/guest";
import type { Book, Character } from "../contract/library";
import { dayAndTime } from "./dates";
import { openDialog, SENT, workInDialog } from "./dialogs";
import { showFailure } from "./failures";
import { textField } from "./form-fields";
import { icon } from "./icons";
import { html, type Markup, nothing, trusted } from "./markup";
import type { PageContext } from "./page-context";
import { pictureAddress } from "./picture-address";
import { worldJacket } from "./world-atmosphere";

/** The kind is made of style names, such as "small text". */
export function button(act: string, label: unknown, id: string | number = "", kind = "quiet", glyph = ""): Markup {
  return html`<button type="button" class="wr-btn ${kind}" data-act="${act}" data-id="${id}">${icon(glyph, 16)}<span>${label}</span></button>`;
}

/** The address itself when a page may show it, else the empty text. Web addresses never pass. */
export function mediaUrl(value: unknown, kinds = "image"): string {
  if (typeof value !== "string") return "";
  const [kind = ""] = mediumType(value)?.toLowerCase().split("/") ?? [];
  const isOfKind = kinds.split("|").includes(kind);
  if (nameOfStoredMedium(value)) return isOfKind ? value : "";
  if (/^(?:\.?\/)?assets\/[A-Za-z0-9_./-]+$/.test(value) && !value.includes("..")) return value;
  const medium = isOfKind && readDataAddress(value);
  return medium && isShowable(value, medium.base64) ? value : "";
}

/** Decided once for each text: pages ask for the same pictures at every draw. */
const checked = new Map<string, boolean>();

function isShowable(address: string, base64: string): boolean {
  let isValid = checked.get(address);
  if (isValid === undefined) {
    isValid = /^[A-Za-z0-9+/=\s]*$/.test(base64);
    if (checked.size > 100) checked.clear();
    checked.set(address, isValid);
  }
  return isValid;
}

/** The application's own covers, which also lie there at half their size. */
const OWN_COVER = /^(.*assets\/(?:dunes|mist-harbor|observatory))\.webp$/;

/** A book's jacket with its cover over it. A cover that doesn't load gives way to the jacket. */
export function bookArt(book: Pick<Book, "id" | "title" | "tags" | "art" | "cover">, lazy = false): Markup {
  const { art, position } = worldJacket(book);
  const style = ["harbor", "mountain", "space"].includes(book.art ?? "") ? book.art : "unknown";
  const jacket = `image-set(url(/assets/${art}-half.webp) 1x, url(/assets/${art}.webp) 2x)`;
  const cover = pictureAddress(mediaUrl(book.cover));
  const [, own] = OWN_COVER.exec(cover) ?? [];
  // No cover takes more than half of the window.
  const sizes = own ? html`srcset="${own}-half.webp 800w, ${own}.webp 1600w" sizes="50vw"` : nothing;
  const loading = lazy ? trusted('loading="lazy" decoding="async"') : nothing;
  return html`<span class="wr-art wr-bound ${style}" aria-hidden="true" style="--jacket-image:${jacket};--jacket-position:${position}">${
    cover && html`<img src="${cover}" ${sizes} alt="" draggable="false" ${loading}>`
  }<i></i></span>`;
}

/** Of a Chinese name the last sign, of any other the first letter. */
const sealOf = (name: string) => name.match(/\p{Script=Han}$/u)?.[0] ?? [...name.trim()][0];

/** Somebody's portrait; their seal when there is none. */
export function avatar(character: Pick<Character, "name" | "avatar">): Markup {
  const picture = pictureAddress(mediaUrl(character.avatar));
  return html`<span class="wr-avatar" aria-hidden="true" translate="no" data-seal="${sealOf(character.name)}">${
    picture && html`<img src="${picture}" alt="">`
  }</span>`;
}

/** A cover, portrait or scene that doesn't load is taken away, and the page looks as it does without one. */
export function dropBrokenPictures(page: Document): void {
  const drop = ({ target }: Event) => {
    if (target instanceof HTMLImageElement && target.closest(".wr-art, .wr-avatar, .wr-scene")) target.remove();
  };
  page.addEventListener("error", drop, true);
}

export function when(time: string | number | undefined): string {
  const date = new Date(time ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? "" : dayAndTime(date);
}

export function versionLabel(version: string | number | undefined): string {
  const text = String(version ?? "");
  return /^\d{4}-\d{2}-\d{2}T/.test(text) ? text.slice(0, 10) : `v${text}`;
}

/** A form in a modal dialog. It stays open with its entries when the handler gives false, or fails: then with what is wrong. */
export function dialog(
  title: string | Markup,
  body: Markup,
  onSubmit?: ((form: FormData, dialog: HTMLDialogElement) => unknown) | null,
  submitLabel = "确定",
): HTMLDialogElement {
  const titleId = `world-dialog-${crypto.randomUUID()}`;
  const submit = onSubmit && html`<button type="submit" class="wr-btn primary">${submitLabel}</button>`;
  const box = openDialog(html`
    <dialog class="l-dialog wr-dialog" aria-labelledby="${titleId}" tabindex="-1">
      <form>
        <header>
          <h2 id="${titleId}">${title}</h2>
          <button type="button" data-close aria-label="关闭"><span aria-hidden="true">×</span></button>
        </header>
        <div class="dlg-body">${body}</div>
        <footer><button type="button" class="wr-btn" data-close>关闭</button>${submit}</footer>
      </form>
    </dialog>`);
  const form = box.querySelector("form") as HTMLFormElement;
  form.addEventListener("submit", event => {
    event.preventDefault();
    const button = form.querySelector<HTMLButtonElement>("[type=submit]");
    if (!onSubmit || !button) return;
    void workInDialog(box, button, async () => {
      if ((await onSubmit(new FormData(form), box)) !== false) box.close(SENT);
    });
  });
  // In a closed fold the browser can't show which field it finds fault with, and nothing would seem to happen.
  form.addEventListener(
    "invalid",
    ({ target }) => (target as Element).closest("details")?.setAttribute("open", ""),
    true,
  );
  return box;
}

/** A field for some words, or for a text. */
export const field = (name: string, label: string, value: unknown = "", long = false, required = true): Markup =>
  textField(name, label, { value, required, rows: long ? 4 : undefined });

export const empty = (title: string, summary: string, actions: Markup = nothing): Markup =>
  html`<div class="wr-empty"><h2>${title}</h2><p>${summary}</p>${actions}</div>`;

/** Pieces with " · " between them; empty ones are left out. A fixed label stands in an element of its own. */
export function dotted(...pieces: unknown[]): Markup {
  const shown = pieces.filter(piece => piece !== undefined && piece !== false && piece !== "");
  return html`${shown.map((piece, index) => html`${index > 0 && " · "}${piece}`)}`;
}

/** Keeps what is being typed, without making the writer wait. */
export function saveDraft<Target extends object, Name extends keyof Target>(
  ctx: Pick<PageContext, "save" | "toast">,
  target: Target,
  name: Name,
  value: Target[Name],
): void {
  target[name] = value;
  ctx
    .save(target, String(name))
    .catch(error => showFailure(ctx, (error as Error).message ? error : new Error("草稿保存失败")));
}
