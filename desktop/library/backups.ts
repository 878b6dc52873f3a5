import { constants } from "node:buffer";
import { createHash, randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, readdir, rm, utimes } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setImmediate as pause } from "node:timers/promises";
import type { BackupPreview, BackupScope } from "../../contract/bridge";
import { cloneTree } from "../../contract/clone-tree";
import { compactJson } from "../../contract/compact-json";
import type { Book, Library, OfficeStore } from "../../contract/library";
import { validate } from "../../contract/library-check";
import { fieldsOf, isRecord, isRecords } from "../../contract/loose-values";
import { atomicWritePieces, removeRemains } from "../atomic-write";
import type { ChannelRegistry } from "../channels";
import { limitedBytes, selectOpen, selectSave } from "../files";
import type { Desktop } from "../platform/types";
import { sha256 } from "../sha256";
import { inJson, jsonPieces, type Marked, readJson, toMarks, toReferences } from "./large-json";
import { copyLibrary, isLibraryCopy, sealOf } from "./library-copy";
import { embedForBackup, type MediaPlaces } from "./site-catalog";
import { type FrozenLibrary, type LibraryStore, type NewLibrary, readCopy } from "./storage";
import { DamagedLibrary } from "./storage-database";

const FORMAT = "lanting-personal-backup";
const MAX_BACKUP_BYTES = 512 * 1024 * 1024;
/** So much of a backup waits for the disk at once. A save, for which the whole host stands still, has to wait behind it. */
const MAX_WAITING_BYTES = 4 * 1024 * 1024;
/** In UTF-16 code units: the store holds each section of the library as one text, in which long texts don't count. */
const LONGEST_SECTION = constants.MAX_STRING_LENGTH;

const REMAINS = /^\..*\.ltbackup\.[0-9a-f-]{36}\.tmp$/;

type Section = "books" | "saves" | "drafts";

/** A library in which something may stand for each book snapshot, such as its number in a list. */
interface LibraryOf<World> {
  books: World[];
  saves: { book: World }[];
  drafts: { book: World; checkpoint?: World; testSession?: { book: World } }[];
}

/** Saves and drafts repeat their books, so each distinct snapshot stands once, and the library names it by number. */
interface Payload {
  worlds: Book[];
  library: LibraryOf<number>;
}

/**
 * Writes a recovery snapshot, then removes the oldest ones of the same reason. What is "另存" stays, since nothing else may hold
 * it any more. Gives the path.
 */
export type Recovery = (reason: Reason, data: FrozenLibrary, keep?: number) => Promise<string>;
type Reason = "升级前" | "每日" | "恢复前" | "另存";

interface BackupParts {
  library: LibraryStore;
  desktop: Pick<Desktop, "askForPath">;
  places: MediaPlaces;
  recovery: Recovery;
  /** Of the catalogue that the application ships now. */
  catalogRevision: string;
}

export function registerBackups({ ipc, ...parts }: BackupParts & { ipc: ChannelRegistry }): void {
  const backups = createBackups(parts);
  ipc.handle("backup:export", (_request, scope) => backups.export(fieldsOf(scope)));
  ipc.handle("backup:preview", (_request, isPoint) => backups.preview(isPoint === true));
  ipc.handle("backup:restore", (_request, token) => backups.restore(token));
}

