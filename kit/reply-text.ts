import { beforeFaceMark, behindFaceMark, faceBetweenStars, hidingStars } from "../contract/face-signs";
import { isLanguageName } from "../contract/language-name";
import { unescaped } from "../contract/sign-names";
import { withoutStates } from "../story/plain-text";
import { fill, html, type Markup, trusted } from "./markup";
import { hasRunawayTags } from "./runaway-tags";
import { messageWidget, type WidgetSource } from "./site-widget";
import { languageOf, lineSetting } from "./text-language";
import { type CodeBlock, cutAtCode, cutLongText, waitingPiece } from "./text-pieces";

/** A reply as it can be shown: nothing in it runs, loads or carries attributes. */
export interface FormattedReply {
  markup: Markup;
  /** The widget that the reply brings, if any. */
  widgets: WidgetSource[];
}

/** Takes the author's state lines out of a reply. What stands in code blocks stays there. */
export function takeStates(text: string): { text: string; states: string[] } {
  const states: string[] = [];
  const keep = (state: string) => void states.push(state);
  const stretches = cutAtCode(text).map(stretch =>
    typeof stretch === "string" ? withoutStates(stretch, keep) : stretch.source,
  );
  return { text: stretches.join(""), states };
}

/** The page shows the markup with `showTexts`. Of a reply that is still arriving the end is read. */
export function formatReply(text: string, isArriving = false): FormattedReply {
  const widget = messageWidget(text);
  return { markup: inPieces(text, widget ? "widget" : "reply", isArriving), widgets: widget ? [widget] : [] };
}

/** What a story told, where somebody reads it outside of its turn. The page shows it with `showTexts`. */
export const passageOf = (text: string): Markup => formatReply(takeStates(text).text).markup;

/** How a piece of text becomes paragraphs. The code of a widget is shown by the widget. */
const writers = {
  plain: (piece: string) => lines(piece, line => line),
  letter: (piece: string) => marked(piece),
  reply: (piece: string) =>
    html`${cutAtCode(piece).map(one => (typeof one === "string" ? prose(one) : code(one, false)))}`,
  widget: (piece: string) =>
    html`${cutAtCode(piece).map(one => (typeof one === "string" ? prose(one) : code(one, true)))}`,
};
type Writer = keyof typeof writers;

/** A text of usual length as it is; of a long one the piece that is read first, and the others as they stand. */
function inPieces(text: string, writer: Writer, isArriving = false): Markup {
  const pieces = cutLongText(text);
  const read = isArriving ? pieces.length - 1 : 0;
  return html`${pieces.map((piece, index) => (index === read ? writers[writer](piece) : waitingPiece(piece, writer)))}`;
}

const watched = new WeakSet<Element>();

/**
 * What markup can't do for the texts of an area: each gets the typeface of its own language, and long ones are drawn as
 * far as they are in view or close to it, now and whenever the area is scrolled or unfolded.
 */
export function showTexts(area: HTMLElement): void {
  for (const text of area.querySelectorAll<HTMLElement>(':is(.wr-prose, [translate="no"]):not([lang])')) {
    const language = languageOf(text.textContent ?? "");
    if (language) text.lang = language;
  }
  const pieces = area.querySelectorAll<HTMLElement>(".wr-piece[data-writer]");
  if (!pieces.length) return;
  if (!watched.has(area)) {
    watched.add(area);
    for (const type of ["scroll", "toggle"])
      area.addEventListener(type, () => showTexts(area), { capture: true, passive: true });
  }
  for (const piece of pieces) {
    const { top, bottom } = piece.getBoundingClientRect();
    if (bottom < -innerHeight || top > 2 * innerHeight || !piece.checkVisibility()) continue;
    const write = writers[piece.dataset.writer as Writer];
    delete piece.dataset.writer;
    fill(piece, write(piece.textContent ?? ""));
  }
}

/**
 * A reply that is still arriving, as it will read once it is complete: an open code block ends here, and a state line
 * that has begun is held back.
 */
export function soFar(text: string): string {
  if (text.split("```").length % 2 === 0) return `${text}\n\`\`\``;
  return text.replace(/【(?:状(?:态栏?(?:】(?:[^\n【]*|[ \t]*\n[^【]*(?:【[^】]*)?))?)?)?$/, "");
}

/** Code that belongs to the widget is shown by the widget. */
function code({ label, body }: CodeBlock, hasWidget: boolean): Markup | false {
  const language = label.trim();
  const isWidget = /^(?:html?|css|javascript|js)$/i.test(language) || (!language && /<[a-z]/i.test(body));
  return (
    !(hasWidget && isWidget) && html`<pre><code>${!isLanguageName(language) && `${language}\n`}${body}</code></pre>`
  );
}

/** A tag ends, has values, or is still arriving. "x<y" begins none, and would take the text along up to the end of the next one. */
const restOfTag = String.raw`(?:[^<>]*(?:>|=["'])|[\s!-~]*$)`;
const markupTag = new RegExp(
  `<(?:html|p|div|details|table|button|input|form|article|script|style|h[1-6]|br|strong|em|b|i|span|ul|ol|blockquote)(?=[\\s/>])${restOfTag}`,
  "i",
);
const strayBracket = new RegExp(`<(?!!--|${restOfTag})`, "g");

const prose = (text: string): Markup =>
  markupTag.test(text) && !hasRunawayTags(text) ? reducedMarkup(text) : marked(text);

/** Prose with stars around what is stressed. Many models indent by "&emsp;". */
const marked = (text: string): Markup => lines(unescaped(text), emphasised);

