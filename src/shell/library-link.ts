import type { DesktopBridge, LoadedLibrary } from "../../contract/bridge";
import { cloneTree } from "../../contract/clone-tree";
import { mediumType, nameOfStoredMedium, refuseGoneMedia, storedMediumPath } from "../../contract/guest";
import type { Library } from "../../contract/library";
import { changed, changeOf, OUT_OF_STEP, recordsIn, type Told } from "../../contract/library-changes";
import { changeTexts, foldTexts, isLongText, MISSING_TEXT, replaceTexts, unfoldTexts } from "../../contract/long-texts";
import { sha256 } from "../../story/media-bytes";

export interface LibraryLink {
  load(): Promise<LoadedLibrary>;
  /** Without `touched`, everything is compared. */
  save(library: Library, touched?: Touched): Promise<void>;
  /**
   * Looks through the library for what isn't stored yet, and gives it as it is named to the save queue. Between the
   * parts, which are empty where nothing differs, others may work on the library.
   */
  unsaved(library: Library): Iterable<UnsavedPart>;
  /** Characters of a text; of a stored medium those of its data address. */
  lengthOf(text: string): number;
  /** A copy with paths in place of the data addresses that are stored already. Fails for a path without a medium. */
  recognise<T>(value: T): Promise<T>;
}

/**
 * Records and lists of the library that have changed, each with the names of the members concerned, or with null when it
 * may be any. Nothing else is compared then: a large library takes longer than a turn of a story may.
 */
export type Touched = ReadonlyMap<object, ReadonlySet<string> | null>;

export type UnsavedPart = [] | [changed: object, ...members: string[]];

/** What the host stored last. */
interface Common {
  revision: string;
  /** A copy, because pages change the library in place. It shares the texts. */
  library: Library | null;
}

/**
 * Loads and saves the library so that only what has changed crosses to the host. In the library stand paths of pictures
 * and sounds. A new one is a data address until it is stored, and its path takes the place then.
 */
export function createLibraryLink(
  desktop: Pick<DesktopBridge, "load" | "save">,
  /** Gets the paths that data addresses have become. */
  rename: (paths: ReadonlyMap<string, string>) => void = () => {},
  /** Hears what each save was about. */
  tell: (told: Told[]) => void = () => {},
): LibraryLink {
  let common: Common = { revision: "", library: null };
  /** The paths of all media that the host has, with the lengths of their data addresses. */
  const media = new Map<string, number>();
  /** The last save failed. The host may have stored it all the same, and what it held may have been taken back since. */
  let isUnsure = false;

  async function send(library: Library, touched?: Touched): Promise<void> {
    // The copy is what the host will have, whatever pages do meanwhile.
    const now = (touched && onlyTouched(common.library, library, touched)) ?? library;
    const change = cloneTree(changeOf(common.library, now)) ?? (isUnsure ? { members: [] } : null);
    if (!change) return;
    isUnsure = true;
    const fresh = new Map<string, string>();
    const nameOf = (text: string) => {
      if (media.has(text)) return nameOfStoredMedium(text);
      const name = fresh.get(text) ?? `new-${fresh.size}`;
      fresh.set(text, name);
      return name;
    };
    const folded = foldTexts(change, nameOf, text => media.has(text) || isLongText(text));
    const texts = Object.fromEntries([...fresh].map(([text, name]) => [name, text]));
    const saved = await desktop.save(folded, { revision: common.revision, texts });
    isUnsure = false;
    const paths = new Map<string, string>();
    for (const [text, name] of fresh) {
      const path = storedMediumPath(saved.names[name] ?? "", mediumType(text) ?? "");
      if (!path) continue;
      paths.set(text, path);
      media.set(path, text.length);
    }
    if (paths.size > 0) {
      const putPath = (text: string) => paths.get(text) ?? text;
      for (const part of touched && now !== library ? touched.keys() : [library]) changeTexts(part, putPath);
      changeTexts(change, putPath);
      rename(paths);
    }
    const old = common.library;
    const stored = changed(old, change) as Library;
    common = { revision: saved.revision, library: stored };
    const told = old ? recordsIn(old, stored) : [];
    if (told.length > 0) tell(told);
  }

  return {
    async load() {
      const { media: stored = {}, revision = "", ...answer } = await desktop.load();
      const { db } = answer;
      const paths = new Map<string | undefined, string>();
      for (const [path, length] of Object.entries(stored)) {
        media.set(path, length);
        paths.set(nameOfStoredMedium(path), path);
      }
      if (db)
        unfoldTexts(db, name => {
          const path = paths.get(name);
          if (!path) throw new Error(MISSING_TEXT);
          return path;
        });
      common = { revision, library: cloneTree(db) };
      return answer;
    },
    async save(library, touched) {
      try {
        await send(library, touched);
      } catch (error) {
        if (![MISSING_TEXT, OUT_OF_STEP].some(message => String(error).includes(message))) throw error;
        // Another library took the place of the one that we knew: send everything once more.
        common = { revision: "", library: null };
        await send(library);
      }
    },
    unsaved: library => unsavedParts(library, () => common.library),
    lengthOf: text => media.get(text) ?? text.length,
    async recognise(value) {
      refuseGoneMedia(value, path => media.has(path));
      const texts = new Set<string>();
      replaceTexts(value, text => {
        if (isLongText(text)) texts.add(text);
        return text;
      });
      const paths = new Map<string, string>();
      for (const text of texts) {
        const path = storedMediumPath(await sha256(new TextEncoder().encode(text)), mediumType(text) ?? "");
        if (path && media.has(path)) paths.set(text, path);
      }
      return replaceTexts(value, text => paths.get(text) ?? text);
    },
  };
}

