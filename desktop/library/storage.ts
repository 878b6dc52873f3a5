import { randomUUID } from "node:crypto";
import { mkdirSync, renameSync, statSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as pause } from "node:timers/promises";
import { cloneTree } from "../../contract/clone-tree";
import { compactJson } from "../../contract/compact-json";
import { storedMediumPath } from "../../contract/guest";
import type { Library, Settings } from "../../contract/library";
import {
  type CommonGround,
  changed,
  changeOf,
  lists,
  OUT_OF_STEP,
  type SavedRevision,
} from "../../contract/library-changes";
import { findProblem, validate } from "../../contract/library-check";
import { foldTexts, MISSING_TEXT, REFERENCE, renameTexts, replaceTexts, unfoldTexts } from "../../contract/long-texts";
import { isRecord } from "../../contract/loose-values";
import { sha256 } from "../sha256";
import { copyLibrary } from "./library-copy";
import {
  closeDatabase,
  closedOnFailure,
  DamagedLibrary,
  type Database,
  hasForeignLog,
  hasOnlyLog,
  inTransaction,
  inWords,
  isIntact,
  logAside,
  openDatabase,
  openSnapshot,
  readNumber,
  tryWriting,
} from "./storage-database";
import { acceptRows, compareRows, readRows, type StoredLibrary, writeRows } from "./storage-rows";
import {
  checkRoom,
  countHeads,
  indexHeads,
  openTexts,
  readHeads,
  sizeOfTexts,
  type TextTable,
  textNames,
  textReader,
} from "./storage-texts";

/** What a page loads: later it saves only what it has changed since this revision. */
interface LoadedLibrary {
  /** References stand in it for the media that the host serves. */
  library: Library;
  /** Their paths, each with the length of its data address. */
  media: Record<string, number>;
  revision: string;
}

/** The library as it stood at one moment. */
export interface FrozenLibrary {
  /** A copy of the caller's own, in which long texts stand as references. */
  read(): Library;
  /** A long text in UTF-8. */
  text(name: string): Buffer;
  /** Bytes of all long texts. */
  textSize(): number;
  /** Writes the file once more, without the keys, under another name. It holds what has been saved since as well. */
  copy(target: string): Promise<void>;
}

/** A library on its way into the store, with its long texts in UTF-8 under their SHA-256. */
export interface NewLibrary {
  library: Library;
  texts: ReadonlyMap<string, Uint8Array>;
}

export interface LibraryStore {
  /** A copy of the whole stored record, or null before the first save. */
  get(): Library | null;
  /** The same for a page, which loads pictures and sounds one by one when it shows them. */
  load(): LoadedLibrary | null;
  /** What is wrong with the stored record, by the check that every save passes. */
  problem(): string | null;
  /** Names of the long texts that can't be read any more, or aren't what they were. Between them the host answers others. */
  lostTexts(): Promise<string[]>;
  /**
   * Whether pages can load the library and the next save can succeed: what only a write needs is damaged without a sign.
   * A text may be lost all the same.
   */
  isSound(): boolean;
  /** Takes out the long texts to which earlier runs have left no reference. Between them the host answers others. */
  dropForgotten(): Promise<void>;
  /** To look at, not to change. */
  settings(): Settings | null;
  /** One long text by its name; null when there is none. */
  text(name: string): string | null;
  save(library: unknown): SavedRevision;
  /** Takes what is different from a known revision, with references to stored texts and to the given ones. */
  saveChange(change: unknown, common: CommonGround): SavedRevision;
  /**
   * Runs work on the library as it stands now: later saves neither change what it reads nor wait for it.
   * Before the first save it gives null and runs nothing.
   */
  freeze<T>(work: (frozen: FrozenLibrary) => Promise<T>): Promise<T | null>;
  /** Settles when no such work is left. */
  idle(): Promise<void>;
  /** True once another program has put its own file in the place of the open one, which then goes when it is closed. */
  isDisplaced(): boolean;
  /**
   * Puts another library in place of the stored one, with pauses in which the host answers. From the start of
   * `prepare` until the end every save is refused: it would bring the old library back, or be lost.
   */
  replace(prepare: () => Promise<NewLibrary>): Promise<void>;
  secret(id: string): string | null;
  /** All that can be read, by id. */
  secrets(): [id: string, value: string][];
  /** An empty value deletes the secret. */
  setSecret(id: string, value: string): void;
  close(): void;
}

