import { type Fields, numberOf, textOf } from "../../contract/loose-values";

/** Some characters take a place and show nothing. */
export const isBlank = (text: string): boolean => !/[^\s\p{Default_Ignorable_Code_Point}\p{Cc}]/u.test(text);

/** Lengths are counted in characters, as people count them. One that is far too long would hold up others meanwhile. */
export const isLonger = (text: string, most: number): boolean => text.length > 2 * most || [...text].length > most;

export const LONGEST_TEXT = 10_000;

/** What somebody has written, without the blanks around it. */
export function readWords(value: unknown, most = LONGEST_TEXT, least = 1): string {
  const lines = textOf(value)
    .trimEnd()
    .replace(/^\s*\n/, "");
  // The first of several lines is indented as the others are.
  const text = lines.includes("\n") ? lines : lines.trim();
  if (isBlank(text)) throw new Error("请填写内容。");
  if (isLonger(text, most)) throw new Error("内容太长了。");
  if (!isLonger(text, least - 1)) throw new Error(`内容至少需要 ${least} 个字符。`);
  return text;
}

/** The same for what may be left out, which is empty then. */
export const readOptional = (value: unknown, most?: number): string => textOf(value).trim() && readWords(value, most);

/**
 * Gives a test whether what somebody looks for stands on a card: each word anywhere on it. Tags are shown with "/" between
 * them, and may be copied so.
 */
export function searchFor(wanted: unknown): (card: (string | undefined)[]) => boolean {
  const words = textOf(wanted)
    .toLowerCase()
    .split(/[\s/]+/);
  return card => {
    const texts = card.map(text => (text ?? "").toLowerCase());
    return words.every(word => texts.some(text => text.includes(word)));
  };
}

/** The page of a list that was asked for, the first one when none was. */
export function pageOf<Item>(items: Item[], { page, limit }: Fields, usual: number): Item[] {
  const size = Math.min(Math.max(Math.floor(numberOf(limit)) || usual, 1), 100);
  const first = (Math.max(Math.floor(numberOf(page)), 1) - 1) * size;
  return items.slice(first, first + size);
}
