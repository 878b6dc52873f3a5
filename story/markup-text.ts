import { unescaped } from "../contract/sign-names";

/** Elements that hold no narration. */
const silent = new Set("script style iframe object embed form button template head svg canvas".split(" "));
/** Elements whose content is no markup, whatever it looks like. */
const raw = new Set(["script", "style", "iframe"]);
const blocks = new Set("p div li section h1 h2 h3 h4 blockquote".split(" "));

/** What a reader would see of a marked up text, with a blank line behind each block. It needs no page. */
export function markupText(markup: string): string {
  let text = "";
  let from = 0;
  /** A paragraph or list item that no tag has ended yet. */
  let isOpen = false;
  /** How many elements of a kind are open: an end without a beginning ends nothing. */
  const depths = new Map<string, number>();
  while (from < markup.length) {
    const start = markup.indexOf("<", from);
    if (start < 0) break;
    const tag = tagAt(markup, start);
    if (!tag) {
      text += unescaped(markup.slice(from, start + 1));
      from = start + 1;
      continue;
    }
    text += unescaped(markup.slice(from, start));
    from = tag.end;
    const { name, isClosing } = tag;
    if (name === "br") text += "\n";
    if (blocks.has(name)) {
      const depth = (depths.get(name) ?? 0) + (isClosing ? -1 : 1);
      depths.set(name, Math.max(depth, 0));
      // A paragraph ends where the next block begins, also without a tag that says so.
      if (isOpen || (isClosing && (depth >= 0 || name === "p"))) text += "\n\n";
      isOpen = !isClosing && (name === "p" || name === "li");
    } else if (isOpen && isClosing && (name === "ul" || name === "ol")) {
      text += "\n\n";
      isOpen = false;
    }
    if (!isClosing && silent.has(name)) from = endOfElement(markup, tag);
  }
  return text + unescaped(markup.slice(from));
}

interface Tag {
  /** Empty for comments and the like. */
  name: string;
  isClosing: boolean;
  isSelfClosing: boolean;
  /** Behind the tag. */
  end: number;
}

function tagAt(markup: string, start: number): Tag | undefined {
  const next = markup[start + 1] ?? "";
  if (markup.startsWith("<!--", start)) {
    const end = markup.indexOf("-->", start + 4);
    return { name: "", isClosing: false, isSelfClosing: false, end: end < 0 ? markup.length : end + 3 };
  }
  const isClosing = next === "/";
  const nameStart = start + (isClosing ? 2 : 1);
  if (!/[a-z]/i.test(markup[nameStart] ?? "") && !"!?".includes(next || " ")) return undefined;
  let quote = "";
  let end = nameStart;
  for (; end < markup.length; end++) {
    const sign = markup[end] ?? "";
    if (quote) {
      if (sign === quote) quote = "";
    } else if (sign === ">") break;
    // "x<y" begins no tag, and would take the text along up to the end of the next one.
    else if (sign === "<") return undefined;
    // Quotes count only where a value begins.
    else if ((sign === '"' || sign === "'") && /=\s*$/.test(markup.slice(Math.max(nameStart, end - 8), end)))
      quote = sign;
  }
  if (end === markup.length) return undefined;
  const inside = markup.slice(nameStart, end);
  return {
    name: /^[^\s/>]*/.exec(inside)?.[0].toLowerCase() ?? "",
    isClosing,
    isSelfClosing: inside.endsWith("/"),
    end: end + 1,
  };
}

/** Behind the closing tag of an element whose opening tag is given. */
function endOfElement(markup: string, { name, isSelfClosing, end }: Tag): number {
  if (name === "embed" || (name === "svg" && isSelfClosing)) return end;
  const pattern = new RegExp(`<(/?)${name}(?=[\\s/>])[^>]*>`, "gi");
  pattern.lastIndex = end;
  let depth = 1;
  for (let tag = pattern.exec(markup); tag; tag = pattern.exec(markup)) {
    if (tag[1]) depth--;
    else if (!raw.has(name)) depth++;
    if (depth === 0) return pattern.lastIndex;
  }
  return markup.length;
}
