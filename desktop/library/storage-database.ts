import { randomInt } from "node:crypto";
import { closeSync, openSync, readSync, statSync } from "node:fs";
import { DatabaseSync } from "@photostructure/sqlite";
import { keptBeside } from "../../contract/kept-beside";

export type Database = InstanceType<typeof DatabaseSync>;

/** What a large write has needed of the log goes back to the disk. */
const MAX_IDLE_LOG_BYTES = 16 * 1024 * 1024;

export const DISK_IS_FULL = "磁盘空间不足，资料库保持上次保存的内容。";

export function openDatabase(path: string): Database {
  // Waiting holds up every window, so another program that writes here gets half a second.
  const database = connect(path, { timeout: 500 });
  return closedOnFailure(database, () => {
    database.exec(`
    PRAGMA library.journal_mode = WAL;
    PRAGMA library.synchronous = FULL;
    PRAGMA library.journal_size_limit = ${MAX_IDLE_LOG_BYTES};
    CREATE TABLE IF NOT EXISTS library.entries (k TEXT PRIMARY KEY, v TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS library.parts (id INTEGER PRIMARY KEY, v TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS library.long_texts (k TEXT PRIMARY KEY, v TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS library.local_secrets (k TEXT PRIMARY KEY, v TEXT NOT NULL);
  `);
    return database;
  });
}

/** What every library file begins with. */
export const FIRST_BYTES = "SQLite format 3\0";
/** Where the file itself holds the number. */
const NUMBER_AT = 68;
const HALF = 0xffff;

/** The number that an opening has found. */
const foundBy = keptBeside((database: Database) => readNumber(database, "application_id"));

/**
 * The number that a log gives the file: half of it is new, and half is that of the log before. So a start can tell whether
 * a log that was left belongs to the file, which has the one or the other.
 */
function numberOfLog(database: Database): number {
  const number = readNumber(database, "application_id");
  // What a crash has left may lie beside a copy of the library too. It goes into the file before anything is added.
  const mode = number === foundBy(database) ? "PASSIVE" : "NOOP";
  const { busy, log, checkpointed } = database.prepare(`PRAGMA library.wal_checkpoint(${mode})`).get();
  // Once the file holds all of it, the next write begins the log anew.
  return busy || log !== checkpointed ? number : (number << 16) | randomInt(1, HALF + 1);
}

/**
 * After a crash the log beside a library holds its last writes. When another computer's library has taken its place since,
 * they would undo what was written there. To be asked while nobody here has the library open.
 */
export function hasForeignLog(path: string): boolean {
  if (!hasLog(path)) return false;
  const bytes = Buffer.alloc(NUMBER_AT + 4);
  const file = openSync(path, "r");
  readSync(file, bytes);
  closeSync(file);
  // Where the power has failed while the log was written into the file, only the log makes it whole again.
  if (!bytes.toString("latin1").startsWith(FIRST_BYTES)) return false;
  const database = openSnapshot(path);
  const number = readNumber(database, "application_id");
  closeDatabase(database);
  return ![number & HALF, number >>> 16].includes(bytes.readInt32BE(NUMBER_AT) & HALF);
}

const sizeOf = (path: string): number => statSync(path, { throwIfNoEntry: false })?.size ?? 0;

export const hasLog = (path: string): boolean => sizeOf(`${path}-wal`) > 0;

/** The database would delete such a log, and who puts the library back would miss all that it holds. */
export const hasOnlyLog = (path: string): boolean => hasLog(path) && !sizeOf(path);

/** From where to where a log goes that has no library here. It stays in the folder, under a name that tells the time. */
export const logAside = (path: string): [from: string, to: string] => [
  `${path}-wal`,
  `${path}-wal-${new Date().toISOString().replace(/[:.]/g, "-")}`,
];

/**
 * A connection's own file stays open until the last of its statements has been collected, and Windows moves no open file.
 * One that is attached to it can be let go at once.
 */
function connect(path: string, options: { timeout?: number; readOnly?: boolean }): Database {
  const database = new DatabaseSync(":memory:", options);
  database.prepare("ATTACH ? AS library").run(path);
  return database;
}

