// Written by hand: the browser's own formats take a tenth of the whole start to load.

/** Year, month and day, as a person writes them: 2026/3/1. */
export function calendarDay(time: number | Date): string {
  const day = new Date(time);
  return `${day.getFullYear()}/${day.getMonth() + 1}/${day.getDate()}`;
}

/** Such as 08:05. */
export const hourOf = (moment: Date): string => [moment.getHours(), moment.getMinutes()].map(twoDigits).join(":");

/** Such as 3月1日 08:05, and 2025年3月1日 08:05 when that isn't this year's. */
export const dayAndTime = (moment: Date): string =>
  `${otherYear(moment, "年")}${moment.getMonth() + 1}月${moment.getDate()}日 ${hourOf(moment)}`;

/** Such as 03/01 08:05, and 2025/03/01 08:05 when that isn't this year's. */
export const shortMoment = (moment: Date): string =>
  `${otherYear(moment, "/")}${[moment.getMonth() + 1, moment.getDate()].map(twoDigits).join("/")} ${hourOf(moment)}`;

function otherYear(moment: Date, mark: string): string {
  const year = moment.getFullYear();
  return year === new Date().getFullYear() ? "" : `${year}${mark}`;
}

/** Such as 2026/3/1 08:05:30. */
export const exactTime = (moment: Date): string =>
  `${calendarDay(moment)} ${hourOf(moment)}:${twoDigits(moment.getSeconds())}`;

/** Sorts records by their ISO times. */
export const latestFirst = (one: { updatedAt: string }, other: { updatedAt: string }): number =>
  Number(other.updatedAt > one.updatedAt) - Number(one.updatedAt > other.updatedAt);

const twoDigits = (number: number): string => String(number).padStart(2, "0");
