import { extname, posix } from "node:path";
import { decodeText, hasWideMark } from "../../contract/text-encoding";
import { LARGEST_TOTAL, readParts } from "./office-archive";
import { readXml } from "./read-xml";
import { column } from "./spreadsheet";
import { type ListPlace, paragraphNumbers, readPlace } from "./word-numbers";

/** Extensions of the files that the office can read. */
export const formats = [
  ..."md txt csv tsv json docx xlsx pptx js mjs cjs jsx ts tsx py go java css html yml yaml".split(" "),
];

const documentReaders: Record<string, (bytes: Buffer) => Promise<string>> = {
  docx: readDocument,
  pptx: readSlides,
  xlsx: readSheets,
};

export const textFormats = formats.filter(format => !Object.hasOwn(documentReaders, format));

/** The extension by which a file's reader is chosen. */
export const formatOf = (path: string): string => extname(path).slice(1).toLowerCase();

/** The text of a file, as the office cites it line by line. */
export async function extract(bytes: Buffer, path: string): Promise<string> {
  const format = formatOf(path);
  if (!formats.includes(format)) throw new Error("不支持此文件格式");
  return documentReaders[format]?.(bytes) ?? readPlainText(bytes);
}

function readPlainText(bytes: Buffer): string {
  if (!hasWideMark(bytes) && bytes.includes(0)) throw new Error("检测到二进制内容，请选择文本或 Office 文件");
  return decodeText(bytes);
}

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

async function readSlides(bytes: Buffer): Promise<string> {
  const slides = inNaturalOrder(await readParts(bytes, /^ppt\/slides\/slide\d+\.xml$/));
  const drawn = await readDrawn(bytes);
  const pages: string[] = [];
  for (const [name, xml] of slides)
    pages.push([`第 ${numberIn(name)} 页`, ...(await readShapes(xml, await readDrawings(drawn, name)))].join("\n"));
  return pages.join("\n");
}

/** The paragraphs of a slide or diagram. */
async function readShapes(xml: Buffer, drawings = new Map<string, string[]>()): Promise<string[]> {
  /** A paragraph is cut into runs wherever its typeface changes, as between Chinese and figures. */
  const paragraphs: string[] = [];
  const write = (text: string) => paragraphs.push((paragraphs.pop() ?? "") + text);
  // A table's row is one line. Left out, an empty cell would put the amounts behind it under other headings.
  const join = (from: number, sign: string) => paragraphs.push(paragraphs.splice(from).join(sign));
  let row = 0;
  let cell = 0;
  await readXml(xml, {
    skip: ["mc:Fallback"],
    open({ name, attributes }) {
      if (name === "a:p") paragraphs.push("");
      else if (name === "a:br") write(" ");
      else if (name === "a:tr") row = paragraphs.length;
      else if (name === "a:tc") cell = paragraphs.length;
      else for (const text of takeDrawing(drawings, attributes)) paragraphs.push(text);
    },
    text: (text, name) => name === "a:t" && write(text),
    close(name) {
      if (name === "a:tc") join(cell, " ");
      else if (name === "a:tr") join(row, "\t");
    },
  });
  return paragraphs.filter(text => text.trim());
}

/** The members with charts and diagrams. Where one can't be read, a file is read without them. */
const readDrawn = (bytes: Buffer): Promise<Map<string, Buffer>> =>
  readParts(
    bytes,
    /^(?:ppt|word)\/(?:(?:slides\/)?_rels\/(?:slide|document)\d*\.xml\.rels|charts\/chart\d*\.xml|diagrams\/data\d*\.xml)$/,
  ).catch(() => new Map());

/** What the charts and diagrams say that a slide or document shows, by their ids in it. */
async function readDrawings(drawn: Map<string, Buffer>, owner: string): Promise<Map<string, string[]>> {
  const drawings = new Map<string, string[]>();
  for (const [id, member] of await readTargets(drawn, owner)) {
    const xml = drawn.get(member);
    if (!xml || member.includes("/_rels/")) continue;
    drawings.set(id, member.includes("/charts/") ? await readChart(xml) : await readShapes(xml));
    // Thousands of ids may mean the same large one.
    drawn.delete(member);
  }
  return drawings;
}

function takeDrawing(drawings: Map<string, string[]>, attributes: Record<string, string>): string[] {
  const id = attributes["r:id"] ?? attributes["r:dm"] ?? "";
  const texts = drawings.get(id) ?? [];
  drawings.delete(id);
  return texts;
}

const CHART_PARTS = new Map([
  ["c:tx", "title"],
  ["c:cat", "names"],
  ["c:xVal", "names"],
  ["c:val", "figures"],
  ["c:yVal", "figures"],
]);

/** The thousands of points of a curve would leave no room for the text around it. */
const MOST_POINTS = 200;

