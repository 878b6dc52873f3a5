import { keywordsOf, type WorkConfig, type WorldBookRow } from "../../contract/site-config";

export const UNSORTED = "默认分类";

/** Where and when the words of an entry are looked for. */
export interface LoreStyle {
  trigger_scope?: string;
  match_mode?: string;
  impact_scope?: string[];
}

/** Of a new entry, unless its author says otherwise. */
export const usualLoreStyle = { trigger_scope: "user", match_mode: "or", impact_scope: ["prompt"] };

/** The folder in which an entry of the world book lies. */
export const loreCategory = ({ category }: WorldBookRow): string =>
  typeof category === "string" && category.trim() ? category : UNSORTED;

/** All folders: the first one, those that the author made, and those that entries name. */
export function loreGroups({ world_categories, world_book }: WorkConfig): string[] {
  const made = Array.isArray(world_categories) ? world_categories : [];
  const named = made.filter(name => typeof name === "string" && name.trim());
  return [...new Set([UNSORTED, ...named, ...(world_book ?? []).map(loreCategory)])];
}

export function loreKeywords(row: WorldBookRow): string {
  const words = keywordsOf(row);
  return Array.isArray(words) ? words.join(",") : String(words);
}

/** Without a folder, entries of all folders match. */
export function loreMatches(row: WorldBookRow, folder: string, query: string): boolean {
  if (folder && loreCategory(row) !== folder) return false;
  const wanted = query.trim().toLowerCase();
  if (!wanted) return true;
  return [row.name, loreKeywords(row), row.content].some(text => (text ?? "").toLowerCase().includes(wanted));
}
