import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { isLongText, isReference, REFERENCE, replaceTexts } from "../../contract/long-texts";
import { moveFile } from "../atomic-write";
import { sha256 } from "../sha256";
import { readBackup, recoveryPoints } from "./backups";
import { type FrozenLibrary, type LibraryStore, type NewLibrary, openLibrary } from "./storage";
import { DamagedLibrary, DISK_IS_FULL, hasLog, logAside } from "./storage-database";

const FILE = "library.sqlite";

/** Moves the library's file out of the way. It stays in the folder, under the name that comes back, which tells the time. */
export async function setAside(dataFolder: string): Promise<string> {
  const kept = join(dataFolder, `library-${new Date().toISOString().replace(/[:.]/g, "-")}.sqlite`);
  await moveLibrary(join(dataFolder, FILE), kept);
  return kept;
}

async function moveLibrary(from: string, to: string): Promise<void> {
  await move(from, to);
  // A file that could be closed has no log any more.
  await moveFile(`${from}-wal`, `${to}-wal`).catch(() => {});
}

export async function move(from: string, to: string): Promise<void> {
  try {
    await moveFile(from, to);
  } catch (cause) {
    throw new Error(IS_HELD, { cause });
  }
}

const IS_HELD = "资料库文件移动不了，可能正被其他程序占用。请稍后重新启动。";

/** Where the file is written anew. A start that finds it there has that to do. */
const newFolder = (dataFolder: string): string => join(dataFolder, "mending");
/** Stands beside the new file once that is whole. */
const WHOLE = "whole";

/** Gives the new file the place of the one that was set aside. The next start does it when this one is killed before. */
export async function putInPlace(dataFolder: string): Promise<void> {
  const folder = newFolder(dataFolder);
  const [from, to] = [join(folder, FILE), join(dataFolder, FILE)];
  if (!existsSync(join(folder, WHOLE))) return;
  if (existsSync(from)) {
    if (existsSync(to)) return;
    // The old file's log would be taken for that of the new one.
    if (hasLog(to)) await move(...logAside(to));
    await move(from, to);
  }
  await remove(folder);
}

/** What another program holds open goes with a later start. */
const remove = (folder: string): Promise<void> => rm(folder, { recursive: true, force: true }).catch(console.warn);

export interface MendableLibrary {
  /** The same for everybody who has it, also when another file has taken the place of the first. */
  library: LibraryStore;
  /**
   * Writes the file anew when it can't be written any more, or when an earlier start has met something damaged in it.
   * Recovery points have most lost pictures and sounds. Gives how many are gone for good, or null when the file is sound.
   */
  mend(): Promise<number | null>;
  /** Puts a file with other contents and the same keys in place of this one, which is kept beside it. */
  writeAnew(fill: (fresh: LibraryStore) => Promise<void>): Promise<void>;
  /**
   * Gives whether every picture and sound can still be read, which takes long. When one can't, the next start mends the
   * file.
   */
  lookThrough(): Promise<boolean>;
}

