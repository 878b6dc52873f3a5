import { createHash, randomUUID } from "node:crypto";
import { mkdirSync, statfsSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as pause } from "node:timers/promises";
import { DatabaseSync } from "@photostructure/sqlite";
import { compactJson } from "../contract/compact-json";
import type { Library, Settings } from "../contract/library";
import {
  type CommonGround,
  type LibraryChanges,
  lists,
  OUT_OF_STEP,
  type SavedRevision,
} from "../contract/library-changes";
import { validate } from "../contract/library-check";
import { foldTexts, MISSING_TEXT, namesIn, renameTexts, unfoldTexts } from "../contract/long-texts";

const fields = ["books", "saves", "bonds", "drafts", "office", "settings"] as const;
type Field = (typeof fields)[number];

type Database = InstanceType<typeof DatabaseSync>;

interface Row {
  k: Field;
  v: string;
}

/** A library whose long texts stand beside it, each once, under their SHA-256. */
interface FoldedLibrary {
  library: Library;
  texts: Record<string, string>;
}

/** What a page loads: later it saves only what it has changed since this revision. */
interface StoredLibrary extends FoldedLibrary {
  revision: string;
}

/** The library as it stood at one moment. */
export interface FrozenLibrary {
  /** Long texts stand as references. */
  read(): Library;
  /** A long text in UTF-8. */
  text(name: string): Buffer;
}

/** A library on its way into the store, with its long texts in UTF-8 under their SHA-256. */
interface NewLibrary {
  library: Library;
  texts: ReadonlyMap<string, Uint8Array>;
}

export interface LibraryStore {
  /** The whole stored record, or null before the first save. */
  get(): Library | null;
  /** The same for a page. Between the long texts the host answers others: the page wants to show itself meanwhile. */
  load(): Promise<StoredLibrary | null>;
  /** The settings alone: a model call must not wait for a large library. */
  settings(): Settings | null;
  /** One long text by its name; null when nothing refers to it any more. */
  text(name: string): string | null;
  save(library: unknown): SavedRevision;
  /** Takes references to stored texts and to the given ones, and places of unchanged elements in a known revision. */
  saveChanges(changes: unknown, common: CommonGround): SavedRevision;
  /**
   * Runs work on the library as it stands now: later saves neither change what it reads nor wait for it.
   * Before the first save it gives null and runs nothing.
   */
  freeze<T>(work: (frozen: FrozenLibrary) => Promise<T>): Promise<T | null>;
  /** Settles when no such work is left. */
  idle(): Promise<void>;
  /**
   * Puts another library in place of the stored one, with pauses in which the host answers. From the start of
   * `prepare` until the end every save is refused: it would bring the old library back, or be lost.
   */
  replace(prepare: () => Promise<NewLibrary>): Promise<void>;
  secret(id: string): string | null;
  /** An empty value deletes the secret. */
  setSecret(id: string, value: string): void;
  close(): void;
}

/**
 * A section as it stands in the database, and the long texts that it refers to. A list is held as one text until a page
 * leaves some of its elements out; from then on as theirs.
 */
interface Section {
  names: Set<string>;
  json?: string;
  elements?: Section[];
  /** Number of elements, once a page knows the list. */
  count?: number;
}

/** Below this, a check of the free space isn't worth its time. */
const MUCH_TEXT_BYTES = 1024 * 1024;
/** What a large write has needed of the log goes back to the disk. */
const MAX_IDLE_LOG_BYTES = 16 * 1024 * 1024;

const DISK_IS_FULL = "磁盘空间不足，资料库保持上次保存的内容。";

/** In `user_version`. Older rows hold long texts whole, and texts that only look like references. */
const WITH_LONG_TEXTS = 1;

export function openLibrary(folder: string): LibraryStore {
  mkdirSync(folder, { recursive: true });
  const path = join(folder, "library.sqlite");
  try {
    return openStore(folder, path);
  } catch (cause) {
    throw inWords(cause, path);
  }
}