/** A chart's title, and a line for each series, such as "销售	一季度=8.2	二季度=3.2". */
async function readChart(xml: Buffer): Promise<string[]> {
  let title = "";
  const lines: string[] = [];
  /** What each part of a series says, by its places. */
  let series = new Map<string, Map<string, string>>();
  let part = "";
  let place = "";
  let value = "";
  let format = "";
  let start = 0;
  await readXml(xml, {
    skip: ["mc:Fallback", "c:errBars"],
    open({ name, attributes }) {
      if (name === "c:date1904" && attributes.val !== "0") start = DAY_1904;
      else if (name === "c:ser") series = new Map();
      else if (name === "c:pt") place = attributes.idx ?? "";
      else if (name === "c:v") value = "";
      else if (CHART_PARTS.has(name)) {
        part = CHART_PARTS.get(name) ?? "";
        format = "";
      }
    },
    text(text, name) {
      if (name === "a:t") title += text;
      else if (name === "c:formatCode") format += text;
      else if (name === "c:v") value += text;
    },
    close(name) {
      if (name === "c:v") {
        const points = series.get(part) ?? new Map<string, string>();
        series.set(part, points);
        if (!points.has(place)) points.set(place, clockOf(format)?.(Number(value), start) || value);
      } else if (name === "c:ser") {
        const names = series.get("names");
        const figures = [...(series.get("figures") ?? [])];
        const cells = figures.map(([at, figure]) => `${names?.get(at) ?? Number(at) + 1}=${figure}`);
        if (cells.length <= MOST_POINTS) lines.push([...(series.get("title")?.values() ?? []), ...cells].join("\t"));
      }
    },
  });
  return title ? [title, ...lines] : lines;
}

async function readSheets(bytes: Buffer): Promise<string> {
  const parts = await readParts(
    bytes,
    /^xl\/(?:sharedStrings\.xml|workbook\.xml|_rels\/workbook\.xml\.rels|worksheets\/[^/]+\.xml)$/,
  );
  const shared = await readSharedStrings(parts.get("xl/sharedStrings.xml"));
  const names = await readSheetNames(parts);
  const sheets: string[] = [];
  const room = { left: LARGEST_TOTAL };
  // Where the styles can't be read, dates are the numbers that they are stored as.
  const looks = await readParts(bytes, /^xl\/styles\.xml$/).catch(() => new Map<string, Buffer>());
  const clocks = await readClocks(looks.get("xl/styles.xml"));
  const book = parts.get("xl/workbook.xml")?.toString() ?? "";
  const start = /\bdate1904="(?:1|true)"/.test(book) ? DAY_1904 : 0;
  const isCounted = !/\bfullCalcOnLoad="(?:1|true)"/.test(book);
  const shownAs = (value: string, style: string) => clocks.get(style)?.(Number(value), start) || value;
  for (const [member, xml] of inNaturalOrder(parts)) {
    if (!member.includes("worksheets/")) continue;
    const rows = await readRows(xml, { shared, shownAs, room, isCounted });
    sheets.push([`工作表 ${names.get(member) ?? numberIn(member)}`, ...rows].join("\n"));
  }
  return sheets.join("\n");
}

async function readSharedStrings(xml: Buffer | undefined): Promise<string[]> {
  const strings: string[] = [];
  await readXml(xml, {
    skip: ["rPh"],
    open: ({ name }) => name === "si" && strings.push(""),
    text(text, name) {
      if (name === "t") strings.push((strings.pop() ?? "") + text);
    },
  });
  return strings;
}

/** The members of the archive that another one cites, by their ids in it. */
async function readTargets(parts: Map<string, Buffer>, owner: string): Promise<Map<string, string>> {
  const { dir, base } = posix.parse(owner);
  const members = new Map<string, string>();
  await readXml(parts.get(`${dir}/_rels/${base}.rels`), {
    open({ name, attributes: { Id = "", Target = "" } }) {
      const member = Target.startsWith("/") ? Target.slice(1) : posix.normalize(`${dir}/${Target}`);
      if (name === "Relationship") members.set(Id, member);
    },
  });
  return members;
}

/** The name of each sheet, by its member of the archive. */
async function readSheetNames(parts: Map<string, Buffer>): Promise<Map<string, string>> {
  const members = await readTargets(parts, "xl/workbook.xml");
  const names = new Map<string, string>();
  await readXml(parts.get("xl/workbook.xml"), {
    open({ name, attributes }) {
      const member = members.get(attributes["r:id"] ?? "");
      if (name === "sheet" && member) names.set(member, attributes.name ?? "");
    },
  });
  return names;
}

/** Shows a number of days, counted from a day that files choose. */
type Clock = (days: number, start: number) => string;

/** What the cell styles that show a number as a date or time make of it, by their own numbers. */
async function readClocks(xml: Buffer | undefined): Promise<Map<string, Clock>> {
  const formats = new Map<string, Clock | undefined>([["46", lengthOf]]);
  const clocks = new Map<string, Clock>();
  let count = -1;
  await readXml(xml, {
    skip: ["cellStyleXfs", "dxfs"],
    open({ name, attributes: { numFmtId = "", formatCode = "" } }) {
      if (name === "numFmt") formats.set(numFmtId, clockOf(formatCode));
      if (name !== "xf") return;
      count++;
      const usual = USUAL_TIMES.test(numFmtId) ? momentOf : USUAL_DATES.test(numFmtId) && dayOf;
      const clock = formats.has(numFmtId) ? formats.get(numFmtId) : usual;
      if (clock) clocks.set(String(count), clock);
    },
  });
  return clocks;
}

