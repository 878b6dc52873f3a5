import { lineSetting } from "../../kit/text-language";

/** Longer texts are drawn in pieces. */
const LONGEST = 8000;

const SIGN = "\\p{L}\\d、。，！？；：「」『』（）《》“”‘’…—～·";
const LINE = `[　${SIGN}](?:[　, ${SIGN}]*[${SIGN}])?`;
const PLAIN = new RegExp(`^${LINE}(?:\\n+${LINE})*$`, "u");

/** The HTML of a text without any sign that Markdown could mean something by, as most of a story is; null for others. */
export function plainProse(text: string): string | null {
  if (text.length > LONGEST || !PLAIN.test(text)) return null;
  return text
    .replace(/\n{2,}/g, "\n\n")
    .split("\n")
    .map(line => `<p${lineSetting(line)}>${line}</p>\n`)
    .join("");
}

export const hasHtmlTags = (text = ""): boolean => /<\/?[a-z][^<>]*>/i.test(text);
