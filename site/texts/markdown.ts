import { Marked, Renderer, type Token, Tokenizer, type Tokens } from "marked";
import { directionOf } from "../../contract/languages";
import { asText, markdownRules, numbersOf } from "../../contract/markdown-rules";
import { unescaped } from "../../contract/sign-names";
import { lineSetting } from "../../kit/text-language";

/** How messages read Markdown. */
export const markdown = new Marked({
  breaks: true,
  renderer: {
    // Each line of the source is a paragraph, as in a book, and a blank line widens the gap.
    paragraph({ tokens }): string {
      return linesOf(tokens)
        .map(line => `<p${lineSetting(unescaped(textIn(line)))}>${this.parser.parseInline(line)}</p>\n`)
        .join("");
    },
    list(list: Tokens.List): string {
      // Its numbers stand where its lines begin.
      const runs = directionOf(list.raw) === "rtl" ? ' dir="rtl"' : "";
      if (!list.ordered) return Renderer.prototype.list.call(this, list).replace("<ul", `<ul${runs}`);
      const written = numbersOf(list);
      // The choices of the story go on below those of a model.
      const isOnce = new Set(written).size === written.length;
      const items = list.items.map((item, at) => {
        const number = isOnce ? written[at] : (written[0] ?? 1) + at;
        return `<li value="${number}">${this.parser.parse(item.tokens)}</li>\n`;
      });
      return `<ol${runs}>\n${items.join("")}</ol>\n`;
    },
    space: ({ raw }: Tokens.Space): string => (/\n.*\n/.test(raw) ? "<p></p>\n" : ""),
  },
  tokenizer: {
    ...markdownRules,
    // A line of strokes right below a paragraph parts scenes, and makes no heading of it.
    lheading: () => undefined,
    // A sentence right below the choices that a model offers would be sent along with the last of them.
    list(source) {
      const [lines = ""] =
        /^(?= {0,3}[-*+\d])(?:(?:[ \t　]+\S.*|[ \t]*|(?:[-*+]|\d{1,9}[.)])(?:[ \t].*)?)(?:\n|$))+/.exec(source) ?? [];
      return Tokenizer.prototype.list.call(this, lines);
    },
    // "若 x<y and z>w" is a comparison. The sanitiser would take it for an element and drop what it says.
    tag(source) {
      const [, name = ""] = /^<([a-z][\w-]*)\s[^=<>]*>/i.exec(source) ?? [];
      if (!name || (name.length > 1 && isElement(name))) return false;
      return asText("<");
    },
  },
});

/** Without tags and addresses, which nobody reads. */
const textIn = (tokens: Token[]): string =>
  tokens
    .map(token => {
      if (token.type === "html") return "";
      return "tokens" in token && token.tokens ? textIn(token.tokens) : "text" in token ? token.text : token.raw;
    })
    .join("");

function linesOf(tokens: Token[]): Token[][] {
  const lines: Token[][] = [[]];
  for (const token of tokens)
    if (token.type === "br") lines.push([]);
    else lines.at(-1)?.push(token);
  return lines;
}

const isElement = (name: string): boolean =>
  !(document.createElement(name) instanceof HTMLUnknownElement) ||
  document.createElementNS("http://www.w3.org/2000/svg", name).constructor !== SVGElement;
