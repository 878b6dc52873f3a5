import { isAscii, isUtf8, transcode } from "node:buffer";
import { statfsSync } from "node:fs";
import { readDataAddress } from "../../contract/data-address";
import { MISSING_TEXT } from "../../contract/long-texts";
import { type Database, DISK_IS_FULL, inTransaction, readNumber } from "./storage-database";

/** Long texts, each once, under their SHA-256. */
export interface TextTable {
  names: ReadonlySet<string>;
  read(name: string): string;
  /** A text that is there already stays. */
  add(name: string, text: string | Uint8Array): void;
  drop(name: string): void;
  /** After a transaction that has failed. */
  refresh(): void;
}

/** The database begins its log anew once it is so long, and nobody reads an earlier state. */
const LOG_BYTES = 1000 * 4096;

/** Below this, a check of the free space isn't worth its time. */
const MUCH_TEXT_BYTES = 1024 * 1024;

export function openTexts(database: Database): TextTable {
  const select = textReader(database);
  const insert = database.prepare("INSERT OR IGNORE INTO long_texts (k, v) VALUES (?, CAST(? AS TEXT))");
  const remove = database.prepare("DELETE FROM long_texts WHERE k = ?");
  const names = new Set<string>();
  const refresh = () => {
    names.clear();
    for (const name of textNames(database)) names.add(name);
  };
  refresh();
  return {
    names,
    read: name => textIn(select(name)),
    add(name, text) {
      // A text of its own would end at its first zero.
      inTransaction(database, () => insert.run(name, Buffer.from(text)));
      names.add(name);
    },
    drop(name) {
      inTransaction(database, () => remove.run(name));
      names.delete(name);
    },
    refresh,
  };
}

/** Decoding UTF-8 takes thirty times as long, and data addresses hardly ever need it. */
export function textIn(bytes: Uint8Array): string {
  if (isAscii(bytes)) return bufferOf(bytes).toString("latin1");
  // Twice as fast, but it fails where a byte is damaged.
  return isUtf8(bytes) ? transcode(bytes, "utf8", "utf16le").toString("utf16le") : bufferOf(bytes).toString();
}

const bufferOf = ({ buffer, byteOffset, length }: Uint8Array): Buffer => Buffer.from(buffer, byteOffset, length);

export interface TextHead {
  name: string;
  /** Empty when it isn't the data address of a medium, or the type is longer than any that pages know. */
  type: string;
  /** Bytes. */
  length: number;
}

/** Every long text, without reading one: an index holds their beginnings. Older versions keep it, and don't need it. */
export function readHeads(database: Database): TextHead[] {
  return database
    .prepare("SELECT k, SUBSTR(v, 1, 32) AS head, OCTET_LENGTH(v) AS length FROM long_texts")
    .all()
    .map(({ k, head, length }) => ({ name: k, type: readDataAddress(head)?.type ?? "", length: Number(length) }));
}

/** Reads every text the first time, and fails when one is damaged. */
export const indexHeads = (database: Database): void =>
  database.exec(
    "CREATE INDEX IF NOT EXISTS library.long_text_types ON long_texts (k, SUBSTR(v, 1, 32), OCTET_LENGTH(v))",
  );

/** Reads that whole index. It lacks the name of a row that is damaged without a sign. */
export const countHeads = (database: Database): number =>
  Number(
    database.prepare("SELECT COUNT(DISTINCT k) AS number FROM long_texts INDEXED BY long_text_types").get().number,
  );

export const textNames = (database: Database): string[] =>
  database
    .prepare("SELECT k FROM long_texts")
    .all()
    .map(({ k }) => k);

/** In bytes. */
export const sizeOfTexts = (database: Database): number =>
  Number(database.prepare("SELECT SUM(OCTET_LENGTH(v)) AS size FROM long_texts").get().size);

/** Gives long texts in UTF-8. */
export function textReader(database: Database): (name: string) => Buffer {
  const select = database.prepare("SELECT CAST(v AS BLOB) AS bytes FROM long_texts WHERE k = ?");
  return name => {
    const found = select.get(name);
    if (!found) throw new Error(MISSING_TEXT);
    return bufferOf(found.bytes);
  };
}

/**
 * A write that fills the disk fails and leaves it full, and then the window can hardly open any more. New texts go into
 * the log first, and from there into the database, which may have room that others have left.
 */
export function checkRoom(
  database: Database,
  folder: string,
  { names }: TextTable,
  texts: ReadonlyMap<string, { length: number }>,
  isOneByOne = false,
): void {
  let bytes = 0;
  let longest = 0;
  for (const [name, { length }] of texts) {
    if (names.has(name)) continue;
    bytes += length;
    longest = Math.max(longest, length);
  }
  if (bytes < MUCH_TEXT_BYTES) return;
  const { bavail, bsize } = statfsSync(folder);
  const unused = readNumber(database, "freelist_count") * readNumber(database, "page_size");
  const growth = Math.max(bytes - unused, 0);
  const inLog = isOneByOne ? Math.min(longest + LOG_BYTES, bytes) : bytes;
  if (inLog + growth > bavail * bsize) throw new Error(DISK_IS_FULL);
}
