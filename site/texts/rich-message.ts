import createDOMPurify from "dompurify";
import { html, nothing, trusted } from "../../kit/markup";
import { hasRunawayTags } from "../../kit/runaway-tags";
import { cutLongText, waitingPiece } from "../../kit/text-pieces";
import { redraw } from "../../kit/world-redraw";
import { markdown } from "./markdown";
import { hasHtmlTags } from "./prose";
import { scopedSheet } from "./scoped-sheet";

/** The HTML of a message: Markdown where it is prose, the card where an author or a model wrote one. */
export const renderRichMessage = (text = ""): string => cutMessage(text).map(drawn).join("");

/**
 * Draws a message, and on later calls only what has changed since. Of a long one the beginning is drawn, or the end
 * while it is still arriving, and the other pieces when they come near the view.
 */
export function showRichMessage(box: HTMLElement, text: string, { isArriving = false, after = nothing } = {}): void {
  const pieces = cutMessage(text);
  const first = isArriving ? pieces.length - 1 : 0;
  const isDrawn = (piece: Piece, index: number) => index === first || piece.isCard || piece.className === AFTER_CARD;
  const markup = pieces.map((piece, index) =>
    isDrawn(piece, index) ? trusted(drawn(piece)) : waitingPiece(piece.source, "rich"),
  );
  redraw(box, html`${markup}${after}`);
  const end = performance.now() + 50;
  for (const piece of box.querySelectorAll<HTMLElement>(WAITING)) {
    const { top, bottom } = piece.getBoundingClientRect();
    if (bottom > -innerHeight && top < 2 * innerHeight && performance.now() < end) drawWaiting(piece);
    else nearView.observe(piece);
  }
}

/** A part of a message that is drawn by itself. */
interface Piece {
  source: string;
  isCard?: boolean;
  className?: string;
}

/** Such a piece keeps its distance from the card, and is drawn with it. */
const AFTER_CARD = "md-after-html";

/** A card with more tags isn't meant to be read. */
const MOST_TAGS = 5000;

/** Long prose in pieces: what is never closed in one would hold up the page for minutes. */
function cutMessage(text: string): Piece[] {
  const source = unwrapHtmlFences(text);
  if (!isHtmlCard(source) || source.split("<", MOST_TAGS).length === MOST_TAGS) return cutProse(source);
  const end = endOfDocument(source);
  if (!end) return [{ source, isCard: true }];
  const rest = source.slice(end).trim();
  const card = { source: source.slice(0, end), isCard: true, className: "md-html-card" };
  if (!rest) return [card];
  const [first, ...others] = cutProse(rest);
  return [card, { source: "", ...first, className: AFTER_CARD }, ...others];
}

function cutProse(text: string): Piece[] {
  const pieces = cutLongText(text);
  return pieces.map(source => (pieces.length > 1 ? { source, className: "md-piece" } : { source }));
}

function drawn({ source, isCard, className }: Piece): string {
  const content = isCard ? card(source) : prose(source);
  return className ? `<div class="${className}">${content}</div>` : content;
}

/** A panel below a story leaves it its paragraphs. What an author has marked up in one line stays so. */
const card = (source: string): string =>
  cutAtBoxes(source)
    .map((part, at) =>
      at % 2 || /^(?:<.*)?$/.test(part.trim()) ? sanitised(part) : cutProse(part).map(drawn).join(""),
    )
    .join("");

