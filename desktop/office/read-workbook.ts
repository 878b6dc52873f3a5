import { column, MOST_COLUMNS } from "./column-letters";
import { DAY_1904, type Look, lookOf, storedNumber, usualLooks } from "./number-formats";
import { inNaturalOrder, LARGEST_TOTAL, numberIn, readParts } from "./office-archive";
import { readTargets, readXml } from "./read-xml";

export async function readWorkbook(bytes: Buffer): Promise<string> {
  const parts = await readParts(
    bytes,
    /^xl\/(?:sharedStrings\.xml|workbook\.xml|_rels\/workbook\.xml\.rels|worksheets\/[^/]+\.xml)$/,
  );
  const shared = await readSharedStrings(parts.get("xl/sharedStrings.xml"));
  const names = await readSheetNames(parts);
  const sheets: string[] = [];
  const room = { left: LARGEST_TOTAL };
  // Where the styles can't be read, dates are the numbers that they are stored as.
  const styles = await readParts(bytes, /^xl\/styles\.xml$/).catch(() => new Map<string, Buffer>());
  const looks = await readLooks(styles.get("xl/styles.xml"));
  const book = parts.get("xl/workbook.xml")?.toString() ?? "";
  const start = /\bdate1904="(?:1|true)"/.test(book) ? DAY_1904 : 0;
  const isCounted = !/\bfullCalcOnLoad="(?:1|true)"/.test(book);
  const shownAs = (value: string, style: string) => (looks[Number(style)] ?? storedNumber)(value, start);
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

const HIDDEN = "（隐藏）";

/** The name of each sheet, by its member of the archive. Whoever chose the file may not know of the hidden ones. */
async function readSheetNames(parts: Map<string, Buffer>): Promise<Map<string, string>> {
  const members = await readTargets(parts, "xl/workbook.xml");
  const names = new Map<string, string>();
  await readXml(parts.get("xl/workbook.xml"), {
    open({ name, attributes }) {
      const member = members.get(attributes["r:id"] ?? "");
      const mark = /hidden$/i.test(attributes.state ?? "") ? HIDDEN : "";
      if (name === "sheet" && member) names.set(member, (attributes.name ?? "") + mark);
    },
  });
  return names;
}

/** What the cell styles make of a number, in their order. */
async function readLooks(xml: Buffer | undefined): Promise<(Look | undefined)[]> {
  const formats = usualLooks();
  const looks: (Look | undefined)[] = [];
  await readXml(xml, {
    skip: ["cellStyleXfs", "dxfs"],
    open({ name, attributes: { numFmtId = "", formatCode = "" } }) {
      if (name === "numFmt") formats.set(numFmtId, lookOf(formatCode));
      else if (name === "xf") looks.push(formats.get(numFmtId));
    },
  });
  return looks;
}

interface Book {
  shared: string[];
  shownAs: (value: string, style: string) => string;
  /** Thousands of cells may cite one long text. */
  room: { left: number };
  /** Otherwise its program left the counting to the next one, and may have put 0 for each result. */
  isCounted: boolean;
}

/** Letters of hidden columns, and a row a line, its cells as "A1=…". Cells without content are left out. */
async function readRows(xml: Buffer, book: Book): Promise<string[]> {
  const rows: string[] = [];
  let cells: string[] = [];
  let cell: Cell = { type: "", style: "", value: "", inline: "", formula: "" };
  let mark = "";
  let row = 0;
  let reference = "";
  await readXml(xml, {
    skip: ["rPh"],
    open({ name, attributes }) {
      const isHidden = /^(?:1|true)$/.test(attributes.hidden ?? "");
      if (name === "col" && isHidden)
        rows.push(`${HIDDEN}${lettersOf(attributes.min)}:${lettersOf(attributes.max)} 列`);
      else if (name === "row") {
        cells = [];
        mark = isHidden ? `${HIDDEN}\t` : "";
        row = Number(attributes.r) || row + 1;
        reference = String(row);
      } else if (name === "c") {
        reference = attributes.r ?? behind(reference);
        cell = { type: attributes.t ?? "n", style: attributes.s ?? "0", value: "", inline: "", formula: "" };
      }
    },
    text(text, name) {
      if (name === "v") cell.value += text;
      else if (name === "t") cell.inline += text;
      else if (name === "f") cell.formula += text;
    },
    close(name, isSelfClosing) {
      if (name === "row") rows.push(cells.length > 0 ? mark + cells.join("\t") : "");
      if (name !== "c" || isSelfClosing) return;
      const content = contentOf(cell, book);
      book.room.left -= reference.length + content.length + 2;
      if (book.room.left < 0) throw new Error("Office 内容过大或无效");
      cells.push(`${reference}=${content}`);
    },
  });
  return rows;
}

interface Cell {
  type: string;
  style: string;
  value: string;
  inline: string;
  formula: string;
}

function contentOf({ type, style, value, inline, formula }: Cell, { shared, shownAs, isCounted }: Book): string {
  if (type === "s") return shared[Number(value)] ?? "";
  if (type === "inlineStr") return inline;
  if (type === "b") return value.replace("0", "FALSE").replace("1", "TRUE");
  if (type !== "n") return value;
  // A formula stands in for a missing result.
  if (formula && (!value || (value === "0" && !isCounted))) return `=${formula}`;
  return value && shownAs(value, style);
}

const lettersOf = (place = ""): string => column(Math.min(Number(place), MOST_COLUMNS) - 1);

/** Some programs leave out where a cell stands if it is the next in its row. */
function behind(reference: string): string {
  const [, letters = "", row = ""] = /^([A-Z]{0,3})(\d{1,7})$/.exec(reference) ?? [];
  return column([...letters].reduce((number, letter) => number * 26 + letter.charCodeAt(0) - 64, 0)) + row;
}
