import { type LanguageTexts, textKeys, workshopKeys } from "./text-keys";

/** The texts of one language: a map by key for the site dictionary, and one for each table with a lookup of its own. */
export type Locale = ReadonlyMap<keyof LanguageTexts, ReadonlyMap<string, string>>;

/** Pages put these keys together from what the service sends, such as `ip.status.` and a work's status. */
const localeAliases = [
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
] as const;

/**
 * Fails when a text is missing. The build does this for every language, so that no visitor ever meets a gap. The canvas
 * alone may have some, which `english` fills.
 */
export function buildLocaleTables(code: string, texts: LanguageTexts, english = texts): Locale {
  const read = (table: string, keys: readonly string[], list: readonly string[] = []) => {
    const gap = keys.find((_, index) => !list[index]?.trim());
    if (gap && table === "titlePage") throw new Error(`Incomplete world title-page translation: ${gap}`);
    if (gap || list.length !== keys.length) throw new Error(`Locale resource mismatch: ${code}/${table}`);
    return keys.map((key, index) => [key, list[index] ?? ""] as const);
  };
  const { dictionary: groups, ...tables } = textKeys;
  const groupTexts: Readonly<Record<string, readonly string[]>> = texts.dictionary;
  const dictionary = new Map(Object.entries(groups).flatMap(([group, keys]) => read(group, keys, groupTexts[group])));
  for (const [alias, key] of localeAliases) dictionary.set(alias, dictionary.get(key) ?? "");
  const locale = new Map<keyof LanguageTexts, ReadonlyMap<string, string>>([["dictionary", dictionary]]);
  for (const table of Object.keys(tables) as (keyof typeof tables)[])
    locale.set(table, new Map(read(table, tables[table], texts[table])));
  return locale.set("workshop", buildWorkshopTexts(texts.workshop, english.workshop));
}

/** How a table is called when it lacks a text. */
const workshopTables = {
  canvasTexts: "",
  productionTexts: "production",
  workflowPanelTexts: "workflow",
  editingTexts: "editing",
  novelShelfTexts: "novel",
};

function buildWorkshopTexts(
  texts: LanguageTexts["workshop"],
  english: LanguageTexts["workshop"],
): ReadonlyMap<string, string> {
  const workshop = new Map<string, string>();
  for (const [table, name] of Object.entries(workshopTables) as [keyof typeof workshopTables, string][]) {
    const list: readonly (string | undefined)[] = texts[table];
    for (const [index, key] of workshopKeys[table].entries()) {
      const text = list[index];
      const isThere = table === "productionTexts" ? text !== undefined : !!text?.trim();
      if (name && !isThere) throw new Error(`Incomplete ${name} interface translation: ${key}`);
      workshop.set(key, text || (name ? "" : (english[table][index] ?? "")));
    }
  }
  return workshop;
}
