import { type LanguageTexts, normalizeUiLanguage, type UiLanguage, uiLanguageCodes } from "./languages";
import { texts as chinese } from "./zh-Hans";

/** Each language but Chinese is a file of its own, read when it is first shown. */
export const languageFiles: Record<UiLanguage, () => Promise<{ texts: Partial<LanguageTexts> }>> = {
  "zh-Hans": async () => ({ texts: chinese }),
  en: () => import("./en"),
  fr: () => import("./fr"),
  es: () => import("./es"),
  ru: () => import("./ru"),
  ar: () => import("./ar"),
  de: () => import("./de"),
  ja: () => import("./ja"),
  pt: () => import("./pt"),
  hi: () => import("./hi"),
  ur: () => import("./ur"),
};

/** The languages that have been shown so far. */
const loaded = new Map<string, Partial<LanguageTexts>>([["zh-Hans", chinese]]);

/** Until a language has been loaded, its texts read Chinese. */
export async function loadLanguage(value: unknown): Promise<void> {
  const code = normalizeUiLanguage(value);
  if (!loaded.has(code)) loaded.set(code, (await languageFiles[code]()).texts);
}

export const isLoaded = (code: UiLanguage): boolean => loaded.has(code);

/** Pages put these keys together from what the service sends, such as `ip.status.` and a work's status. */
const localeAliases = new Map([
  ["ip.workshop.title", "workshop"],
  ["ip.library.novel", "novels"],
  ["ip.library.comic", "comics"],
  ["ip.library.motion_comic", "motionComics"],
  ["ip.kind.novel", "novels"],
  ["ip.kind.comic", "comics"],
  ["ip.kind.motion_comic", "motionComics"],
  ["ip.status.pending_review", "ip.status.pending"],
  ["ip.status.reviewing", "ip.status.pending"],
  ["ip.status.in_review", "ip.status.pending"],
  ["ip.status.submitted", "ip.status.pending"],
  ["ip.status.approved", "ip.status.published"],
  ["ip.status.changes_requested", "ip.status.rejected"],
  ["studio", "create"],
  ["social", "chat"],
  ["lottery", "checkin"],
  ["ip.action.ai_rewrite", "ip.action.polish"],
  ["ip.action.manual_edit", "ip.action.edit"],
]);

/** What placeholders such as {count} stand for. */
export type TextValues = Readonly<Record<string, unknown>>;

/** A text of the site dictionary. A text in place of the values stands for a key that the dictionary doesn't know. */
export function translateUi(
  lang: unknown,
  key: string,
  values: TextValues | string = {},
  fallback = typeof values === "string" ? values : key,
): string {
  const text = textIn("dictionary", localeAliases.get(key) ?? key, normalizeUiLanguage(lang), fallback);
  return typeof values === "string" ? text : fillIn(text, values);
}

/** In place of a value that isn't there stands `missing`, or else the placeholder itself. */
const fillIn = (text: string, values: TextValues, missing?: string): string =>
  text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? String(values[name] ?? missing) : (missing ?? placeholder),
  );

type KeyOf<Table extends keyof LanguageTexts> = keyof LanguageTexts[Table];

/** For the title page of a world, and wherever else a world is a place to enter. */
export const titleText = (key: KeyOf<"titlePage">, lang: string, values: TextValues = {}): string =>
  fillIn(textIn("titlePage", key, lang), values, "");

/**
 * For the map of worlds. Unlike `titleText` it takes a code in any form, and shows a language that isn't among the site's
 * in English.
 */
export function realmText(key: KeyOf<"realm">, lang = "zh-Hans"): string {
  const [language = ""] = lang.toLowerCase().split(/[-_]/);
  const code = language.startsWith("zh") ? "zh-Hans" : (uiLanguageCodes.find(code => code === language) ?? "en");
  return textIn("realm", key, code);
}

export const authText = (key: KeyOf<"signIn">, lang: string): string => textIn("signIn", key, lang);

/** The sections of the side navigation, and two of its entries. */
export const navSectionText = (key: KeyOf<"navSections">, lang: string): string => textIn("navSections", key, lang);

/** The links at the foot of a narrow window, and names for parts of the page that show none. */
export const navigationLabel = (key: KeyOf<"navigation">, lang: string): string => textIn("navigation", key, lang);

/** For the dialog that brings in a manuscript. */
export const importText = (key: KeyOf<"novelImport">, lang: string): string => textIn("novelImport", key, lang);

/**
 * What the workshop says, by its Chinese text, which is also the answer when there is no other. Without a language it is
 * the page's.
 */
export const workshopText = (key: string, language?: string): string =>
  textIn("workshop", key, language || document.documentElement.lang);

function textIn(table: keyof LanguageTexts, key: string, lang: string, missing = key): string {
  const tables: Partial<LanguageTexts> = loaded.get(lang) ?? chinese;
  const texts: Readonly<Record<string, string>> = tables[table] ?? {};
  return (Object.hasOwn(texts, key) && texts[key]) || missing;
}
