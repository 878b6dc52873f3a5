import { CODE_FONT, FONT, type Paragraph, runsLeft, type Span, type Table } from "./document-text";
import { escapeXml, type Part, RELATIONSHIPS } from "./office-package";

/** What stands below another on a slide, with the height that it is given. */
export type Shape = TableShape | { paragraphs: Paragraph[]; height: number };

interface TableShape {
  frame: TableFrame;
  rows: TableRow[];
  height: number;
}

export interface TableRow {
  cells: Span[][];
  height: number;
}

/** What the rows of a table share on all slides. */
export interface TableFrame extends Pick<Table, "align"> {
  header: TableRow;
  /** Only their proportion counts. */
  widths: number[];
  /** How much smaller than usual the letters are. */
  scale: number;
}

/** Lengths are in units of which an inch has 914,400, and sizes of letters in hundredths of a point. */
export const inches = (count: number): number => Math.round(count * 914_400);

const DRAWING = "http://schemas.openxmlformats.org/drawingml/2006/main";
const NAMESPACES = `xmlns:a="${DRAWING}" xmlns:r="${RELATIONSHIPS}" xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"`;
const TITLE = { x: inches(0.65), y: inches(0.4), width: inches(12), height: inches(1.1) };
const BODY = { x: inches(0.7), y: inches(1.65), width: inches(11.9), height: inches(5.2) };
const TITLE_SIZE = 2700;
const TEXT_SIZE = 2000;
const TABLE_SIZE = 1600;
/** Of a table's lines, by the size of its letters. Left to the typeface, it would differ from computer to computer. */
const TABLE_LEADING = 1.35;
/** Programs know no smaller letters. */
const SMALLEST = 100;
/** Between a table and what follows. */
const GAP = inches(0.15);
/** By which a list or a quotation moves in. */
const STEP = inches(0.35);

export function drawSlide(heading: string, shapes: Shape[]): string {
  let { y } = BODY;
  const drawn = shapes.map((shape, at) => {
    // PowerPoint refuses what is hundreds of times as high as a slide.
    const place = { ...BODY, y, height: Math.min(shape.height, BODY.height) };
    y += shape.height + GAP;
    if ("frame" in shape) return drawTable(shape, at + 3, place);
    if (at === shapes.length - 1) place.height = Math.max(place.height, BODY.y + BODY.height - place.y);
    const paragraphs = countable(shape.paragraphs).map(drawParagraph);
    return textBox(at + 3, at === 0 ? "body" : undefined, place, paragraphs.join(""));
  });
  // A heading alone stands in the middle.
  const place = shapes.length > 0 ? TITLE : { ...TITLE, y: inches(2.9) };
  const title = textBox(
    2,
    "title",
    place,
    `<a:p><a:pPr${towards([{ text: heading }])}/>${run({ text: heading })}</a:p>`,
  );
  return `<p:sld ${NAMESPACES}>${tree([title, ...drawn])}</p:sld>`;
}

const tree = (shapes: string[], background = ""): string =>
  `<p:cSld>${background}<p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>${shapes.join("")}</p:spTree></p:cSld>`;

const frameOf = ({ x, y, width, height }: typeof BODY): string =>
  `<a:off x="${x}" y="${y}"/><a:ext cx="${width}" cy="${height}"/>`;

/** Programs show what stands in the slide's title and body also in their outline. */
function textBox(id: number, role: "title" | "body" | undefined, place: typeof BODY, paragraphs: string): string {
  const placeholder = { title: '<p:ph type="title"/>', body: '<p:ph type="body" idx="1"/>', none: "" }[role ?? "none"];
  return `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${role ?? "text"} ${id}"/><p:cNvSpPr/><p:nvPr>${placeholder}</p:nvPr></p:nvSpPr><p:spPr><a:xfrm>${frameOf(place)}</a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr><p:txBody><a:bodyPr wrap="square" anchor="${role === "title" ? "ctr" : "t"}"><a:normAutofit/></a:bodyPr><a:lstStyle>${role ? "" : LEVELS}</a:lstStyle>${paragraphs}</p:txBody></p:sp>`;
}

/**
 * LibreOffice counts on behind words that stand between two lists, and would call the first point of the second one the
 * third. Such a number is typed.
 */
function countable(paragraphs: Paragraph[]): Paragraph[] {
  /** By depth, the last number that programs write; none behind a bullet. */
  const last: number[] = [];
  return paragraphs.map(paragraph => {
    const { sign, depth } = paragraph;
    if (typeof sign === "number" && sign <= (last[depth] ?? 0)) return { ...paragraph, sign: `${sign}.` };
    if (typeof sign === "number" || sign === "•") {
      last.length = depth;
      last[depth] = Number(sign) || 0;
    }
    return paragraph;
  });
}

