import { parseJson } from "../contract/loose-values";
import { withoutStoredMedia } from "./embedded-media";

const MAX_DEPTH = 100;
const MAX_VALUES = 2_000_000;

/** What stands as JSON in a file, which may begin with the mark of its encoding. */
export const parseFile = (text: string, refusal: string): unknown => parseJson(text.replace(/^\ufeff/, ""), refusal);

/** What a file of somebody else's holds, if a page can read it. */
export function parseJsonFile(text: string, refusal: string): unknown {
  if (!isReadableJson(text)) throw new Error(refusal, { cause: "Too many values, or too deep ones." });
  return withoutStoredMedia(parseFile(text, refusal));
}

/**
 * Looks at a file before it is parsed. Sixty megabytes of brackets would hold the page for half a minute, or end it;
 * the largest honest book has some hundred thousand values.
 */
export function isReadableJson(text: string): boolean {
  let depth = 0;
  let values = 0;
  for (let at = 0; at < text.length; at++) {
    const character = text[at];
    if (character === '"') {
      at = endOfString(text, at);
      if (at === -1) return true;
    } else if (character === "[" || character === "{") {
      if (++depth > MAX_DEPTH || ++values > MAX_VALUES) return false;
    } else if (character === "]" || character === "}") depth--;
    else if (character === "," && ++values > MAX_VALUES) return false;
  }
  return true;
}

/** Where the text's closing quotation mark stands, or -1: then the parser finds the fault. */
function endOfString(json: string, start: number): number {
  for (let end = json.indexOf('"', start + 1); end !== -1; end = json.indexOf('"', end + 1)) {
    let escapes = 0;
    while (json[end - 1 - escapes] === "\\") escapes++;
    if (escapes % 2 === 0) return end;
  }
  return -1;
}
