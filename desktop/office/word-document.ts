import { blocksOf, CODE_FONT, FONT, isTable, type Paragraph, type Span, type Table, textOf } from "./document-text";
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

/** Numbers the lists. Word counts on by itself, so a new one begins wherever a number doesn't follow from the last. */
function createLists() {
  const starts: number[] = [];
  const open: { id: number; next: number }[] = [];
  return {
    /** Undefined for what must be typed. */
    idOf(depth: number, sign: Paragraph["sign"]): number | undefined {
      if (sign === "•") return 1;
      if (typeof sign !== "number") return undefined;
      const isNext = open[depth]?.next === sign;
      if (!isNext && starts.length === MOST_LISTS - 1) return undefined;
      const id = (isNext && open[depth]?.id) || starts.push(sign) + 1;
      open[depth] = { id, next: sign + 1 };
      return id;
    },
    xml: (): string => {
      const level = (id: number, start: number, format: string, text: string) =>
        `<w:abstractNum w:abstractNumId="${id}"><w:multiLevelType w:val="singleLevel"/><w:lvl w:ilvl="0"><w:start w:val="${start}"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/><w:lvlJc w:val="left"/></w:lvl></w:abstractNum>`;
      const lists = [level(0, 1, "bullet", "•"), ...starts.map((start, at) => level(at + 1, start, "decimal", "%1."))];
      const ids = lists.map((_, id) => `<w:num w:numId="${id + 1}"><w:abstractNumId w:val="${id}"/></w:num>`);
      return `<w:numbering ${WORD}>${lists.join("")}${ids.join("")}</w:numbering>`;
    },
  };
}

function paragraph({ words, depth, isQuoted, level, isRule, sign }: Paragraph, lists: ReturnType<typeof createLists>) {
  const list = lists.idOf(depth, sign);
  const grey = 'w:val="single" w:color="BFBFBF"';
  const borders = `${isQuoted ? `<w:left ${grey} w:sz="12" w:space="8"/>` : ""}${isRule ? `<w:bottom ${grey} w:sz="6" w:space="1"/>` : ""}`;
  const look = [
    level && `<w:pStyle w:val="Heading${level}"/>`,
    list && `<w:numPr><w:ilvl w:val="0"/><w:numId w:val="${list}"/></w:numPr>`,
    borders && `<w:pBdr>${borders}</w:pBdr>`,
    depth > 0 && `<w:ind w:left="${depth * STEP}" w:hanging="${sign === undefined ? 0 : STEP}"/>`,
  ];
  const typed = sign === undefined || list ? [] : [{ text: `${sign}${typeof sign === "number" ? "." : ""}\t` }];
  return `<w:p><w:pPr>${look.filter(Boolean).join("")}</w:pPr>${runs([...typed, ...words])}</w:p>`;
}

function table(block: Table): string {
  const { widths, scale } = fitTable(block, LINE / SIGN);
  const size = Math.round(TABLE_SIZE * scale);
  const columns = widths.map(width => Math.round(width * SIGN));
  const rows = block.rows.map((cells, number) => {
    const set = cells.map((words, at) => {
      const align = block.align[at];
      // The size is the paragraph's too: a new row takes it from there.
      const look = `<w:pStyle w:val="TableText"/>${align ? `<w:jc w:val="${align}"/>` : ""}<w:rPr><w:sz w:val="${size}"/></w:rPr>`;
      return `<w:tc><w:tcPr><w:tcW w:w="${columns[at]}" w:type="dxa"/></w:tcPr><w:p><w:pPr>${look}</w:pPr>${runs(words, { bold: number === 0, size })}</w:p></w:tc>`;
    });
    const isShort = cells.every(words => textOf(words).length < LONG_CELL);
    return `<w:tr><w:trPr>${isShort ? "<w:cantSplit/>" : ""}${number === 0 ? "<w:tblHeader/>" : ""}</w:trPr>${set.join("")}</w:tr>`;
  });
  const grid = columns.map(width => `<w:gridCol w:w="${width}"/>`).join("");
  // Word would join it to a table that follows.
  const end = '<w:p><w:pPr><w:spacing w:after="0" w:line="100" w:lineRule="exact"/></w:pPr></w:p>';
  return `<w:tbl><w:tblPr><w:tblStyle w:val="TableGrid"/><w:tblW w:w="5000" w:type="pct"/></w:tblPr><w:tblGrid>${grid}</w:tblGrid>${rows.join("")}</w:tbl>${end}`;
}

const runs = (words: Span[], { bold, size }: { bold?: boolean; size?: number } = {}): string =>
  words
    .map(span => {
      const look = [
        span.isCode && `<w:rFonts w:ascii="${CODE_FONT}" w:hAnsi="${CODE_FONT}"/>`,
        (bold || span.bold) && "<w:b/>",
        span.italics && "<w:i/>",
        span.strike && "<w:strike/>",
        size && `<w:sz w:val="${size}"/>`,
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
      `<w:style w:type="paragraph" w:styleId="Heading${at + 1}"><w:name w:val="heading ${at + 1}"/><w:basedOn w:val="Normal"/><w:next w:val="Normal"/><w:qFormat/><w:pPr><w:keepNext/><w:keepLines/><w:spacing w:before="240"/><w:outlineLvl w:val="${at}"/></w:pPr><w:rPr><w:b/><w:color w:val="184E53"/><w:sz w:val="${size}"/></w:rPr></w:style>`,
  );
  const borders = ["top", "left", "bottom", "right", "insideH", "insideV"].map(
    side => `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="BFBFBF"/>`,
  );
  const margins = `<w:tblCellMar><w:top w:w="40" w:type="dxa"/><w:left w:w="108" w:type="dxa"/><w:bottom w:w="40" w:type="dxa"/><w:right w:w="108" w:type="dxa"/></w:tblCellMar>`;
  return `<w:styles ${WORD}><w:docDefaults><w:rPrDefault><w:rPr><w:rFonts w:ascii="${FONT}" w:eastAsia="${FONT}" w:hAnsi="${FONT}" w:cs="${FONT}"/><w:sz w:val="${TEXT_SIZE}"/><w:szCs w:val="${TEXT_SIZE}"/><w:lang w:val="en-US" w:eastAsia="zh-CN"/></w:rPr></w:rPrDefault><w:pPrDefault><w:pPr><w:spacing w:after="120"/></w:pPr></w:pPrDefault></w:docDefaults><w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:qFormat/></w:style>${headings.join("")}<w:style w:type="paragraph" w:customStyle="1" w:styleId="TableText"><w:name w:val="Table Text"/><w:basedOn w:val="Normal"/><w:pPr><w:spacing w:after="0"/></w:pPr></w:style><w:style w:type="table" w:default="1" w:styleId="TableNormal"><w:name w:val="Normal Table"/><w:tblPr><w:tblInd w:w="0" w:type="dxa"/>${margins}</w:tblPr></w:style><w:style w:type="table" w:styleId="TableGrid"><w:name w:val="Table Grid"/><w:basedOn w:val="TableNormal"/><w:tblPr><w:tblBorders>${borders.join("")}</w:tblBorders></w:tblPr></w:style></w:styles>`;
}
