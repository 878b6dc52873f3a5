import {
  BorderStyle,
  Document,
  HeadingLevel,
  type ILevelsOptions,
  type IParagraphOptions,
  LevelFormat,
  Packer,
  Paragraph,
  Tab,
  Table,
  TableCell,
  TableRow,
  TextRun,
  uniqueId,
  WidthType,
} from "docx";
import type { MarkedToken, Token, Tokens } from "marked";
import { numbersOf } from "../../contract/markdown-rules";
import { FONT, type Span, spansOf, withBlocks, wordsOf } from "./document-text";

/** By which a list or a quotation moves in; in twentieths of a point, as all lengths here. */
const STEP = 400;
const MOST_STEPS = 10;

export function makeWordDocument(text: string, title: string): Promise<Uint8Array> {
  const children = withBlocks(text, tokens => blocks(tokens, { depth: 0 }));
  // In half points.
  const styles = { default: { document: { run: { font: FONT, size: 22 } } } };
  return Packer.toBuffer(new Document({ title, styles, defaultTabStop: 4 * STEP, sections: [{ children }] }));
}

interface Place {
  /** How many lists and quotations are around it. */
  depth: number;
  isQuoted?: boolean;
  /** What the first paragraph of a list's item begins with: its number or sign, or its check box. */
  numbering?: IParagraphOptions["numbering"];
  box?: string;
}

const blocks = (tokens: Token[], place: Place): (Paragraph | Table)[] =>
  tokens.flatMap(token => block(token as MarkedToken, place));

function block(token: MarkedToken, place: Place): Paragraph | (Paragraph | Table)[] {
  switch (token.type) {
    case "space":
      return [];
    case "heading":
      return heading(token, place);
    case "hr":
      return paragraph([], place, { thematicBreak: true });
    case "blockquote":
      return blocks(token.tokens, { depth: place.depth + 1, isQuoted: true });
    case "list":
      return list(token, place);
    case "table":
      // Word would join it to a table that follows.
      return [table(token), new Paragraph({})];
    default:
      return paragraph(wordsOf(token), place);
  }
}

const levels = [HeadingLevel.HEADING_1, HeadingLevel.HEADING_2, HeadingLevel.HEADING_3];

function heading(token: Tokens.Heading, place: Place): Paragraph {
  const level = levels[token.depth - 1];
  const words = wordsOf(token, level ? {} : { bold: true });
  return paragraph(words, place, { heading: level, keepNext: true, spacing: { before: 240, after: 120 } });
}

function list(token: Tokens.List, { depth, isQuoted }: Place): (Paragraph | Table)[] {
  const inside = { depth: depth + 1, isQuoted };
  const numbers = numbersOf(token);
  let reference: { reference: string; levels: ILevelsOptions[] } = {
    reference: "signs",
    levels: [{ level: 0, format: LevelFormat.BULLET, text: "•" }],
  };
  return token.items.flatMap(({ task, checked, tokens }, at) => {
    const start = numbers[at];
    // Word counts on by itself.
    if (token.ordered && (at === 0 || start !== Number(numbers[at - 1]) + 1))
      reference = { reference: uniqueId(), levels: [{ level: 0, format: LevelFormat.DECIMAL, text: "%1.", start }] };
    const first = { ...inside, ...(task ? { box: checked ? "☑" : "☐" } : { numbering: { reference, level: 0 } }) };
    const rest = tokens.filter(({ type }) => type !== "checkbox" && type !== "space");
    const hasWords = ["text", "paragraph", "heading"].includes(rest[0]?.type ?? "");
    return [hasWords ? blocks(rest.splice(0, 1), first) : paragraph([], first), blocks(rest, inside)].flat();
  });
}

function table({ header, rows }: Tokens.Table): Table {
  const row = (cells: Tokens.TableCell[], isHeader?: true) =>
    new TableRow({
      tableHeader: isHeader,
      children: cells.map(({ tokens, align }) => {
        const children = spansOf(tokens, { bold: isHeader }).flatMap(runs);
        return new TableCell({ children: [new Paragraph({ alignment: align ?? undefined, children })] });
      }),
    });
  return new Table({
    width: { size: 100, type: WidthType.PERCENTAGE },
    rows: [row(header, true), ...rows.map(cells => row(cells))],
  });
}

function paragraph(words: Span[], { depth, isQuoted, numbering, box }: Place, options?: IParagraphOptions): Paragraph {
  return new Paragraph({
    spacing: { after: 120 },
    indent: depth ? { left: Math.min(depth, MOST_STEPS) * STEP, hanging: numbering || box ? STEP : 0 } : undefined,
    border: isQuoted ? { left: { style: BorderStyle.SINGLE, size: 12, color: "BFBFBF", space: 8 } } : undefined,
    numbering,
    children: (box ? [{ text: `${box}\t` }, ...words] : words).flatMap(runs),
    ...options,
  });
}

/** Word takes line breaks and tabs within a text for blanks. */
const runs = ({ text, isCode, ...look }: Span): TextRun[] =>
  text.split("\n").map(
    (line, at) =>
      new TextRun({
        ...look,
        font: isCode ? { ascii: "Consolas", hAnsi: "Consolas", eastAsia: FONT } : undefined,
        break: at && 1,
        children: line.split(/(\t)/).map(piece => (piece === "\t" ? new Tab() : piece)),
      }),
  );