export function createBackups({ library, desktop, places, recovery, catalogRevision }: BackupParts) {
  /** The backup that the user has looked into last. It is read again when it is wanted: it may be half a gigabyte. */
  let restoreCandidate: { token: string; path: string; sha256: string } | null = null;

  return {
    /** Gives the chosen path, or null when cancelled. */
    async export(scope: BackupScope = {}): Promise<string | null> {
      if (!library.settings()) throw new Error("资料库未就绪。");
      const path = await selectSave(desktop, `澜庭汐屿-${utcDate()}.ltbackup`, ["ltbackup"]);
      if (!path) return null;
      await removeRemains(dirname(path), REMAINS);
      await library.freeze(async frozen => {
        const lost = await writeBackup(path, frozen, places, { scope });
        if (lost)
          throw new DamagedLibrary(`备份已经写好，但有 ${lost} 份图片或声音读不出来。重新启动后，请再备份一次。`);
      });
      return path;
    },

    /** File dialogs hide the folder of the recovery points, so the one for a point begins there. */
    async preview(isPoint = false): Promise<BackupPreview | null> {
      const folder = isPoint ? join(places.dataFolder, "recovery") : undefined;
      const path = await selectOpen(desktop, ["ltbackup"], folder);
      if (!path) return null;
      const { library: found, sha256 } = await readBackup(path);
      const { books, saves, bonds, drafts } = found;
      const token = randomUUID();
      restoreCandidate = { token, path, sha256 };
      return {
        token,
        name: basename(path),
        books: books.length,
        saves: saves.length,
        bonds: bonds.length,
        drafts: drafts.length,
      };
    },

    async restore(token: unknown): Promise<true> {
      const chosen = restoreCandidate;
      if (!chosen || token !== chosen.token) throw new Error("请选择要恢复的备份。");
      // It would go with the file that is open.
      if (library.isDisplaced()) throw new Error("资料库文件被其他程序换掉或移走了，请关闭软件再打开，然后恢复。");
      await library.replace(async () => {
        const contents = await readBackup(chosen.path);
        if (contents.sha256 !== chosen.sha256) throw new Error("备份文件在查看之后有了改动，请重新选择。");
        await library.freeze(current => recovery("恢复前", current));
        return restored(contents, catalogRevision);
      });
      if (restoreCandidate === chosen) restoreCandidate = null;
      return true;
    },
  };
}

/** Puts the newest recovery point that can be read in place of the library. Gives which one that was. */
export async function restoreNewest(library: LibraryStore, points: RecoveryPoint[], catalogRevision: string) {
  let failure: unknown;
  for (const point of points)
    try {
      await library.replace(async () => restored(await readBackup(point.path), catalogRevision));
      return point;
    } catch (error) {
      failure ??= error;
    }
  throw failure;
}

/** For whoever is told of a recovery point. */
export const WAY_BACK = "想取回时，在设置的「备份与资料」中先点「查看恢复点」，再点「从备份恢复」。";

interface RecoveryPoint {
  path: string;
  time: Date;
}

/** The newest first. */
export async function recoveryPoints(dataFolder: string): Promise<RecoveryPoint[]> {
  const folder = join(dataFolder, "recovery");
  const points = (await readdir(folder).catch(() => [])).flatMap(name => {
    const [, day, hour, minute, rest] = /-(\d{4}-\d\d-\d\d)T(\d\d)-(\d\d)-(\d\d-\d{3})Z\.ltbackup$/.exec(name) ?? [];
    return day
      ? [{ path: join(folder, name), time: new Date(`${day}T${hour}:${minute}:${rest?.replace("-", ".")}Z`) }]
      : [];
  });
  // A clock that was ahead has dated its points later than they are.
  const isAhead = ({ time }: RecoveryPoint) => Number(time.getTime() > Date.now());
  return points.sort((a, b) => isAhead(a) - isAhead(b) || b.time.getTime() - a.time.getTime());
}

export async function readBackup(path: string): Promise<BackupContents> {
  if (await isLibraryCopy(path).catch(() => false)) return readLibraryCopy(path);
  return parseBackup(await limitedBytes(path, MAX_BACKUP_BYTES));
}

async function readLibraryCopy(path: string): Promise<BackupContents> {
  try {
    const [sha256, { library, texts }] = [await sealOf(path), await readCopy(path)];
    validate(library);
    return { sha256, library: withoutFileGrants(toMarks(library)), texts };
  } catch (cause) {
    throw new Error("备份完整性校验失败。", { cause });
  }
}

/** The library of a backup on its way into the store. */
function restored({ library, texts }: BackupContents, catalogRevision: string): NewLibrary {
  switchOffSchedules(library);
  library.settings.siteCatalogRevision = catalogRevision;
  // The store has no place for anything else.
  const { books, saves, bonds, drafts, office, settings } = library;
  return { library: toReferences({ books, saves, bonds, drafts, office, settings }), texts };
}

