import { type UiLanguage, uiLanguages } from "../../contract/languages";
import { recall } from "../requests/page-memory";
import type { texts as english } from "./en";

export { type UiLanguage, uiLanguages } from "../../contract/languages";

/** What one language says, by tables. English has every text, and the compiler asks the others for the same. */
export type LanguageTexts = {
  readonly [Table in keyof typeof english]: Readonly<Record<keyof (typeof english)[Table], string>>;
};

export const uiLanguageCodes: readonly UiLanguage[] = uiLanguages.map(({ code }) => code);

/** The two among which the settings dialog lets choose. */
export const legacyUiLanguages = [
  { key: "zh", label: "简体中文" },
  { key: "en", label: "English" },
] as const;

/** Where the reader's choice is kept. */
export const LANGUAGE = "bm_lang";

/** The language that a code of any form means. What isn't among them is Chinese. */
export function normalizeUiLanguage(value: unknown): UiLanguage {
  const [language] = String(value ?? "")
    .trim()
    .toLowerCase()
    .split(/[-_]/);
  return uiLanguageCodes.find(code => code === language) ?? "zh-Hans";
}

export const uiDirection = (value: unknown): "ltr" | "rtl" =>
  uiLanguages.find(({ code }) => code === normalizeUiLanguage(value))?.dir ?? "ltr";

const colons: Partial<Record<UiLanguage, string>> = { "zh-Hans": "：", ja: "：", fr: "\u00a0: " };

/** A label before what it stands for: "积分：12", "Crédits : 12". */
export const withColon = (label: string, lang: string): string =>
  `${label}${colons[normalizeUiLanguage(lang)] ?? ": "}`;

/** What the reader chose last. */
export const initialUiLanguage = (): UiLanguage => normalizeUiLanguage(recall(LANGUAGE));