const LEFT = ' algn="r" rtl="1"';
const towards = (words: Span[]): string => (runsLeft(words) ? LEFT : "");

function drawParagraph({ words, depth, level, sign }: Paragraph): string {
  const bullet =
    sign === "•"
      ? '<a:buFont typeface="Arial"/><a:buChar char="•"/>'
      : typeof sign === "number"
        ? `<a:buFont typeface="+mj-lt"/><a:buAutoNum type="arabicPeriod" startAt="${sign}"/>`
        : "";
  const typed = sign === undefined || bullet ? [] : [{ text: `${sign}\t` }];
  const look = `lvl="${depth}"${sign === undefined ? ' indent="0"' : ""}${towards(words)}`;
  const runs = [...typed, ...words].map(span => run(level ? { ...span, bold: true } : span));
  return `<a:p><a:pPr ${look}>${bullet}</a:pPr>${runs.join("")}</a:p>`;
}

function run({ text, bold, italics, strike, isCode }: Span, size?: number): string {
  const look = `lang="zh-CN" altLang="en-US"${size ? ` sz="${size}"` : ""}${bold ? ' b="1"' : ""}${italics ? ' i="1"' : ""}${strike ? ' strike="sngStrike"' : ""}`;
  // Not every program gives a table the letters of its slide.
  const letters = size || isCode ? ink("tx1", isCode ? CODE_FONT : undefined) : "";
  return `<a:r><a:rPr ${look}>${letters}</a:rPr><a:t>${escapeXml(text)}</a:t></a:r>`;
}

const ink = (color: string, font = "+mn-lt"): string =>
  `<a:solidFill><a:schemeClr val="${color}"/></a:solidFill><a:latin typeface="${font}"/><a:ea typeface="+mn-ea"/>`;

function drawTable({ frame, rows, height }: TableShape, id: number, place: typeof BODY): string {
  const { align, widths, scale } = frame;
  const isLeft = runsLeft(...rows.flatMap(({ cells }) => cells));
  // A single row can be longer than a slide.
  const fit = place.height / height;
  const size = Math.max(SMALLEST, Math.round(TABLE_SIZE * scale * Math.sqrt(fit)));
  const leading = `<a:lnSpc><a:spcPts val="${Math.round(size * TABLE_LEADING)}"/></a:lnSpc>`;
  const all = widths.reduce((sum, width) => sum + width, 0);
  const columns = widths.map(width => `<a:gridCol w="${Math.round((width / all) * BODY.width)}"/>`);
  const drawn = rows.map(({ cells, height }, number) => {
    const set = cells.map((words, at) => {
      const look = { center: ' algn="ctr"', right: ' algn="r"', left: "", none: isLeft ? LEFT : "" }[
        align[at] ?? "none"
      ];
      const lines = linesOf(words).map(line => {
        const runs = line.map(span => run(number === 0 ? { ...span, bold: true } : span, size));
        return `<a:p><a:pPr${look}>${leading}</a:pPr>${runs.join("")}<a:endParaRPr lang="zh-CN" sz="${size}"/></a:p>`;
      });
      return `<a:tc><a:txBody><a:bodyPr/><a:lstStyle/>${lines.join("")}</a:txBody><a:tcPr anchor="ctr">${BORDERS}</a:tcPr></a:tc>`;
    });
    return `<a:tr h="${Math.round(height * fit)}">${set.join("")}</a:tr>`;
  });
  return `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="${id}" name="table ${id}"/><p:cNvGraphicFramePr><a:graphicFrameLocks noGrp="1"/></p:cNvGraphicFramePr><p:nvPr/></p:nvGraphicFramePr><p:xfrm>${frameOf(place)}</p:xfrm><a:graphic><a:graphicData uri="${DRAWING.replace("main", "table")}"><a:tbl><a:tblPr${isLeft ? ' rtl="1"' : ""} firstRow="1"/><a:tblGrid>${columns.join("")}</a:tblGrid>${drawn.join("")}</a:tbl></a:graphicData></a:graphic></p:graphicFrame>`;
}

const BORDERS = ["L", "R", "T", "B"]
  .map(side => `<a:ln${side} w="9525"><a:solidFill><a:srgbClr val="B9C9CA"/></a:solidFill></a:ln${side}>`)
  .join("");

function linesOf(words: Span[]): Span[][] {
  const lines: Span[][] = [[]];
  for (const { text, ...look } of words)
    for (const [at, line] of text.split("\n").entries()) {
      if (at > 0) lines.push([]);
      if (line) lines.at(-1)?.push({ ...look, text: line });
    }
  return lines;
}

/** How texts look on each level of lists. */
const LEVELS = Array.from({ length: 9 }, (_, depth) => {
  const name = `a:lvl${depth + 1}pPr`;
  return `<${name} marL="${depth * STEP}" indent="${depth ? -STEP : 0}"><a:spcAft><a:spcPts val="600"/></a:spcAft><a:buNone/><a:defRPr sz="${TEXT_SIZE}">${ink("tx1")}</a:defRPr></${name}>`;
}).join("");

