import { MOST_FIGURES } from "./amounts";

/** What a sheet shows of a stored number, with all its digits. Files choose from which day days count. */
export type Look = (stored: string, start: number) => string;

/**
 * The last digits of a fraction mean nothing: many programs keep 37.8 as 37.799999999999997. Excel keeps 0.055 as 5.5E-2,
 * which must not become 550.
 */
export function storedNumber(stored: string): string {
  const number = Number(stored);
  const isPlain = !/e/i.test(stored) && (stored.length <= MOST_FIGURES || !stored.includes("."));
  return isPlain || !Number.isFinite(number) ? stored : exact(number);
}

const exact = (number: number): string => String(Number(number.toPrecision(MOST_FIGURES)));

/** Excel takes no longer one. */
const LONGEST_FORMAT = 255;

/**
 * Words, signs that are meant as such, and currencies; room, colours and languages. Conditions stay, and brackets around
 * hours, which are counted on beyond a day.
 */
const WORDS = /"([^"]*)"|[\\!](.)|\[\$([^[\]-]*)[^[\]]*\]|[_*].|\[(?!h+\]|m+\]|s+\]|[<>=])[^[\]]*\]/gi;

export function lookOf(format: string): Look {
  const code = format
    .slice(0, LONGEST_FORMAT)
    // A 0 that is shown as a line leaves room for figures behind it.
    .replace(/("-"|-)\?+/g, "$1")
    .replace(WORDS, (_all, ...words) => veiled(words.slice(0, 3).join("")));
  if (/^(?:General|@)$/i.test(code)) return storedNumber;
  const [, unit = "", letter = ""] = /^[^hms]*(\[([hms])\2*\])[^hms]*$/i.exec(code) ?? [];
  const look = numberLook(code.replace(unit || /General|G\/通用格式/gi, "0"));
  const size = UNITS.get(letter.toLowerCase());
  if (size) return (stored, start) => look(exact(Number(stored) * size), start);
  const clock = clockOf(code);
  return clock ? (stored, start) => clock(Number(stored), start) || storedNumber(stored) : look;
}

/** Of a day. Hours, minutes or seconds alone are a number, such as 90 for "[m]". */
const UNITS = new Map([
  ["h", 24],
  ["m", 1440],
  ["s", 86_400],
]);

const VEIL = 0xe000;

/** The signs of words are no places of digits, and no other signs with a meaning. */
const veiled = (text: string): string => text.replace(/[!-~]/g, sign => String.fromCharCode(sign.charCodeAt(0) + VEIL));

const unveiled = (text: string): string =>
  text.replace(/[\ue021-\ue07e]/g, sign => String.fromCharCode(sign.charCodeAt(0) - VEIL));

/** The formats that every program knows by number, the Chinese ones included. Others show what is stored. */
const USUAL_FORMATS = {
  "0": "1 2 3 4 37 38 39 40 41 42 43 44",
  "0%": "9 10",
  "y-m-d": "14 15 16 17 27 28 29 30 31 36 50 51 52 53 54 57 58",
  "h:m": "18 19 20 21 22 32 33 34 35 45 47 55 56",
  "[h]:m": "46",
};

export const usualLooks = (): Map<string, Look> =>
  new Map(
    Object.entries(USUAL_FORMATS).flatMap(([format, ids]) => ids.split(" ").map(id => [id, lookOf(format)] as const)),
  );

const CONDITION = /\[([<>=]+)(-?[\d.]+)\]/;
/** For which numbers the sections are meant, where there are one, two or three. */
const MEANT_FOR = [["<=>"], [">=", "<"], [">", "<", "="]];
/** Less is what computers leave over of sums that are 0, unless it is to be shown as a power of ten. */
const SMALLEST = 1e-6;