function openStore(folder: string, path: string): LibraryStore {
  // Waiting holds up every window, so another program that writes here gets half a second.
  const database = new DatabaseSync(path, { timeout: 500 });
  database.exec(`
    PRAGMA journal_mode = WAL;
    PRAGMA synchronous = FULL;
    PRAGMA journal_size_limit = ${MAX_IDLE_LOG_BYTES};
    CREATE TABLE IF NOT EXISTS entries (k TEXT PRIMARY KEY, v TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS local_secrets (k TEXT PRIMARY KEY, v TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS long_texts (k TEXT PRIMARY KEY, v TEXT NOT NULL);
  `);
  const rows = database.prepare("SELECT k, v FROM entries");
  const row = database.prepare("SELECT v FROM entries WHERE k = ?");
  const putRow = database.prepare("INSERT OR REPLACE INTO entries (k, v) VALUES (?, ?)");
  const textNames = database.prepare("SELECT k FROM long_texts");
  const longText = database.prepare("SELECT v FROM long_texts WHERE k = ?");
  const putText = database.prepare("INSERT INTO long_texts (k, v) VALUES (?, ?)");
  const putBytes = database.prepare("INSERT INTO long_texts (k, v) VALUES (?, CAST(? AS TEXT))");
  const dropText = database.prepare("DELETE FROM long_texts WHERE k = ?");
  const secret = database.prepare("SELECT v FROM local_secrets WHERE k = ?");
  const putSecret = database.prepare("INSERT OR REPLACE INTO local_secrets (k, v) VALUES (?, ?)");
  const dropSecret = database.prepare("DELETE FROM local_secrets WHERE k = ?");

  let isFolded = readNumber(database, "user_version") === WITH_LONG_TEXTS;
  let stored = new Set(textNames.all().map(({ k }) => k as string));
  let written = new Map<Field, Section>();
  if (isFolded) for (const { k, v } of rows.all() as Row[]) written.set(k, { json: v, names: namesIn(v) });

  /** Names the state of the library that `written` holds. */
  let revision: string = randomUUID();

  /** Runs one use of the database. Its failures reach the user. */
  function use<Result>(work: () => Result): Result {
    try {
      return work();
    } catch (cause) {
      throw inWords(cause, path);
    }
  }

  function getFolded(): StoredLibrary | null {
    const sections = rows.all() as Row[];
    if (sections.length === 0) return null;
    const library = parse(sections);
    // Without sections in memory there is nothing that numbers could refer to.
    if (!isFolded) return { ...foldLibrary(library), revision: "" };
    countElements(library);
    return {
      revision,
      library,
      texts: Object.fromEntries([...stored].map(name => [name, longText.get(name)?.v ?? ""])),
    };
  }

  async function load(): Promise<StoredLibrary | null> {
    if (!isFolded) return use(getFolded);
    return freeze(async frozen => {
      const loaded: StoredLibrary = { revision, library: frozen.read(), texts: {} };
      countElements(loaded.library);
      for (const name of [...stored]) {
        loaded.texts[name] = frozen.text(name).toString();
        await pause();
      }
      return loaded;
    });
  }

  function countElements(library: Library): void {
    for (const list of lists) Object.assign(written.get(list) ?? {}, { count: library[list].length });
  }

  const running = new Set<Promise<unknown>>();
  let isReplacing = false;

  function saveChanges(changes: unknown, common: CommonGround): SavedRevision {
    if (isReplacing) throw new Error("正在恢复资料库。");
    return storeChanges(changes, common);
  }

  function storeChanges(changes: unknown, common: CommonGround): SavedRevision {
    if (common.revision && common.revision !== revision) throw new Error(OUT_OF_STEP);
    const names = new Map(Object.entries(common.texts).map(([name, text]) => [name, sha256(text)]));
    if (names.size > 0) renameTexts(changes, names);
    validate(common.revision ? withoutPlaces(changes) : changes);
    const sections = new Map(
      fields.map(field => [field, readSection((changes as LibraryChanges)[field], written.get(field))]),
    );
    const used = new Set([...sections.values()].flatMap(section => [...section.names]));
    const added = new Map(Object.entries(common.texts).map(([name, text]) => [names.get(name) ?? "", text]));
    for (const name of used) if (!stored.has(name) && !added.has(name)) throw new Error(MISSING_TEXT);
    write(sections, used, added);
    revision = randomUUID();
    return { revision, names: Object.fromEntries(names) };
  }

  /**
   * A write that fills the disk fails and leaves it full, and then the window can hardly open any more. New texts go
   * into the log first, and from there into the database, which may have room that others have left.
   */
  function checkRoom(texts: ReadonlyMap<string, { length: number }>): void {
    let bytes = 0;
    for (const [name, { length }] of texts) if (!stored.has(name)) bytes += length;
    if (bytes < MUCH_TEXT_BYTES) return;
    const { bavail, bsize } = statfsSync(folder);
    const unused = readNumber(database, "freelist_count") * readNumber(database, "page_size");
    const growth = Math.max(bytes - unused, 0);
    if (bytes + growth > bavail * bsize) throw new Error(DISK_IS_FULL);
  }

  function write(sections: Map<Field, Section>, used: Set<string>, added: Map<string, string>): void {
    checkRoom(added);
    const run = () => {
      for (const name of used) if (!stored.has(name)) putText.run(name, added.get(name) ?? "");
      for (const [field, section] of sections) if (written.get(field) !== section) putRow.run(field, jsonOf(section));
      for (const name of stored) if (!used.has(name)) dropText.run(name);
      if (!isFolded) database.exec(`PRAGMA user_version = ${WITH_LONG_TEXTS}`);
    };
    use(() => inTransaction(database, run));
    isFolded = true;
    stored = used;
    written = sections;
  }

  async function freeze<T>(work: (frozen: FrozenLibrary) => Promise<T>): Promise<T | null> {
    // In a transaction of its own, a connection goes on seeing the same state.
    const reader = new DatabaseSync(path, { readOnly: true });
    try {
      reader.exec("BEGIN");
      const frozen = readFrozen(reader);
      if (!frozen) return null;
      const run = work(frozen);
      running.add(run);
      return await run.finally(() => running.delete(run));
    } catch (cause) {
      throw inWords(cause, path);
    } finally {
      reader.close();
    }
  }

  async function replace(prepare: () => Promise<NewLibrary>): Promise<void> {
    if (isReplacing) throw new Error("正在恢复资料库。");
    isReplacing = true;
    try {
      const { library, texts } = await prepare();
      checkRoom(texts);
      // Should this end early, the next save takes out the texts that nothing refers to.
      for (const [name, text] of texts) {
        if (stored.has(name)) continue;
        putBytes.run(name, text);
        stored.add(name);
        await pause();
      }
      // The old library's own texts are too many to go within the save.
      const old = [...stored].filter(name => !texts.has(name));
      for (const name of old) stored.delete(name);
      try {
        storeChanges(library, { revision: "", texts: {} });
      } finally {
        for (const name of old) stored.add(name);
      }
      await dropTexts(old);
    } catch (cause) {
      throw inWords(cause, path);
    } finally {
      isReplacing = false;
    }
  }

  /** Nothing refers to them any more, so a failure harms nobody, and the next save tries again. */
  async function dropTexts(names: string[]): Promise<void> {
    try {
      for (const name of names) {
        dropText.run(name);
        stored.delete(name);
        await pause();
      }
    } catch (error) {
      console.warn(error);
    }
  }

  return {
    get() {
      const folded = use(getFolded);
      return folded && unfoldTexts(folded.library, name => folded.texts[name] ?? "");
    },
    load,
    settings: () =>
      use(() => {
        const stored = row.get("settings");
        return stored ? (JSON.parse(stored.v) as Settings) : null;
      }),
    text: name => use(() => longText.get(name)?.v ?? null),
    save(library) {
      const folded = foldLibrary(library as Library);
      return saveChanges(folded.library, { revision: "", texts: folded.texts });
    },
    saveChanges,
    freeze,
    async idle() {
      while (running.size > 0) await Promise.allSettled(running);
    },
    replace,
    secret: id => use(() => secret.get(id)?.v ?? null),
    setSecret(id, value) {
      use(() => (value ? putSecret.run(id, value) : dropSecret.run(id)));
    },
    close() {
      database.close();
    },
  };
}