const LAYOUT = "ppt/slideLayouts/slideLayout1.xml";
const MASTER = "ppt/slideMasters/slideMaster1.xml";
const THEME = "ppt/theme/theme1.xml";
/** Where the programs' own numbers begin. */
const FIRST_SLIDE = 256;
const FIRST_MASTER = 2 ** 31;

/** The parts of a presentation with these slides. */
export function makeDeck(slides: string[]): Part[] {
  const parts = slides.map(
    (xml, at): Part => ({ name: `ppt/slides/slide${at + 1}.xml`, type: "presentationml.slide", xml, uses: [LAYOUT] }),
  );
  const ids = slides.map((_, at) => `<p:sldId id="${FIRST_SLIDE + at}" r:id="rId${at + 2}"/>`);
  const empty = "<a:p><a:endParaRPr/></a:p>";
  const places = [textBox(2, "title", TITLE, empty), textBox(3, "body", BODY, empty)];
  const background = '<p:bg><p:bgPr><a:solidFill><a:schemeClr val="bg1"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>';
  return [
    {
      name: "ppt/presentation.xml",
      type: "presentationml.presentation.main",
      xml: `<p:presentation ${NAMESPACES}><p:sldMasterIdLst><p:sldMasterId id="${FIRST_MASTER}" r:id="rId1"/></p:sldMasterIdLst><p:sldIdLst>${ids.join("")}</p:sldIdLst><p:sldSz cx="12192000" cy="6858000"/><p:notesSz cx="6858000" cy="9144000"/></p:presentation>`,
      uses: [MASTER, ...parts.map(({ name }) => name), THEME],
    },
    ...parts,
    {
      name: LAYOUT,
      type: "presentationml.slideLayout",
      xml: `<p:sldLayout ${NAMESPACES} type="tx">${tree(places).replace("<p:cSld>", '<p:cSld name="标题和内容">')}</p:sldLayout>`,
      uses: [MASTER],
    },
    {
      name: MASTER,
      type: "presentationml.slideMaster",
      xml: `<p:sldMaster ${NAMESPACES}>${tree(places, background)}<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" accent1="accent1" accent2="accent2" accent3="accent3" accent4="accent4" accent5="accent5" accent6="accent6" hlink="hlink" folHlink="folHlink"/><p:sldLayoutIdLst><p:sldLayoutId id="${FIRST_MASTER + 1}" r:id="rId1"/></p:sldLayoutIdLst><p:txStyles><p:titleStyle><a:lvl1pPr algn="l"><a:defRPr sz="${TITLE_SIZE}" b="1">${ink("tx2")}</a:defRPr></a:lvl1pPr></p:titleStyle><p:bodyStyle>${LEVELS}</p:bodyStyle></p:txStyles></p:sldMaster>`,
      uses: [LAYOUT, THEME],
    },
    { name: THEME, type: "theme", xml: theme() },
  ];
}

function theme(): string {
  const colors = {
    dk1: "203638",
    lt1: "F7FAFA",
    dk2: "184E53",
    lt2: "E4ECEC",
    accent1: "184E53",
    accent2: "5E8C8F",
    accent3: "B08D57",
    accent4: "8C4A3C",
    accent5: "4F6D8F",
    accent6: "7A8450",
    hlink: "184E53",
    folHlink: "5E8C8F",
  };
  const set = Object.entries(colors).map(([name, color]) => `<a:${name}><a:srgbClr val="${color}"/></a:${name}>`);
  const font = `<a:latin typeface="${FONT}"/><a:ea typeface="${FONT}"/><a:cs typeface=""/>`;
  // Programs want three of each.
  const fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>'.repeat(3);
  const line = '<a:ln w="9525"><a:solidFill><a:schemeClr val="phClr"/></a:solidFill></a:ln>'.repeat(3);
  const effect = "<a:effectStyle><a:effectLst/></a:effectStyle>".repeat(3);
  return `<a:theme xmlns:a="${DRAWING}" name="澜庭"><a:themeElements><a:clrScheme name="澜庭">${set.join("")}</a:clrScheme><a:fontScheme name="澜庭"><a:majorFont>${font}</a:majorFont><a:minorFont>${font}</a:minorFont></a:fontScheme><a:fmtScheme name="澜庭"><a:fillStyleLst>${fill}</a:fillStyleLst><a:lnStyleLst>${line}</a:lnStyleLst><a:effectStyleLst>${effect}</a:effectStyleLst><a:bgFillStyleLst>${fill}</a:bgFillStyleLst></a:fmtScheme></a:themeElements></a:theme>`;
}
