import { cleanText } from "./clean-text";

/** Turns the text of a deliverable into the bytes of a file. */
export async function makeDocument(format: string, text: string, title: string): Promise<Uint8Array> {
  if (format === "md" || format === "txt") return Buffer.from(text);
  if (format === "csv") return Buffer.from(`\ufeff${tableRows(text).map(csvRow).join("\r\n")}`);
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

/** A spreadsheet would take a cell that begins like a formula for one. */
const csvRow = (cells: string[]): string =>
  cells.map(cell => `"${/^\s*[=+@-]/.test(cell) ? "'" : ""}${cell.replaceAll('"', '""')}"`).join(",");

const RELATIONSHIPS = "http://schemas.openxmlformats.org/package/2006/relationships";
const OFFICE_RELATIONSHIPS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const SPREADSHEET = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const PACKAGE_TYPES = "application/vnd.openxmlformats-package.relationships+xml";
const SPREADSHEET_TYPES = "application/vnd.openxmlformats-officedocument.spreadsheetml";

const relationship = (type: string, target: string): string =>
  `<Relationships xmlns="${RELATIONSHIPS}"><Relationship Id="rId1" Type="${OFFICE_RELATIONSHIPS}/${type}" Target="${target}"/></Relationships>`;

async function makeWorkbook(text: string): Promise<Uint8Array> {
  const { default: Archive } = await import("jszip");
  const archive = new Archive();
  const members: [name: string, xml: string][] = [
    [
      "[Content_Types].xml",
      `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="rels" ContentType="${PACKAGE_TYPES}"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/xl/workbook.xml" ContentType="${SPREADSHEET_TYPES}.sheet.main+xml"/><Override PartName="/xl/worksheets/sheet1.xml" ContentType="${SPREADSHEET_TYPES}.worksheet+xml"/></Types>`,
    ],
    ["_rels/.rels", relationship("officeDocument", "xl/workbook.xml")],
    [
      "xl/workbook.xml",
      `<workbook xmlns="${SPREADSHEET}" xmlns:r="${OFFICE_RELATIONSHIPS}"><sheets><sheet name="交付成果" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    ],
    ["xl/_rels/workbook.xml.rels", relationship("worksheet", "worksheets/sheet1.xml")],
    [
      "xl/worksheets/sheet1.xml",
      `<worksheet xmlns="${SPREADSHEET}"><sheetData>${tableRows(text).map(sheetRow).join("")}</sheetData></worksheet>`,
    ],
  ];
  for (const [name, xml] of members) archive.file(name, xml, { createFolders: false });
  return archive.generateAsync({ type: "nodebuffer", compression: "DEFLATE" });
}

const sheetRow = (cells: string[], index: number): string =>
  `<row r="${index + 1}">${cells.map((cell, place) => sheetCell(`${column(place)}${index + 1}`, cell)).join("")}</row>`;

function sheetCell(reference: string, text: string): string {
  const isNumber = /^-?(?:0|[1-9]\d*)(?:\.\d+)?$/.test(text) && text.replace(/\D/g, "").length <= 15;
  if (isNumber) return `<c r="${reference}"><v>${text}</v></c>`;
  return `<c r="${reference}" t="inlineStr"><is><t xml:space="preserve">${escapeXml(text)}</t></is></c>`;
}
