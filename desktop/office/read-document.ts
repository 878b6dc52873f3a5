import { readParts } from "./office-archive";
import { readDrawings, readDrawn, takeDrawing } from "./read-drawings";
import { readXml } from "./read-xml";
import { type ListPlace, paragraphNumbers, readPlace } from "./word-numbers";

/** Word on the web puts a number into the name. */
const DOCUMENT = /^word\/document\d*\.xml$/;

/** Whoever styles a whole page as a heading means how it looks. */
const LONGEST_HEADING = 100;

/** What is longer in a table's cell keeps its paragraphs, or nobody could cite one of them. */
const LONGEST_CELL = 200;

/** Forms have tables within tables, but not many. */
const DEEPEST_TABLE = 5;

interface Paragraph {
  text: string;
  /** Of a heading, from 1. */
  level: number;
  /** Its end was deleted or moved away while changes were recorded, and its number with it. */
  isOpenEnded?: boolean;
}

/**
 * A paragraph a line, with the number that it has in a list, or a row of a table. What stands in a text box follows the
 * paragraph that holds it. With `marksHeadings`, a heading begins with number signs for its level, as in Markdown, and
 * nothing has another number than it was written with.
 */
export async function readDocument(bytes: Buffer, marksHeadings = false): Promise<string> {
  const parts = await readParts(
    bytes,
    marksHeadings
      ? /^word\/(?:document\d*|styles)\.xml$/
      : /^word\/(?:document\d*|styles|numbering|footnotes\d*|endnotes\d*)\.xml$/,
  );
  const levels = marksHeadings ? await readHeadingStyles(parts.get("word/styles.xml")) : new Map<string, number>();
  const numberOf = await paragraphNumbers(parts);
  const [name = "", body] = [...parts].find(([part]) => DOCUMENT.test(part)) ?? [];
  const drawings = await readDrawings(marksHeadings ? new Map() : await readDrawn(bytes), name);
  const notes = await readNotes(parts);
  let place: ListPlace = {};
  /** Of the box in a form that is read. */
  let isTicked = false;
  const paragraphs: Paragraph[] = [];
  const open: Paragraph[] = [];
  /** The next paragraph continues it. */
  let joined: Paragraph | undefined;
  let isInLook = false;
  /** How many deletions and moves, recorded as changes, are around what is read. */
  let gone = 0;
  const write = (text: string) => {
    const paragraph = open.at(-1);
    if (paragraph && !gone) paragraph.text += text;
  };
  /** The cells of the open rows of tables: where they begin, and over how many columns they reach. */
  const rows: { from: number; columns: number }[][] = [];
  const takeCell = (from: number): string[] => {
    const lines = paragraphs.splice(from).flatMap(({ text }) => text.split("\n"));
    const full = lines.map(line => line.replace(/\s+/g, " ").trim()).filter(Boolean);
    const text = full.join(" ");
    return text.length > LONGEST_CELL ? full : [text];
  };
  await readXml(body, {
    // The fallback repeats what the choice beside it shows; a phonetic guide stands over the words; places for tabs are
    // none, and an earlier look of a paragraph is past.
    skip: ["mc:Fallback", "w:rt", "w:tabs", "w:pPrChange"],
    open({ name, attributes }) {
      for (const text of takeDrawing(drawings, attributes)) paragraphs.push({ text, level: 0 });
      write(FORMULA_PARTS.get(name) ?? "");
      if (name === "w:p") {
        const paragraph = joined ?? { text: "", level: 0 };
        if (!joined) paragraphs.push(paragraph);
        joined = undefined;
        open.push(Object.assign(paragraph, { isOpenEnded: false }));
      } else if (name === "w:pPr") {
        place = {};
        isInLook = true;
      } else if (name === "w:del" || name === "w:moveFrom") {
        if (isInLook) Object.assign(open.at(-1) ?? {}, { isOpenEnded: true });
        else gone++;
      } else if (name === "w:pStyle") {
        place.style = attributes["w:val"] ?? "";
        Object.assign(open.at(-1) ?? {}, { level: levels.get(place.style) ?? 0 });
      } else if (name === "w:numId" || name === "w:ilvl") readPlace(place, name, attributes["w:val"]);
      else if (name === "w:tr") rows.push([]);
      else if (name === "w:tc") {
        joined = undefined;
        rows.at(-1)?.push({ from: paragraphs.length, columns: 1 });
      } else if (name === "w:gridSpan" && /^[1-9]\d?$/.test(attributes["w:val"] ?? ""))
        Object.assign(rows.at(-1)?.at(-1) ?? {}, { columns: Number(attributes["w:val"]) });
      else if (name === "w:tab") write("\t");
      else if (name === "w:br" || name === "w:cr") write("\n");
      else if (!gone && notes.has(name + attributes["w:id"])) {
        write(`（注：${notes.get(name + attributes["w:id"])}）`);
        notes.delete(name + attributes["w:id"]);
      } else if (name === "w:noBreakHyphen") write("-");
      else if (name === "m:chr") write(/\p{Sm}/u.exec(attributes["m:val"] ?? "")?.[0] ?? "");
      else if (name === "w:sym") write(symbolOf(attributes["w:font"], attributes["w:char"]));
      else if (name === "w:default" || name === "w:checked")
        isTicked = !/^(?:0|false|off)$/.test(attributes["w:val"] ?? "");
    },
    text: (text, name) => (name === "w:t" || name === "m:t") && write(text),
    close(name) {
      if (FORMULA_PARTS.has(name)) write(")");
      // Equations one below the other would run together.
      if (name === "m:e") write(" ");
      if (name === "w:p") {
        const paragraph = open.pop();
        joined = paragraph?.isOpenEnded ? paragraph : undefined;
      }
      if (name === "w:tc" || name === "w:txbxContent") joined = undefined;
      if ((name === "w:del" || name === "w:moveFrom") && !isInLook) gone--;
      if (name === "w:checkBox") write(isTicked ? "☑" : "☐");
      if (name === "w:pPr") {
        isInLook = false;
        const paragraph = open.at(-1);
        if (paragraph && !paragraph.isOpenEnded) paragraph.text = numberOf(place).replace(/.$/, "$& ") + paragraph.text;
      }
      if (name !== "w:tr") return;
      const cells = rows.pop() ?? [];
      // A cell alone is a frame around a text. Every table around a text reads it once more.
      if (cells.length < 2 || rows.length > DEEPEST_TABLE) return;
      // A table's row is one line, or nobody could tell which amount stands under which heading. The rest of long cells
      // follows it.
      const texts = cells
        .toReversed()
        .map(({ from }) => takeCell(from))
        .reverse();
      const row = texts.map(([first], at) => first + "\t".repeat((cells[at]?.columns ?? 1) - 1)).join("\t");
      for (const text of [row, ...texts.flatMap(([, ...rest]) => rest)]) paragraphs.push({ text, level: 0 });
    },
  });
  return paragraphs
    .map(({ text, level }) =>
      level > 0 && text.trim() && text.length <= LONGEST_HEADING
        ? `${"#".repeat(level)} ${text.replace(/\s+/g, " ").trim()}`
        : text,
    )
    .join("\n");
}

