import type { DesktopBridge, LoadedLibrary } from "../../contract/bridge";
import type { Library } from "../../contract/library";
import { foldTexts, MISSING_TEXT, unfoldTexts } from "../../contract/long-texts";

export interface LibraryLink {
  load(): Promise<LoadedLibrary>;
  save(library: Library): Promise<void>;
}

/**
 * Loads and saves the library so that each picture crosses to the host once. A lasting name stands only for a text
 * that the last successful load or save contained, because the host drops what nothing refers to any more.
 */
export function createLibraryLink(desktop: Pick<DesktopBridge, "load" | "save">): LibraryLink {
  let lasting = new Map<string, string>();

  async function send(library: Library): Promise<void> {
    const kept = new Map<string, string>();
    const fresh = new Map<string, string>();
    const nameOf = (text: string): string => {
      const name = lasting.get(text);
      if (name) {
        kept.set(text, name);
        return name;
      }
      const newName = fresh.get(text) ?? `new-${fresh.size}`;
      fresh.set(text, newName);
      return newName;
    };
    const folded = foldTexts(library, nameOf);
    const texts = Object.fromEntries([...fresh].map(([text, name]) => [name, text]));
    const names = await desktop.save(folded, texts);
    for (const [text, newName] of fresh) {
      const name = names[newName];
      if (name) kept.set(text, name);
    }
    lasting = kept;
  }

  return {
    async load() {
      const { texts = {}, ...answer } = await desktop.load();
      lasting = new Map(Object.entries(texts).map(([name, text]) => [text, name]));
      return { ...answer, db: answer.db && unfoldTexts(answer.db, name => knownText(texts, name)) };
    },
    async save(library) {
      try {
        await send(library);
      } catch (error) {
        if (!String(error).includes(MISSING_TEXT)) throw error;
        // Another library took the place of the one that we knew: send every text once more.
        lasting = new Map();
        await send(library);
      }
    },
  };
}

function knownText(texts: Record<string, string>, name: string): string {
  const text = texts[name];
  if (text === undefined) throw new Error(MISSING_TEXT);
  return text;
}
