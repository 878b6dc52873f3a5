import createDOMPurify from "dompurify";
import { Marked, type Token, type Tokens } from "marked";
import { cutLongText } from "../../src/kit/text-pieces";
import "./rich-message.css";

/** The HTML of a message: Markdown where it is prose, the card where an author or a model wrote one. */
export function renderRichMessage(text = ""): string {
  const source = unwrapHtmlFences(text);
  if (!isHtmlCard(source)) return prose(source);
  const end = endOfDocument(source);
  if (!end) return sanitised(source);
  const rest = source.slice(end).trim();
  const card = `<div class="md-html-card">${sanitised(source.slice(0, end))}</div>`;
  return rest ? `${card}<div class="md-after-html">${prose(rest)}</div>` : card;
}

/** A long text in pieces, each by itself: what is never closed in one would hold up the page for minutes. */
function prose(source: string): string {
  const pieces = cutLongText(source).map(piece => sanitised(readMarkdown(piece)));
  return pieces.length > 1 ? pieces.map(piece => `<div class="md-piece">${piece}</div>`).join("") : pieces.join("");
}

function readMarkdown(text: string): string {
  try {
    return markdown.parse(text, { async: false });
  } catch (error) {
    // Thousands of quotes within one another.
    console.warn(error);
    return `<pre>${text.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}</pre>`;
  }
}

/** The HTML of a text that isn't Markdown. */
export const sanitizeMessageHtml = (text = ""): string => sanitised(unwrapHtmlFences(text));

export const hasHtmlTags = (text = ""): boolean => /<\/?[a-z][^>]*>/i.test(text);

/** Code blocks that hold HTML are meant to be seen as such. Those with scripts or frames stay code. */
export const unwrapHtmlFences = (text: string): string =>
  text
    .replace(/```html[^\S\n]*\n?([\s\S]*?)```/gi, "\n$1\n")
    .replace(/```[^\S\n]*\n?([\s\S]*?)```/g, (block, content: string) =>
      hasHtmlTags(content) && !/<\/?(?:script|iframe|object|embed)\b/i.test(content) ? `\n${content}\n` : block,
    );

export const isHtmlCard = (source: string): boolean =>
  /^\s*<(?:!doctype|(?:html|head|body|div|section|article|main|style)(?=[\s/>]))/i.test(source) ||
  /<(?:!doctype|(?:html|body|head)(?=[\s/>]))/i.test(source) ||
  (source.length > 300 && /<div\s[^>]*style=(["'])(?:(?!\1).)*(?:background|border|box-shadow)/is.test(source));

function endOfDocument(source: string): number {
  const ends = [/<\/html\s*>/i, /<\/body\s*>/i].map(tag => {
    const found = tag.exec(source);
    return found ? found.index + found[0].length : 0;
  });
  return Math.max(...ends);
}

const markdown = new Marked({
  breaks: true,
  renderer: {
    // Each line of the source is a paragraph, as in a book, and a blank line widens the gap.
    paragraph({ tokens }): string {
      return linesOf(tokens)
        .map(line => `<p>${this.parser.parseInline(line)}</p>\n`)
        .join("");
    },
    space: ({ raw }: Tokens.Space): string => (/\n.*\n/.test(raw) ? "<p></p>\n" : ""),
  },
  tokenizer: {
    // "若 x<y and z>w" is a comparison. The sanitiser would take it for an element and drop what it says.
    tag(source) {
      const [, name = ""] = /^<([a-z][\w-]*)\s[^=<>]*>/i.exec(source) ?? [];
      if (!name || (name.length > 1 && isElement(name))) return false;
      return { type: "text", raw: "<", text: "<", escaped: false } as unknown as Tokens.Tag;
    },
  },
});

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

const purifier = createDOMPurify(window);
purifier.addHook("afterSanitizeElements", node => {
  if (node instanceof HTMLStyleElement) node.textContent = ownStyles(node.textContent);
});

/** A style sheet at the beginning would otherwise count as the head of a document, and go. */
const sanitised = (html: string): string => purifier.sanitize(html, { FORCE_BODY: true });

/** A sheet that reaches only the element in which it stands. */
function ownStyles(css: string): string {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  // Read back rule by rule, so that a stray brace can't end the scope. An escaped end tag would be a real one here.
  const rules = Array.from(sheet.cssRules, ownRule).join("\n").replaceAll("</", "\\3c /");
  return `@scope {\n${rules}\n}`;
}

/** What is meant for the whole document of a card is for the card. */
function ownRule(rule: CSSRule): string {
  if (rule instanceof CSSStyleRule)
    rule.selectorText = rule.selectorText.replace(/(?<![\w.#-])(?:html|body|:root)(?![\w-])/gi, ":scope");
  return rule.cssText;
}
