import type { Book, Save } from "../contract/library";
import { latestTurn } from "../story/world-scene";
import { html, type Markup } from "./markup";

/** A book from elsewhere may have no title, and still has to be found and opened. */
export const titleOf = (book: Pick<Book, "title">): string => book.title.trim() || "未命名世界";

export const lastTitle = (save: Save): string => latestTurn(save).title;

/** How a title is set: long ones smaller, and what isn't Chinese lies flat. */
export function titleClass(title: string): string {
  if (!isChinese(title)) return title.length > 24 ? "flat long" : "flat";
  return title.length > 14 ? "longest" : title.length > 5 ? "long" : "";
}

/** A title that has no room on its slip, and stands below the cover. */
export const hasLongTitle = (book: Pick<Book, "title">): boolean => titleOf(book).length > 22;

/** The slip on a cover: it carries the title, and opens the book. In a list it is a plain line. */
export function titleSlip(book: Pick<Book, "id" | "title">, act: string, isListed = false): Markup {
  const title = titleOf(book);
  const isPlain = isListed || hasLongTitle(book);
  const { markup, signs } = isPlain ? { markup: html`${title}`, signs: 0 } : titleColumns(title);
  return html`
    <h3 class="wr-slip ${!isChinese(title) && "flat"}" style="--signs: ${signs}" translate="no">
      <button type="button" data-act="${act}" data-id="${book.id}">${markup}</button>
    </h3>`;
}

/** From the top down, a number or a letter or two among Chinese stand upright in the room of one sign. */
export function verticalTitle(title: string): Markup {
  if (!isChinese(title)) return html`${title}`;
  const parts = title.split(/(?<![\w.])(\w{1,2})(?![\w.])/);
  return html`${parts.map((part, at) => (at % 2 ? html`<span class="wr-upright">${part}</span>` : part))}`;
}

/**
 * A title of more than `most` signs in two columns, as even as its marks allow: none of them begins a column, a pause
 * ends one gladly, and what stands in brackets stays together. `signs` is the length of the longer column.
 */
export function titleColumns(title: string, most = 10): { markup: Markup; signs: number } {
  const signs = title.match(/(?<![\w.])\w{1,2}(?![\w.])|[\s\S]/gu) ?? [];
  if (signs.length <= most || !isChinese(title)) return { markup: verticalTitle(title), signs: signs.length };
  const middle = signs.length / 2;
  const cost = (at: number) => {
    const [before = "", after = ""] = signs.slice(at - 1, at + 1);
    if (
      /[、。，：；！？）》〉】」』”’·…—\s]/u.test(after) ||
      /[（《〈【「『“‘]/u.test(before) ||
      /^\w+ ?\w*$/.test(before + after)
    )
      return Number.POSITIVE_INFINITY;
    const isOpen = /[（《〈【「『“‘][^）》〉】」』”’]*$/u.test(signs.slice(0, at).join(""));
    return Math.abs(at - middle) + (isOpen ? 1.5 : 0) - (/[、，：；！？）》」』…—\s]/u.test(before) ? 1.2 : 0);
  };
  const places = signs.map((_, at) => at).slice(1);
  const cut = places.reduce((best, at) => (cost(at) < cost(best) ? at : best), Math.ceil(middle));
  const columns = [signs.slice(0, cut), signs.slice(cut)].map(column => column.join("").trim());
  return {
    markup: html`${verticalTitle(columns[0] ?? "")}<br>${verticalTitle(columns[1] ?? "")}`,
    signs: Math.max(cut, signs.length - cut),
  };
}

/** A few Chinese signs behind a row of Latin words don't make a title stand up. */
function isChinese(title: string): boolean {
  const signs = title.match(/\p{Script=Han}/gu) ?? [];
  const words = title.match(/\p{Script=Latin}{3,}/gu) ?? [];
  return signs.length * 3 > words.join("").length;
}
