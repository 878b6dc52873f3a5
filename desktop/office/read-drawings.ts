import { DAY_1904, type Look, lookOf, storedNumber } from "./number-formats";
import { readParts } from "./office-archive";
import { readTargets, readXml } from "./read-xml";
import { createSigns } from "./word-signs";

/** The members with charts, diagrams and speakers' notes. Where one can't be read, a file is read without them. */
export const readDrawn = (bytes: Buffer): Promise<Map<string, Buffer>> =>
  readParts(
    bytes,
    /^(?:ppt|word)\/(?:(?:slides\/)?_rels\/(?:slide|document)\d*\.xml\.rels|charts\/chart\d*\.xml|diagrams\/data\d*\.xml|notesSlides\/notesSlide\d*\.xml)$/,
  ).catch(() => new Map());

/** What the charts and diagrams say that a slide or document shows, by their ids in it, and a speaker's notes. */
export async function readDrawings(drawn: Map<string, Buffer>, owner: string): Promise<Map<string, string[]>> {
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

export function takeDrawing(drawings: Map<string, string[]>, attributes: Record<string, string>): string[] {
  const id = attributes["r:id"] ?? attributes["r:dm"] ?? "";
  const texts = drawings.get(id) ?? [];
  drawings.delete(id);
  return texts;
}

/** Stands in a table's cell that is joined with the one above it: what that says holds for both rows. */
export const JOINED_ABOVE = "（与上格合并）";

/** The paragraphs of a slide or diagram. */
export async function readShapes(xml: Buffer, drawings = new Map<string, string[]>()): Promise<string[]> {
  /** A paragraph is cut into runs wherever its typeface changes, as between Chinese and figures. */
  const paragraphs: string[] = [];
  const write = (text: string) => paragraphs.push((paragraphs.pop() ?? "") + text);
  // A table's row is one line. Left out, an empty cell would put the amounts behind it under other headings.
  // Behind it begins the next one: forged files close thousands around one long text.
  const join = (from: number, sign: string) => paragraphs.push(paragraphs.splice(from).join(sign));
  const signs = createSigns();
  let row = 0;
  let cell = 0;
  let above = "";
  let isPageNumber = false;
  await readXml(xml, {
    skip: ["mc:Fallback"],
    open({ name, attributes }) {
      if (name === "a:p") paragraphs.push("");
      else if (name === "a:fld") isPageNumber = attributes.type === "slidenum";
      else if (name === "a:br") write(" ");
      else if (name === "a:tr") row = paragraphs.length;
      else if (name === "a:tc") {
        cell = paragraphs.length;
        above = attributes.vMerge === "1" ? JOINED_ABOVE : "";
      } else for (const text of takeDrawing(drawings, attributes)) paragraphs.push(text);
      write(signs.open(name, attributes));
    },
    text: (text, name) => (name === "a:t" || name === "m:t") && !isPageNumber && write(text),
    close(name) {
      write(signs.close(name));
      if (name === "a:fld") isPageNumber = false;
      if (name === "a:tc") {
        cell = join(cell, " ");
        write(above);
      } else if (name === "a:tr") row = join(row, "\t");
    },
  });
  return paragraphs.filter(text => text.trim());
}

/** The thousands of points of a curve would leave no room for the text around it. */
const MOST_POINTS = 200;

/** The titles of a chart and its axes, and a line for each series, such as "销售	一季度=8.2	二季度=3.2". */
async function readChart(xml: Buffer): Promise<string[]> {
  const titles: string[] = [];
  const lines: string[] = [];
  /** What each part of a series says, by its places. */
  let series = new Map<string, Map<string, string>>();
  let part = "";
  let place = "";
  let value = "";
  let format = "";
  let look: Look | undefined;
  let start = 0;
  await readXml(xml, {
    skip: ["mc:Fallback", "c:errBars"],
    open({ name, attributes }) {
      if (name === "a:p") titles.push("");
      else if (name === "c:date1904" && attributes.val !== "0") start = DAY_1904;
      else if (name === "c:ser") series = new Map();
      else if (name === "c:pt") place = attributes.idx ?? "";
      else if (name === "c:v") value = "";
      else if (/^c:(?:tx|cat|val|[xy]Val)$/.test(name)) {
        part = name;
        look = undefined;
      } else if (name === "c:formatCode") format = "";
    },
    text(text, name) {
      if (name === "a:t") titles.push((titles.pop() ?? "") + text);
      else if (name === "c:formatCode") format += text;
      else if (name === "c:v") value += text;
    },
    close(name) {
      if (name === "c:formatCode") look = lookOf(format);
      else if (name === "c:v") {
        const points = series.get(part) ?? new Map<string, string>();
        series.set(part, points);
        if (!points.has(place)) points.set(place, (look ?? storedNumber)(value, start));
      } else if (name === "c:ser") {
        const names = series.get("c:cat") ?? series.get("c:xVal");
        const figures = [...(series.get("c:val") ?? series.get("c:yVal") ?? [])];
        const cells = figures.map(([at, figure]) => `${names?.get(at) ?? Number(at) + 1}=${figure}`);
        if (cells.length <= MOST_POINTS) lines.push([...(series.get("c:tx")?.values() ?? []), ...cells].join("\t"));
        series = new Map();
      }
    },
  });
  const title = titles.filter(text => text.trim()).join("\t");
  return title ? [title, ...lines] : lines;
}