export function closedOnFailure<Result>(database: Database, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    closeDatabase(database);
    throw error;
  }
}

/** Takes back a transaction that is open, and lets the file go. */
export function closeDatabase(database: Database): void {
  try {
    if (database.isTransaction) database.exec("ROLLBACK");
    database.exec("DETACH library");
  } catch (error) {
    // The next start reads the last writes from the log beside the file.
    console.warn(error);
  }
  database.close();
}

/** A second connection, which goes on seeing the present state until it is closed. */
export function openSnapshot(path: string): Database {
  const database = connect(path, { readOnly: true });
  return closedOnFailure(database, () => {
    database.exec("BEGIN");
    // The state is that of the first reading.
    readNumber(database, "user_version");
    return database;
  });
}

/** Runs a write, which may be a part of a larger one. */
export function inTransaction(database: Database, work: () => unknown): void {
  if (database.isTransaction) {
    work();
    return;
  }
  const number = numberOfLog(database);
  database.exec("BEGIN IMMEDIATE");
  try {
    work();
    // Without its first page, the log of a small write would be taken for that of any library.
    database.exec(`PRAGMA library.application_id = ${number}; COMMIT`);
  } catch (error) {
    // Some failures, such as a full disk, have rolled back already.
    if (database.isTransaction) database.exec("ROLLBACK");
    throw error;
  }
}

/** Writes a row that needs new pages, as a save does, and takes it back. */
export function tryWriting(database: Database): void {
  database.exec("BEGIN IMMEDIATE");
  try {
    database.exec("INSERT INTO entries (k, v) VALUES ('', HEX(ZEROBLOB(4096)))");
  } finally {
    if (database.isTransaction) database.exec("ROLLBACK");
  }
}

/** Finds what reading passes over, and what a write would make worse until nothing can be read any more. */
export const isIntact = (database: Database, table: string): boolean =>
  Object.values(database.prepare(`PRAGMA library.integrity_check(${table})`).get())[0] === "ok";

export const readNumber = (database: Database, pragma: string): number =>
  Number(Object.values(database.prepare(`PRAGMA library.${pragma}`).get())[0]);

/** The database's own result codes. Its statements fail as such only where the file doesn't have our tables any more. */
const codes = { statement: 1, busy: 5, readOnly: 8, disk: 10, corrupt: 11, full: 13, cannotOpen: 14, notADatabase: 26 };
/** Their higher bits tell whether the disk failed to read. */
const unreadable = [1, 2, 33];

/** Something in the library file can't be read, and no later attempt will succeed. */
export class DamagedLibrary extends Error {
  constructor(message = "资料库文件有一处损坏，请重新启动，它会得到修复。", options?: ErrorOptions) {
    super(message, options);
  }
}

/** Turns a failure of the database into a sentence for the user. */
export function inWords(cause: unknown, path: string): unknown {
  const { errcode, sqliteExtendedCode = errcode } = cause as { errcode?: number; sqliteExtendedCode?: number };
  const code = Number(errcode) & 0xff;
  const isUnreadable = code === codes.disk && unreadable.includes(Number(sqliteExtendedCode) >> 8);
  // Reading all rows at once fails without a code.
  const isUncoded = !code && /^Error: (?:database disk image is malformed|disk I\/O error)$/.test(String(cause));
  const isDamaged = isUnreadable || isUncoded || [codes.statement, codes.corrupt, codes.notADatabase].includes(code);
  if (cause instanceof SyntaxError || isDamaged) return new DamagedLibrary(undefined, { cause });
  if (code === codes.disk) return new Error("磁盘空间不足或无法写入，资料库保持上次保存的内容。", { cause });
  if (code === codes.full) return new Error(DISK_IS_FULL, { cause });
  if (code === codes.readOnly) return new Error("资料库文件为只读，无法写入。", { cause });
  if (code === codes.cannotOpen) return new Error(`资料库文件无法打开，请检查它的权限：${path}`, { cause });
  if (code === codes.busy) return new Error("资料库正被其他程序占用，请稍后再试。", { cause });
  return cause;
}
