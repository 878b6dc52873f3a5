import type { Book, Save } from "../../contract/library";
import { latestTurn } from "../story/world-scene";
import { html, type Markup } from "./markup";

/** A book from elsewhere may have no title, and still has to be found and opened. */
export const titleOf = (book: Pick<Book, "title">): string => book.title.trim() || "未命名世界";

export const lastTitle = (save: Save): string => latestTurn(save).title;

/** How a title is set: long ones smaller, and what has no Chinese in it lies flat. */
export function titleClass(title: string): string {
  if (!hasHan(title)) return title.length > 24 ? "flat long" : "flat";
  return title.length > 14 ? "longest" : title.length > 5 ? "long" : "";
}

/** From the top down, a number or a letter or two among Chinese stand upright in the room of one sign. */
export function verticalTitle(title: string): Markup {
  if (!hasHan(title)) return html`${title}`;
  const parts = title.split(/(?<![\w.])(\w{1,2})(?![\w.])/);
  return html`${parts.map((part, at) => (at % 2 ? html`<span class="wr-upright">${part}</span>` : part))}`;
}

const hasHan = (title: string): boolean => /\p{Script=Han}/u.test(title);