/** Nothing shall start to work or write letters by itself on another day, or on another machine. */
function switchOffSchedules({ office, bonds }: Library): void {
  for (const schedule of office.schedules ?? []) schedule.enabled = false;
  for (const { mail } of bonds) if (isRecord(mail)) mail.enabled = false;
}

const pointName = (reason: Reason, time: Date): string =>
  `${reason}-${time.toISOString().replace(/[:.]/g, "-")}.ltbackup`;

/**
 * Makes a recovery point of a library file that isn't in use, or fails when nobody could restore it. Gives false when there
 * is one of that time.
 */
export async function keepAsPoint(path: string, dataFolder: string, time = new Date()): Promise<boolean> {
  const folder = join(dataFolder, "recovery");
  const point = join(folder, pointName("另存", time));
  if (existsSync(point)) return false;
  await mkdir(folder, { recursive: true });
  await removeRemains(folder, REMAINS);
  await copyLibrary(path, point);
  await utimes(point, time, time);
  try {
    await readBackup(point);
    return true;
  } catch (error) {
    await rm(point, { force: true });
    throw error;
  }
}

/** A library that is too large for a backup file has a copy of its own file in that place, one for each reason. */
export function createRecovery(places: MediaPlaces, most = MAX_BACKUP_BYTES): Recovery {
  const folder = join(places.dataFolder, "recovery");
  /** What another program holds open goes with a later snapshot. */
  const remove = (names: string[]) => Promise.all(names.map(name => rm(join(folder, name)).catch(console.warn)));

  async function writePoint(path: string, data: FrozenLibrary): Promise<boolean> {
    try {
      if (data.textSize() > most) throw new TooLarge();
      await writeBackup(path, data, places, { most });
      return false;
    } catch (error) {
      if (!(error instanceof TooLarge)) throw error;
      await data.copy(path);
      return true;
    }
  }

  return async (reason, data, keep = 7) => {
    await mkdir(folder, { recursive: true }).catch(cause => {
      throw inWords(cause);
    });
    // Left behind when the process was killed.
    await remove((await readdir(folder)).filter(name => name.startsWith(`.${reason}-`) && name.endsWith(".tmp")));
    const written = pointName(reason, new Date());
    const path = join(folder, written);
    const isCopy = await writePoint(path, data);
    if (reason === "另存") return path;
    // Where the clock has been set back, the new one isn't the newest by its date, and still it is the way back.
    const others = (await recoveryPoints(places.dataFolder))
      .map(({ path }) => basename(path))
      .filter(name => name.startsWith(`${reason}-`) && name !== written);
    const copies = isCopy
      ? await Promise.all(others.map(name => isLibraryCopy(join(folder, name)).catch(() => false)))
      : [];
    // Who looks into one point after the other wants back what was there before the first.
    const dayOf = (name = "") => name.slice(0, `${reason}-0000-00-00`.length);
    const firsts = others
      .filter((name, at) => reason === "恢复前" && dayOf(name) !== dayOf(others[at + 1]))
      .slice(0, keep - 1);
    const isOver = (name: string, at: number) =>
      copies[at] ? name !== firsts[0] : at >= keep - 1 && !firsts.includes(name);
    await remove(others.filter(isOver));
    return path;
  };
}

class TooLarge extends Error {
  constructor(message = "备份超过 512 MiB，请缩小备份范围。") {
    super(message);
  }
}

interface BackupLimits {
  scope?: BackupScope;
  /** In bytes. */
  most?: number;
}

/** Gives how many pictures and sounds can't be read. They take nothing else with them. */
async function writeBackup(path: string, frozen: FrozenLibrary, places: MediaPlaces, limits: BackupLimits) {
  const lost = new Set<string>();
  const textOf = (name: string) => {
    try {
      return inJson(frozen.text(name));
    } catch (error) {
      console.warn(error);
      lost.add(name);
      return new Uint8Array();
    }
  };
  const value = backupScope(toMarks(frozen.read()), limits.scope);
  await exportBackup(await embedForBackup({ value, textOf }, places), path, limits.most);
  return lost.size;
}

