/**
 * The languages of the interface, each under its own name, in the order in which they are offered. For the texts of a new one
 * the compiler asks in `src/languages/localize.ts` and `site/languages/site-texts.ts`.
 */
export const uiLanguages = [
  { code: "zh-Hans", native: "简体中文", dir: "ltr" },
  { code: "en", native: "English", dir: "ltr" },
  { code: "fr", native: "Français", dir: "ltr" },
  { code: "es", native: "Español", dir: "ltr" },
  { code: "ru", native: "Русский", dir: "ltr" },
  { code: "ar", native: "العربية", dir: "rtl" },
  { code: "de", native: "Deutsch", dir: "ltr" },
  { code: "ja", native: "日本語", dir: "ltr" },
  { code: "pt", native: "Português", dir: "ltr" },
  { code: "hi", native: "हिन्दी", dir: "ltr" },
  { code: "ur", native: "اردو", dir: "rtl" },
] as const;

export type UiLanguage = (typeof uiLanguages)[number]["code"];

/** Which way a text runs, whatever the page does. */
export const directionOf = (text: string): "ltr" | "rtl" =>
  /^\P{L}*[\p{Script=Arabic}\p{Script=Hebrew}]/u.test(text) ? "rtl" : "ltr";
