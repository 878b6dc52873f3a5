import { cleanText } from "./clean-text";

/** Turns the text of a deliverable into the bytes of a file. */
export async function makeDocument(format: string, text: string, title: string): Promise<Uint8Array> {
  if (format === "md" || format === "txt") return Buffer.from(text);
  if (format === "csv") return Buffer.from(`\ufeff${(await plainRows(text)).map(csvRow).join("\r\n")}`);
  if (format === "docx") {
    const { makeWordDocument } = await import("./word-document");
    return makeWordDocument(cleanText(text), cleanText(title));
  }
  if (format === "pptx") {
    const { makePresentation } = await import("./presentation");
    return makePresentation(cleanText(text), cleanText(title));
  }
  if (format === "xlsx") return makeWorkbook(text);
  throw new Error("不支持此导出格式");
}

/** Rows of Markdown tables and lines with tabs, a list of cells each. */
export function tableRows(text: string): string[][] {
  return text
    .split(/\r?\n/)
    .filter(line => line.trim() && !/^\|?[\s:|-]+\|$/.test(line.trim()))
    .map(line => {
      const row = line.trim();
      if (!row.startsWith("|")) return line.split("\t");
      return row
        .replace(/^\||\|$/g, "")
        .split("|")
        .map(cell => cell.trim());
    });
}

/** The same without the signs of Markdown: a bold total can still be added up. */
async function plainRows(text: string): Promise<string[][]> {
  const { textOfLine } = await import("./document-text");
  return tableRows(text).map(cells => cells.map(cell => textOfLine(cell).replaceAll("\n", " ")));
}

/** Letters of a spreadsheet's column, from 0: A, Z, AA, ZZ, AAA. */
export function column(index: number): string {
  let letters = "";
  for (let rest = index + 1; rest > 0; rest = Math.floor((rest - 1) / 26))
    letters = String.fromCharCode(65 + ((rest - 1) % 26)) + letters;
  return letters;
}

