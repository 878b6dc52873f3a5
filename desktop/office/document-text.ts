import { Lexer, Marked, type MarkedToken, type Token } from "marked";
import { reportRules } from "../../contract/markdown-rules";
import { unescaped } from "../../contract/sign-names";
import { cleanText } from "./clean-text";

/** Without a typeface of its own, Chinese text would stand in whatever the reader's system has first. */
export const FONT = "Microsoft YaHei";

const markdown = new Marked({ tokenizer: reportRules });

/** Sets a deliverable from the blocks that its page shows. */
export function withBlocks<Result>(text: string, set: (blocks: MarkedToken[]) => Result): Result {
  try {
    return set(markdown.lexer(text) as MarkedToken[]);
  } catch {
    // Nested without end; the words are what matters.
    return set([{ type: "text", raw: text, text }]);
  }
}

/** A line without the signs of Markdown, but for the sign or number that begins a list's item. */
export function textOfLine(line: string): string {
  const text = line.replace(/^ *#{1,6} +(?=\S)/, "");
  try {
    return textOf(spansOf(Lexer.lexInline(text, markdown.defaults)));
  } catch {
    return text;
  }
}

/** Words of one look. A line in them ends with "\n". */
export interface Span {
  text: string;
  bold?: boolean;
  italics?: boolean;
  strike?: boolean;
  isCode?: boolean;
}

type Look = Omit<Span, "text">;

/** The words of a block that holds no other blocks. */
export const wordsOf = (block: MarkedToken, look?: Look): Span[] =>
  spansOf(("tokens" in block && block.tokens) || [block], look);

export const spansOf = (tokens: Token[], look: Look = {}): Span[] =>
  tokens.flatMap(token => span(token as MarkedToken, look));

export const textOf = (spans: Span[]): string => spans.map(({ text }) => text).join("");

function span(token: MarkedToken, look: Look): Span | Span[] {
  switch (token.type) {
    case "strong":
      return spansOf(token.tokens, { ...look, bold: true });
    case "em":
      return spansOf(token.tokens, { ...look, italics: true });
    case "del":
      return spansOf(token.tokens, { ...look, strike: true });
    case "code":
    case "codespan":
      return { ...look, text: token.text, isCode: true };
    case "br":
      return { text: "\n" };
    // Whoever sets the list has it from its item.
    case "checkbox":
      return [];
    case "text":
      // Any sign can be written by its number.
      return { ...look, text: cleanText(unescaped(token.text)) };
    case "escape":
      return { ...look, text: token.text };
    case "html":
      return { ...look, text: token.raw.trimEnd().replace(/^<br\s*\/?>$/i, "\n") };
    default:
      return { ...look, text: token.raw.replace(/^\[([^\]]+)\]\((https?:[^)]+)\)$/, "$1 ($2)") };
  }
}
