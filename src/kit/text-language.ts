/** As far as typefaces care; a text without letters has none. */
export function languageOf(text: string): string | undefined {
  const start = text.slice(0, 2000);
  if (/[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(start)) return "ja";
  if (/\p{Script=Han}/u.test(start)) return "zh-CN";
  return /\p{L}/u.test(start) ? "und" : undefined;
}