const escapeXml = (value: unknown): string =>
  cleanText(String(value ?? "")).replace(/[&<>"']/g, sign => entities[sign] ?? sign);

const entities: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&apos;" };

/** A spreadsheet would take a cell that begins like a formula for one. A refund is none. */
const csvRow = (cells: string[]): string =>
  cells
    .map(cell => `"${/^\s*[=+@-]/.test(cell) && !isNumber(cell) ? "'" : ""}${cell.replaceAll('"', '""')}"`)
    .join(",");

const RELATIONSHIPS = "http://schemas.openxmlformats.org/package/2006/relationships";
const OFFICE_RELATIONSHIPS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const SPREADSHEET = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const PACKAGE_TYPES = "application/vnd.openxmlformats-package.relationships+xml";
const SPREADSHEET_TYPES = "application/vnd.openxmlformats-officedocument.spreadsheetml";

const relationships = (...targets: [type: string, target: string][]): string =>
  `<Relationships xmlns="${RELATIONSHIPS}">${targets.map(([type, target], at) => `<Relationship Id="rId${at + 1}" Type="${OFFICE_RELATIONSHIPS}/${type}" Target="${target}"/>`).join("")}</Relationships>`;

async function makeWorkbook(text: string): Promise<Uint8Array> {
  const [{ default: Archive }, { FONT }] = await Promise.all([import("jszip"), import("./document-text")]);
  const archive = new Archive();
  const rows = await plainRows(text);
  const formats = [...new Set(["General", ...rows.flat().filter(isNumber).map(numberFormat)])];
  const members: [name: string, xml: string][] = [
    [
      "[Content_Types].xml",
      `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="rels" ContentType="${PACKAGE_TYPES}"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/xl/workbook.xml" ContentType="${SPREADSHEET_TYPES}.sheet.main+xml"/><Override PartName="/xl/styles.xml" ContentType="${SPREADSHEET_TYPES}.styles+xml"/><Override PartName="/xl/worksheets/sheet1.xml" ContentType="${SPREADSHEET_TYPES}.worksheet+xml"/></Types>`,
    ],
    ["_rels/.rels", relationships(["officeDocument", "xl/workbook.xml"])],
    [
      "xl/workbook.xml",
      `<workbook xmlns="${SPREADSHEET}" xmlns:r="${OFFICE_RELATIONSHIPS}"><sheets><sheet name="交付成果" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    ],
    ["xl/_rels/workbook.xml.rels", relationships(["worksheet", "worksheets/sheet1.xml"], ["styles", "styles.xml"])],
    ["xl/styles.xml", sheetStyles(formats, FONT)],
    [
      "xl/worksheets/sheet1.xml",
      `<worksheet xmlns="${SPREADSHEET}">${sheetColumns(rows)}<sheetData>${rows.map((cells, index) => sheetRow(cells, index, formats)).join("")}</sheetData></worksheet>`,
    ],
  ];
  for (const [name, xml] of members) archive.file(name, xml, { createFolders: false });
  return archive.generateAsync({ type: "nodebuffer", compression: "DEFLATE" });
}

/** Also an amount, with its currency and with separators at the thousands. */
const isNumber = (text: string): boolean =>
  /^(?:[-−－]?[¥￥$€]?|[¥￥$€][-−－])(?:0|[1-9]\d*|[1-9]\d{0,2}(?:,\d{3})+)(?:\.\d+)?(?: ?元)?$/.test(text) &&
  text.replace(/\D/g, "").length <= 15;

/** Shows an amount as it was written. */
function numberFormat(text: string): string {
  if (!/[,.¥￥$€元]/.test(text)) return "General";
  const format = text
    .replace(/[\d,]+/, whole => (whole.includes(",") ? "#,##0" : "0"))
    .replace(/(?<=\.\d*)\d/g, "0")
    .replace(/[¥￥$€]| ?元/g, '"$&"');
  return /[-−－]/.test(text) ? `${format.replace(/[-−－]/, "")};${format}` : format;
}

/** Below this, the numbers of formats belong to the programs. */
const FIRST_FORMAT = 164;

/** A style for each format, in their order. */
function sheetStyles(formats: string[], font: string): string {
  const codes = formats.map(
    (format, at) => `<numFmt numFmtId="${FIRST_FORMAT + at}" formatCode="${escapeXml(format)}"/>`,
  );
  const styles = formats.map((_, at) => `<xf numFmtId="${FIRST_FORMAT + at}" applyNumberFormat="1"/>`);
  return `<styleSheet xmlns="${SPREADSHEET}"><numFmts>${codes.join("")}</numFmts><fonts><font><sz val="11"/><name val="${font}"/></font></fonts><fills><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills><borders><border/></borders><cellStyleXfs><xf/></cellStyleXfs><cellXfs>${styles.join("")}</cellXfs></styleSheet>`;
}

/** A number that is wider than its column would be shown as "####". */
function sheetColumns(rows: string[][]): string {
  const widths: number[] = [];
  for (const cells of rows)
    for (const [at, cell] of cells.entries())
      if (isNumber(cell)) widths[at] = Math.max(widths[at] ?? 10, cell.length + 2);
  const columns = widths.map((width, at) => `<col min="${at + 1}" max="${at + 1}" width="${width}" customWidth="1"/>`);
  return columns.length > 0 ? `<cols>${columns.join("")}</cols>` : "";
}

const sheetRow = (cells: string[], index: number, formats: string[]): string =>
  `<row r="${index + 1}">${cells.map((cell, place) => sheetCell(`${column(place)}${index + 1}`, cell, formats)).join("")}</row>`;

function sheetCell(reference: string, text: string, formats: string[]): string {
  if (isNumber(text))
    return `<c r="${reference}" s="${formats.indexOf(numberFormat(text))}"><v>${text.replace(/[−－]/, "-").replace(/[^\d.-]/g, "")}</v></c>`;
  return `<c r="${reference}" t="inlineStr"><is><t xml:space="preserve">${escapeXml(text)}</t></is></c>`;
}