export function mendable(opened: LibraryStore, dataFolder: string): MendableLibrary {
  const folder = newFolder(dataFolder);
  const isInPlace = () => existsSync(join(dataFolder, FILE));
  /** Null once another file has taken its place: the next use opens that. */
  let current: LibraryStore | null = opened;
  const open = (): LibraryStore => {
    // A new one would be empty, and keep the next start from putting the right one there.
    if (!current && !isInPlace()) throw new Error(IS_HELD);
    return (current ??= openLibrary(dataFolder));
  };
  function leaveToNextStart(): void {
    try {
      mkdirSync(folder, { recursive: true });
    } catch (error) {
      console.warn(error); // a full disk: what is damaged is found again
    }
  }
  const notice = (error: unknown): never => {
    if (error instanceof DamagedLibrary) leaveToNextStart();
    throw error;
  };
  const forward = (name: keyof LibraryStore) => [
    name,
    (...args: unknown[]) => {
      try {
        const result = (open()[name] as (...args: unknown[]) => unknown)(...args);
        return result instanceof Promise ? result.catch(notice) : result;
      } catch (error) {
        return notice(error);
      }
    },
  ];

  async function writeAnew(fill: (fresh: LibraryStore) => Promise<void>): Promise<void> {
    await remove(folder);
    try {
      const fresh = openLibrary(folder);
      try {
        await fill(fresh);
        for (const [id, value] of open().secrets()) fresh.setSecret(id, value);
      } finally {
        fresh.close();
      }
      // What had no room outside its log would be missing.
      if (hasLog(join(folder, FILE))) throw new Error(DISK_IS_FULL);
      writeFileSync(join(folder, WHOLE), "");
      open().close();
      try {
        const kept = await setAside(dataFolder);
        await putInPlace(dataFolder).catch(async error => {
          await moveLibrary(kept, join(dataFolder, FILE));
          throw error;
        });
      } finally {
        current = null;
      }
    } finally {
      // Where another program lets neither file go, the next start puts the new one in place.
      if (isInPlace()) await remove(folder);
    }
  }

  return {
    library: Object.fromEntries((Object.keys(opened) as (keyof LibraryStore)[]).map(forward)),
    writeAnew,
    async mend() {
      const old = open();
      // What an earlier start has met lies in a file that was set aside or moved away.
      if (!old.settings()) await remove(folder);
      if (old.isSound() && !existsSync(folder)) return null;
      const lost = new Set(await old.lostTexts());
      const found = await textsOfPoints(dataFolder, lost);
      let gone = 0;
      await writeAnew(fresh =>
        fresh.replace(async () => {
          const rescued = await rescue(old, lost, found);
          gone = rescued.gone;
          return rescued;
        }),
      );
      return gone;
    },
    async lookThrough() {
      await open().dropForgotten();
      const isWhole = (await open().lostTexts()).length === 0;
      if (!isWhole) leaveToNextStart();
      return isWhole;
    },
  };
}

async function textsOfPoints(dataFolder: string, lost: ReadonlySet<string>): Promise<Map<string, Uint8Array>> {
  const found = new Map<string, Uint8Array>();
  for (const { path } of await recoveryPoints(dataFolder)) {
    if (found.size === lost.size) break;
    const { texts } = await readBackup(path).catch(() => ({ texts: new Map<string, Uint8Array>() }));
    for (const name of lost) {
      const text = texts.get(name);
      // A copy, since it is a piece of the whole point.
      if (text && sha256(text) === name) found.set(name, Buffer.from(text));
    }
  }
  return found;
}

/** What can still be read, and what was found elsewhere. In place of the rest stands what is left of it, or nothing. */
async function rescue(
  library: LibraryStore,
  lost: ReadonlySet<string>,
  found: ReadonlyMap<string, Uint8Array>,
): Promise<NewLibrary & { gone: number }> {
  const rescued = await library.freeze(async frozen => {
    const texts = new Map<string, Uint8Array>();
    /** By the references to what is gone. */
    const remains = new Map<string, string>();
    const keepRemains = (name: string): string => {
      const text = remainsOf(frozen, name);
      if (text) texts.set(sha256(text), Buffer.from(text));
      return text && REFERENCE + sha256(text);
    };
    const without = replaceTexts(frozen.read(), text => {
      if (!isReference(text)) return text;
      const name = text.slice(REFERENCE.length);
      if (lost.has(name) && !found.has(name)) {
        const rest = remains.get(text) ?? keepRemains(name);
        remains.set(text, rest);
        return rest;
      }
      if (!texts.has(name)) texts.set(name, found.get(name) ?? frozen.text(name));
      return text;
    });
    return { library: without, texts, gone: remains.size };
  });
  if (!rescued) throw new Error("资料库未就绪。");
  return rescued;
}

/** A picture in which a byte has changed can mostly still be seen. */
function remainsOf(frozen: FrozenLibrary, name: string): string {
  try {
    const text = frozen.text(name).toString();
    return isLongText(text) ? text : "";
  } catch {
    return "";
  }
}