function numberLook(code: string): Look {
  const codes = code.split(";", 3).filter(section => !section.includes("@"));
  // Behind conditions, the last one takes the rest.
  const usual = CONDITION.test(code) ? [">", "<"].slice(0, codes.length - 1) : (MEANT_FOR[codes.length - 1] ?? []);
  const sections = codes.map((section, at) => {
    const [condition = "", relations = usual[at] ?? "<=>", bound] = CONDITION.exec(section) ?? [];
    const limit = Number(bound ?? 0);
    const isFor = (value: number) => relations.includes(value < limit ? "<" : value > limit ? ">" : "=");
    return { isFor, show: fillerOf(section.replace(condition, "").trim()) };
  });
  const sectionFor = (value: number) => sections.find(({ isFor }) => isFor(value));
  const smallest = /E[+-]/i.test(code) ? 0 : SMALLEST;
  return number => {
    const stored = Math.abs(Number(number)) < smallest ? "0" : storedNumber(number);
    const value = Number(stored);
    const section = sectionFor(value);
    const shown = section?.show(stored) ?? "";
    // Nothing, or a line, often stands for 0.
    if (Number.isNaN(value) || /^(?:\D*-)?$/.test(shown)) return stored;
    if (value >= 0) return shown;
    // A section for negative numbers says in its own way that they are, as with "亏损". A red one may say nothing.
    const isTold = !section?.isFor(-value) && shown !== sectionFor(-value)?.show(stored);
    return isTold ? shown.replace(/\(([^()\d]*\d[^()]*)\)/, "-$1") : `-${shown}`;
  };
}

/** Puts the figures of a number into their places, without its sign. Gives "" for fractions and powers of ten. */
function fillerOf(section: string): (stored: string) => string {
  const parts = /^([^0#?.]*)((?:[0#?.].*)?[0#?.],*)(.*)$/s.exec(section);
  if (!parts) return () => unveiled(section);
  const [, before = "", places = "", behind = ""] = parts;
  if (/[0#?](?:E[+-]| *\/ *[\d#?])/i.test(section) || /\..*[^0#?,]/.test(places)) return () => "";
  const thousands = /,+(?=\.|$)/.exec(places)?.[0].length ?? 0;
  const power = (section.includes("%") ? 2 : 0) - 3 * thousands;
  const wholes = [...places.replace(/\..*/, "").replace(/,|\ue02e(?=#)/g, "")].reverse();
  // A point that is only a sign moves the others: "0!.0," shows 125000 as 12.5, under "万元".
  const point = wholes.includes(veiled(".")) ? "" : ".";
  return stored => {
    const size = power === 0 ? stored.replace("-", "") : exact(Math.abs(Number(stored)) * 10 ** power);
    const [whole = "", fraction] = size.split(".");
    const figures = [...whole.slice(-wholes.length)];
    const filled = wholes.map(place => (/[0#?]/.test(place) ? (figures.pop() ?? place.replace(/[#?]/, "")) : place));
    const decimals = fraction ? point + fraction : "";
    return unveiled(
      [before, whole.slice(0, -wholes.length), ...figures, ...filled.reverse(), decimals, behind].join(""),
    );
  };
}

type Clock = (days: number, start: number) => string;

/** A date or time is shown in one way, whatever the order of its parts. */
function clockOf(code: string): Clock | undefined {
  if (/aaa|ddd/i.test(code)) return weekdayOf;
  if (/\[[hms]/i.test(code)) return lengthOf;
  if (/[hs]/i.test(code)) return momentOf;
  return /[ymd]/i.test(code) ? dayOf : undefined;
}

/** Days are counted from the end of 1899, and in some files from 1904. */
const DAY_1970 = 25_569;
export const DAY_1904 = 1462;
const LAST_DAY = 2_958_466;

/** Such as 2026-12-22 星期二. The days of a week may also be counted from 1. */
function weekdayOf(days: number, start: number): string {
  const weekday = "六日一二三四五"[Math.floor(days + start) % 7];
  return weekday ? `${dayOf(days, start)} 星期${weekday}`.trim() : "";
}

/** A small number that only looks like a date, as a count of days may, is told as it is stored. */
const dayOf: Clock = (days, start) => (days < 60 ? "" : momentOf(days, start));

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