/** In `user_version`. The first rows held long texts whole, and texts that only looked like references. */
const WITH_LONG_TEXTS = 1;
const WITH_PARTS = 2;

export function openLibrary(folder: string): LibraryStore {
  mkdirSync(folder, { recursive: true });
  const path = join(folder, "library.sqlite");
  if (hasOnlyLog(path)) throw new Error(onlyLogNote(path));
  try {
    const database = openDatabase(path);
    return closedOnFailure(database, () => readOrRefuse(() => createStore(folder, path, database)));
  } catch (cause) {
    const error = inWords(cause, path);
    if (error instanceof DamagedLibrary)
      error.message = `资料库文件已损坏：${path}。把它移到别处再启动，就能从恢复点或个人备份恢复。`;
    throw error;
  }
}

const onlyLogNote = (path: string): string =>
  `资料库文件不在原处：${path}。\n旁边的 library.sqlite-wal 里还有最后写下的内容，请把资料库文件放回去再启动。\n找不回来时，把 library.sqlite-wal 移到别处再启动，就能从恢复点或个人备份恢复。`;

function createStore(folder: string, path: string, database: Database): LibraryStore {
  const texts = openTexts(database);
  const stored = readStored(database, texts);
  const file = identityOf(path);
  /** Names the stored library, so that a page can say what its change is about. */
  let revision: string = randomUUID();
  let isReplacing = false;
  const running = new Set<Promise<unknown>>();
  /** No page knows them. One that loses its last reference now stays: a page may bring it back. */
  const forgotten = new Set(unusedNames());

  /** Runs one use of the database. Its failures reach the user. */
  function use<Result>(work: () => Result): Result {
    try {
      return work();
    } catch (cause) {
      throw inWords(cause, path);
    }
  }

  function addText(name: string, text: string | Uint8Array): void {
    texts.add(name, text);
    forgotten.delete(name);
  }

  /** Checks and writes a library. */
  function store(library: unknown, added: ReadonlyMap<string, string>): void {
    validate(withoutStored(library, stored.library));
    checkRoom(database, folder, texts, added);
    const changes = compareRows(stored, library as Library);
    try {
      inTransaction(database, () => {
        for (const [name, text] of added) addText(name, text);
        writeRows(database, changes);
        database.exec(`PRAGMA library.user_version = ${WITH_PARTS}`);
      });
    } catch (cause) {
      texts.refresh();
      throw inWords(cause, path);
    }
    acceptRows(stored, changes);
    revision = randomUUID();
  }

  function save(library: unknown): SavedRevision {
    if (isReplacing) throw new Error(IS_REPLACING);
    const folded = foldLibrary(library);
    store(keepSame(stored.library, folded.library), folded.texts);
    return { revision, names: {} };
  }

  function saveChange(change: unknown, common: CommonGround): SavedRevision {
    if (isReplacing) throw new Error(IS_REPLACING);
    if (common.revision && common.revision !== revision) throw new Error(OUT_OF_STEP);
    const names = new Map(Object.entries(common.texts).map(([name, text]) => [name, sha256(text)]));
    renameTexts(change, name => {
      const lasting = names.get(name) ?? name;
      if (lasting === name && !texts.names.has(name)) throw new Error(MISSING_TEXT);
      return lasting;
    });
    const library = common.revision ? changed(stored.library, change) : keepSame(stored.library, changed(null, change));
    const added = new Map(Object.entries(common.texts).map(([name, text]) => [names.get(name) ?? "", text]));
    store(library, added);
    return { revision, names: Object.fromEntries(names) };
  }

  async function freeze<T>(work: (frozen: FrozenLibrary) => Promise<T>): Promise<T | null> {
    const { library } = stored;
    if (!library) return null;
    // The path may lead to another library by now.
    const reader = isDisplaced() ? database : use(() => openSnapshot(path));
    try {
      const run = work({
        read: () => cloneTree(library),
        text: textReader(reader),
        textSize: () => sizeOfTexts(reader),
        copy: target => copyLibrary(reader === database ? database : path, target),
      });
      running.add(run);
      return await run.finally(() => running.delete(run));
    } catch (cause) {
      throw inWords(cause, path);
    } finally {
      if (reader !== database) closeDatabase(reader);
    }
  }

  function isDisplaced(): boolean {
    try {
      return identityOf(path) !== file;
    } catch {
      // The disk doesn't answer.
      return false;
    }
  }

  async function replace(prepare: () => Promise<NewLibrary>): Promise<void> {
    if (isReplacing) throw new Error(IS_REPLACING);
    isReplacing = true;
    try {
      const next = await prepare();
      // While somebody reads an earlier state, the log can't begin anew.
      checkRoom(database, folder, texts, next.texts, running.size === 0);
      // Should this end early, the next start takes out the texts that nothing refers to.
      for (const [name, text] of next.texts) {
        // One that is there already would stay, damaged as it may be.
        if (texts.names.has(name) && isLost(name)) texts.drop(name);
        addText(name, text);
        await pause();
      }
      store(keepSame(stored.library, next.library), new Map());
      await drop(unusedNames());
    } catch (cause) {
      throw inWords(cause, path);
    } finally {
      isReplacing = false;
    }
  }

  /** Between two of them the host answers others, and may close the library. */
  async function* oneByOne<Name>(names: Iterable<Name>): AsyncGenerator<Name> {
    for (const name of names) {
      if (!database.isOpen) return;
      yield name;
      await pause();
    }
  }

  const isMissing = (name: string | number): boolean => typeof name === "string" && !texts.names.has(name);

  /** A page must open beside a text that can't be read. */
  function readOrNothing(name: string): string {
    try {
      return texts.read(name);
    } catch (error) {
      console.warn(error);
      return "";
    }
  }

  function isLost(name: string): boolean {
    try {
      // The database notices no changed byte within a text.
      const found = database.prepare("SELECT CAST(v AS BLOB) AS bytes FROM long_texts WHERE k = ?").get(name);
      return !found?.bytes || sha256(found.bytes) !== name;
    } catch (cause) {
      if (inWords(cause, path) instanceof DamagedLibrary) return true;
      throw cause;
    }
  }

  function unusedNames(): string[] {
    // The uses of rows in an old form aren't counted.
    const isCounted = stored.written === stored.library;
    return isCounted ? [...texts.names].filter(name => !stored.uses.has(name)) : [];
  }

  /** A failure harms nobody, and the next start tries again. */
  async function drop(names: Iterable<string>): Promise<void> {
    try {
      for await (const name of oneByOne(names)) texts.drop(name);
    } catch (error) {
      console.warn(error);
    }
  }

  return {
    get: () => use(() => stored.library && unfoldTexts(cloneTree(stored.library), texts.read)),
    load() {
      const { library } = stored;
      if (!library) return null;
      const media: LoadedLibrary["media"] = {};
      const others = new Map<string, string>();
      const unknown = new Set(stored.uses.keys());
      for (const { name, type, length } of use(() => readHeads(database))) {
        const path = storedMediumPath(name, type);
        if (forgotten.has(name)) continue;
        unknown.delete(name);
        if (path) media[path] = length;
        else others.set(REFERENCE + name, readOrNothing(name));
      }
      for (const name of unknown) if (typeof name === "string") others.set(REFERENCE + name, readOrNothing(name));
      const whole = others.size > 0 ? replaceTexts(library, text => others.get(text) ?? text) : library;
      return { library: whole, media, revision };
    },
    problem() {
      if ([...stored.uses.keys()].some(isMissing)) return MISSING_TEXT;
      return stored.library && findProblem(stored.library);
    },
    async lostTexts() {
      const lost: string[] = [];
      for await (const name of oneByOne(new Set([...texts.names, ...stored.uses.keys()])))
        if (typeof name === "string" && isLost(name)) lost.push(name);
      return lost;
    },
    isSound() {
      try {
        indexHeads(database);
        const isWhole =
          countHeads(database) === texts.names.size && isIntact(database, "entries") && isIntact(database, "parts");
        tryWriting(database);
        return isWhole && ![...stored.uses.keys()].some(isMissing);
      } catch (cause) {
        return !(inWords(cause, path) instanceof DamagedLibrary);
      }
    },
    dropForgotten: () => drop(forgotten),
    settings: () => stored.library?.settings ?? null,
    text: name => use(() => (texts.names.has(name) ? texts.read(name) : null)),
    save,
    saveChange,
    freeze,
    async idle() {
      while (running.size > 0) await Promise.allSettled(running);
    },
    isDisplaced,
    replace,
    ...openSecrets(database, use),
    close() {
      const wasDisplaced = isDisplaced();
      closeDatabase(database);
      try {
        // What it holds has become a recovery point, and the next start would find it without its library.
        if (wasDisplaced && (hasOnlyLog(path) || hasForeignLog(path))) renameSync(...logAside(path));
      } catch (error) {
        console.warn(error);
      }
    },
  };
}

