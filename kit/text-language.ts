/** As far as typefaces care; a text without letters has none. */
export function languageOf(text: string): string | undefined {
  const start = text.slice(0, 2000);
  const chinese = start.match(/\p{Script=Han}/gu)?.length ?? 0;
  // Chinese texts have single Japanese words too.
  if ((start.match(JAPANESE)?.length ?? 0) > chinese / 4) return "ja";
  if (chinese) return "zh-CN";
  return /\p{L}/u.test(start) ? "und" : undefined;
}

/** Without those that Chinese writers use as well, in faces such as "ヾ(≧▽≦*)o" and in "我の小店". */
const JAPANESE = /(?![のノﾉヾヽゝゞづつっツロヘ])[\p{Script=Hiragana}\p{Script=Katakana}]/gu;

/** What the paragraph of a line is marked with, so that it is set as its words need it. */
export const lineSetting = (line: string): string => {
  if (isForeign(line)) return ' lang="und"';
  const classes = [longWord.test(line) && "ragged", /^[　\u2003]/.test(line) && "indented"].filter(Boolean);
  return classes.length > 0 ? ` class="${classes.join(" ")}"` : "";
};

/** Letters that a line can't end within. Where they begin a new one, the full line before would be pulled apart. */
const longWord = /[\p{Script=Latin}\d][^\s\p{Script=Han}、。，：；！？「」“”—…-]{7}/u;

/** Whichever language it is, its quotes are narrower than the Chinese ones. */
const isForeign = (line: string): boolean => /\p{Script=Latin}/u.test(line) && !/\p{Script=Han}/u.test(line);

/** In which a text is read aloud, whatever the page speaks. Of languages with one alphabet only the page can tell which it is. */
export function spokenLanguage(text: string, page = document.documentElement.lang): string {
  const written = languageOf(text);
  if (written !== "und") return written ?? (page || "zh-CN");
  const [, ...languages] = alphabets.find(([letters]) => letters.test(text)) ?? latin;
  return languages.find(language => language === page) ?? languages[0];
}

const latin = [/^\P{L}*\p{Script=Latin}/u, "en-US", "en", "fr", "es", "de", "pt"] as const;
const alphabets = [
  latin,
  [/^\P{L}*\p{Script=Cyrillic}/u, "ru"],
  [/^\P{L}*\p{Script=Arabic}/u, "ar", "ur"],
  [/^\P{L}*\p{Script=Devanagari}/u, "hi"],
  [/^\P{L}*\p{Script=Hangul}/u, "ko"],
] as const;
