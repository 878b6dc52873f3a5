/** What a cell shows of a number, where its format makes a moment or a span of time of it. */
export interface TimeFormat {
  hasDay: boolean;
  hasHour: boolean;
  hasSeconds: boolean;
  /** Hours that don't begin again after a day. */
  isSpan: boolean;
}

/** Formats that no workbook writes down. From 27 on each language has its own, all of them days and hours. */
const builtIn: [code: string, ids: number[]][] = [
  ["y/m/d", [14, 15, 16, 17, 27, 28, 29, 30, 31, 36, 50, 51, 52, 53, 54, 57, 58]],
  ["h:m", [18, 20, 32]],
  ["h:m:s", [19, 21, 33, 45, 47]],
  ["y/m/d h:m", [22, 34, 35, 55, 56]],
  ["[h]:m:s", [46]],
];

/** By the number of a format and the code that the workbook gives for it; undefined for plain numbers. */
export function timeFormat(
  id: number,
  code = builtIn.find(([, ids]) => ids.includes(id))?.[0],
): TimeFormat | undefined {
  const signs = (code ?? "")
    // Words, filling and colours. Brackets around hours, minutes or seconds mean a span.
    .replace(/"[^"]*"|[\\_*!].|\[(?!(?:h+|m+|s+)\])[^\]]*\]/gi, "")
    .replace(/;.*/s, "")
    .replace(/s\.0+/i, "s")
    .toLowerCase();
  // Signs for digits: whatever letters stand beside them are a unit.
  if (/[0#?]/.test(signs)) return undefined;
  const hasHour = /[hs]|\[m/.test(signs);
  const hasDay = /[yd]|m{3}|a{3}/.test(signs) || (!hasHour && signs.includes("m"));
  if (!hasDay && !hasHour) return undefined;
  return { hasDay, hasHour, hasSeconds: signs.includes("s"), isSpan: signs.includes("[") };
}

const DAY_SECONDS = 86_400;
/** From the first day of the older count to that of the later one, with which some workbooks from a Mac begin. */
const LATER_START_DAYS = 1462;
/** The last day of the year 9999. */
const LAST_DAY = 2_958_465;

/** Such as 2026-03-01 08:05; undefined where the cell shows no time either. */
export function shownTime(count: number, format: TimeFormat, startsLater: boolean): string | undefined {
  const { hasDay, hasHour, hasSeconds, isSpan } = format;
  const seconds = Math.round(count * DAY_SECONDS);
  const day = Math.floor(seconds / DAY_SECONDS) + (startsLater ? LATER_START_DAYS : 0);
  if (!(seconds >= 0 && day <= LAST_DAY)) return undefined;
  const shown: string[] = [];
  // The count has a 29 February 1900, which never was.
  if (hasDay && day > 0)
    shown.push(new Date(Date.UTC(1899, 11, day < 60 ? 31 + day : 30 + day)).toISOString().slice(0, 10));
  if (hasHour) {
    const hours = Math.floor(seconds / 3600);
    const parts = [isSpan ? hours : hours % 24, Math.floor(seconds / 60) % 60, seconds % 60];
    shown.push(
      parts
        .slice(0, hasSeconds ? 3 : 2)
        .map(part => String(part).padStart(2, "0"))
        .join(":"),
    );
  }
  return shown.join(" ") || undefined;
}
