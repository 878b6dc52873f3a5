import { readAmount } from "./amounts";
import { column, MOST_COLUMNS } from "./column-letters";
import { FONT, textOfLine } from "./document-text";
import { escapeXml, makePackage, RELATIONSHIPS } from "./office-package";
import { widthOf } from "./table-widths";

const SPREADSHEET = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";

export const makeCsv = (text: string): string => `\ufeff${tableRows(text).map(csvRow).join("\r\n")}`;

/** A spreadsheet would take a cell that begins like a formula for one. "-" alone stands where there is nothing. */
const csvRow = (cells: string[]): string =>
  cells
    .map(cell => readAmount(cell)?.plain ?? (/^\s*[=+@-](?!-*$)/.test(cell) ? `'${cell}` : cell))
    .map(cell => `"${cell.replaceAll('"', '""')}"`)
    .join(",");

/** Excel has no room for more, and offers to repair the file. */
const LONGEST_CELL = 32_767;
const MOST_FORMATS = 200;

export async function makeWorkbook(text: string, title: string): Promise<Uint8Array> {
  const rows = tableRows(text);
  if (rows.some(cells => cells.length > MOST_COLUMNS || cells.some(cell => cell.length > LONGEST_CELL)))
    throw new Error(`Excel 的一行最多 ${MOST_COLUMNS} 格，一格最多 ${LONGEST_CELL} 字，请导出为 CSV 或 DOCX。`);
  const widths = columnWidths(rows);
  const formats = new Map<string, number>();
  const sheet = rows.map((cells, index) => {
    const set = cells.map((cell, at) => sheetCell(`${column(at)}${index + 1}`, cell, cells.length > 1, formats));
    const height = cells.length > 1 ? Math.min(heightOf(cells, widths), HIGHEST) : LINE;
    return `<row r="${index + 1}" ht="${height}">${set.join("")}</row>`;
  });
  const isWide = widths.reduce((sum, width) => sum + width, 0) > PAGE;
  const columns = widths.map((width, at) => `<col min="${at + 1}" max="${at + 1}" width="${width}" customWidth="1"/>`);
  return makePackage(
    [
      {
        name: "xl/workbook.xml",
        type: "spreadsheetml.sheet.main",
        xml: `<workbook xmlns="${SPREADSHEET}" xmlns:r="${RELATIONSHIPS}"><sheets><sheet name="交付成果" sheetId="1" r:id="rId1"/></sheets></workbook>`,
        uses: ["xl/worksheets/sheet1.xml", "xl/styles.xml"],
      },
      {
        name: "xl/worksheets/sheet1.xml",
        type: "spreadsheetml.worksheet",
        // Printed, all columns of a row stand on one page.
        xml: `<worksheet xmlns="${SPREADSHEET}"><sheetPr><pageSetUpPr fitToPage="1"/></sheetPr><cols>${columns.join("")}</cols><sheetData>${sheet.join("")}</sheetData><pageSetup paperSize="9" fitToHeight="0" orientation="${isWide ? "landscape" : "portrait"}"/></worksheet>`,
      },
      { name: "xl/styles.xml", type: "spreadsheetml.styles", xml: styles([...formats.keys()]) },
    ],
    title,
  );
}

/** Each table of Markdown or lines with tabs, and the lines between two, as rows of cells. */
export function tablesIn(text: string): string[][][] {
  const tables: string[][][] = [];
  let isInTable: boolean | undefined;
  for (const line of text.split(/\r?\n/)) {
    const row = line.trim();
    if (!row && isInTable) isInTable = undefined;
    if (!row || /^\|?[\s:|-]+\|$/.test(row)) continue;
    const isRow = row.startsWith("|") || line.includes("\t");
    if (isRow !== isInTable) tables.push([]);
    isInTable = isRow;
    tables.at(-1)?.push(row.startsWith("|") ? cellsOf(row) : line.split("\t"));
  }
  return tables;
}

const cellsOf = (row: string): string[] =>
  row
    .replace(/^\||(?<!\\)\|$/g, "")
    .split(/(?<!\\)\|/)
    .map(cell => cell.trim());

/** Programs sort and filter all rows that touch each other, so an empty one stands around each table. */
function tableRows(text: string): string[][] {
  const rows = tablesIn(text).flatMap((rows, at) => [...(at > 0 ? [[]] : []), ...plainTable(rows)]);
  const hasComma = rows.flat().some(cell => DECIMAL_COMMA.test(cell) && withPoint(cell) !== cell);
  return hasComma ? rows.map(cells => cells.map(withPoint)) : rows;
}

/** "1.234,50" and "3,5 %" are written so in most of Europe, and beside them "12.500" is no 12.5 either. */
const DECIMAL_COMMA = /\d\.\d{3},\d\d?(?!\d)|\d,\d\d? ?[€%]/;

