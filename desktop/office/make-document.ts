/** Turns the text of a deliverable into the bytes of a file. */
export async function makeDocument(format: string, text: string, title: string): Promise<Uint8Array> {
  if (format === "md" || format === "txt") return Buffer.from(text);
  if (format === "csv") return Buffer.from(`\ufeff${tableRows(text).map(csvRow).join("\r\n")}`);
  if (format === "docx") return makeWordDocument(cleanText(text), cleanText(title));
  if (format === "pptx") return makePresentation(cleanText(text), cleanText(title));
  if (format === "xlsx") return makeWorkbook(text);
  throw new Error("不支持此导出格式");
}

/** Rows of Markdown tables and lines with tabs, a list of cells each. */
export function tableRows(text: string): string[][] {
  return linesOf(text)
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

const linesOf = (text: string): string[] => text.split(/\r?\n/);

/** Office programs refuse a file that holds one of these. */
const cleanText = (text: string): string =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must go.
  text.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, "").toWellFormed();

/** A spreadsheet would take a cell that begins like a formula for one. */
const csvRow = (cells: string[]): string =>
  cells.map(cell => `"${/^\s*[=+@-]/.test(cell) ? "'" : ""}${cell.replaceAll('"', '""')}"`).join(",");

const FONT = "Microsoft YaHei";

/** One to three number signs and the words of a heading. */
const readHeading = (line: string) => /^(#{1,3})\s+(.*)$/.exec(line);

async function makeWordDocument(text: string, title: string): Promise<Uint8Array> {
  const { Document, HeadingLevel, Packer, Paragraph } = await import("docx");
  const levels = [HeadingLevel.HEADING_1, HeadingLevel.HEADING_2, HeadingLevel.HEADING_3];
  const children = linesOf(text).map(line => {
    const [, signs = "", words = line] = readHeading(line) ?? [];
    return new Paragraph({ text: words, heading: levels[signs.length - 1] });
  });
  // Without a typeface of its own, Chinese text would stand in whatever the reader's system has first. In half points.
  const styles = { default: { document: { run: { font: FONT, size: 22 } } } };
  return Packer.toBuffer(new Document({ title, styles, sections: [{ children }] }));
}

/** Each further slide takes the host more time than the one before. */
const MOST_SLIDES = 2000;
const SLIDE_LINES = 8;
/** By signs, with no regard to words. */
const SLIDE_LINE = /.{1,42}/gsu;

async function makePresentation(text: string, title: string): Promise<Uint8Array> {
  const { default: Presentation } = await import("pptxgenjs");
  const deck = new Presentation();
  deck.layout = "LAYOUT_WIDE";
  deck.title = title;
  deck.author = "澜庭办公";
  const sections = sectionsOf(text, title).map(({ heading, body }) => ({ heading, pages: pagesOf(body) }));
  const count = sections.reduce((sum, { pages }) => sum + pages.length, 0);
  if (count > MOST_SLIDES) throw new Error(`这份成果会排成 ${count} 页幻灯片，超过 ${MOST_SLIDES} 页，请导出为 DOCX。`);
  for (const { heading, pages } of sections)
    for (const [page, lines] of pages.entries()) {
      const slide = deck.addSlide();
      slide.background = { color: "F7FAFA" };
      slide.addText(page ? `${heading}（续）` : heading, {
        x: 0.65,
        y: 0.4,
        w: 12,
        h: 1.1,
        fontFace: FONT,
        fontSize: 27,
        bold: true,
        color: "184E53",
        fit: "shrink",
      });
      slide.addText(lines.join("\n"), {
        x: 0.7,
        y: 1.65,
        w: 11.9,
        h: 5.2,
        fontFace: FONT,
        fontSize: 20,
        color: "203638",
        valign: "top",
        fit: "shrink",
      });
    }
  return (await deck.stream({ compression: true })) as Uint8Array;
}

interface Section {
  heading: string;
  body: string[];
}

/** What stands under each heading. A heading with nothing under it is shown as its own text. */
function sectionsOf(text: string, title: string): Section[] {
  const sections: Section[] = [{ heading: title, body: [] }];
  for (const line of linesOf(text)) {
    const heading = readHeading(line)?.[2];
    if (heading !== undefined) sections.push({ heading, body: [] });
    else if (line.trim()) sections.at(-1)?.body.push(line);
  }
  const last = sections.at(-1);
  for (const section of sections)
    if (section.body.length === 0 && (section === last || section.heading !== title)) section.body = [section.heading];
  return sections.filter(({ body }) => body.length > 0);
}

function pagesOf(body: string[]): string[][] {
  const pieces = body.flatMap(line => line.match(SLIDE_LINE) ?? []);
  return Array.from({ length: Math.ceil(pieces.length / SLIDE_LINES) }, (_, at) =>
    pieces.slice(at * SLIDE_LINES, (at + 1) * SLIDE_LINES),
  );
}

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
