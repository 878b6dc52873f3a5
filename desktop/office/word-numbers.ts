import { readXml } from "./read-xml";

/** Where a paragraph stands among the lists of its document, by its own words or by those of its style. */
export interface ListPlace {
  style?: string;
  list?: string;
  /** From 0. */
  level?: number;
}

interface Level {
  start: number;
  format: string;
  /** With "%1" for the number of the first level, and so on. */
  text: string;
  /** Whose paragraphs stand on this level. */
  style: string;
  /** Below "第一条" stands 1.1. */
  isDecimal?: boolean;
  /** Only so many levels, from the first, begin it anew: clauses often count on from chapter to chapter. */
  restart?: number;
}

/** Lists of one kind go on counting together. */
interface Kind {
  levels: Level[];
  /** The name of the list style that says what it looks like. */
  link?: string;
  /** The last number on each level. */
  counts: (number | undefined)[];
}

interface List {
  kind?: Kind;
  /** As in its kind, but for those that it describes itself. */
  levels: Level[];
  /** The levels that begin anew with this list. */
  restarts: Map<number, number>;
}

/**
 * Gives for one paragraph after the other the number that Word writes before it. It stands in no text, though contracts
 * and minutes are quoted by it.
 */
export async function paragraphNumbers(parts: Map<string, Buffer>): Promise<(place: ListPlace) => string> {
  const lists = await readLists(parts.get("word/numbering.xml"));
  const styles = lists.size > 0 ? await readStyles(parts.get("word/styles.xml")) : new Map<string, ListPlace>();
  return place => {
    const ofStyle = styles.get(place.style ?? "");
    const list = lists.get(place.list ?? ofStyle?.list ?? "");
    if (!list?.kind) return "";
    const { levels } = list;
    const { counts } = list.kind;
    const linked = levels.findIndex(level => level?.style && level.style === place.style);
    const at = place.level ?? (place.list ? 0 : (ofStyle?.level ?? Math.max(0, linked)));
    const level = levels[at];
    if (!level) return "";
    const first = list.restarts.get(at);
    list.restarts.delete(at);
    counts[at] = first ?? (counts[at] ?? level.start - 1) + 1;
    for (let above = 0; above < at; above++) counts[above] ??= levels[above]?.start ?? 0;
    for (let below = at + 1; below < counts.length; below++)
      if (at < (levels[below]?.restart ?? below)) counts[below] = undefined;
    if (level.format === "bullet") return "";
    return level.text.replace(/%(\d)/g, (_sign, number) => {
      const { format = "", start = 0 } = levels[number - 1] ?? {};
      return written(counts[number - 1] ?? start, level.isDecimal ? "decimal" : format);
    });
  };
}

async function readLists(xml: Buffer | undefined): Promise<Map<string, List>> {
  const kinds = new Map<string, Kind>();
  const named = new Map<string, Kind>();
  const lists = new Map<string, List>();
  let kind: Kind | undefined;
  let list: List | undefined;
  let levels: Level[] = [];
  let at = 0;
  await readXml(xml, {
    open({ name, attributes }) {
      const value = attributes["w:val"] ?? "";
      const level = levels[at];
      if (name === "w:abstractNum") {
        kinds.set(attributes["w:abstractNumId"] ?? "", (kind = { levels: [], counts: [] }));
        levels = kind.levels;
      } else if (name === "w:num") {
        lists.set(attributes["w:numId"] ?? "", (list = { levels: [], restarts: new Map() }));
        levels = list.levels;
      } else if (name === "w:abstractNumId" && list) list.kind = kinds.get(value);
      else if (name === "w:styleLink" && kind) named.set(value, kind);
      else if (name === "w:numStyleLink" && kind) kind.link = value;
      else if (name === "w:lvlOverride") at = levelIn(attributes["w:ilvl"]);
      else if (name === "w:lvl") {
        at = levelIn(attributes["w:ilvl"]);
        levels[at] = { start: 0, format: "decimal", text: "", style: "" };
      } else if (name === "w:startOverride") list?.restarts.set(at, Number(value) || 0);
      else if (!level) return;
      else if (name === "w:start") level.start = Number(value) || 0;
      else if (name === "w:numFmt") level.format = value;
      else if (name === "w:lvlText") level.text = value.slice(0, LONGEST_NUMBER);
      else if (name === "w:pStyle") level.style = value;
      else if (name === "w:isLgl") level.isDecimal = true;
      else if (name === "w:lvlRestart") level.restart = Number(value) || 0;
    },
  });
  for (const one of lists.values()) {
    one.kind = named.get(one.kind?.link ?? "") ?? one.kind;
    one.levels = Object.assign([...(one.kind?.levels ?? [])], one.levels);
  }
  return lists;
}

