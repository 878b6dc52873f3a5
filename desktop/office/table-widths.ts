import { type Table, textOf } from "./document-text";

/** What the margins of a cell take; in Chinese signs, as all widths here. */
const MARGIN = 1.5;
const NARROWEST = 6;
/** Amounts, dates and numbers of cards stand in one piece; addresses of pages needn't. */
const LONGEST_PIECE = 12;
/** How much wider bold letters are, as totals have them. */
const BOLD = 1.1;
const SMALLEST = 0.6;

/** How wide a text is. Letters and figures take little more than half of a Chinese sign. */
export function widthOf(text: string): number {
  let width = 0;
  for (const sign of text) width += sign < "\u2e80" && !"—…".includes(sign) ? 0.58 : 1;
  return width;
}

interface Fit {
  /** Of the columns, with their margins; together they fill the line. */
  widths: number[];
  /** How much smaller than usual the letters must be. */
  scale: number;
  /** What a line in each column then has room for. */
  room: number[];
}

/** Sets a table into a line with this room. What is missing is taken from the columns with long cells. */
export function fitTable({ rows }: Table, line: number): Fit {
  const columns = (rows[0] ?? []).map((_, at) => {
    const cells = rows.map(row => textOf(row[at] ?? []));
    const pieces = cells.flatMap(cell => cell.match(/[!-~]+/g) ?? []);
    const size = rows.some(row => row[at]?.some(({ bold }) => bold)) ? BOLD : 1;
    const least = Math.max(1, Math.min(NARROWEST, widest(cells)), Math.min(LONGEST_PIECE, size * widest(pieces)));
    return { least, most: Math.max(least, widest(cells.flatMap(cell => cell.split("\n")))) };
  });
  const margin = Math.min(MARGIN, line / columns.length / 2);
  const inside = line - margin * columns.length;
  const least = sum(columns.map(column => column.least));
  const most = sum(columns.map(column => column.most));
  const scale = Math.max(SMALLEST, Math.min(1, inside / least));
  // As in a browser: each gets what it needs, and the rest goes to those that want more.
  const share = Math.max(0, Math.min(1, (inside / scale - least) / Math.max(1, most - least)));
  const texts = columns.map(column => column.least + (column.most - column.least) * share);
  const widths = texts.map(width => (width / sum(texts)) * inside);
  return { widths: widths.map(width => width + margin), scale, room: widths.map(width => width / scale) };
}

const widest = (texts: string[]): number => texts.reduce((most, text) => Math.max(most, widthOf(text)), 0);

const sum = (widths: number[]): number => widths.reduce((all, one) => all + one, 0);
