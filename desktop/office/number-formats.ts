/** Shows a number of days, counted from a day that files choose. */
export type Clock = (days: number, start: number) => string;

const LONGEST_FORMAT = 255;

/** A format for dates names a part of one outside its words and colours. In brackets, hours are counted on beyond a day. */
export function clockOf(format: string): Clock | undefined {
  const code = format.slice(0, LONGEST_FORMAT).replace(/"[^"]*"|\\.|\[(?!h+\]|m+\]|s+\])[^\]]*\]/gi, "");
  if (/\[[hms]/i.test(code)) return lengthOf;
  if (/[hs]/i.test(code)) return momentOf;
  return /[ymd]|aaa/i.test(code) ? dayOf : undefined;
}

/** The dates and times among the formats that every program knows by number, the Chinese ones included. */
export const USUAL_DATES = /^(?:1[4-7]|2[7-9]|3[016]|5[0-478])$/;
export const USUAL_TIMES = /^(?:1[89]|2[0-2]|3[2-5]|4[57]|5[56])$/;
/** Days are counted from the end of 1899, and in some files from 1904. */
const DAY_1970 = 25_569;
export const DAY_1904 = 1462;
const LAST_DAY = 2_958_466;

/** A small number that only looks like a date, as a count of days may, is told as it is stored. */
export const dayOf: Clock = (days, start) => (days < 60 ? "" : momentOf(days, start));

/** Such as 2026-12-22 or 2026-12-22 14:30. What would lie in the first weeks of 1900 is a time alone, or a sum of times. */
export function momentOf(days: number, start: number): string {
  if (days < 60) return lengthOf(days);
  if (!(days < LAST_DAY)) return "";
  const moment = new Date(Math.round((days + start - DAY_1970) * 86_400) * 1000).toISOString().slice(0, 19);
  return moment.replace("T", " ").replace(/(?: 00:00)?:00$/, "");
}

/** Such as 08:30, or 42:30 for hours that were added up. */
export function lengthOf(days: number): string {
  if (!(days >= 0 && days < LAST_DAY)) return "";
  const seconds = Math.round(days * 86_400);
  const parts = [seconds / 3600, (seconds / 60) % 60, seconds % 60].map(part => String(Math.floor(part)));
  return parts
    .map(part => part.padStart(2, "0"))
    .join(":")
    .replace(/:00$/, "");
}
