import { column, MOST_COLUMNS } from "./column-letters";
import { type Lettering, lettered, letteringOf, markStruck } from "./lettering";
import { DAY_1904, type Look, lookOf, storedNumber, usualLooks } from "./number-formats";
import { inNaturalOrder, LARGEST_TOTAL, numberIn, readParts } from "./office-archive";
import { readShapes } from "./read-drawings";
import { readTargets, readXml } from "./read-xml";

export async function readWorkbook(bytes: Buffer): Promise<string> {
  const parts = await readParts(
    bytes,
    /^xl\/(?:sharedStrings\.xml|workbook\.xml|_rels\/workbook\.xml\.rels|worksheets\/[^/]+\.xml)$/,
  );
  const styles = await findParts(bytes, /^xl\/styles\.xml$/);
  const drawn = await findParts(
    bytes,
    /^xl\/(?:worksheets\/_rels\/[^/]+\.rels|drawings\/drawing\d*\.xml|comments\/?[^/]*\.xml)$/,
  );
  const book: Book = {
    ...(await readBook(parts)),
    shared: await readSharedStrings(parts.get("xl/sharedStrings.xml")),
    styles: await readStyles(styles.get("xl/styles.xml")),
    room: LARGEST_TOTAL,
  };
  const sheets: string[] = [];
  for (const [member, xml] of inNaturalOrder(parts)) {
    if (!member.includes("worksheets/")) continue;
    const rows = await readRows(xml, book);
    const boxes = await readBoxes(drawn, member);
    sheets.push([`工作表 ${book.names.get(member) ?? numberIn(member)}`, ...rows, ...boxes].join("\n"));
  }
  return sheets.join("\n");
}

/** Where they can't be read, a workbook is read without them. Its dates are then the numbers that they are stored as. */
const findParts = (bytes: Buffer, wanted: RegExp): Promise<Map<string, Buffer>> =>
  readParts(bytes, wanted).catch(() => new Map());

interface Book {
  /** Of the sheets, by their members of the archive. */
  names: Map<string, string>;
  /** The day from which days are counted. */
  start: number;
  /** Otherwise its program left the counting to the next one, and may have put 0 for each result. */
  isCounted: boolean;
  shared: string[];
  /** Of cells, in their order. */
  styles: Style[];
  /** Left for more text: thousands of cells may cite one long one, even if their typeface shows nothing of it. */
  room: number;
}

interface Style {
  /** What it makes of a number. */
  look?: Look;
  font?: Lettering;
}

const isOn = (flag = ""): boolean => /^(?:1|true)$/.test(flag);

/** Whoever chose the file may not know of what is hidden in it. */
const HIDDEN = "（隐藏）";

async function readBook(parts: Map<string, Buffer>): Promise<Pick<Book, "names" | "start" | "isCounted">> {
  const members = await readTargets(parts, "xl/workbook.xml");
  const book = { names: new Map<string, string>(), start: 0, isCounted: true };
  await readXml(parts.get("xl/workbook.xml"), {
    open({ name, attributes }) {
      const member = members.get(attributes["r:id"] ?? "");
      const mark = /hidden$/i.test(attributes.state ?? "") ? HIDDEN : "";
      if (name === "sheet" && member) book.names.set(member, (attributes.name ?? "") + mark);
      else if (name === "workbookPr" && isOn(attributes.date1904)) book.start = DAY_1904;
      else if (name === "calcPr") book.isCounted = !isOn(attributes.fullCalcOnLoad);
    },
  });
  return book;
}

async function readSharedStrings(xml: Buffer | undefined): Promise<string[]> {
  const strings: string[] = [];
  const runs = createRuns();
  await readXml(xml, {
    skip: ["rPh"],
    open({ name }) {
      runs.open(name);
      if (name === "si") strings.push("");
    },
    text(text, name) {
      if (name === "t") strings.push((strings.pop() ?? "") + runs.marked(text));
    },
  });
  return strings;
}

/** Stands around words that don't look as their cell does. No file can hold it. */
const OWN_LOOK = "\ufffe";

function createRuns() {
  let hasLook = false;
  return {
    open(name: string) {
      if (/^(?:si|is|r|rPr)$/.test(name)) hasLook = name === "rPr";
    },
    marked: (text: string) => (hasLook ? OWN_LOOK + text + OWN_LOOK : text),
  };
}

async function readStyles(xml: Buffer | undefined): Promise<Style[]> {
  const formats = usualLooks();
  const fonts: Lettering[] = [];
  const styles: Style[] = [];
  await readXml(xml, {
    skip: ["cellStyleXfs", "dxfs"],
    open({ name, attributes }) {
      const { numFmtId = "", formatCode = "", fontId } = attributes;
      if (name === "numFmt") formats.set(numFmtId, lookOf(formatCode));
      else if (name === "font") fonts.push({});
      else if (name === "xf") styles.push({ look: formats.get(numFmtId), font: fonts[Number(fontId)] });
      else Object.assign(fonts.at(-1) ?? {}, letteringOf(name, attributes));
    },
  });
  return styles;
}

interface Row {
  mark: string;
  cells: [reference: string, cell: Cell][];
}

/** Of the windows, in milliseconds: a small sheet may cite long texts thousands of times. */
const LONGEST_WAIT = 10;