function readFrozen(reader: Database): FrozenLibrary | null {
  const sections = reader.prepare("SELECT k, v FROM entries");
  const text = reader.prepare("SELECT CAST(v AS BLOB) AS bytes FROM long_texts WHERE k = ?");
  if (!sections.get()) return null;
  if (readNumber(reader, "user_version") !== WITH_LONG_TEXTS) {
    const { library, texts } = foldLibrary(parse(sections.all()));
    return { read: () => library, text: name => Buffer.from(texts[name] ?? "") };
  }
  return {
    read: () => parse(sections.all()),
    text(name) {
      const found = text.get(name);
      if (!found) throw new Error(MISSING_TEXT);
      const { buffer, byteOffset, length } = found.bytes as Uint8Array<ArrayBuffer>;
      return Buffer.from(buffer, byteOffset, length);
    },
  };
}

function inTransaction(database: Database, work: () => void): void {
  database.exec("BEGIN IMMEDIATE");
  try {
    work();
    database.exec("COMMIT");
  } catch (error) {
    // Some failures, such as a full disk, have rolled back already.
    if (database.isTransaction) database.exec("ROLLBACK");
    throw error;
  }
}

const readNumber = (database: Database, pragma: string): number =>
  Number(Object.values(database.prepare(`PRAGMA ${pragma}`).get())[0]);