/** The text of footnotes and endnotes, by the element that cites them and their id. */
async function readNotes(parts: Map<string, Buffer>): Promise<Map<string, string>> {
  const notes = new Map<string, string>();
  for (const [part, xml] of parts) {
    if (!/^word\/(?:foot|end)notes/.test(part)) continue;
    let id = "";
    let text = "";
    await readXml(xml, {
      skip: ["mc:Fallback", "w:moveFrom"],
      open({ name, attributes }) {
        if (/^w:(?:foot|end)note$/.test(name)) {
          text = "";
          id = `${name}Reference${attributes["w:id"]}`;
        }
      },
      text(words, name) {
        if (name === "w:t") text += words;
      },
      close(name) {
        if (/^w:(?:foot|end)note$/.test(name) && text.trim()) notes.set(id, text.trim());
        else if (name === "w:p") text += " ";
      },
    });
  }
  return notes;
}

/** What stands before a part of a formula that is written in one line: (a+b)/(2), x ^(2). */
const FORMULA_PARTS = new Map([
  ["m:num", "("],
  ["m:den", "/("],
  ["m:sup", "^("],
  ["m:sub", "_("],
  ["m:rad", "√("],
  ["m:d", "("],
]);

/** Signs that Word keeps as places in a typeface, without which a figure or an answer would be another. */
const SYMBOLS = new Map([
  ["Symbol", "2D− 44Δ 57Ω 61α 62β 6Dμ 70π A2′ A3≤ A5∞ AE→ B0° B1± B2″ B3≥ B4× B8÷ B9≠ BB≈ D6√ D7⋅"],
  ["Wingdings", "6F□ 71□ 72□ 78☒ A8□ DF← E0→ E8→ FB✗ FC✓ FD☒ FE☑"],
  ["Wingdings 2", "4F✗ 50✓ 51☒ 52☑ 53☒ 54☒ A3□"],
]);

function symbolOf(font = "", place = ""): string {
  const code = place.slice(-2).toUpperCase();
  const sign = SYMBOLS.get(font)
    ?.split(" ")
    .find(symbol => symbol.startsWith(code));
  return sign?.slice(2) ?? "";
}

/** Whether a Word document has footnotes or endnotes. They aren't read where headings are marked. */
export async function hasNotes(bytes: Buffer): Promise<boolean> {
  const parts = await readParts(bytes, DOCUMENT);
  return [...parts.values()].some(xml => /<w:(?:foot|end)noteReference\b/.test(xml.toString()));
}

/** The levels of headings, by the id of their style: programs of every language name them alike. */
async function readHeadingStyles(xml: Buffer | undefined): Promise<Map<string, number>> {
  const levels = new Map<string, number>();
  let style = "";
  await readXml(xml, {
    open({ name, attributes }) {
      if (name === "w:style") style = attributes["w:styleId"] ?? "";
      const [, level] = (name === "w:name" && /^heading ([1-6])$/i.exec(attributes["w:val"] ?? "")) || [];
      if (level) levels.set(style, Number(level));
    },
  });
  return levels;
}
