import { MOST_FIGURES } from "./amounts";

/** What a sheet shows of a number, or "" where the stored number says the same. Files choose from which day days count. */
export type Look = (value: number, start: number) => string;

/** What is stored, but for the last digits of a fraction: many programs keep 37.8 as 37.799999999999997. */
export function storedNumber(value: string): string {
  const number = Number(value);
  return value.length > MOST_FIGURES && value.includes(".") && Number.isFinite(number)
    ? String(Number(number.toPrecision(MOST_FIGURES)))
    : value;
}

/** Thousands of cells may have one. What is behind that is meant for negative numbers and for texts. */
const LONGEST_FORMAT = 100;

/**
 * What a format has beside its digits: words, signs that are meant as such, currencies, room, colours and conditions. Hours
 * in brackets are counted on beyond a day.
 */
const BESIDE_DIGITS = /"([^"]*)"|[\\!](.)|\[\$([^[\]-]*)(?:-[^[\]]*)?\]|[_*].|\[(?!h+\]|m+\]|s+\])[^[\]]*\]/gi;

/** A date or time is shown in one way, whatever the order of its parts, and a number with all its digits. */
export function lookOf(format: string): Look {
  const written = format.slice(0, LONGEST_FORMAT).replace(/General|G\/通用格式/gi, "0");
  const code = written.replace(BESIDE_DIGITS, "");
  if (/\[[hms]/i.test(code)) return lengthOf;
  if (/[hs]/i.test(code)) return momentOf;
  if (/[ymd]|aaa/i.test(code)) return dayOf;
  const sections = written.split(";").map(readSection);
  return value => sections.map(shown => shown(value)).find(text => text !== undefined) ?? "";
}

/** The formats that every program knows by number, the Chinese ones included. Others show what is stored. */
const USUAL_FORMATS = {
  "0%": "9 10",
  "y-m-d": "14 15 16 17 27 28 29 30 31 36 50 51 52 53 54 57 58",
  "h:m": "18 19 20 21 22 32 33 34 35 45 47 55 56",
  "[h]:m": "46",
};

export const usualLooks = (): Map<string, Look> =>
  new Map(
    Object.entries(USUAL_FORMATS).flatMap(([format, ids]) => ids.split(" ").map(id => [id, lookOf(format)] as const)),
  );

/** Shows the numbers for which a section is meant. Without a condition, the first of several leaves out the negative ones. */
function readSection(section: string, at: number, all: string[]): (value: number) => string | undefined {
  const condition = /\[([<>=]+)(-?[\d.]+)\]/.exec(section);
  const relations = condition?.[1] ?? (at === 0 && all.length > 1 ? ">=" : "<=>");
  const limit = Number(condition?.[2] ?? 0);
  const words = section.replace(BESIDE_DIGITS, (_all, ...texts) => veiled(texts.slice(0, 3).join(""))).trim();
  const code = section.replace(BESIDE_DIGITS, (_all, text, sign) => ((text ?? sign) === "." ? "|" : ""));
  // Fractions and telephone numbers have signs among their digits, and are told as they are stored.
  const parts = /^\+?([^0#?.]*)[0#?.][0#?.,]*((?![.,\ue000-\ue0ff])[^0#?]*)$/.exec(words);
  const [, before = "", behind = ""] = parts ?? [];
  // Numbers of contracts and staff begin with zeros.
  const width = /^0{0,15}/.exec(code)?.[0].length ?? 0;
  const thousands = /[0#?](,+)(?![,0#?])/.exec(code)?.[1]?.length ?? 0;
  // A point that is only a sign moves the others: "0!.0," shows 125000 as 12.5, under "万元".
  const moved = /^[^|]*[0#?]\|(0{1,2}|0{4})[^0|]*$/.exec(code)?.[1]?.length ?? 0;
  const power = (code.includes("%") ? 2 : 0) - 3 * thousands - moved;
  const isStored = !parts || (!before && !behind && width < 2 && power === 0);
  return value => {
    if (!relations.includes(value < limit ? "<" : value > limit ? ">" : "=")) return undefined;
    if (condition && !/[0#?]/.test(code)) return unveiled(words);
    if (isStored || Number.isNaN(value)) return "";
    const size = Number((Math.abs(value) * 10 ** power).toPrecision(MOST_FIGURES));
    const figures = String(size).padStart(width, "0");
    if (value >= 0) return unveiled(before + figures + behind);
    // A red one may have no sign, and another one brackets.
    return unveiled(`-${before.replace(/[-(]/g, "")}${figures}${behind.replace(")", "")}`);
  };
}

const VEIL = 0xe000;

/** The words "YG10" before digits have no place for one. A point alone may stand among them. */
const veiled = (text: string): string =>
  text === "." ? text : text.replace(/[0#?.]/g, sign => String.fromCharCode(sign.charCodeAt(0) + VEIL));

const unveiled = (text: string): string =>
  text.replace(/[\ue000-\ue0ff]/g, sign => String.fromCharCode(sign.charCodeAt(0) - VEIL));

/** Days are counted from the end of 1899, and in some files from 1904. */
const DAY_1970 = 25_569;
export const DAY_1904 = 1462;
const LAST_DAY = 2_958_466;

/** A small number that only looks like a date, as a count of days may, is told as it is stored. */
const dayOf: Look = (days, start) => (days < 60 ? "" : momentOf(days, start));

/** Such as 2026-12-22 or 2026-12-22 14:30. What would lie in the first weeks of 1900 is a time alone, or a sum of times. */
function momentOf(days: number, start: number): string {
  if (days < 60) return lengthOf(days);
  if (!(days < LAST_DAY)) return "";
  const moment = new Date(Math.round((days + start - DAY_1970) * 86_400) * 1000).toISOString().slice(0, 19);
  return moment.replace("T", " ").replace(/(?: 00:00)?:00$/, "");
}

/** Such as 08:30, or 42:30 for hours that were added up. */
function lengthOf(days: number): string {
  if (!(days >= 0 && days < LAST_DAY)) return "";
  const seconds = Math.round(days * 86_400);
  const hours = String(Math.floor(seconds / 3600)).padStart(2, "0");
  return (hours + new Date(seconds * 1000).toISOString().slice(-11, -5)).replace(/:00$/, "");
}
