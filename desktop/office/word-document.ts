import {
  blocksOf,
  CODE_FONT,
  FONT,
  isTable,
  type Paragraph,
  runsLeft,
  type Span,
  type Table,
  textOf,
} from "./document-text";
import { escapeXml, makePackage } from "./office-package";
import { fitTable } from "./table-widths";

const WORD = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';

/** By which a list or a quotation moves in; in twentieths of a point, as all lengths here. */
const STEP = 400;
const LINE = 9026;
/** In half points, as programs count them. */
const TEXT_SIZE = 22;
const TABLE_SIZE = 20;
/** The width of a Chinese sign in a table. */
const SIGN = 10 * TABLE_SIZE;
/** In signs. A row that may be longer than a page has to go on on the next. */
const LONG_CELL = 300;
const HEADING_SIZES = [36, 30, 26, 24, 22, 22];

export async function makeWordDocument(text: string, title: string): Promise<Uint8Array> {
  const lists = createLists();
  const body = blocksOf(text).map(block => (isTable(block) ? table(block) : paragraph(block, lists)));
  const page = `<w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1440" w:right="1440" w:bottom="1440" w:left="1440" w:header="720" w:footer="720" w:gutter="0"/></w:sectPr>`;
  return makePackage(
    [
      {
        name: "word/document.xml",
        type: "wordprocessingml.document.main",
        xml: `<w:document ${WORD}><w:body>${body.join("")}${page}</w:body></w:document>`,
        uses: ["word/styles.xml", "word/numbering.xml", "word/settings.xml"],
      },
      { name: "word/styles.xml", type: "wordprocessingml.styles", xml: styles() },
      { name: "word/numbering.xml", type: "wordprocessingml.numbering", xml: lists.xml() },
      {
        name: "word/settings.xml",
        type: "wordprocessingml.settings",
        // Without it, Word takes the document for one of 2007.
        xml: `<w:settings ${WORD}><w:defaultTabStop w:val="${4 * STEP}"/><w:compat><w:compatSetting w:name="compatibilityMode" w:uri="http://schemas.microsoft.com/office/word" w:val="15"/></w:compat></w:settings>`,
      },
    ],
    title,
  );
}

/** Word numbers no paragraph of a list beyond this. */
const MOST_LISTS = 2046;

/** What an item begins with where the program writes it. */
type Mark = number | "•";

interface List {
  id: number;
  /** The list around it, whose numbers go on when somebody raises an item. */
  root?: List;
  /** What its own levels begin with. */
  starts: Mark[];
  /** What the program would write next, by level. A list shares it with those within. */
  next: Mark[];
}

/** Numbers the lists. Programs count by themselves, so a new one begins only where a mark doesn't follow. */
function createLists() {
  const lists: List[] = [];
  /** By level, the last list of numbers and that of bullets, the newer one first. */
  const open: List[][] = [];
  return {
    /** Undefined for what must be typed. */
    placeOf(depth: number, sign: Paragraph["sign"]): { id: number; level: number } | undefined {
      if (typeof sign !== "number" && sign !== "•") return undefined;
      const level = depth - 1;
      const last = open[level] ?? [];
      const around = open[level - 1]?.[0];
      const follows = ({ next, starts }: List) => (next[level] ?? starts[level] ?? sign) === sign;
      let list = [...last, ...(around ? [around] : [])].find(follows);
      if (!list) {
        if (lists.length === MOST_LISTS) return undefined;
        list = { id: lists.length + 1, root: around?.root ?? around, starts: [], next: around?.next ?? [] };
        lists.push(list);
      }
      list.starts[level] ??= sign;
      // Below each item, deeper levels are counted anew.
      list.next.length = level;
      list.next[level] = typeof sign === "number" ? sign + 1 : sign;
      open.length = level;
      open[level] = [list, ...last.filter(({ starts }) => typeof starts[level] !== typeof sign)];
      return { id: list.id, level };
    },
    xml: (): string => {
      const roots = lists.filter(({ root }) => !root).map(rootXml);
      return `<w:numbering ${WORD}>${roots.join("")}${lists.map(listXml).join("")}</w:numbering>`;
    },
  };
}

