import { createHash, randomUUID } from "node:crypto";
import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import Database from "better-sqlite3";
import { compactJson } from "../contract/compact-json";
import type { Library, Settings } from "../contract/library";
import { validate } from "../contract/library-check";
import { foldTexts, MISSING_TEXT, namesIn, renameTexts, unfoldTexts } from "../contract/long-texts";

const fields = ["books", "saves", "bonds", "drafts", "office", "settings"] as const;
type Field = (typeof fields)[number];

/** A library whose long texts stand beside it, each once, under their SHA-256. */
export interface FoldedLibrary {
  library: Library;
  texts: Record<string, string>;
}

export interface LibraryStore {
  /** The whole stored record, or null before the first save. */
  get(): Library | null;
  getFolded(): FoldedLibrary | null;
  /** The settings alone: a model call must not wait for a large library. */
  settings(): Settings | null;
  save(library: unknown): void;
  /** Takes references to stored texts and to the given ones; gives the lasting names of the latter. */
  saveFolded(library: unknown, texts: Record<string, string>): Record<string, string>;
  secret(id: string): string | null;
  /** An empty value deletes the secret. */
  setSecret(id: string, value: string): void;
  close(): void;
}

/** A section as it stands in the database, and the long texts that it refers to. */
interface Section {
  json: string;
  names: Set<string>;
}

/** In `user_version`. Older rows hold long texts whole, and texts that only look like references. */
const WITH_LONG_TEXTS = 1;

export function openLibrary(folder: string): LibraryStore {
  mkdirSync(folder, { recursive: true });
  const database = new Database(join(folder, "library.sqlite"));
  database.pragma("journal_mode = WAL");
  database.pragma("synchronous = FULL");
  database.exec(`
    CREATE TABLE IF NOT EXISTS entries (k TEXT PRIMARY KEY, v TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS local_secrets (k TEXT PRIMARY KEY, v TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS long_texts (k TEXT PRIMARY KEY, v TEXT NOT NULL);
  `);
  const rows = database.prepare<[], { k: Field; v: string }>("SELECT k, v FROM entries");
  const row = database.prepare<[Field], string>("SELECT v FROM entries WHERE k = ?").pluck();
  const putRow = database.prepare<[Field, string]>("INSERT OR REPLACE INTO entries (k, v) VALUES (?, ?)");
  const textNames = database.prepare<[], string>("SELECT k FROM long_texts").pluck();
  const longText = database.prepare<[string], string>("SELECT v FROM long_texts WHERE k = ?").pluck();
  const putText = database.prepare<[string, string]>("INSERT INTO long_texts (k, v) VALUES (?, ?)");
  const dropText = database.prepare<[string]>("DELETE FROM long_texts WHERE k = ?");
  const secret = database.prepare<[string], string>("SELECT v FROM local_secrets WHERE k = ?").pluck();
  const putSecret = database.prepare<[string, string]>("INSERT OR REPLACE INTO local_secrets (k, v) VALUES (?, ?)");
  const dropSecret = database.prepare<[string]>("DELETE FROM local_secrets WHERE k = ?");

  let isFolded = database.pragma("user_version", { simple: true }) === WITH_LONG_TEXTS;
  let stored = new Set(textNames.all());
  let written = new Map<Field, Section>();
  if (isFolded) for (const { k, v } of rows.all()) written.set(k, { json: v, names: namesIn(v) });

  function getFolded(): FoldedLibrary | null {
    const sections = rows.all();
    if (sections.length === 0) return null;
    const library = Object.fromEntries(sections.map(({ k, v }) => [k, JSON.parse(v)])) as unknown as Library;
    if (!isFolded) return foldLibrary(library);
    return { library, texts: Object.fromEntries([...stored].map(name => [name, longText.get(name) ?? ""])) };
  }

  function saveFolded(library: unknown, texts: Record<string, string>): Record<string, string> {
    const names = new Map(Object.entries(texts).map(([name, text]) => [name, sha256(text)]));
    if (names.size > 0) renameTexts(library, names);
    validate(library);
    const sections = new Map(
      fields.map(field => [field, readSection((library as Library)[field], written.get(field))]),
    );
    const used = new Set([...sections.values()].flatMap(section => [...section.names]));
    const added = new Map(Object.entries(texts).map(([name, text]) => [names.get(name) ?? "", text]));
    for (const name of used) if (!stored.has(name) && !added.has(name)) throw new Error(MISSING_TEXT);
    write(sections, used, added);
    return Object.fromEntries(names);
  }

  function write(sections: Map<Field, Section>, used: Set<string>, added: Map<string, string>): void {
    const run = database.transaction(() => {
      for (const name of used) if (!stored.has(name)) putText.run(name, added.get(name) ?? "");
      for (const [field, { json }] of sections) if (written.get(field)?.json !== json) putRow.run(field, json);
      for (const name of stored) if (!used.has(name)) dropText.run(name);
      if (!isFolded) database.pragma(`user_version = ${WITH_LONG_TEXTS}`);
    });
    try {
      run.immediate();
    } catch (cause) {
      throw inWords(cause);
    }
    isFolded = true;
    stored = used;
    written = sections;
  }

  return {
    get() {
      const folded = getFolded();
      return folded && unfoldTexts(folded.library, name => folded.texts[name] ?? "");
    },
    getFolded,
    settings() {
      const json = row.get("settings");
      return json === undefined ? null : (JSON.parse(json) as Settings);
    },
    save(library) {
      const folded = foldLibrary(library as Library);
      saveFolded(folded.library, folded.texts);
    },
    saveFolded,
    secret: id => secret.get(id) ?? null,
    setSecret(id, value) {
      if (value) putSecret.run(id, value);
      else dropSecret.run(id);
    },
    close() {
      database.close();
    },
  };
}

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

function readSection(value: unknown, last: Section | undefined): Section {
  const json = compactJson(value);
  return json === last?.json ? last : { json, names: namesIn(json) };
}

function inWords(cause: unknown): unknown {
  const code = cause instanceof Database.SqliteError ? cause.code : "";
  if (code === "SQLITE_FULL") return new Error("磁盘空间不足，资料库保持上次保存的内容。", { cause });
  if (code.startsWith("SQLITE_READONLY")) return new Error("资料库文件为只读，无法写入。", { cause });
  if (code.startsWith("SQLITE_BUSY")) return new Error("资料库正被其他程序占用，请稍后再试。", { cause });
  return cause;
}

/** The longest file name that all common file systems take, in bytes. */
const LONGEST_NAME = 255;

/** Afterwards the target holds either its old or its whole new contents. */
export function atomicWrite(filename: string, contents: string | Uint8Array): void {
  const end = `.${randomUUID()}.tmp`;
  const temporary = join(dirname(filename), `.${shorten(basename(filename), LONGEST_NAME - 1 - end.length)}${end}`);
  try {
    const file = openSync(temporary, "wx");
    try {
      writeFileSync(file, contents);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, filename);
  } finally {
    rmSync(temporary, { force: true });
  }
}

function shorten(name: string, bytes: number): string {
  const signs = [...name];
  while (Buffer.byteLength(signs.join("")) > bytes) signs.pop();
  return signs.join("");
}