const LONGEST_FORMAT = 255;

/** A format for dates names a part of one outside its words and colours. In brackets, hours are counted on beyond a day. */
function clockOf(format: string): Clock | undefined {
  const code = format.slice(0, LONGEST_FORMAT).replace(/"[^"]*"|\\.|\[(?!h+\]|m+\]|s+\])[^\]]*\]/gi, "");
  if (/\[[hms]/i.test(code)) return lengthOf;
  if (/[hs]/i.test(code)) return momentOf;
  return /[ymd]|aaa/i.test(code) ? dayOf : undefined;
}

/** The dates and times among the formats that every program knows by number, the Chinese ones included. */
const USUAL_DATES = /^(?:1[4-7]|2[7-9]|3[016]|5[0-478])$/;
const USUAL_TIMES = /^(?:1[89]|2[0-2]|3[2-5]|4[57]|5[56])$/;
/** Days are counted from the end of 1899, and in some files from 1904. */
const DAY_1970 = 25_569;
const DAY_1904 = 1462;
const LAST_DAY = 2_958_466;

/** A small number that only looks like a date, as a count of days may, is told as it is stored. */
const dayOf: Clock = (days, start) => (days < 60 ? "" : momentOf(days, start));

/** Such as 2026-12-22 or 2026-12-22 14:30. What would lie in the first weeks of 1900 is a time alone, or a sum of times. */
function momentOf(days: number, start: number): string {
  if (days < 60) return lengthOf(days);
  if (!(days < LAST_DAY)) return "";
  const moment = new Date(Math.round((days + start - DAY_1970) * 86_400) * 1000).toISOString().slice(0, 19);
  return moment.replace("T", " ").replace(/(?: 00:00)?:00$/, "");
}

/** Such as 08:30, or 42:30 for hours that were added up. */
function lengthOf(days: number): string {
  if (!(days >= 0 && days < LAST_DAY)) return "";
  const seconds = Math.round(days * 86_400);
  const parts = [seconds / 3600, (seconds / 60) % 60, seconds % 60].map(part => String(Math.floor(part)));
  return parts
    .map(part => part.padStart(2, "0"))
    .join(":")
    .replace(/:00$/, "");
}

interface Book {
  shared: string[];
  shownAs: (value: string, style: string) => string;
  /** Thousands of cells may cite one long text. */
  room: { left: number };
  /** Otherwise its program left the counting to the next one, and may have put 0 for each result. */
  isCounted: boolean;
}

/** A row a line, its cells as "A1=…". Cells without content are left out. A formula stands in for a missing result. */
async function readRows(xml: Buffer, { shared, shownAs, room, isCounted }: Book): Promise<string[]> {
  const rows: string[] = [];
  let cells: string[] = [];
  let cell = { reference: "", type: "", style: "", value: "", inline: "", formula: "" };
  let row = 0;
  let reference = "";
  await readXml(xml, {
    skip: ["rPh"],
    open({ name, attributes, isSelfClosing }) {
      if (name === "row") {
        cells = [];
        row = Number(attributes.r) || row + 1;
        reference = String(row);
      }
      if (name !== "c") return;
      reference = attributes.r ?? behind(reference);
      if (!isSelfClosing)
        cell = { reference, type: attributes.t ?? "n", style: attributes.s ?? "", value: "", inline: "", formula: "" };
    },
    text(text, name) {
      if (name === "v") cell.value += text;
      if (name === "t") cell.inline += text;
      if (name === "f") cell.formula += text;
    },
    close(name, isSelfClosing) {
      if (name === "row") rows.push(cells.join("\t"));
      if (name !== "c" || isSelfClosing) return;
      const { reference, type, style, value, inline, formula } = cell;
      const text = type === "s" ? (shared[Number(value)] ?? "") : type === "inlineStr" ? inline : value;
      const isMissing = formula && type === "n" && (!value || (value === "0" && !isCounted));
      const shown = type === "n" && text ? shownAs(text, style) : text;
      const answer = type === "b" ? value.replace("0", "FALSE").replace("1", "TRUE") : shown;
      const content = isMissing ? `=${formula}` : answer;
      room.left -= reference.length + content.length + 2;
      if (room.left < 0) throw new Error("Office 内容过大或无效");
      cells.push(`${reference}=${content}`);
    },
  });
  return rows;
}

/** Some programs leave out where a cell stands if it is the next in its row. */
function behind(reference: string): string {
  const [, letters = "", row = ""] = /^([A-Z]{0,3})(\d+)$/.exec(reference) ?? [];
  return column([...letters].reduce((number, letter) => number * 26 + letter.charCodeAt(0) - 64, 0)) + row;
}

const inNaturalOrder = (parts: Map<string, Buffer>): [string, Buffer][] =>
  [...parts].sort(([a], [b]) => a.localeCompare(b, "en", { numeric: true }));

const numberIn = (member: string): string => /(\d+)\.xml$/.exec(member)?.[1] ?? "";