function withPoint(cell: string): string {
  const amount = cell.replace(/[.,]/g, sign => (sign === "." ? "," : "."));
  return readAmount(amount) ? amount : cell;
}

/** An amount, and citations with whatever joins or encloses them. */
const CITED_AMOUNT = /^([^[]{1,40}?)\s*([（(【]?(?:\[S\d+(?::L\d+)?\][\s、，；,;/~–—)）】-]*)+)$/;

/** Rows without the signs of Markdown. An amount that names its source stands alone, and that behind its row. */
function plainTable(marked: string[][]): string[][] {
  const rows = marked.map(cells => cells.map(cell => textOfLine(cell).replaceAll("\n", " ")));
  const width = rows.reduce((most, { length }) => Math.max(most, length), 0);
  return rows.map(cells => {
    const sources: string[] = [];
    const plain = cells.map(cell => {
      const [, amount = "", cited = ""] = CITED_AMOUNT.exec(cell) ?? [];
      if (!readAmount(amount)) return cell;
      sources.push(cited);
      return amount;
    });
    return sources.length > 0 ? [...plain, ...Array(width - plain.length).fill(""), sources.join(" ")] : plain;
  });
}

/** The first two styles are for texts: as they come, and in several lines. */
const FIRST_FORMAT = 2;

function sheetCell(reference: string, text: string, isInTable: boolean, formats: Map<string, number>): string {
  const amount = readAmount(text);
  if (!amount) return `<c r="${reference}" t="inlineStr" s="${isInTable ? 1 : 0}"><is>${cellText(text)}</is></c>`;
  if (formats.size < MOST_FORMATS && !formats.has(amount.format))
    formats.set(amount.format, FIRST_FORMAT + formats.size);
  // One without a format of its own is a plain number, and still adds up.
  return `<c r="${reference}" s="${formats.get(amount.format) ?? 0}"><v>${amount.value}</v></c>`;
}

const STRUCK = `<rPr><strike/><sz val="11"/><rFont val="${FONT}"/></rPr>`;

function cellText(text: string): string {
  const pieces = text.split(/~~(.+?)~~/).map(words => `<t xml:space="preserve">${escapeXml(words)}</t>`);
  if (pieces.length === 1) return pieces.join("");
  return pieces.map((piece, at) => `<r>${at % 2 === 1 ? STRUCK : ""}${piece}</r>`).join("");
}

/** What an upright page has room for. */
const PAGE = 90;
const NARROWEST = 10;
const WIDEST = 50;
/** In points. */
const LINE = 17;
const HIGHEST = 408;

/** As wide as the cells of tables need, in figures. A number that is wider than its column would be shown as "####". */
function columnWidths(rows: string[][]): number[] {
  const widths = [NARROWEST];
  for (const cells of rows)
    for (const [at, cell] of cells.entries()) {
      const amount = readAmount(cell);
      if (cells.length === 1 && !amount) continue;
      // "12亿元" is shown with all its figures.
      const width = widthOf(amount ? cell.replace(/[万亿]/, amount.value) : cell);
      widths[at] = Math.max(widths[at] ?? NARROWEST, Math.min(WIDEST, Math.ceil(2 * width) + 3));
    }
  return widths;
}

/** Not every program finds out by itself that a row has several lines. */
const heightOf = (cells: string[], widths: number[]): number =>
  LINE * cells.reduce((most, cell, at) => Math.max(most, Math.ceil((2 * widthOf(cell)) / (widths[at] ?? WIDEST))), 1);

/** Below this, the numbers of formats belong to the programs. */
const OWN_FORMATS = 164;

function styles(formats: string[]): string {
  const codes = formats.map((code, at) => `<numFmt numFmtId="${OWN_FORMATS + at}" formatCode="${escapeXml(code)}"/>`);
  const style = (format: number, wrap = "") =>
    `<xf numFmtId="${format}" fontId="0" applyNumberFormat="1" applyAlignment="1"><alignment vertical="center"${wrap}/></xf>`;
  const looks = [
    style(0),
    style(0, ' horizontal="left" wrapText="1" indent="1"'),
    ...formats.map((_, at) => style(OWN_FORMATS + at)),
  ];
  return `<styleSheet xmlns="${SPREADSHEET}">${codes.length > 0 ? `<numFmts>${codes.join("")}</numFmts>` : ""}<fonts><font><sz val="11"/><name val="${FONT}"/></font></fonts><fills><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills><borders><border/></borders><cellStyleXfs><xf/></cellStyleXfs><cellXfs>${looks.join("")}</cellXfs></styleSheet>`;
}
