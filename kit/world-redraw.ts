import type { Markup } from "./markup";

const drawn = Symbol("drawn");
interface MarkupNode extends ChildNode {
  /** The element or text on the page that was made from it. In a map it would double the time that a long list takes. */
  [drawn]?: ChildNode;
}
/** The markup that an element was last filled with, as text and as nodes. */
const contents = new WeakMap<Element, { text: string; nodes: ParentNode }>();

/**
 * Fills an element, and on later calls changes only what differs between the markup then and now. Whatever the page
 * did since stays: typed text, the focus, an opened fold, a translated label, a picture that was put in.
 */
export function redraw(target: Element, markup: Markup): void {
  const text = markup.toString();
  const before = contents.get(target);
  if (before?.text === text) return;
  const template = document.createElement("template");
  template.innerHTML = text;
  const nodes = template.content;
  if (!before) target.replaceChildren();
  changeChildren(target, before?.nodes, nodes);
  contents.set(target, { text, nodes });
}

function changeChildren(parent: Element, before: ParentNode | undefined, next: ParentNode): void {
  const waiting: MarkupNode[] = before ? [...before.childNodes] : [];
  const passed: MarkupNode[] = [];
  let last: ChildNode | undefined;
  for (const node of [...next.childNodes]) {
    const place = findPlace(waiting, node);
    passed.push(...waiting.splice(0, place));
    const old = place < 0 ? takeRow(passed, node) : waiting.shift();
    const known = old && change(old, node);
    const shown = known ?? create(node);
    if (!known || place < 0) put(parent, shown, last);
    if (shown.parentNode === parent) last = shown;
  }
  for (const gone of [...passed, ...waiting]) gone[drawn]?.remove();
}

/** Where the same piece of the page stands among those that are left; -1 when it isn't there. */
function findPlace(waiting: ChildNode[], node: ChildNode): number {
  if (!(node instanceof Element)) return waiting[0]?.nodeType === node.nodeType ? 0 : -1;
  return waiting.findIndex(old => isSamePiece(old, node));
}

const isSamePiece = (old: ChildNode, node: Element): boolean =>
  old instanceof Element &&
  old.tagName === node.tagName &&
  old.getAttribute("data-key") === node.getAttribute("data-key") &&
  old.classList[0] === node.classList[0];

/** Only what has a key changes places: a row that stands further down now. */
function takeRow(passed: MarkupNode[], node: ChildNode): MarkupNode | undefined {
  if (!(node instanceof Element) || !node.hasAttribute("data-key")) return undefined;
  const place = passed.findIndex(old => isSamePiece(old, node));
  return place < 0 ? undefined : passed.splice(place, 1)[0];
}

/** Somebody may be writing in what is moved, and goes on there where the browser can do that. */
function put(parent: Element, shown: ChildNode, last: ChildNode | undefined): void {
  const next = last ? last.nextSibling : parent.firstChild;
  if (shown.parentNode === parent && "moveBefore" in parent) parent.moveBefore(shown, next);
  else parent.insertBefore(shown, next);
}

/** Brings a piece up to date. What the page has removed since is drawn again only when its markup is new. */
function change(old: MarkupNode, node: MarkupNode): ChildNode | undefined {
  const shown = old[drawn];
  if (old.isEqualNode(node)) {
    // The old markup knows what was drawn from it, down to the last text.
    node.replaceWith(old);
    return shown;
  }
  if (!shown?.parentNode) return undefined;
  // What the page has made of the piece since can't follow a change of its text.
  if (node instanceof Element && node.classList.contains("wr-piece")) {
    shown.remove();
    return undefined;
  }
  if (shown instanceof Element && old instanceof Element && node instanceof Element) {
    changeAttributes(shown, old, node);
    changeChildren(shown, old, node);
  } else shown.textContent = node.textContent;
  node[drawn] = shown;
  return shown;
}

function changeAttributes(shown: Element, old: Element, node: Element): void {
  for (const name of new Set([...old.getAttributeNames(), ...node.getAttributeNames()])) {
    const value = node.getAttribute(name);
    if (value === old.getAttribute(name)) continue;
    if (value === null) shown.removeAttribute(name);
    else shown.setAttribute(name, value);
  }
}

function create(node: ChildNode): ChildNode {
  const shown = document.importNode(node, true);
  remember(node, shown);
  return shown;
}

function remember(node: MarkupNode, shown: ChildNode): void {
  node[drawn] = shown;
  let copy = shown.firstChild;
  for (let child = node.firstChild; child && copy; child = child.nextSibling) {
    remember(child, copy);
    copy = copy.nextSibling;
  }
}