/** What a file keeps under any name; the one that takes its name has another. */
const identityOf = (path: string): bigint | undefined => statSync(path, { bigint: true, throwIfNoEntry: false })?.ino;

const IS_REPLACING = "正在恢复资料库。";

function readOrRefuse<Result>(read: () => Result): Result {
  try {
    return read();
  } catch (cause) {
    const isKnown = Number((cause as { errcode?: number }).errcode) > 0 || /locked|out of memory/.test(String(cause));
    throw isKnown ? cause : new DamagedLibrary(undefined, { cause });
  }
}

function readStored(database: Database, texts: Pick<TextTable, "add">): StoredLibrary {
  if (readNumber(database, "user_version") >= WITH_LONG_TEXTS) return readRows(database);
  return readRows(database, library => {
    const folded = foldLibrary(library);
    for (const [name, text] of folded.texts) texts.add(name, text);
    return folded.library;
  });
}

/** The library in a copy of the file. Between the long texts the host answers others. */
export async function readCopy(path: string): Promise<NewLibrary> {
  const database = openSnapshot(path);
  try {
    const texts = new Map<string, Uint8Array>();
    const read = textReader(database);
    for (const name of textNames(database)) {
      texts.set(name, read(name));
      await pause();
    }
    const { library } = readStored(database, { add: (name, text) => texts.set(name, Buffer.from(text)) });
    if (!library) throw new Error(MISSING_TEXT);
    return { library, texts };
  } finally {
    closeDatabase(database);
  }
}

