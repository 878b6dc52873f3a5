import { readParts } from "./office-archive";
import { readDrawings, readDrawn, takeDrawing } from "./read-drawings";
import { readXml } from "./read-xml";
import { type ListPlace, paragraphNumbers, readPlace } from "./word-numbers";
import { signBehind, signOf } from "./word-signs";

/** Word on the web puts a number into the name. */
const DOCUMENT = /^word\/document\d*\.xml$/;

/** Whoever styles a whole page as a heading means how it looks. */
const LONGEST_HEADING = 100;

/** What is longer in a table's cell keeps its paragraphs, or nobody could cite one of them. */
const LONGEST_CELL = 200;

/** Forms have tables within tables, but not many. */
const DEEPEST_TABLE = 5;

/** What is longer stays as it is, or a small forged file would hold the windows for seconds. */
const LONGEST_ROW = 100_000;

/**
 * The fallback repeats what the choice beside it shows; a phonetic guide stands over the words; places for tabs are none,
 * and an earlier look is past.
 */
const UNREAD = ["mc:Fallback", "w:rt", "w:tabs", "w:pPrChange", "w:rPrChange"];

interface Paragraph {
  text: string;
  /** Of a heading, from 1. */
  level: number;
  /** Its end was deleted or moved away while changes were recorded, and its number with it. */
  isOpenEnded?: boolean;
}

/**
 * A paragraph a line, with the number that it has in a list, or a row of a table. What stands in a text box follows the
 * paragraph that holds it, and a note where it is referred to. With `marksHeadings`, a heading begins with number signs for
 * its level, as in Markdown, nothing has another number than it was written with, and notes are left out.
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
  /** Nobody would know 100 from 200 in a price that was struck out by hand and written anew behind it. */
  let isStruck = false;
  let isMarked = false;
  const markStruck = (isNext: boolean) => {
    if (isNext !== isMarked) write("~~");
    isMarked = isNext;
  };
  /** Of the open tables. */
  const rows: Cell[][] = [];
  /** How many columns the row leaves out before its first cell. */
  let behind = 0;
  await readXml(body, {
    skip: UNREAD,
    open({ name, attributes }) {
      if (!gone) for (const text of takeDrawing(drawings, attributes)) paragraphs.push({ text, level: 0 });
      write(signOf(name, attributes));
      if (name === "w:p") {
        const paragraph = joined ?? { text: "", level: 0 };
        if (!joined) paragraphs.push(paragraph);
        joined = undefined;
        open.push(Object.assign(paragraph, { level: 0, isOpenEnded: false }));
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
        rows.at(-1)?.push({ from: paragraphs.length, columns: 1, behind });
        behind = 0;
      } else if (name === "w:gridBefore") behind = columnsIn(attributes["w:val"]);
      else if (name === "w:gridSpan")
        Object.assign(rows.at(-1)?.at(-1) ?? {}, { columns: columnsIn(attributes["w:val"]) || 1 });
      else if (!gone && name.endsWith("noteReference")) {
        const note = name + attributes["w:id"];
        write(notes.get(note) ?? "");
        // Thousands of references might cite one long note.
        notes.delete(note);
      } else if (name === "w:default" || name === "w:checked") isTicked = isOn(attributes["w:val"]);
      else if (/^w:d?strike$/.test(name) && !isInLook) isStruck ||= isOn(attributes["w:val"]);
    },
    text(text, name) {
      if (name !== "w:t" && name !== "m:t") return;
      if (!gone) markStruck(isStruck && !marksHeadings);
      write(text);
    },
    close(name) {
      write(signBehind(name));
      if (name === "w:r") isStruck = false;
      if (name === "w:p") {
        markStruck(false);
        const paragraph = open.pop();
        joined = paragraph?.isOpenEnded ? paragraph : undefined;
      }
      if (name === "w:tc" || name === "w:txbxContent") joined = undefined;
      if ((name === "w:del" || name === "w:moveFrom") && !isInLook) gone--;
      if (name === "w:checkBox") {
        write(isTicked ? "☑" : "☐");
        isTicked = false;
      }
      if (name === "w:pPr") {
        isInLook = false;
        const paragraph = open.at(-1);
        if (paragraph && !paragraph.isOpenEnded) paragraph.text = numberOf(place).replace(/.$/, "$& ") + paragraph.text;
      }
      if (name !== "w:tr") return;
      const cells = rows.pop() ?? [];
      // A cell alone is a frame around a text. Every table around a text reads it once more.
      if (cells.length < 2 || rows.length > DEEPEST_TABLE) return;
      const length = paragraphs.slice(cells[0]?.from).reduce((sum, { text }) => sum + text.length + 1, 0);
      if (length > LONGEST_ROW) return;
      for (const text of takeRow(paragraphs, cells)) paragraphs.push({ text, level: 0 });
    },
  });
  return paragraphs.map(lineOf).join("\n");
}

const isOn = (value = ""): boolean => !/^(?:0|false|off)$/.test(value);

const lineOf = ({ text, level }: Paragraph): string =>
  level > 0 && text.trim() && text.length <= LONGEST_HEADING
    ? `${"#".repeat(level)} ${text.replace(/\s+/g, " ").trim()}`
    : text;

interface Cell {
  /** Its first paragraph. */
  from: number;
  /** Over how many it reaches. */
  columns: number;
  /** How many its row leaves out before it. */
  behind: number;
}

const columnsIn = (value = ""): number => (/^[1-9]\d?$/.test(value) ? Number(value) : 0);

/**
 * A table's row is one line, or nobody could tell which amount stands under which heading. The rest of long cells follows
 * it.
 */
function takeRow(paragraphs: Paragraph[], cells: Cell[]): string[] {
  const texts = cells.map(({ from }, at) => {
    const lines = paragraphs.slice(from, cells[at + 1]?.from).flatMap(({ text }) => text.split("\n"));
    const full = lines.map(line => line.replace(/\s+/g, " ").trim()).filter(Boolean);
    const text = full.join(" ");
    return text.length > LONGEST_CELL ? full : [text];
  });
  paragraphs.length = cells[0]?.from ?? 0;
  const row = cells
    .map(({ columns, behind }, at) => "\t".repeat(behind) + texts[at]?.[0] + "\t".repeat(columns - 1))
    .join("\t");
  return [row, ...texts.flatMap(([, ...rest]) => rest)];
}

const NOTE = /^w:(?:foot|end)note$/;

/** The text of footnotes and endnotes, by the element that refers to them and their id. */
async function readNotes(parts: Map<string, Buffer>): Promise<Map<string, string>> {
  const notes = new Map<string, string>();
  let id = "";
  let text = "";
  for (const [part, xml] of parts) {
    if (!/^word\/(?:foot|end)notes/.test(part)) continue;
    await readXml(xml, {
      skip: [...UNREAD, "w:del", "w:moveFrom"],
      open({ name, attributes }) {
        if (NOTE.test(name)) id = `${name}Reference${attributes["w:id"]}`;
        text += signOf(name, attributes);
      },
      text(words, name) {
        if (name === "w:t" || name === "m:t") text += words;
      },
      close(name) {
        text += name === "w:p" ? " " : signBehind(name);
        if (!NOTE.test(name)) return;
        if (text.trim()) notes.set(id, `（注：${text.replace(/\s+/g, " ").trim()}）`);
        text = "";
      },
    });
  }
  return notes;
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
