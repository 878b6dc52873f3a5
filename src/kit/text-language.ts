/** As far as typefaces care; a text without letters has none. */
export function languageOf(text: string): string | undefined {
  const start = text.slice(0, 2000);
  if (/[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(start)) return "ja";
  if (/\p{Script=Han}/u.test(start)) return "zh-CN";
  return /\p{L}/u.test(start) ? "und" : undefined;
}

/** In which a text is read aloud, whatever the page speaks. Of languages with one alphabet only the page can tell which it is. */
export function spokenLanguage(text: string, page = document.documentElement.lang): string {
  const written = languageOf(text);
  if (written !== "und") return written ?? (page || "zh-CN");
  return page && !/^(?:zh|ja)/.test(page) ? page : "en-US";
}