/** All that Word has, so that somebody can go on below what was written. */
const LEVELS = 9;

function rootXml({ id, starts }: List): string {
  const below = starts.at(-1) === "•" ? "•" : 1;
  const levels = Array.from({ length: LEVELS }, (_, at) => levelXml(starts[at] ?? below, at));
  return `<w:abstractNum w:abstractNumId="${id}"><w:multiLevelType w:val="multilevel"/>${levels.join("")}</w:abstractNum>`;
}

function listXml({ id, root, starts }: List): string {
  const own = starts.map(
    (mark, at) =>
      `<w:lvlOverride w:ilvl="${at}"><w:startOverride w:val="${mark === "•" ? 1 : mark}"/>${levelXml(mark, at)}</w:lvlOverride>`,
  );
  return `<w:num w:numId="${id}"><w:abstractNumId w:val="${root?.id ?? id}"/>${root ? own.join("") : ""}</w:num>`;
}

function levelXml(mark: Mark, level: number): string {
  const [start, format, text] = mark === "•" ? [1, "bullet", mark] : [mark, "decimal", `%${level + 1}.`];
  return `<w:lvl w:ilvl="${level}"><w:start w:val="${start}"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/><w:lvlJc w:val="left"/><w:pPr>${indent(level + 1, STEP)}</w:pPr></w:lvl>`;
}

const indent = (depth: number, hanging: number): string => `<w:ind w:left="${depth * STEP}" w:hanging="${hanging}"/>`;

function paragraph({ words, depth, isQuoted, level, isRule, sign }: Paragraph, lists: ReturnType<typeof createLists>) {
  const place = lists.placeOf(depth, sign);
  const grey = 'w:val="single" w:color="BFBFBF"';
  const borders = `${isQuoted ? `<w:left ${grey} w:sz="12" w:space="8"/>` : ""}${isRule ? `<w:bottom ${grey} w:sz="6" w:space="1"/>` : ""}`;
  const isLeft = runsLeft(words);
  const look = [
    level && `<w:pStyle w:val="Heading${level}"/>`,
    place && `<w:numPr><w:ilvl w:val="${place.level}"/><w:numId w:val="${place.id}"/></w:numPr>`,
    borders && `<w:pBdr>${borders}</w:pBdr>`,
    isLeft && "<w:bidi/>",
    depth > 0 && !place && indent(depth, sign === undefined ? 0 : STEP),
  ];
  const typed = sign === undefined || place ? [] : [{ text: `${sign}${typeof sign === "number" ? "." : ""}\t` }];
  return `<w:p><w:pPr>${look.filter(Boolean).join("")}</w:pPr>${runs([...typed, ...words], { isLeft })}</w:p>`;
}

function table(block: Table): string {
  const { widths, scale } = fitTable(block, LINE / SIGN);
  const size = Math.round(TABLE_SIZE * scale);
  const columns = widths.map(width => Math.round(width * SIGN));
  const isLeft = runsLeft(...block.rows.flat());
  const rows = block.rows.map((cells, number) => {
    const set = cells.map((words, at) => {
      const align = block.align[at];
      // The size is the paragraph's too: a new row takes it from there.
      const look = `<w:pStyle w:val="TableText"/>${isLeft ? "<w:bidi/>" : ""}${align ? `<w:jc w:val="${align}"/>` : ""}<w:rPr>${sizeOf(size)}</w:rPr>`;
      return `<w:tc><w:tcPr><w:tcW w:w="${columns[at]}" w:type="dxa"/></w:tcPr><w:p><w:pPr>${look}</w:pPr>${runs(words, { bold: number === 0, size, isLeft })}</w:p></w:tc>`;
    });
    const isShort = cells.every(words => textOf(words).length < LONG_CELL);
    return `<w:tr><w:trPr>${isShort ? "<w:cantSplit/>" : ""}${number === 0 ? "<w:tblHeader/>" : ""}</w:trPr>${set.join("")}</w:tr>`;
  });
  const grid = columns.map(width => `<w:gridCol w:w="${width}"/>`).join("");
  // Word would join it to a table that follows.
  const end = '<w:p><w:pPr><w:spacing w:after="0" w:line="100" w:lineRule="exact"/></w:pPr></w:p>';
  return `<w:tbl><w:tblPr><w:tblStyle w:val="TableGrid"/>${isLeft ? "<w:bidiVisual/>" : ""}<w:tblW w:w="5000" w:type="pct"/></w:tblPr><w:tblGrid>${grid}</w:tblGrid>${rows.join("")}</w:tbl>${end}`;
}