/** A text without any marks. The page shows it with `showTexts`. */
export const plainProse = (text: string, isArriving = false): Markup => inPieces(text, "plain", isArriving);

/** What somebody says who may stress a word. The page shows it with `showTexts`. */
export const letterProse = (text: string, isArriving = false): Markup => inPieces(text, "letter", isArriving);

/** A paragraph for each line. An empty one widens the gap a little, as the blank line did in the source. */
function lines(text: string, format: (line: string) => unknown): Markup {
  const written = text.trim()
    ? text
        .replace(/^\s*\n/, "")
        .trimEnd()
        .split(/\r?\n/)
    : [];
  return html`${written.map(line =>
    format === emphasised && HEADING.test(line)
      ? html`<h4>${format(line.replace(HEADING, "").trim())}</h4>`
      : paragraph(line, format(line.trim())),
  )}`;
}

const HEADING = /^[ \t]*#{1,4} /;

/** What it holds begins without blanks. */
function paragraph(text: string, content: unknown): Markup {
  return html`<p${trusted(lineSetting(text.trim()))}>${content}</p>`;
}

/** Stars between figures multiply, and on lines of their own they part scenes. */
const emphasis = new RegExp(
  String.raw`(?<!\*)(?!${hidingStars})\*{2,3}([^*\n]{1,500})\*{2,3}|(?<![\w*])\*(?!\s|${faceBetweenStars}|(?<=${beforeFaceMark}\*)${behindFaceMark})([^*\n]{1,500})(?<!\s)\*(?![\w*])`,
  "gu",
);

export const emphasised = (line: string): unknown[] =>
  line.split(emphasis).map((part, index) => {
    if (!part || index % 3 === 0) return part;
    return index % 3 === 1 ? html`<strong>${part}</strong>` : html`<em>${part}</em>`;
  });

export const withoutEmphasis = (text: string): string => text.replace(emphasis, "$1$2");

const dropped = new Set([
  "script",
  "style",
  "iframe",
  "object",
  "embed",
  "link",
  "meta",
  "head",
  "noscript",
  "svg",
  "canvas",
]);
const phrases = new Set(["b", "strong", "em", "i", "u", "span", "code"]);
/** These hold lines of text, which become paragraphs. */
const containers = new Set(["div", "blockquote", "details"]);
const others = new Set([
  "p",
  "ul",
  "ol",
  "li",
  "table",
  "thead",
  "tbody",
  "tr",
  "th",
  "td",
  "summary",
  "h2",
  "h3",
  "h4",
  "pre",
]);

/** An author's markup, written anew from the few harmless elements that it may hold. */
function reducedMarkup(text: string): Markup {
  const markup = text.replace(strayBracket, "&lt;");
  // A parsed document is inert: nothing in it runs or loads. A whole page leaves its head behind.
  return paragraphs(new DOMParser().parseFromString(markup, "text/html").body);
}

/** Names of the elements around a node. Bold within bold says nothing new, and nobody reads a hundred boxes in a row. */
type Around = readonly string[];
const DEEPEST = 20;

/** Lines of text and the blocks between them. */
function paragraphs(parent: ParentNode, around: Around = []): Markup {
  const blocks: unknown[] = [];
  let line: unknown[] = [];
  let words = "";
  let isHeading = false;
  const endLine = () => {
    if (line.some(part => part instanceof Object || String(part).trim()))
      blocks.push(isHeading ? html`<h4>${trimStart(line)}</h4>` : paragraph(words, trimStart(line)));
    line = [];
    words = "";
    isHeading = false;
  };
  const goOn = (parts: unknown[], text: string | null) => {
    line.push(...parts);
    words += text ?? "";
  };
  const read = (text: string) => {
    const said = line.length > 0 ? text : text.replace(HEADING, "");
    isHeading ||= said !== text;
    goOn(emphasised(said), said);
  };
  function add(node: Node): void {
    if (node.nodeType === Node.TEXT_NODE) {
      const [first = "", ...rest] = (node.textContent ?? "").split("\n");
      read(first);
      for (const next of rest) {
        endLine();
        read(next);
      }
      return;
    }
    if (!(node instanceof Element)) return;
    const name = node.localName;
    if (dropped.has(name)) return;
    if (name === "br") endLine();
    else if (phrases.has(name)) goOn([written(node, around)], node.textContent);
    else if (name === "hr" || containers.has(name) || others.has(name)) {
      endLine();
      blocks.push(written(node, around));
    } else node.childNodes.forEach(add);
  }
  parent.childNodes.forEach(add);
  endLine();
  return html`${blocks}`;
}

/** An element without its attributes. */
function written(node: Node, around: Around): unknown {
  if (node.nodeType === Node.TEXT_NODE) return node.textContent;
  if (!(node instanceof Element) || dropped.has(node.localName)) return "";
  const name = node.localName;
  if (name === "br" || name === "hr") return trusted(`<${name}>`);
  const within = [...around, name];
  const isKept = around.length < DEEPEST && !(phrases.has(name) && around.includes(name));
  if (isKept && containers.has(name))
    return html`${trusted(`<${name}>`)}${paragraphs(node, within)}${trusted(`</${name}>`)}`;
  const content = [...node.childNodes].map(child => written(child, isKept ? within : around));
  if (!isKept || (!phrases.has(name) && !others.has(name))) return content;
  return html`${trusted(`<${name}>`)}${name === "p" ? trimStart(content) : content}${trusted(`</${name}>`)}`;
}

/** Paragraphs are indented by the page; blanks that an author put before one would double that. */
const trimStart = ([first, ...rest]: unknown[]): unknown[] => [
  typeof first === "string" ? first.trimStart() : first,
  ...rest,
];