function* unsavedParts(library: Library, stored: () => Library | null): Generator<UnsavedPart> {
  for (const [name, section] of Object.entries(library)) {
    // Asked anew for each part: a save may have ended since the last one.
    const storedSection = () => (stored()?.[name as keyof Library] ?? {}) as Record<string, unknown>;
    for (const key of new Set([...Object.keys(section), ...Object.keys(storedSection())])) {
      const [old, now] = [storedSection()[key], section[key]];
      if (!changeOf(old, now)) yield [];
      else if (!Array.isArray(section)) yield [section, key];
      else if (isObject(old) && isObject(now) && old.id === now.id) yield [now];
      else {
        // The list's elements have moved, and none can be compared by its place.
        yield [section];
        break;
      }
    }
  }
}

/** The library as the host has it, but with the touched parts as they are now. Null when one of them isn't found. */
function onlyTouched(stored: Library | null, library: Library, touched: Touched): Library | null {
  let mixed: unknown = stored;
  for (const [part, names] of touched) {
    const path = findPath(library, part);
    if (!path) return null;
    mixed = withPart(mixed, library, path, names);
    if (!mixed) return null;
  }
  return mixed as Library | null;
}

/** Down to a single turn of a save, and a little deeper in the settings and the office; the nearest first. */
function findPath(library: Library, part: object): string[] | null {
  const { settings, office } = library;
  for (const depth of [1, 2, 3, 4, 5, 6]) {
    const path = pathInto(depth > 4 ? { settings, office } : library, part, depth);
    if (path) return path;
  }
  return null;
}

function pathInto(owner: object, part: object, depth: number): string[] | null {
  if (depth === 1) {
    const place = Object.values(owner).indexOf(part);
    return place < 0 ? null : Object.keys(owner).slice(place, place + 1);
  }
  for (const [name, member] of Object.entries(owner)) {
    const path = isObject(member) && pathInto(member, part, depth - 1);
    if (path) return [name, ...path];
  }
  return null;
}

/** What is stored, with the part at the end of the path as it is now. Null where the two don't match. */
function withPart(stored: unknown, now: unknown, path: string[], names: ReadonlySet<string> | null): unknown {
  if (!isObject(stored) || !isObject(now) || stored.id !== now.id) return null;
  const [name, ...rest] = path;
  if (name === undefined) {
    if (!names) return now;
    return Array.isArray(now) ? withElements(Object.values(stored), now) : { ...stored, ...membersOf(now, names) };
  }
  const next = now[name];
  // An element without an id may have had another place.
  if (Array.isArray(now) && isObject(next) && next.id === undefined) return null;
  const part = withPart(stored[name], next, rest, names);
  return part && (Array.isArray(stored) ? stored.with(Number(name), part) : { ...stored, [name]: part });
}

/** Elements have come, gone or moved. Before the first and after the last of these places, the stored ones still hold. */
function withElements(stored: unknown[], now: unknown[]): unknown[] {
  const shortest = Math.min(stored.length, now.length);
  let head = 0;
  while (head < shortest && isSameElement(stored[head], now[head])) head++;
  let tail = 0;
  while (tail < shortest - head && isSameElement(stored.at(-1 - tail), now.at(-1 - tail))) tail++;
  return [...stored.slice(0, head), ...now.slice(head, now.length - tail), ...stored.slice(stored.length - tail)];
}

/** The versions of a book share its id. */
const isSameElement = (one: unknown, other: unknown): boolean =>
  isObject(one) && isObject(other) && one.id !== undefined && one.id === other.id && one.version === other.version;

const membersOf = (record: Record<string, unknown>, names: ReadonlySet<string>) =>
  Object.fromEntries(Array.from(names, name => [name, record[name]]));

const isObject = (value: unknown): value is Record<string, unknown> => typeof value === "object" && value !== null;
