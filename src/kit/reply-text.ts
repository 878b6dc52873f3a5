import { html, type Markup, trusted } from "./markup";
import { messageWidget, type WidgetSource } from "./site-widget";

/** A reply as it can be shown: nothing in it runs, loads or carries attributes. */
export interface FormattedReply {
  markup: Markup;
  /** One or none. */
  widgets: WidgetSource[];
}

const codeBlock = /(```[^\n]*\n[\s\S]*?```)/;

/** Takes the author's state lines out of a reply. What stands in code blocks stays there. */
export function takeStates(text: string): { text: string; states: string[] } {
  const states: string[] = [];
  const keep = (state: string) => {
    if (state.trim()) states.push(state.trim());
    return "";
  };
  const pieces = text
    .split(codeBlock)
    .map((piece, index) =>
      index % 2
        ? piece
        : piece
            .replace(/【(状态栏?)】([^【]*)【\/\1】/g, (_block, _mark, state: string) => keep(state))
            .replace(/^[ \t]*【状态栏?】([^【\n]*)$/gm, (line, state: string) =>
              /[|｜：:]/.test(state) ? keep(state) : line,
            ),
    );
  return { text: pieces.join(""), states };
}

export function formatReply(text: string): FormattedReply {
  const widget = messageWidget(text);
  const pieces = text.split(codeBlock).map((piece, index) => (index % 2 ? code(piece, !!widget) : prose(piece)));
  return { markup: html`${pieces}`, widgets: widget ? [widget] : [] };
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
function code(block: string, hasWidget: boolean): Markup | false {
  const [, language = "", body = ""] = /^```([^\n]*)\n([\s\S]*?)```$/.exec(block) ?? [];
  const isWidget = /^(?:html?|css|javascript|js)$/i.test(language.trim()) || (!language.trim() && /<[a-z]/i.test(body));
  return !(hasWidget && isWidget) && html`<pre><code>${body}</code></pre>`;
}

const markupTag =
  /<(?:html|p|div|details|table|button|input|form|article|script|style|h[1-6]|br|strong|em|b|i|span|ul|ol|blockquote)(?![\w-])/i;

const prose = (text: string): Markup => (markupTag.test(text) ? reducedMarkup(text) : plainProse(text, emphasised));

/** A paragraph for each line. An empty one widens the gap a little, as the blank line did in the source. */
export function plainProse(text: string, format: (line: string) => unknown = line => line): Markup {
  const lines = text.trim()
    ? text
        .replace(/^\s*\n/, "")
        .trimEnd()
        .split(/\r?\n/)
    : [];
  return html`${lines.map(line => {
    const [, heading] = (format === emphasised && /^[ \t]*#{1,4} (.*)$/.exec(line)) || [];
    return heading === undefined
      ? html`<p${isForeign(line) && trusted(' lang="und"')}>${format(line.trim())}</p>`
      : html`<h4>${format(heading.trim())}</h4>`;
  })}`;
}

/** Whichever language it is, its quotes are narrower than the Chinese ones. */
const isForeign = (line: string): boolean => /\p{Script=Latin}/u.test(line) && !/\p{Script=Han}/u.test(line);

const emphasised = (line: string): unknown[] =>
  line.split(/\*\*([^*]{1,500})\*\*/).map((part, index) => (index % 2 ? html`<strong>${part}</strong>` : part));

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
  // A parsed document is inert: nothing in it runs or loads. A whole page leaves its head behind.
  return paragraphs(new DOMParser().parseFromString(text, "text/html").body);
}

/** Lines of text and the blocks between them. */
function paragraphs(parent: ParentNode): Markup {
  const blocks: unknown[] = [];
  let line: unknown[] = [];
  const endLine = () => {
    if (line.some(part => part instanceof Object || String(part).trim())) blocks.push(html`<p>${trimStart(line)}</p>`);
    line = [];
  };
  function add(node: Node): void {
    if (node.nodeType === Node.TEXT_NODE) {
      const [first = "", ...rest] = (node.textContent ?? "").split("\n");
      line.push(first);
      for (const next of rest) {
        endLine();
        line.push(next);
      }
      return;
    }
    if (!(node instanceof Element)) return;
    const name = node.localName;
    if (dropped.has(name)) return;
    if (name === "br") endLine();
    else if (phrases.has(name)) line.push(written(node));
    else if (name === "hr" || containers.has(name) || others.has(name)) {
      endLine();
      blocks.push(written(node));
    } else node.childNodes.forEach(add);
  }
  parent.childNodes.forEach(add);
  endLine();
  return html`${blocks}`;
}

/** An element without its attributes. */
function written(node: Node): unknown {
  if (node.nodeType === Node.TEXT_NODE) return node.textContent;
  if (!(node instanceof Element) || dropped.has(node.localName)) return "";
  const name = node.localName;
  if (name === "br" || name === "hr") return trusted(`<${name}>`);
  if (containers.has(name)) return html`${trusted(`<${name}>`)}${paragraphs(node)}${trusted(`</${name}>`)}`;
  const content = [...node.childNodes].map(written);
  if (!phrases.has(name) && !others.has(name)) return content;
  return html`${trusted(`<${name}>`)}${name === "p" ? trimStart(content) : content}${trusted(`</${name}>`)}`;
}

/** Paragraphs are indented by the page; blanks that an author put before one would double that. */
const trimStart = ([first, ...rest]: unknown[]): unknown[] => [
  typeof first === "string" ? first.trimStart() : first,
  ...rest,
];
