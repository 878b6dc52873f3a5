import { type Block, blocksOf, isTable, type Paragraph, type Span, type Table, textOf } from "./document-text";
import { makePackage } from "./office-package";
import { drawSlide, inches, makeDeck, type Shape, type TableFrame, type TableRow } from "./slide-markup";
import { fitTable, widthOf } from "./table-widths";

/** What a line takes of a slide. */
const LINE = inches(0.5);
const SLIDE = 8 * LINE;
/** What its body has room for. The end of a section takes that rather than a slide of its own. */
const FULL_SLIDE = 10 * LINE;
/** What a row of a table takes, and each of its lines. */
const ROW_MARGINS = inches(0.1);
const ROW_LINE = inches(0.3);
/** What they have room for; in Chinese signs. Tables have smaller letters. */
const LINE_SIGNS = 42;
const ROW_SIGNS = 52;
/** What a list or a quotation leaves of it. */
const STEP_SIGNS = 1.3;

/** The office itself reads no longer ones. */
const MOST_SLIDES = 2000;

export async function makePresentation(text: string, title: string): Promise<Uint8Array> {
  const slides = sectionsOf(blocksOf(text), title).flatMap(({ heading, body }) =>
    pagesOf(body).map((shapes, at) => drawSlide(at ? `${heading}（续）` : heading, shapes)),
  );
  if (slides.length > MOST_SLIDES)
    throw new Error(`这份成果会排成 ${slides.length} 页幻灯片，超过 ${MOST_SLIDES} 页，请导出为 DOCX。`);
  return makePackage(makeDeck(slides), title);
}

interface Section {
  heading: string;
  body: Block[];
}

/** What stands under each heading. A heading with nothing under it has a slide of its own. */
function sectionsOf(blocks: Block[], title: string): Section[] {
  const sections: Section[] = [{ heading: title, body: [] }];
  for (const block of blocks)
    if (!isTable(block) && block.level && block.level <= 3)
      sections.push({ heading: textOf(block.words).replaceAll("\n", " "), body: [] });
    else if (isTable(block) || textOf(block.words).trim()) sections.at(-1)?.body.push(block);
  return sections.filter(({ body }, at) => at > 0 || body.length > 0 || sections.length === 1);
}

/** The least that can stand on a slide: a sentence or a row. */
type Piece = Sentence | Row;

interface Sentence {
  /** Its words stand in the pieces. */
  paragraph: Omit<Paragraph, "words">;
  words: Span[];
  /** Whether it begins a line of its own. */
  opens: boolean;
  height: number;
  frame?: undefined;
}

interface Row extends TableRow {
  frame: TableFrame;
}

/** What stands on each slide. A paragraph or table stands on one if it can. */
function pagesOf(blocks: Block[]): Shape[][] {
  let page: Shape[] = [];
  const pages = [page];
  const parts = blocks.map(block => (isTable(block) ? rowsOf(block) : sentencesOf(block)));
  let rest = sum(parts.map(heightOf));
  const makeRoom = (height: number) => {
    const taken = sum(page.map(shape => shape.height));
    if (taken > 0 && taken + height > SLIDE && taken + rest > FULL_SLIDE) pages.push((page = []));
  };
  for (const pieces of parts) {
    const height = heightOf(pieces);
    if (height <= SLIDE) makeRoom(height);
    for (const piece of pieces) {
      makeRoom(piece.height);
      add(piece, page);
      rest -= piece === pieces[0] ? heightOf([piece]) : piece.height;
    }
  }
  return pages;
}

/** A table's with its header. */
const heightOf = (pieces: Piece[]): number =>
  sum(pieces.map(({ height }) => height)) + (pieces[0]?.frame?.header.height ?? 0);

const sum = (heights: number[]): number => heights.reduce((all, one) => all + one, 0);

function add(piece: Piece, page: Shape[]): void {
  const last = page.at(-1);
  if (piece.frame) {
    const { frame, cells, height } = piece;
    const isOpen = last && "frame" in last && last.frame === frame;
    const table = isOpen ? last : { frame, rows: [frame.header], height: frame.header.height };
    if (!isOpen) page.push(table);
    if (cells.length > 0) table.rows.push({ cells, height });
    table.height += height;
  } else {
    const { paragraph, words, opens, height } = piece;
    const text = last && "paragraphs" in last ? last : { paragraphs: [], height: 0 };
    if (text !== last) page.push(text);
    const open = opens ? undefined : text.paragraphs.at(-1);
    if (open) open.words.push(...words);
    else text.paragraphs.push({ ...paragraph, words: [...words] });
    text.height += height;
  }
}

/** Where a slide can end: behind a sentence or a line, and never within a number or a Latin word unless that fills the line. */
const SENTENCE = /(?:[^\n。！？]{1,80}(?!(?<=[!-~])[!-~])|[^\n]{1,80})[。！？”]*\n?|\n/gu;

function sentencesOf({ words, ...paragraph }: Paragraph): Sentence[] {
  const room = LINE_SIGNS - paragraph.depth * STEP_SIGNS;
  const sentences: Sentence[] = [];
  let lines = 0;
  let opens = true;
  for (const { text, ...look } of words)
    for (const sentence of text.match(SENTENCE) ?? []) {
      const before = Math.ceil(lines);
      const line = sentence.replace("\n", "");
      lines += widthOf(sentence) / room;
      sentences.push({
        paragraph: sentences.length > 0 ? { ...paragraph, sign: undefined } : paragraph,
        words: line ? [{ ...look, text: line }] : [],
        opens,
        height: (Math.ceil(lines) - before) * LINE,
      });
      opens = sentence.endsWith("\n");
      if (opens) lines = Math.ceil(lines);
    }
  return sentences;
}

/** Many a cell is exactly as wide as its column. */
const ROUNDING = 0.001;

function rowsOf(table: Table): Row[] {
  const { widths, scale, room } = fitTable(table, ROW_SIGNS);
  const [header = [], ...rows] = table.rows;
  const heightOf = (cells: Span[][]): number =>
    ROW_MARGINS +
    ROW_LINE * cells.reduce((most, words, at) => Math.max(most, linesIn(textOf(words), (room[at] ?? 1) + ROUNDING)), 1);
  const frame = { align: table.align, header: { cells: header, height: heightOf(header) }, widths, scale };
  return (rows.length > 0 ? rows : [[]]).map(cells => ({ frame, cells, height: heightOf(cells) }));
}

const linesIn = (text: string, room: number): number =>
  text.split("\n").reduce((sum, line) => sum + wrappedLines(line, room), 0);

/** What stays in one piece when a line is full: a word or sign, with the marks that close it. */
const PIECE = /(?:[!-~]+|.)[，。、；：！？）》”]* ?/gu;

/** At least as many as a program needs: the row is drawn that high, and nothing depends on a line that it saves. */
function wrappedLines(line: string, room: number): number {
  let lines = 1;
  let taken = 0;
  for (const piece of line.match(PIECE) ?? []) {
    // The blank behind a word can stand beyond the end of the line.
    const width = widthOf(piece.trimEnd());
    if (taken > 0 && taken + width > room) {
      lines++;
      taken = 0;
    }
    // Only what is longer than a line is cut.
    const full = Math.ceil((taken + width) / room) - 1;
    lines += full;
    taken += widthOf(piece) - full * room;
  }
  return lines;
}
