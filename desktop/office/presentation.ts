import type { MarkedToken, Token, Tokens } from "marked";
import Presentation from "pptxgenjs";
import { numbersOf } from "../../contract/markdown-rules";
import { FONT, spansOf, textOf, withBlocks, wordsOf } from "./document-text";

/** Each further slide takes the host more time than the one before. */
const MOST_SLIDES = 2000;
const SLIDE_LINES = 8;
/** What a line has room for. It ends within a number or a Latin word only if that is longer than a line. */
const SLIDE_LINE = /(?:[^\n]{1,42}(?!(?<=[\p{sc=Latin}\d.,%])[\p{sc=Latin}\d.,%])|[^\n]{1,42})\n?/gu;
const LINE_SIGNS = 42;
/** What a cell's margins take of a line; in signs. */
const GAP = 1;

const place = { x: 0.7, y: 1.65, w: 11.9, fontFace: FONT, fontSize: 20, color: "203638" };

export async function makePresentation(text: string, title: string): Promise<Uint8Array> {
  const deck = new Presentation();
  deck.layout = "LAYOUT_WIDE";
  deck.title = title;
  deck.author = "澜庭办公";
  const sections = withBlocks(text, blocks => sectionsOf(blocks, title)).map(({ heading, body }) => ({
    heading,
    pages: pagesOf(body),
  }));
  const count = sections.reduce((sum, { pages }) => sum + pages.length, 0);
  if (count > MOST_SLIDES) throw new Error(`这份成果会排成 ${count} 页幻灯片，超过 ${MOST_SLIDES} 页，请导出为 DOCX。`);
  for (const { heading, pages } of sections)
    for (const [at, page] of pages.entries()) {
      const slide = deck.addSlide();
      slide.background = { color: "F7FAFA" };
      slide.addText(at ? `${heading}（续）` : heading, {
        x: 0.65,
        y: 0.4,
        w: 12,
        h: 1.1,
        fontFace: FONT,
        fontSize: 27,
        bold: true,
        color: "184E53",
        fit: "shrink",
      });
      if (typeof page === "string") slide.addText(page, { ...place, h: 5.2, valign: "top", fit: "shrink" });
      else addTable(slide, page);
    }
  return (await deck.stream({ compression: true })) as Uint8Array;
}

function addTable(slide: Presentation.Slide, { align, widths, rows, lines }: TablePage): void {
  const cells = rows.map((row, number) =>
    row.map((text, at) => ({ text, options: { align: align[at] ?? undefined, bold: number === 0 } })),
  );
  slide.addTable(cells, {
    ...place,
    colW: widths.map(width => width * place.w),
    // PowerPoint shrinks no table, and a single row can be longer than a slide.
    fontSize: place.fontSize * Math.min(1, Math.sqrt(SLIDE_LINES / lines)),
    border: { type: "solid", pt: 0.75, color: "B9C9CA" },
  });
}

interface Section {
  heading: string;
  body: Line[];
}

/** A table stands among the lines as a whole. */
type Line = string | Tokens.Table;

interface TablePage {
  align: Tokens.Table["align"];
  /** Of the columns; together 1. */
  widths: number[];
  /** The header is the first. */
  rows: string[][];
  /** Without the header's. */
  lines: number;
}

/** What stands under each heading. A heading with nothing under it is shown as its own text. */
function sectionsOf(blocks: MarkedToken[], title: string): Section[] {
  const sections: Section[] = [{ heading: title, body: [] }];
  for (const block of blocks)
    if (block.type === "heading" && block.depth <= 3) sections.push({ heading: textOf(wordsOf(block)), body: [] });
    else
      for (const line of linesOf(block)) if (typeof line !== "string" || line.trim()) sections.at(-1)?.body.push(line);
  const last = sections.at(-1);
  for (const section of sections)
    if (section.body.length === 0 && (section === last || section.heading !== title)) section.body = [section.heading];
  return sections.filter(({ body }) => body.length > 0);
}

function linesOf(token: Token): Line[] {
  const block = token as MarkedToken;
  switch (block.type) {
    case "space":
    case "hr":
    case "checkbox":
      return [];
    case "blockquote":
      return block.tokens.flatMap(linesOf);
    case "list": {
      const numbers = numbersOf(block);
      return block.items.flatMap(({ task, checked, tokens }, at) => {
        const number = block.ordered ? `${numbers[at]}.` : "•";
        const lines = tokens.flatMap(linesOf);
        const first = typeof lines[0] === "string" ? lines.shift() : "";
        return [
          `${task ? (checked ? "☑" : "☐") : number} ${first}`,
          ...lines.map(line => (typeof line === "string" ? `　${line}` : line)),
        ];
      });
    }
    case "table":
      return [block];
    default:
      return textOf(wordsOf(block)).split("\n");
  }
}

function pagesOf(body: Line[]): (string | TablePage)[] {
  const parts: (string[] | Tokens.Table)[] = [];
  for (const line of body) {
    const last = parts.at(-1);
    if (typeof line !== "string") parts.push(line);
    else if (Array.isArray(last)) last.push(line);
    else parts.push([line]);
  }
  return parts.flatMap<string | TablePage>(part => (Array.isArray(part) ? textPages(part) : tablePages(part)));
}

/** PowerPoint wraps long lines itself, so only their count decides where a slide ends. */
function textPages(text: string[]): string[] {
  const lines = text.join("\n").match(SLIDE_LINE) ?? [];
  return Array.from({ length: Math.ceil(lines.length / SLIDE_LINES) }, (_, at) =>
    lines
      .slice(at * SLIDE_LINES, (at + 1) * SLIDE_LINES)
      .join("")
      .trimEnd(),
  );
}

/** As many rows a slide as it has lines, and fewer where their cells wrap. */
function tablePages({ align, header, rows }: Tokens.Table): TablePage[] {
  const [first = [], ...rest] = [header, ...rows].map(cells => cells.map(({ tokens }) => textOf(spansOf(tokens))));
  const widths = widthsOf([first, ...rest]);
  const begin = (): TablePage => ({ align, widths, rows: [first], lines: 0 });
  let page = begin();
  const pages = [page];
  for (const row of rest) {
    const lines = Math.max(1, ...row.map((cell, at) => linesIn(cell, widths[at] ?? 1)));
    if (page.lines > 0 && page.lines + lines > SLIDE_LINES) {
      page = begin();
      pages.push(page);
    }
    page.rows.push(row);
    page.lines += lines;
  }
  return pages;
}

/** A column is as wide as its longest cell needs. Those that need more than an even share have what the others leave. */
function widthsOf(rows: string[][]): number[] {
  const [first = []] = rows;
  const share = LINE_SIGNS / first.length;
  const signs = first.map((_, at) => rows.reduce((most, row) => Math.max(most, (row[at]?.length ?? 0) + GAP), GAP));
  const sum = signs.reduce((all, one) => all + Math.min(one, share), 0);
  return signs.map(one => Math.min(one, share) / sum);
}

const linesIn = (cell: string, width: number): number =>
  cell.split("\n").reduce((sum, line) => sum + Math.ceil(line.length / Math.max(1, LINE_SIGNS * width - GAP)), 0);