/** Writes the library as a backup file. Between its pieces the host answers others. */
export async function exportBackup(
  { value, textOf }: Marked<Library>,
  path: string,
  most = MAX_BACKUP_BYTES,
  longest = LONGEST_SECTION,
): Promise<void> {
  validate(value);
  await refuseLost(value, longest);
  const payload = await compact(withoutFileGrants(value));
  const start = `{"format":"${FORMAT}","version":2,"createdAt":"${new Date().toISOString()}","sha256":"`;
  const hash = createHash("sha256");
  let size = 0;
  let waiting = 0;
  try {
    await atomicWritePieces(path, async file => {
      const write = async (piece: Uint8Array) => {
        size += piece.length;
        if (size > most) throw new TooLarge();
        await file.writeFile(piece);
        waiting += piece.length;
        if (waiting < MAX_WAITING_BYTES) return;
        await file.datasync();
        waiting = 0;
      };
      await write(Buffer.from(`${start}${"0".repeat(64)}","data":`));
      for (const piece of jsonPieces({ value: payload, textOf })) {
        hash.update(piece);
        await write(piece);
      }
      await write(Buffer.from("}"));
      // The checksum stands before what it is taken from.
      await file.write(hash.digest("hex"), start.length);
    });
  } catch (cause) {
    throw inWords(cause);
  }
}

/** Each snapshot stands once in the file, but as often as before in whatever it is restored to, which `expand` refuses. */
async function refuseLost({ books, saves, drafts }: Library, longest: number): Promise<void> {
  for (const section of [books, saves, drafts]) {
    let length = 1;
    for (const one of section) {
      length += compactJson(one).length + 1;
      await pause();
    }
    if (length > longest)
      throw new TooLarge("资料太多，写成备份文件后会恢复不了。请点「打开目录」，关闭软件后复制整个文件夹。");
  }
}

function inWords(cause: unknown): unknown {
  const { code, syscall } = cause as NodeJS.ErrnoException;
  if (code === "ENOSPC") return new Error("磁盘空间不足，备份没有写入。", { cause });
  return syscall ? new Error("备份没有写入，请检查保存位置是否还在、能否写入。", { cause }) : cause;
}

interface BackupContents {
  /** The file's own seal. */
  sha256: string;
  /** With marks in place of long texts. */
  library: Library;
  texts: ReadonlyMap<string, Uint8Array>;
}

/** Reads and checks a backup file. */
export async function parseBackup(source: Buffer): Promise<BackupContents> {
  if (source.length > MAX_BACKUP_BYTES) throw new Error("备份超过 512 MiB 或无法读取。");
  const { value, textOf, texts } = await readJson(source).catch(cause => {
    const isBroken = cause instanceof SyntaxError;
    throw new Error(isBroken ? "个人备份的 JSON 不完整。" : "备份超过 512 MiB 或无法读取。", { cause });
  });
  if (!isRecord(value) || value.format !== FORMAT || (value.version !== 1 && value.version !== 2))
    throw new Error("请选择此软件导出的个人备份。");
  const { version, data } = value;
  if (!isRecord(data)) throw new Error("请选择此软件导出的个人备份。");
  const hash = createHash("sha256");
  for (const piece of jsonPieces({ value: data, textOf })) {
    hash.update(piece);
    await pause();
  }
  const sha256 = hash.digest("hex");
  if (sha256 !== value.sha256) throw new Error("备份完整性校验失败。");
  const library = version === 1 ? data : expand(data);
  validate(library);
  return { sha256, library: withoutFileGrants(library as unknown as Library), texts };
}

/** A copy in which something else stands for every book snapshot. */
function mapWorlds<From, To>(data: LibraryOf<From>, replace: (world: From, section: Section) => To): LibraryOf<To> {
  return {
    ...data,
    books: data.books.map(book => replace(book, "books")),
    saves: data.saves.map(save => ({ ...save, book: replace(save.book, "saves") })),
    drafts: data.drafts.map(draft => {
      const copy = { ...draft, book: replace(draft.book, "drafts") } as LibraryOf<To>["drafts"][number];
      if (draft.checkpoint !== undefined) copy.checkpoint = replace(draft.checkpoint, "drafts");
      if (draft.testSession)
        copy.testSession = { ...draft.testSession, book: replace(draft.testSession.book, "drafts") };
      return copy;
    }),
  };
}

