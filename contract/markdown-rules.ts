import { type MarkedExtension, Tokenizer, type Tokens } from "marked";
import { beforeFaceMark, behindFaceMark, faceBetweenStars, hidingStars } from "./face-signs";
import { isLanguageName } from "./language-name";

const usual = Tokenizer.prototype;

/** What doesn't look like an address is a stage direction: "[闻舟](低声)". */
const isAddress = (target: string): boolean => /^(?:[a-z][a-z\d+.-]*:|\/|[!-~]*$)/i.test(target);

/** Markdown was made for languages with blanks between words, and drops what it has no place for. So every word stays. */
export const markdownRules: NonNullable<MarkedExtension["tokenizer"]> = {
  // "[闻舟]: 你来了。" is somebody speaking. Markdown would take it for the address of a link and drop it.
  def: () => undefined,
  // Writers indent their paragraphs by four blanks too. Code stands between fences.
  code: () => undefined,
  // ">_< 好疼" is a face and ">=90" a comparison, and neither a quotation.
  blockquote(source) {
    if (/^>(?:[=\d]|[^\s<>]{1,4}<)/.test(source)) return undefined;
    // What stands right below a quotation would go on with it.
    const [quoted = ""] = /^(?: {0,3}>.*(?:\n|$))*/.exec(source) ?? [];
    return usual.blockquote.call(this, quoted);
  },
  // A line of "~~~" parts scenes, and "~~~好开心~~~" is a tone of voice. "~~~js" begins code, if that ends.
  fences(source) {
    if (/^ *~+(?!~|[\w+#-]+ *\n[\s\S]*?\n *~~~)/.test(source)) return undefined;
    const code = usual.fences.call(this, source);
    if (!code || isLanguageName(code.lang ?? "")) return code;
    return { ...code, lang: "", text: `${code.lang}\n${code.text}` };
  },
  link(source) {
    const link = usual.link.call(this, source);
    if (!link || isAddress(link.href)) return link;
    return asText(source.startsWith("!") ? "![" : "[");
  },
  // "www.a.com，点开看看": Chinese goes on without a blank, and would belong to the address. Where `url` isn't Markdown's own, a
  // page of "~a~a" takes seconds.
  autolink(source) {
    const [address] = (!this.lexer.state.inLink && WEB_ADDRESS.exec(source)) || [];
    return address ? usual.url.call(this, address) : false;
  },
  table(source) {
    // What stands right below a table would be its last row.
    const [rows = ""] = /^(?:.*\|.*(?:\n|$))*/.exec(source) ?? [];
    const table = usual.table.call(this, rows);
    if (!table || cellsIn(table.raw) <= table.header.length) return table;
    // Of a row with more cells than the heading, Markdown drops the rest. Refused now, the table would be dropped whole when it
    // stands right below a paragraph.
    const text = table.raw.trimEnd();
    return { type: "paragraph", raw: table.raw, text, tokens: this.lexer.inline(text) } as unknown as Tokens.Table;
  },
  // "好呀~我来了~" strikes nothing out, nor does "好呀~~我来了~~", and "1~3 天" stays a range.
  del: (source, _masked, before = "") => (source.startsWith("~~") && !/[\p{L}\d]/u.test(before) ? false : undefined),
  // No code begins as "(´・ω・`)", "(*´▽`*)" and "(`・ω・´)" go on.
  codespan: source => (/^`(?:\*?|[^!-~（]+)[)）]/.test(source) ? undefined : false),
  // "\(^o^)/" and "¯\_(ツ)_/¯" have two arms, and "\\server" two strokes. What stands between "\(" and "\)" is a formula.
  escape: source => (/^\\(?:\\[A-Za-z\d]|_\(|\((?!.{0,99}\\\)))/.test(source) ? undefined : false),
  // In "**结论：**低潮" Markdown wants a blank behind the stars. In "（____）" something is to be filled in.
  emStrong(source, _masked, before = "") {
    GAP_OR_FACE.lastIndex = before.length;
    const [gap] = GAP_OR_FACE.exec(before + source) ?? [];
    if (gap) return asText(gap);
    if (NO_EMPHASIS.test(before + source.slice(0, 2))) return undefined;
    // The second star of "src/**/*.ts" begins nothing.
    const [raw, stars, text = ""] = (before !== "*" && /^(\*\*?)(?!\s)([^*`\n]+)(?<!\s)\1(?!\*)/.exec(source)) || [];
    const type = stars === "*" ? "em" : "strong";
    return raw ? { type, raw, text, tokens: this.lexer.inlineTokens(text) } : false;
  },
};

/** The same for reports, in which stars multiply, and a line parts one paragraph from the next. */
export const reportRules: typeof markdownRules = {
  ...markdownRules,
  // "原价~~200~~180 元".
  del: source => (source.startsWith("~~") ? false : undefined),
  // "人数*单价*12" would lose its stars. In a story, "好呀*挥手*我走了" is something that somebody does.
  emStrong(source, masked, before = "") {
    if (/^[\p{L}\d)）]\*(?!\*)/u.test(before + source.slice(0, 2))) return undefined;
    return markdownRules.emStrong?.call(this, source, masked, before);
  },
  // With "---" right below it, Markdown would take a whole paragraph for a heading.
  lheading: source => (/^.*\n *=/.test(source) ? false : undefined),
};

/** Clauses 2, 5 and 7 keep their numbers. Markdown counts on from the first, as it must where all have the same. */
export function numbersOf({ items }: Tokens.List): number[] {
  const written = items.map(({ raw }) => Number.parseInt(raw, 10));
  const [first = 1] = written;
  return written.every(one => one === first) ? written.map((_, at) => first + at) : written;
}

/** Whichever rule is asked may find that there is nothing in it but signs. */
export const asText = (raw: string) => ({ type: "text", raw, text: raw, escaped: false }) as never;

/** Its path may hold Chinese letters, but none of the marks. */
const WEB_ADDRESS = /^(?:https?:\/\/|www\.)[\w.-]+(?:[/?#:][^\s<\u3000-\u303f\uff01-\uff65“”‘’…—]*)?/i;

/** Or a name of code: "__init__.py". */
const GAP_OR_FACE = new RegExp(
  String.raw`_{3,}|__[a-z]+__|${hidingStars}|\*${faceBetweenStars}|_\([^()\p{sc=Han}\p{sc=Latin}]{1,8}\)_`,
  "uy",
);

/** It belongs to a face. */
const NO_EMPHASIS = new RegExp(`^${beforeFaceMark}[*_]${behindFaceMark}`, "u");

/** Of the longest row. */
const cellsIn = (table: string): number =>
  Math.max(
    ...table.split("\n").map(
      row =>
        row
          .trim()
          .replace(/^\||(?<!\\)\|$/g, "")
          .split(/(?<!\\)\|/).length,
    ),
  );
