const digits = "零一二三四五六七八九十\\d";
const timeOfDay = [
  "凌晨|清晨|拂晓|黎明|早晨|上午|中午|正午|午后|下午|傍晚|黄昏|入夜|夜里|深夜|午夜|子夜|破晓|昨夜|当晚|当夜|次日|翌日|次年",
  "[一二三四五]更(?:时分|天)?",
  "[子丑寅卯辰巳午未申酉戌亥]时",
].join("|");
const clockReading = `[${digits}]{1,3}点(?:半|整|[${digits}]{1,3}分)?`;
const timeMarker = new RegExp(
  [
    `(?:当日|次日|翌日|那天|次年)?(?:${timeOfDay})(?:${clockReading})?`,
    `(?:[〇${digits}]{2,5}年)?[一二三四五六七八九十\\d]{1,3}月[初${digits}]{1,3}[日号]`,
    "\\b\\d{1,2}:\\d{2}\\b",
  ].join("|"),
  "g",
);

/** The latest time that a text names, or nothing. */
export const storyTime = (text: string): string => findStoryTime(text)?.name ?? "";

export function findStoryTime(text: string): { name: string; start: number; end: number } | undefined {
  let time: { name: string; start: number; end: number } | undefined;
  for (const { 0: marker, index } of text.matchAll(timeMarker)) {
    const end = index + marker.length;
    const continues = time && !text.slice(time.end, index).trim();
    time =
      time && continues ? { name: time.name + marker, start: time.start, end } : { name: marker, start: index, end };
  }
  return time;
}