const TAG = /<(\/?)([a-z][\w-]*)(?=[\s/>])[^<>]*>/gi;
const ALONE = /^(?:area|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/i;
/** Or a tab of one: a sheet finds the panel only among what stands beside it. */
const BOX =
  /^(?:address|article|aside|blockquote|body|center|details|div|dl|fieldset|figure|footer|form|h[1-6]|head|header|html|input|label|main|nav|ol|p|pre|script|section|style|svg|table|ul)$/i;

/** What stands before the first element that is or holds a box, that element, what follows it, and so on. */
function cutAtBoxes(source: string): string[] {
  const parts: string[] = [];
  let end = 0;
  let start = 0;
  let depth = 0;
  let isBox = false;
  for (const { 0: tag, 1: isEnd, 2: name = "", index } of source.matchAll(TAG)) {
    if (isEnd && depth === 0) continue;
    if (depth === 0) [start, isBox] = [index, false];
    isBox ||= BOX.test(name);
    if (!ALONE.test(name) && !tag.endsWith("/>")) depth += isEnd ? -1 : 1;
    if (depth > 0 || !isBox) continue;
    parts.push(source.slice(end, start));
    end = index + tag.length;
    parts.push(source.slice(start, end));
  }
  // One that never ends goes on to the end of the text.
  const last = depth > 0 && isBox ? start : source.length;
  return [...parts, source.slice(end, last), source.slice(last)];
}

const prose = (source: string): string => sanitised(readMarkdown(source));

const WAITING = ".wr-piece[data-writer]";
function drawWaiting(piece: HTMLElement): void {
  delete piece.dataset.writer;
  piece.innerHTML = prose(piece.textContent ?? "");
}

const nearView = new IntersectionObserver(
  entries => {
    for (const { target, isIntersecting } of entries) {
      if (!isIntersecting) continue;
      nearView.unobserve(target);
      if (target.matches(WAITING)) drawWaiting(target as HTMLElement);
    }
  },
  { scrollMargin: "100% 0px" },
);

/** More than the liveliest dialogue has in one piece. */
const MOST_MARKS = 2500;

function readMarkdown(text: string): string {
  // For each of them its end is looked for among all the others.
  if (text.split(/[*_]+/, MOST_MARKS).length === MOST_MARKS) return asWritten(text);
  try {
    return markdown.parse(text, { async: false });
  } catch (error) {
    // Thousands of quotes within one another.
    console.warn(error);
    return asWritten(text);
  }
}

const asWritten = (text: string): string => `<pre>${text.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}</pre>`;

/** The HTML of a text that isn't Markdown. */
export const sanitizeMessageHtml = (text = ""): string => sanitised(unwrapHtmlFences(text));

/**
 * Code blocks that hold HTML are meant to be seen as such. Those with scripts or frames stay code. The blanks behind a
 * fence are taken once and for all: a fence that is never closed would be looked for from each of them.
 */
const unwrapHtmlFences = (text: string): string =>
  text
    .replace(/```html(?=([^\S\n]*\n?))\1([\s\S]*?)```/gi, "\n$2\n")
    .replace(/```(?=([^\S\n]*\n?))\1([\s\S]*?)```/g, (block, _blanks, content: string) =>
      hasHtmlTags(content) && !/<\/?(?:script|iframe|object|embed)\b/i.test(content) ? `\n${content}\n` : block,
    );

const isHtmlCard = (source: string): boolean =>
  /^\s*<(?:!doctype|(?:html|head|body|div|section|article|main|style)(?=[\s/>]))/i.test(source) ||
  /<(?:!doctype|(?:html|body|head)(?=[\s/>]))/i.test(source) ||
  (source.length > 300 && /<div\s[^<>]*style=(["'])(?:(?!\1).)*(?:background|border|box-shadow)/is.test(source));

function endOfDocument(source: string): number {
  const ends = [/<\/html\s*>/i, /<\/body\s*>/i].map(tag => {
    const found = tag.exec(source);
    return found ? found.index + found[0].length : 0;
  });
  return Math.max(...ends);
}

const purifier = createDOMPurify(window);
purifier.addHook("afterSanitizeElements", node => {
  if (node instanceof HTMLStyleElement) node.textContent = scopedSheet(node.textContent);
});

/** The page's own classes would show the words of a model as the player's, or as the application's. */
const PAGE_CLASS = /^(?:msg|bubble|meta|(?:wr|l|ui)-.*)$/;
purifier.addHook("afterSanitizeAttributes", node => {
  for (const name of [...node.classList]) if (PAGE_CLASS.test(name)) node.classList.remove(name);
  if (/^(?:a|area)$/i.test(node.localName)) keepFromLeading(node);
});

/** A link of a reply would leave the page with all that is written there. It gives its address away instead. */
function keepFromLeading(link: Element): void {
  const address = link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? "";
  for (const name of ["href", "xlink:href", "target", "download"]) link.removeAttribute(name);
  if (!address) return;
  link.setAttribute("data-address", address);
  link.setAttribute("role", "button");
  link.setAttribute("tabindex", "0");
}

/** A style sheet at the beginning would otherwise count as the head of a document, and go. A form would leave the page. */
const limits = { FORCE_BODY: true, FORBID_TAGS: ["form"] };

function sanitised(markup: string): string {
  const source = hasRunawayTags(markup) ? asWritten(markup) : markup;
  if (!/<style/i.test(source)) return purifier.sanitize(source, limits);
  const body = purifier.sanitize(source, { ...limits, RETURN_DOM: true });
  if (!body) return "";
  // A sheet reaches what lies in its parent. Authors also write it into the very box that it is for.
  body.prepend(...body.querySelectorAll("style"));
  return body.innerHTML;
}