async function compact(data: Library): Promise<Payload> {
  const snapshots = new Set<Book>();
  mapWorlds(data, book => snapshots.add(book));
  const worlds: Book[] = [];
  const numbers = new Map<unknown, number>();
  for (const book of snapshots) {
    const identity = sha256(compactJson(book));
    const number = numbers.get(identity) ?? worlds.push(book) - 1;
    numbers.set(identity, number).set(book, number);
    await pause();
  }
  return { worlds, library: mapWorlds(data, book => numbers.get(book) as number) };
}

/** The library of a payload, not yet checked. The whole result is measured before any of it is built. */
export function expand(payload: Record<string, unknown>, longest = LONGEST_SECTION): unknown {
  const { worlds, library } = payload;
  if (!isRecords(worlds) || !isRecord(library)) throw new Error("备份中的作品索引不完整。");
  if (!isIndexed(library)) throw new Error("备份中的资料索引无效。");
  const lengths = worlds.map(world => compactJson(world).length);
  const totals = { books: 0, saves: 0, drafts: 0 };
  for (const section of ["books", "saves", "drafts"] as const) totals[section] = compactJson(library[section]).length;
  mapWorlds(library, (number, section) => {
    const length = Number.isInteger(number) ? lengths[number as number] : undefined;
    if (length === undefined) throw new Error("备份引用了不存在的作品快照。");
    totals[section] += length - String(number).length;
    if (totals[section] > longest) throw new Error("备份展开后超过本机资料库单类数据容量。");
  });
  return mapWorlds(library, number => cloneTree(worlds[number as number]));
}

const isIndexed = (library: Record<string, unknown>): library is Record<string, unknown> & LibraryOf<unknown> =>
  Array.isArray(library.books) &&
  isRecords(library.saves) &&
  isRecords(library.drafts) &&
  library.drafts.every(({ testSession }) => testSession === undefined || isRecord(testSession));

/** A scoped copy. Books and saves always go with it. */
function backupScope(data: Library, { office, bonds, drafts }: BackupScope = {}): Library {
  const copy = { ...data };
  // They may be about anything that is left out.
  if ([office, bonds, drafts].includes(false)) copy.settings = without(copy.settings, "unsentEntries");
  if (office === false) copy.office = {};
  if (bonds === false) {
    copy.bonds = [];
    copy.settings = without(copy.settings, "companionBondId");
    copy.office = withoutCompanions(copy.office);
  }
  if (drafts === false) {
    copy.drafts = [];
    copy.settings = without(
      copy.settings,
      "novelManuscripts",
      "replicaStudioMedia",
      "replicaStudioVoices",
      "replicaHiddenImages",
      "replicaHiddenVoices",
    );
    copy.bonds = copy.bonds.map(bond => (bond.cardDraftId ? without(bond, "cardDraftId") : bond));
  }
  return copy;
}

/** The work of companions stays, under the office's own assistant. */
function withoutCompanions(office: OfficeStore): OfficeStore {
  const copy = { ...office };
  if (copy.appointments) copy.appointments = [];
  if (copy.tasks)
    copy.tasks = copy.tasks.map(task => {
      if (!task.companionBondId) return task;
      const own = without(task, "companionBondId", "appointmentId", "appointmentRevision", "appointmentName");
      if (isRecords(own.bots))
        own.bots = own.bots.map(bot =>
          bot.id === "main-direct" ? { ...bot, name: "办公助手", role: "完成用户明确交付的办公任务。" } : bot,
        );
      return own;
    });
  return copy;
}

const without = <T extends object>(record: T, ...names: string[]): T =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name))) as T;

/** A backup may leave the machine; the right to read a file of it must not. */
function withoutFileGrants(data: Library): Library {
  const { appointments } = data.office;
  if (!appointments) return data;
  const reduced = appointments.map(one => ({
    ...one,
    sources: (one.sources as Record<string, unknown>[]).map(source =>
      source.file ? { file: true, name: source.name, path: source.path } : source,
    ),
  }));
  return { ...data, office: { ...data.office, appointments: reduced } };
}

export const utcDate = (): string => new Date().toISOString().slice(0, 10);
