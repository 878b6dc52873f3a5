import { keptBeside } from "../contract/kept-beside";
import type { Book, SiteConfig } from "../contract/library";
import { isRecord } from "../contract/loose-values";
import { readSiteConfig, type WorkConfig } from "../contract/site-config";
import { isCharacterCard } from "./book-kind";

interface ArchivedConfig {
  entries: Book["worldEntries"];
  style: string | undefined;
  config: WorkConfig | null;
}

/** Configurations read from world entries, for as long as their book lives. */
const archivedConfigs = new WeakMap<Book, ArchivedConfig>();

/** Books' own configurations as they were read. Whoever edits one puts a new record in its place. */
const readOnce = keptBeside<SiteConfig, WorkConfig>(readSiteConfig);

/** The web studio's settings of a book: its own record, or the text that an import keeps in private world entries. */
export function siteConfig(book: Book | null | undefined): WorkConfig | null {
  if (!book) return null;
  const stored = book.siteConfig;
  if (isRecord(stored)) return readOnce(stored);
  if (!isRecord(book.source) || (book.catalogKind !== "world" && book.catalogKind !== "character")) return null;
  const entries = book.worldEntries;
  const style = book.narration?.style;
  const known = archivedConfigs.get(book);
  if (known && known.entries === entries && known.style === style) return known.config;
  const config = readArchivedConfig(book);
  archivedConfigs.set(book, { entries, style, config });
  return config;
}

/** The configuration by which a book is played. Character cards are always continued natively. */
export const playedConfig = (book: Book): WorkConfig | null => (isCharacterCard(book) ? null : siteConfig(book));

function readArchivedConfig(book: Book): WorkConfig | null {
  try {
    const config: unknown = JSON.parse(joinChunks(book, "source-configuration"));
    if (!isRecord(config)) return null;
    const prompt = config.pre_prompt ?? (book.narration?.style || joinChunks(book, "author-prompt"));
    return readSiteConfig({ ...config, pre_prompt: prompt });
  } catch {
    return null;
  }
}

/** Long texts were cut into entries "name", "name-1", "name-2" and so on. */
function joinChunks(book: Book, name: string): string {
  const chunks: { number: number; text: string }[] = [];
  for (const { id, text } of book.worldEntries ?? []) {
    const number = id === name ? "0" : id.startsWith(`${name}-`) ? id.slice(name.length + 1) : "";
    if (/^\d+$/.test(number)) chunks.push({ number: Number(number), text });
  }
  return chunks
    .sort((a, b) => a.number - b.number)
    .map(chunk => chunk.text)
    .join("");
}