function openSecrets(database: Database, use: <Result>(work: () => Result) => Result) {
  const select = database.prepare("SELECT v FROM local_secrets WHERE k = ?");
  const put = database.prepare("INSERT OR REPLACE INTO local_secrets (k, v) VALUES (?, ?)");
  const drop = database.prepare("DELETE FROM local_secrets WHERE k = ?");
  return {
    secrets(): [string, string][] {
      try {
        return database
          .prepare("SELECT k, v FROM local_secrets")
          .all()
          .map(({ k, v }) => [k, v]);
      } catch (error) {
        // Whoever has no key any more is asked for it.
        console.warn(error);
        return [];
      }
    },
    secret: (id: string): string | null => use(() => select.get(id)?.v ?? null),
    setSecret: (id: string, value: string): void =>
      use(() => inTransaction(database, () => (value ? put.run(id, value) : drop.run(id)))),
  };
}

/** The new library, and in it the old one's own parts wherever they are the same. Those needn't be written again. */
function keepSame(old: Library | null, library: unknown): unknown {
  const change = changeOf(old, library);
  return change ? changed(old, change) : old;
}

/** The elements that are stored already were checked when they were saved. */
function withoutStored(library: unknown, stored: Library | null): unknown {
  if (!isRecord(library) || !stored) return library;
  const rest = { ...library };
  for (const list of lists) {
    const known = new Set<unknown>(stored[list]);
    const elements = library[list];
    if (Array.isArray(elements)) rest[list] = elements.filter(element => !known.has(element));
  }
  return rest;
}

/** A copy with references in place of long texts. */
function foldLibrary(library: unknown): { library: Library; texts: Map<string, string> } {
  const names = new Map<string, string>();
  const folded = foldTexts(library, text => {
    const name = names.get(text) ?? sha256(text);
    names.set(text, name);
    return name;
  });
  return {
    library: JSON.parse(compactJson(folded ?? null)),
    texts: new Map([...names].map(([text, name]) => [name, text])),
  };
}
