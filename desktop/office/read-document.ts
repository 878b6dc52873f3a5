import { isOn, type Lettering, letteringOf, markStruck } from "./lettering";
import { readParts } from "./office-archive";
import { JOINED_ABOVE, readDrawings, readDrawn, takeDrawing } from "./read-drawings";
import { readTargets, readXml } from "./read-xml";
import { type ListPlace, paragraphNumbers, readPlace } from "./word-numbers";
import { createSigns } from "./word-signs";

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
 * and what was deleted, moved away or looked otherwise while changes were recorded is past.
 */
const UNREAD = ["mc:Fallback", "w:rt", "w:tabs", "w:del", "w:moveFrom", "w:pPrChange", "w:rPrChange"];

/** To notes and remarks. */
const REFERENCES = new Set(["w:footnoteReference", "w:endnoteReference", "w:commentReference"]);

/** Editors on the web put a whole page into the file, and leave it to Word to read it. */
const EMBEDDED_PAGE = "这个 Word 文件的正文是嵌入的网页。请用 Word 打开它，另存后重试。";

interface Paragraph {
  text: string;
  /** Of a heading, from 1. */
  level: number;
  /** Its end was deleted or moved away while changes were recorded, and its number with it. */
  isOpenEnded?: boolean;
}

/**
 * A paragraph a line, with the number that it has in a list, or a row of a table. What stands in a text box follows the
 * paragraph that holds it, and a note or remark where it is referred to. With `marksHeadings`, a heading begins with number
 * signs for its level, as in Markdown, and notes, remarks and what stands on every page are left out.
 */
export async function readDocument(bytes: Buffer, marksHeadings = false): Promise<string> {
  const parts = await readParts(
    bytes,
    marksHeadings
      ? /^word\/(?:document\d*|styles|numbering)\.xml$/
      : /^word\/(?:(?:document|styles|numbering|footnotes|endnotes|comments|commentsExtended|header|footer)\d*\.xml|_rels\/document\d*\.xml\.rels)$/,
  );
  const levels = marksHeadings ? await readHeadingStyles(parts.get("word/styles.xml")) : new Map<string, number>();
  const numberOf = await paragraphNumbers(parts);
  const [name = "", body] = [...parts].find(([part]) => DOCUMENT.test(part)) ?? [];
  const drawings = await readDrawings(marksHeadings ? new Map() : await readDrawn(bytes), name);
  const notes = await readNotes(parts);
  const members = await readTargets(parts, name);
  /** What stands at the head and foot of pages, such as the number of a contract. */
  const margins = new Set<string>();
  /** The same for a section's first page, which templates also have where that is like the others. */
  const firsts = new Map<string, string>();
  const signs = createSigns();
  const paragraphs: Paragraph[] = [];
  const open: Paragraph[] = [];
  /** The next paragraph continues it. */
  let joined: Paragraph | undefined;
  /** While the look of a paragraph is read, which stands before its words. */
  let place: ListPlace | undefined;
  /** Of the open tables. */
  const rows: Row[] = [];
  const write = (text: string) => {
    const paragraph = open.at(-1);
    if (paragraph) paragraph.text += text;
  };
  await readXml(body, {
    skip: UNREAD,
    styles: await readLetterings(parts.get("word/styles.xml")),
    open({ name, attributes }) {
      const value = attributes["w:val"];
      const paragraph = open.at(-1);
      const row = rows.at(-1);
      const cell = row?.cells.at(-1);
      for (const text of takeDrawing(drawings, attributes)) paragraphs.push({ text, level: 0 });
      write(signs.open(name, attributes));
      if (name === "w:p") {
        const next = joined ?? { text: "", level: 0 };
        if (!joined) paragraphs.push(next);
        joined = undefined;
        open.push(Object.assign(next, { level: 0, isOpenEnded: false }));
      } else if (name === "w:pPr") place = {};
      else if (name === "w:headerReference" || name === "w:footerReference") {
        // All sections but the last stand among the looks of a paragraph.
        const margin = notes.get(members.get(attributes["r:id"] ?? "") ?? "") ?? "";
        if (attributes["w:type"] === "first") firsts.set(name, margin);
        else if (attributes["w:type"] === "default") margins.add(margin);
      } else if (name === "w:altChunk") throw new Error(EMBEDDED_PAGE);
      else if (name === "w:titlePg" && isOn(value)) for (const margin of firsts.values()) margins.add(margin);
      else if (place && paragraph) {
        readPlace(place, name, value);
        if (name === "w:del" || name === "w:moveFrom") paragraph.isOpenEnded = true;
      } else if (name === "w:tr") rows.push({ behind: 0, cells: [] });
      else if (name === "w:gridBefore" && row) row.behind = columnsIn(value);
      else if (name === "w:tc") {
        joined = undefined;
        row?.cells.push({ from: paragraphs.length, columns: 1 });
      } else if (name === "w:gridSpan" && cell) cell.columns = columnsIn(value) || 1;
      else if (name === "w:vMerge" && cell) cell.isJoinedAbove = !marksHeadings && value !== "restart";
      else if (REFERENCES.has(name)) {
        const note = name + attributes["w:id"];
        write(notes.get(note) ?? "");
        // Thousands of references might cite one long note.
        notes.delete(note);
      }
    },
    text: (text, name) => (name === "w:t" || name === "m:t") && write(text),
    close(name) {
      write(signs.close(name));
      const paragraph = open.at(-1);
      if (name === "w:pPr" && place && paragraph) {
        paragraph.level = levels.get(place.style ?? "") ?? 0;
        if (!paragraph.isOpenEnded) paragraph.text = numberOf(place).replace(/.$/, "$& ") + paragraph.text;
        place = undefined;
      } else if (name === "w:p") joined = open.pop()?.isOpenEnded ? paragraph : undefined;
      else if (name === "w:tc" || name === "w:txbxContent") joined = undefined;
      else if (name === "w:tr") {
        const row = rows.pop();
        // Every table around a text reads it once more.
        if (row && rows.length <= DEEPEST_TABLE) joinRow(paragraphs, row);
      }
    },
  });
  margins.delete("");
  return markStruck([...paragraphs.map(lineOf), ...margins].join("\n"), marksHeadings ? "" : "~~");
}