/** Letters of hidden columns, and a row a line, its cells as "A1=…". Cells without content are left out. */
async function readRows(xml: Buffer, book: Book): Promise<string[]> {
  const lines: string[] = [];
  const rows: Row[] = [];
  /** The whole place of joined cells, such as A1:C1, by their first one, which holds their content. */
  const joined = new Map<string, string>();
  let cell: Cell = { type: "", style: "", value: "", inline: "", formula: "" };
  let row = 0;
  let reference = "";
  const runs = createRuns();
  await readXml(xml, {
    skip: ["rPh"],
    open({ name, attributes }) {
      runs.open(name);
      if (name === "col" && isOn(attributes.hidden))
        lines.push(`${HIDDEN}${lettersOf(attributes.min)}:${lettersOf(attributes.max)} 列`);
      else if (name === "row") {
        rows.push({ mark: isOn(attributes.hidden) ? `${HIDDEN}\t` : "", cells: [] });
        row = Number(attributes.r) || row + 1;
        reference = String(row);
      } else if (name === "c") {
        reference = attributes.r ?? behind(reference);
        cell = { type: attributes.t ?? "n", style: attributes.s ?? "0", value: "", inline: "", formula: "" };
      } else if (name === "mergeCell") {
        const [place, first] = /^([A-Z]{1,3}\d{1,7}):[A-Z]{1,3}\d{1,7}$/.exec(attributes.ref ?? "") ?? [];
        if (place && first) joined.set(first, place);
      }
    },
    text(text, name) {
      if (name === "v") cell.value += text;
      else if (name === "t") cell.inline += runs.marked(text);
      else if (name === "f") cell.formula += text;
    },
    close(name, isSelfClosing) {
      if (name !== "c" || isSelfClosing) return;
      rows.at(-1)?.cells.push([reference, cell]);
    },
  });
  let served = performance.now();
  for (const { mark, cells } of rows) {
    const texts: string[] = [];
    for (const [first, cell] of cells) {
      texts.push(`${joined.get(first) ?? first}=${contentOf(cell, book)}`);
      if (performance.now() - served < LONGEST_WAIT) continue;
      await new Promise(setImmediate);
      served = performance.now();
    }
    lines.push(texts.length > 0 ? mark + texts.join("\t") : "");
  }
  return lines;
}

/** What the text boxes on a sheet say, such as that prices are without taxes, and the remarks on its cells. */
async function readBoxes(drawn: Map<string, Buffer>, sheet: string): Promise<string[]> {
  const texts: string[] = [];
  for (const member of (await readTargets(drawn, sheet)).values()) {
    const xml = drawn.get(member);
    if (xml) texts.push(...(await (member.startsWith("xl/drawings/") ? readShapes(xml) : readRemarks(xml))));
    // Thousands of sheets may mean the same large one.
    drawn.delete(member);
  }
  return texts.map(text => markStruck(text));
}

/** What newer programs tell older ones before a remark: that it is lost if they change it. */
const FOR_OLDER = /^([A-Z]+\d+ 批注：)\[.*linkid=\d+ /;

async function readRemarks(xml: Buffer): Promise<string[]> {
  const remarks: string[] = [];
  await readXml(xml, {
    skip: ["rPh"],
    open: ({ name, attributes }) => name === "comment" && remarks.push(`${attributes.ref} 批注：`),
    text: (text, name) => name === "t" && remarks.push((remarks.pop() ?? "") + text),
  });
  return remarks.map(text => text.replace(/\s+/g, " ").trim().replace(FOR_OLDER, "$1"));
}

interface Cell {
  type: string;
  style: string;
  value: string;
  inline: string;
  formula: string;
}

/** As its cell looks: what is cancelled is often struck out, and a box ticked with a letter of another typeface. */
function contentOf(cell: Cell, book: Book): string {
  const { look, font = {} } = book.styles[Number(cell.style)] ?? {};
  const lettering = /^[nb]$/.test(cell.type) ? { isStruck: font.isStruck } : font;
  const text = textOf(cell, book, look);
  book.room -= text.length;
  if (book.room < 0) throw new Error("Office 内容过大或无效");
  const pieces = text.split(OWN_LOOK);
  return markStruck(pieces.map((words, at) => (at % 2 === 1 ? words : lettered(words, lettering))).join(""));
}

function textOf(
  { type, value, inline, formula }: Cell,
  { shared, start, isCounted }: Book,
  look: Look = storedNumber,
): string {
  if (type === "b") return value.replace("0", "FALSE").replace("1", "TRUE");
  if (type === "n") {
    // A formula stands in for a missing result.
    if (formula && (!value || (value === "0" && !isCounted))) return `=${formula}`;
    return value && look(value, start);
  }
  const text = type === "s" ? (shared[Number(value)] ?? "") : type === "inlineStr" ? inline : value;
  // Signs that XML has no room for, such as the end of a line in some programs.
  return text.replace(/_x([\dA-F]{4})_/g, (_all, code) => String.fromCharCode(Number.parseInt(code, 16)));
}

const lettersOf = (place = ""): string => column(Math.min(Number(place), MOST_COLUMNS) - 1);

/** Some programs leave out where a cell stands if it is the next in its row. */
function behind(reference: string): string {
  const [, letters = "", row = ""] = /^([A-Z]{0,3})(\d{1,7})$/.exec(reference) ?? [];
  return column([...letters].reduce((number, letter) => number * 26 + letter.charCodeAt(0) - 64, 0)) + row;
}
