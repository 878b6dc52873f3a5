import type { MarkedToken, Token } from "marked";
import Presentation from "pptxgenjs";
import { numbersOf } from "../../contract/markdown-rules";
import { FONT, type Span, spansOf, withBlocks, wordsOf } from "./document-text";

/** Each further slide takes the host more time than the one before. */
const MOST_SLIDES = 2000;
const SLIDE_LINES = 8;
/** What a line has room for. It ends within a number or a Latin word only if that is longer than a line. */
const SLIDE_LINE = /(?:[^\n]{1,42}(?!(?<=[\p{sc=Latin}\d.,%])[\p{sc=Latin}\d.,%])|[^\n]{1,42})\n?/gu;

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
    for (const [page, words] of pages.entries()) {
      const slide = deck.addSlide();
      slide.background = { color: "F7FAFA" };
      slide.addText(page ? `${heading}（续）` : heading, {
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
      slide.addText(words, {
        x: 0.7,
        y: 1.65,
        w: 11.9,
        h: 5.2,
        fontFace: FONT,
        fontSize: 20,
        color: "203638",
        valign: "top",
        fit: "shrink",
        tabStops: [2, 4, 6, 8, 10].map(position => ({ position })),
      });
    }
  return (await deck.stream({ compression: true })) as Uint8Array;
}

interface Section {
  heading: string;
  body: string[];
}

/** What stands under each heading. A heading with nothing under it is shown as its own text. */
function sectionsOf(blocks: MarkedToken[], title: string): Section[] {
  const sections: Section[] = [{ heading: title, body: [] }];
  for (const block of blocks)
    if (block.type === "heading" && block.depth <= 3) sections.push({ heading: textOf(wordsOf(block)), body: [] });
    else for (const line of linesOf(block)) if (line.trim()) sections.at(-1)?.body.push(line);
  const last = sections.at(-1);
  for (const section of sections)
    if (section.body.length === 0 && (section === last || section.heading !== title)) section.body = [section.heading];
  return sections.filter(({ body }) => body.length > 0);
}

const textOf = (spans: Span[]): string => spans.map(({ text }) => text).join("");

/** The sign before the tab keeps a cell clear of the next where it nearly reaches it. */
const GAP = "　\t";

function linesOf(token: Token): string[] {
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
        const [first = "", ...rest] = tokens.flatMap(linesOf);
        return [`${task ? (checked ? "☑" : "☐") : number} ${first}`, ...rest.map(line => `　${line}`)];
      });
    }
    case "table":
      return [block.header, ...block.rows].map(cells =>
        cells.map(({ tokens }) => textOf(spansOf(tokens)).replaceAll("\n", " ")).join(GAP),
      );
    default:
      return textOf(wordsOf(block)).split("\n");
  }
}

/** PowerPoint wraps long lines itself, so only their count decides where a slide ends. */
function pagesOf(body: string[]): string[] {
  const lines = body.join("\n").match(SLIDE_LINE) ?? [];
  return Array.from({ length: Math.ceil(lines.length / SLIDE_LINES) }, (_, at) =>
    lines
      .slice(at * SLIDE_LINES, (at + 1) * SLIDE_LINES)
      .join("")
      .trimEnd(),
  );
}
