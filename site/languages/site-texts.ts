import { normalizeUiLanguage, type UiLanguage, uiLanguageCodes } from "./languages";
import { buildLocaleTables, type Locale } from "./locale-tables";
import type { LanguageTexts, textKeys } from "./text-keys";
import { texts as chinese } from "./zh-Hans";

/** Each language but Chinese is a file of its own, read when it is first shown. */
export const languageFiles: Record<UiLanguage, () => Promise<{ texts: LanguageTexts }>> = {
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

const inChinese = buildLocaleTables("zh-Hans", chinese);

/** The languages that have been shown so far. */
const uiLocaleTables = new Map<string, Locale>([["zh-Hans", inChinese]]);

/** Until a language has been loaded, its texts read Chinese. */
export async function loadLanguage(value: unknown): Promise<void> {
  const code = normalizeUiLanguage(value);
  if (uiLocaleTables.has(code)) return;
  const file = await languageFiles[code]();
  const hasGaps = file.texts.workshop.canvasTexts.some(text => !text);
  const english = hasGaps ? await languageFiles.en() : undefined;
  uiLocaleTables.set(code, buildLocaleTables(code, file.texts, english?.texts));
}

export const isLoaded = (code: UiLanguage): boolean => uiLocaleTables.has(code);

const localeOf = (lang: unknown): Locale => uiLocaleTables.get(String(lang)) ?? inChinese;

/** What placeholders such as {count} stand for. */
export type TextValues = Readonly<Record<string, unknown>>;

/** A text of the site dictionary. A text in place of the values stands for a key that the dictionary doesn't know. */
export function translateUi(
  lang: unknown,
  key: string,
  values: TextValues | string = {},
  fallback = typeof values === "string" ? values : key,
): string {
  const text = localeOf(normalizeUiLanguage(lang)).get("dictionary")?.get(key) ?? fallback;
  return typeof values === "string" ? text : fillIn(text, values);
}

/** In place of a value that isn't there stands `missing`, or else the placeholder itself. */
const fillIn = (text: string, values: TextValues, missing?: string): string =>
  text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? String(values[name] ?? missing) : (missing ?? placeholder),
  );

type OwnTable = Exclude<keyof typeof textKeys, "dictionary">;
type KeyOf<Table extends OwnTable> = (typeof textKeys)[Table][number];

/** For the title page of a world, and wherever else a world is a place to enter. */
export const titleText = (key: KeyOf<"titlePage">, lang: string, values: TextValues = {}): string =>
  fillIn(ownText("titlePage", key, lang), values, "");

/**
 * For the map of worlds. Unlike `titleText` it takes a code in any form, and shows a language that isn't among the site's
 * in English.
 */
export function realmText(key: KeyOf<"realm">, lang = "zh-Hans"): string {
  const [language = ""] = lang.toLowerCase().split(/[-_]/);
  const code = language.startsWith("zh") ? "zh-Hans" : (uiLanguageCodes.find(code => code === language) ?? "en");
  return ownText("realm", key, code);
}

export const authText = (key: KeyOf<"signIn">, lang: string): string => ownText("signIn", key, lang);

/** The sections of the side navigation, and two of its entries. */
export const navSectionText = (key: KeyOf<"navSections">, lang: string): string => ownText("navSections", key, lang);

/** The links at the foot of a narrow window, and names for parts of the page that show none. */
export const navigationLabel = (key: KeyOf<"navigation">, lang: string): string => ownText("navigation", key, lang);

/** For the dialog that brings in a manuscript. */
export const importText = (key: KeyOf<"novelImport">, lang: string): string => ownText("novelImport", key, lang);

/**
 * What the workshop says, by its Chinese text, which is also the answer when there is no other. Without a language it is
 * the page's.
 */
export const workshopText = (key: string, language?: string): string =>
  uiLocaleTables
    .get(language || document.documentElement.lang)
    ?.get("workshop")
    ?.get(key) || key;

const ownText = <Table extends OwnTable>(table: Table, key: KeyOf<Table>, lang: string): string =>
  localeOf(lang).get(table)?.get(key) ?? key;