const parse = (sections: Row[]): Library =>
  Object.fromEntries(sections.map(({ k, v }) => [k, JSON.parse(v)])) as unknown as Library;

const sha256 = (text: string): string => createHash("sha256").update(text).digest("hex");

function foldLibrary(library: Library): FoldedLibrary {
  const names = new Map<string, string>();
  const nameOf = (text: string): string => {
    const name = names.get(text) ?? sha256(text);
    names.set(text, name);
    return name;
  };
  const folded = foldTexts(library, nameOf);
  return { library: folded, texts: Object.fromEntries([...names].map(([text, name]) => [name, text])) };
}

/** The elements that a page has left out were checked when they were saved. */
function withoutPlaces(changes: unknown): unknown {
  if (typeof changes !== "object" || changes === null) return changes;
  const record: Record<string, unknown> = { ...changes };
  for (const list of lists) {
    const elements = record[list];
    if (Array.isArray(elements)) record[list] = elements.filter(element => typeof element !== "number");
  }
  return record;
}

/** Gives the last section itself when nothing has changed. */
function readSection(value: unknown, last: Section | undefined): Section {
  if (!Array.isArray(value) || !value.some(element => typeof element === "number")) {
    const json = compactJson(value);
    if (last && json === jsonOf(last)) return last;
    return { json, names: namesIn(json), ...(Array.isArray(value) && { count: value.length }) };
  }
  if (value.length === last?.count && value.every((element, place) => element === place)) return last;
  const stored = last ? elementsOf(last) : [];
  const elements = value.map(element => {
    const section = typeof element === "number" ? stored[element] : readSection(element, undefined);
    if (!section) throw new Error(OUT_OF_STEP);
    return section;
  });
  return { elements, names: new Set(elements.flatMap(element => [...element.names])), count: elements.length };
}

const jsonOf = ({ json, elements = [] }: Section): string => json ?? `[${elements.map(jsonOf).join()}]`;

function elementsOf(list: Section): Section[] {
  if (!list.elements) {
    list.elements = (JSON.parse(jsonOf(list)) as unknown[]).map(element => readSection(element, undefined));
    // Two copies of a large library would be one too many.
    delete list.json;
  }
  return list.elements;
}

/** The database's own result codes; their higher bits tell more than anybody here asks. */
const codes = { busy: 5, readOnly: 8, corrupt: 11, full: 13, notADatabase: 26 };

function inWords(cause: unknown, path: string): unknown {
  const code = Number((cause as { errcode?: number }).errcode) & 0xff;
  if (cause instanceof SyntaxError || code === codes.corrupt || code === codes.notADatabase)
    return new Error(`资料库文件已损坏：${path}。把它移到别处再启动，就能从恢复点或个人备份恢复。`, { cause });
  if (code === codes.full) return new Error(DISK_IS_FULL, { cause });
  if (code === codes.readOnly) return new Error("资料库文件为只读，无法写入。", { cause });
  if (code === codes.busy) return new Error("资料库正被其他程序占用，请稍后再试。", { cause });
  return cause;
}