const lineOf = ({ text, level }: Paragraph): string =>
  level > 0 && text.trim() && text.length <= LONGEST_HEADING
    ? `${"#".repeat(level)} ${text.replace(/\s+/g, " ").trim()}`
    : text;

interface Row {
  /** How many columns it leaves out before its first cell. */
  behind: number;
  /** Where each begins among the paragraphs, and over how many columns it reaches. */
  cells: { from: number; columns: number; isJoinedAbove?: boolean }[];
}

const columnsIn = (value = ""): number => (/^[1-9]\d?$/.test(value) ? Number(value) : 0);

/**
 * A table's row is one line, or nobody could tell which amount stands under which heading. The rest of long cells follows
 * it.
 */
function joinRow(paragraphs: Paragraph[], { behind, cells }: Row): void {
  // A cell alone is a frame around a text.
  if (cells.length < 2) return;
  const from = cells[0]?.from ?? 0;
  const length = paragraphs.slice(from).reduce((sum, { text }) => sum + text.length + 1, 0);
  if (length > LONGEST_ROW) return;
  const texts = cells.map((cell, at) => {
    const lines = paragraphs.slice(cell.from, cells[at + 1]?.from).flatMap(({ text }) => text.split("\n"));
    const full = lines.map(line => line.replace(/\s+/g, " ").trim()).filter(Boolean);
    const text = cell.isJoinedAbove ? JOINED_ABOVE : full.join(" ");
    return text.length > LONGEST_CELL ? full : [text];
  });
  const row =
    "\t".repeat(behind) + cells.map(({ columns }, at) => texts[at]?.[0] + "\t".repeat(columns - 1)).join("\t");
  paragraphs.length = from;
  for (const text of [row, ...texts.flatMap(([, ...rest]) => rest)]) paragraphs.push({ text, level: 0 });
}

const NOTES = new Map([
  ["w:footnote", "注"],
  ["w:endnote", "注"],
  ["w:comment", "批注"],
  ["w:hdr", "页眉"],
  ["w:ftr", "页脚"],
]);

/** Most feet of pages say nothing else. */
const PAGE_NUMBER = /^（页[眉脚]：[\s\d第共页/|–—-]*）$/;

/** Notes and remarks by the element that refers to them and their id, headers and footers by their member. */
async function readNotes(parts: Map<string, Buffer>): Promise<Map<string, string>> {
  const notes = new Map<string, string>();
  const signs = createSigns();
  let id = "";
  let title = "";
  let text = "";
  /** Paragraphs of remarks that somebody has marked as settled, which Word doesn't show. */
  const settled = new Set<string>();
  await readXml(parts.get("word/commentsExtended.xml"), {
    open: ({ attributes: { "w15:paraId": paragraph, "w15:done": done } }) =>
      paragraph && done === "1" && settled.add(paragraph),
  });
  for (const [part, xml] of parts) {
    if (!/^word\/(?:footnotes|endnotes|comments|header|footer)\d*\.xml$/.test(part)) continue;
    await readXml(xml, {
      skip: UNREAD,
      open({ name, attributes }) {
        const kind = NOTES.get(name);
        if (kind) {
          id = attributes["w:id"] ? `${name}Reference${attributes["w:id"]}` : part;
          title = (attributes["w:author"] ?? "") + kind;
        }
        if (settled.has(attributes["w14:paraId"] ?? "")) id = "settled";
        text += signs.open(name, attributes);
      },
      text(words, name) {
        if (name === "w:t" || name === "m:t") text += words;
      },
      close(name) {
        text += name === "w:p" ? " " : signs.close(name);
        if (!NOTES.has(name)) return;
        const note = `（${title}：${text.replace(/\s+/g, " ").trim()}）`;
        if (text.trim() && !PAGE_NUMBER.test(note)) notes.set(id, note);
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

/** By the id of their style: comparisons of two contracts strike out in one what is no longer in the other. */
async function readLetterings(xml: Buffer | undefined): Promise<Map<string, Lettering>> {
  const letterings = new Map<string, Lettering>();
  let lettering: Lettering = {};
  await readXml(xml, {
    open({ name, attributes }) {
      if (name === "w:style") letterings.set(attributes["w:styleId"] ?? "", (lettering = {}));
      else Object.assign(lettering, letteringOf(name, attributes));
    },
  });
  return letterings;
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