/** The lists of styles. What a style doesn't say holds as in the one on which it is based. */
async function readStyles(xml: Buffer | undefined): Promise<Map<string, ListPlace>> {
  const styles = new Map<string, ListPlace>();
  let style: ListPlace = {};
  await readXml(xml, {
    open({ name, attributes }) {
      const value = attributes["w:val"] ?? "";
      if (name === "w:style") styles.set(attributes["w:styleId"] ?? "", (style = {}));
      else if (name === "w:basedOn") style.style = value;
      else readPlace(style, name, value);
    },
  });
  // Styles may be based on each other in a circle.
  for (const one of styles.values())
    for (let steps = 0, base = one.style; base && one.list === undefined && steps < 10; steps++) {
      const { list, level, style: next } = styles.get(base) ?? {};
      Object.assign(one, { list, level: one.level ?? level });
      base = next;
    }
  return styles;
}

export function readPlace(place: ListPlace, name: string, value = ""): void {
  if (name === "w:numId") place.list = value;
  else if (name === "w:ilvl") place.level = levelIn(value);
  else if (name === "w:pStyle") place.style = value;
}

/** Lists have nine levels. */
const levelIn = (value = ""): number => (/^[0-8]$/.test(value) ? Number(value) : 0);

/** It stands before every paragraph of a list. */
const LONGEST_NUMBER = 100;

const LETTERS = [..."abcdefghijklmnopqrstuvwxyz"];
const ROMAN_TENS = ["", "x", "xx", "xxx", "xl", "l", "lx", "lxx", "lxxx", "xc"];
const ROMAN_UNITS = ["", "i", "ii", "iii", "iv", "v", "vi", "vii", "viii", "ix"];

/** Formats that count with signs of their own, as far as they go. */
const SIGNS = new Map([
  ["lowerLetter", [1, 2, 3].flatMap(times => LETTERS.map(letter => letter.repeat(times)))],
  ["lowerRoman", ROMAN_TENS.flatMap(tens => ROMAN_UNITS.map(units => tens + units)).slice(1)],
  ["ideographTraditional", [..."甲乙丙丁戊己庚辛壬癸"]],
  ["ideographZodiac", [..."子丑寅卯辰巳午未申酉戌亥"]],
  ["decimalEnclosedCircle", [..."①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳"]],
  ["decimalZero", ["01", "02", "03", "04", "05", "06", "07", "08", "09"]],
]);

/** The figures from 0 to 9, then ten, hundred and thousand. */
const FIGURES = "零一二三四五六七八九十百千";
const LEGAL_FIGURES = new Map([
  ["chineseLegalSimplified", "零壹贰叁肆伍陆柒捌玖拾佰仟"],
  ["ideographLegalTraditional", "零壹貳參肆伍陸柒捌玖拾佰仟"],
]);

function written(number: number, format: string): string {
  if (format === "none") return "";
  const sign = SIGNS.get(format.replace("upper", "lower").replace(/Chinese$/, ""))?.[number - 1];
  if (sign) return format.startsWith("upper") ? sign.toUpperCase() : sign;
  const digits = [...String(number)];
  if (!/^(?:chinese|ideograph|japanese|taiwanese)/.test(format) || number >= 10_000) return digits.join("");
  const figures = LEGAL_FIGURES.get(format) ?? FIGURES;
  return digits
    .map((digit, at) => {
      const zeros = digits.length - 1 - at;
      return `${figures[Number(digit)]}${digit !== "0" && zeros > 0 ? figures[9 + zeros] : ""}`;
    })
    .join("")
    .replace(/零+/g, "零")
    .replace(/(?<=.)零$/, "")
    .replace(/^一十/, "十");
}
