import type { DesktopBridge, LoadedLibrary } from "../../contract/bridge";
import { cloneTree, isSameTree } from "../../contract/clone-tree";
import type { Library } from "../../contract/library";
import { type LibraryChanges, type List, lists, OUT_OF_STEP } from "../../contract/library-changes";
import { foldTexts, MISSING_TEXT, unfoldTexts } from "../../contract/long-texts";

export interface LibraryLink {
  load(): Promise<LoadedLibrary>;
  save(library: Library): Promise<void>;
  /** The lasting name of a long text that the host has stored. */
  nameOf(text: string): string | undefined;
  textOf(name: string): string | undefined;
}

/** An element of the library as the host has it. */
interface Known {
  place: number;
  copy: unknown;
  /** The long texts in it. */
  texts: Set<string>;
}

/** What the host stored last. It drops the texts that nothing in there refers to. */
interface Common {
  revision: string;
  elements: Map<object, Known>;
  /** Lasting names of the long texts. */
  names: Map<string, string>;
}

const nothingInCommon: Common = { revision: "", elements: new Map(), names: new Map() };

/**
 * Loads and saves the library so that only what has changed crosses to the host, and each picture once. Pages change
 * the library in place, so every element is compared with a copy of what was stored; the copies share its texts.
 */
export function createLibraryLink(desktop: Pick<DesktopBridge, "load" | "save">): LibraryLink {
  let common = nothingInCommon;

  async function send(library: Library): Promise<void> {
    const elements = new Map<object, Known>();
    const fresh = new Map<string, string>();
    const fold = <Value>(value: Value, texts: Set<string>): Value =>
      foldTexts(value, text => {
        texts.add(text);
        const name = common.names.get(text) ?? fresh.get(text) ?? `new-${fresh.size}`;
        if (!common.names.has(text)) fresh.set(text, name);
        return name;
      });

    const changesIn = (list: List) =>
      library[list].map((element, place) => {
        const known = common.elements.get(element);
        if (known && isSameTree(element, known.copy)) {
          elements.set(element, { ...known, place });
          return known.place;
        }
        const texts = new Set<string>();
        elements.set(element, { place, copy: cloneTree(element), texts });
        return fold(element, texts);
      });
    const otherTexts = new Set<string>();
    const changes = {
      ...Object.fromEntries(lists.map(list => [list, changesIn(list)])),
      office: fold(library.office, otherTexts),
      settings: fold(library.settings, otherTexts),
    } as LibraryChanges;

    const texts = Object.fromEntries([...fresh].map(([text, name]) => [name, text]));
    const saved = await desktop.save(changes, { revision: common.revision, texts });
    const names = new Map<string, string>();
    for (const set of [otherTexts, ...[...elements.values()].map(known => known.texts)])
      for (const text of set) names.set(text, common.names.get(text) ?? saved.names[fresh.get(text) ?? ""] ?? "");
    common = { revision: saved.revision, elements, names };
  }

  return {
    async load() {
      const { texts = {}, revision = "", ...answer } = await desktop.load();
      const { db } = answer;
      common = { revision, elements: new Map(), names: new Map() };
      if (!db) return answer;
      const unfold = (value: object): Set<string> => {
        const found = new Set<string>();
        unfoldTexts(value, name => {
          const text = texts[name];
          if (text === undefined) throw new Error(MISSING_TEXT);
          common.names.set(text, name);
          found.add(text);
          return text;
        });
        return found;
      };
      for (const list of lists)
        for (const [place, element] of db[list].entries()) {
          const found = unfold(element);
          if (revision) common.elements.set(element, { place, copy: cloneTree(element), texts: found });
        }
      unfold(db.office);
      unfold(db.settings);
      return answer;
    },
    async save(library) {
      try {
        await send(library);
      } catch (error) {
        if (![MISSING_TEXT, OUT_OF_STEP].some(message => String(error).includes(message))) throw error;
        // Another library took the place of the one that we knew: send everything once more.
        common = nothingInCommon;
        await send(library);
      }
    },
    nameOf: text => common.names.get(text) || undefined,
    textOf: name => [...common.names].find(entry => entry[1] === name)?.[0],
  };
}
