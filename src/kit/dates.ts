// Written by hand: the browser's own formats take a tenth of the whole start to load.

/** Year, month and day, as a person writes them: 2026/3/1. */
export function calendarDay(time: number | Date): string {
  const day = new Date(time);
  return `${day.getFullYear()}/${day.getMonth() + 1}/${day.getDate()}`;
}

/** Such as 3月1日 08:05. */
export function dayAndTime(moment: Date): string {
  const [hour, minute] = [moment.getHours(), moment.getMinutes()].map(number => String(number).padStart(2, "0"));
  return `${moment.getMonth() + 1}月${moment.getDate()}日 ${hour}:${minute}`;
}
