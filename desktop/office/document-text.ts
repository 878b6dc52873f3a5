import { Lexer, Marked, type MarkedToken, type Token, type Tokens } from "marked";
import { directionOf } from "../../contract/languages";
import { numbersOf, reportRules } from "../../contract/markdown-rules";
import { unescaped } from "../../contract/sign-names";

/** Without a typeface of its own, Chinese text would stand in whatever the reader's system has first. */
export const FONT = "Microsoft YaHei";
export const CODE_FONT = "Consolas";

export type Block = Paragraph | Table;

export interface Paragraph {
  words: Span[];
  /** How many lists and quotations are around it. More than 8 count as 8, or no room would be left. */
  depth: number;
  isQuoted?: boolean;
  /** Of a heading, from 1 to 6. */
  level?: number;
  isRule?: boolean;
  /** What it begins with as the first paragraph of a list's item: its number, "•", or a sign that must be typed. */
  sign?: number | string;
}

export interface Table {
  align: Tokens.Table["align"];
  /** The header is the first. */
  rows: Span[][][];
}

/** Words of one look. Lines and tabs in them are "\n" and "\t". */
export interface Span {
  text: string;
  bold?: boolean;
  italics?: boolean;
  strike?: boolean;
  isCode?: boolean;
}

const markdown = new Marked({ tokenizer: reportRules });

/** A deliverable as its page shows it, one block below the other. */
export function blocksOf(text: string): Block[] {
  try {
    return blocks(markdown.lexer(text), { depth: 0 });
  } catch {
    // Nested without end; the words are what matters.
    return [{ depth: 0, words: [{ text }] }];
  }
}

/**
 * A deliverable's own title: the first heading, if no other stands as high. One that stands alone below other words names
 * only what follows it, unless it is of the highest level.
 */
export function titleIn(text: string): string | undefined {
  const all = blocksOf(text);
  const [first, ...others] = all.flatMap(block => (isTable(block) || !block.level ? [] : [block]));
  const isForAll = first && (first === all[0] || first.level === 1 || others.length > 0);
  const isTitle = isForAll && others.every(({ level }) => Number(level) > Number(first.level));
  return isTitle ? textOf(first.words).replaceAll("\n", " ") : undefined;
}

/**
 * A line without the signs of Markdown, but for the sign or number that begins a list's item, and those around struck-out
 * words: nobody would know an old price from the new one.
 */
export function textOfLine(line: string): string {
  const text = line.replace(/^ *#{1,6} +(?=\S)/, "");
  try {
    const words = spans(Lexer.lexInline(text, markdown.defaults));
    return words
      .map(({ text, strike }) => (strike ? `~~${text}~~` : text))
      .join("")
      .replaceAll("~~~~", "");
  } catch {
    return text;
  }
}

export const textOf = (words: Span[]): string => words.map(({ text }) => text).join("");

/** Programs take every line for one that runs from left to right unless they are told. */
export const runsLeft = (...texts: Span[][]): boolean => directionOf(texts.map(textOf).join(" ")) === "rtl";

export const isTable = (block: Block): block is Table => "rows" in block;

type Place = Pick<Paragraph, "depth" | "isQuoted">;

const blocks = (tokens: Token[], place: Place): Block[] => tokens.flatMap(token => block(token as MarkedToken, place));

/** Word refuses a file with more. */
const MOST_COLUMNS = 63;

function block(token: MarkedToken, place: Place): Block[] {
  switch (token.type) {
    case "space":
    case "checkbox":
      return [];
    case "heading":
      return [{ ...place, words: spans(token.tokens), level: token.depth }];
    case "hr":
      return [{ ...place, words: [], isRule: true }];
    case "blockquote":
      return blocks(token.tokens, { depth: deeper(place), isQuoted: true });
    case "list":
      return list(token, { ...place, depth: deeper(place) });
    case "table": {
      const { align, header, rows, raw } = token;
      if (header.length > MOST_COLUMNS) return [{ ...place, words: [{ text: raw.trimEnd() }] }];
      return [{ align, rows: [header, ...rows].map(cells => cells.map(({ tokens }) => spans(tokens))) }];
    }
    default:
      return [{ ...place, words: spans(("tokens" in token && token.tokens) || [token]) }];
  }
}

const deeper = ({ depth }: Place): number => Math.min(depth + 1, 8);

/** Programs count within this. Other numbers must be typed. */
const MOST_COUNTED = 32767;

function list(token: Tokens.List, place: Place): Block[] {
  const numbers = numbersOf(token);
  return token.items.flatMap(({ task, checked, tokens }, at) => {
    // Programs take "☑" for a picture, and some leave it out when they print.
    const box = task && (checked ? "✓" : "☐");
    const number = numbers[at] ?? 0;
    const isCounted = number > 0 && number <= MOST_COUNTED;
    const sign = token.ordered ? (isCounted ? number : `${number}.`) : box || "•";
    const item = blocks(tokens, place);
    const [first] = item;
    const isFree = first && !isTable(first) && first.depth === place.depth && first.sign === undefined;
    const { words, ...rest } = isFree ? (item.shift() as Paragraph) : { ...place, words: [] };
    return [{ ...rest, sign, words: box && token.ordered ? [{ text: `${box} ` }, ...words] : words }, ...item];
  });
}

type Look = Omit<Span, "text">;

const spans = (tokens: Token[], look: Look = {}): Span[] => tokens.flatMap(token => span(token as MarkedToken, look));

function span(token: MarkedToken, look: Look): Span | Span[] {
  switch (token.type) {
    case "strong":
      return spans(token.tokens, { ...look, bold: true });
    case "em":
      return spans(token.tokens, { ...look, italics: true });
    case "del":
      return spans(token.tokens, { ...look, strike: true });
    case "code":
    case "codespan":
      return { ...look, text: token.text, isCode: true };
    case "br":
      return { text: "\n" };
    // Its item has it.
    case "checkbox":
      return [];
    case "text":
      return { ...look, text: unescaped(token.text) };
    case "escape":
      return { ...look, text: token.text };
    case "html":
      return { ...look, text: token.raw.trimEnd().replace(/^<br\s*\/?>$/i, "\n") };
    default:
      return { ...look, text: token.raw.replace(/^\[([^\]]+)\]\((https?:[^)]+)\)$/, "$1 ($2)") };
  }
}