/** Arabic and Indian letters have looks of their own. */
const BOLD = "<w:b/><w:bCs/>";
const sizeOf = (size: number): string => `<w:sz w:val="${size}"/><w:szCs w:val="${size}"/>`;

const runs = (words: Span[], { bold, size, isLeft }: { bold?: boolean; size?: number; isLeft: boolean }): string =>
  words
    .map(span => {
      const look = [
        span.isCode && `<w:rFonts w:ascii="${CODE_FONT}" w:hAnsi="${CODE_FONT}"/>`,
        (bold || span.bold) && BOLD,
        span.italics && "<w:i/><w:iCs/>",
        span.strike && "<w:strike/>",
        size && sizeOf(size),
        isLeft && "<w:rtl/>",
      ];
      // Within a text, Word takes line breaks and tabs for blanks.
      const text = escapeXml(span.text).replace(
        /[\n\t]/g,
        sign => `</w:t><w:${sign === "\n" ? "br" : "tab"}/><w:t xml:space="preserve">`,
      );
      return `<w:r><w:rPr>${look.filter(Boolean).join("")}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
    })
    .join("");

function styles(): string {
  const headings = HEADING_SIZES.map(
    (size, at) =>
      `<w:style w:type="paragraph" w:styleId="Heading${at + 1}"><w:name w:val="heading ${at + 1}"/><w:basedOn w:val="Normal"/><w:next w:val="Normal"/><w:qFormat/><w:pPr><w:keepNext/><w:keepLines/><w:spacing w:before="240"/><w:outlineLvl w:val="${at}"/></w:pPr><w:rPr>${BOLD}<w:color w:val="184E53"/>${sizeOf(size)}</w:rPr></w:style>`,
  );
  const borders = ["top", "left", "bottom", "right", "insideH", "insideV"].map(
    side => `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="BFBFBF"/>`,
  );
  const margins = `<w:tblCellMar><w:top w:w="40" w:type="dxa"/><w:left w:w="108" w:type="dxa"/><w:bottom w:w="40" w:type="dxa"/><w:right w:w="108" w:type="dxa"/></w:tblCellMar>`;
  return `<w:styles ${WORD}><w:docDefaults><w:rPrDefault><w:rPr><w:rFonts w:ascii="${FONT}" w:eastAsia="${FONT}" w:hAnsi="${FONT}" w:cs="${FONT}"/>${sizeOf(TEXT_SIZE)}<w:lang w:val="en-US" w:eastAsia="zh-CN"/></w:rPr></w:rPrDefault><w:pPrDefault><w:pPr><w:spacing w:after="120"/></w:pPr></w:pPrDefault></w:docDefaults><w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:qFormat/></w:style>${headings.join("")}<w:style w:type="paragraph" w:customStyle="1" w:styleId="TableText"><w:name w:val="Table Text"/><w:basedOn w:val="Normal"/><w:pPr><w:spacing w:after="0"/></w:pPr></w:style><w:style w:type="table" w:default="1" w:styleId="TableNormal"><w:name w:val="Normal Table"/><w:tblPr><w:tblInd w:w="0" w:type="dxa"/>${margins}</w:tblPr></w:style><w:style w:type="table" w:styleId="TableGrid"><w:name w:val="Table Grid"/><w:basedOn w:val="TableNormal"/><w:tblPr><w:tblBorders>${borders.join("")}</w:tblBorders></w:tblPr></w:style></w:styles>`;
}
