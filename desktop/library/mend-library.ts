import { existsSync, mkdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { isLongText, isReference, REFERENCE, replaceTexts } from "../../contract/long-texts";
import { moveFile } from "../atomic-write";
import { sha256 } from "../sha256";
import { readBackup, recoveryPoints } from "./backups";
import { type FrozenLibrary, type LibraryStore, type NewLibrary, openLibrary } from "./storage";
import { DISK_IS_FULL } from "./storage-database";

const FILE = "library.sqlite";
const LOG = `${FILE}-wal`;

/** Moves the library's file out of the way. It stays in the folder, under the name that comes back, which tells the time. */
export async function setAside(dataFolder: string): Promise<string> {
  const kept = join(dataFolder, keptName());
  await moveLibrary(join(dataFolder, FILE), kept);
  return kept;
}

async function moveLibrary(from: string, to: string): Promise<void> {
  await moveFile(from, to);
  // Only the file itself is always there.
  for (const end of ["-wal", "-shm"]) await moveFile(from + end, to + end).catch(() => {});
}

/** Where the file is written anew. While this is there, the file is to be mended. */
const newFolder = (dataFolder: string): string => join(dataFolder, "mending");
/** Stands beside the new file once that is whole. */
const WHOLE = "whole";

/** Gives the new file the place of the one that was set aside. The next start does it when this one is killed before. */
export async function putInPlace(dataFolder: string): Promise<void> {
  const folder = newFolder(dataFolder);
  const [from, to] = [join(folder, FILE), join(dataFolder, FILE)];
  if (existsSync(to) || !existsSync(from) || !existsSync(join(folder, WHOLE))) return;
  // The old file's log would be taken for that of the new one.
  rmSync(join(dataFolder, LOG), { force: true });
  await moveFile(from, to);
}

const keptName = (): string => `library-${new Date().toISOString().replace(/[:.]/g, "-")}.sqlite`;

export interface MendableLibrary {
  /** The same for everybody who has it, also when another file has taken the place of the first. */
  library: LibraryStore;
  /**
   * Writes the file anew when it can't be written any more, or when a text in it was found lost. Recovery points have most
   * of them. Gives how many are gone for good, or null when the file is sound.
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

/** Between two files. */
const gone = {} as LibraryStore;

export function mendable(opened: LibraryStore, dataFolder: string): MendableLibrary {
  let current = opened;
  const forward = (name: keyof LibraryStore) => [
    name,
    (...args: unknown[]) => (current[name] as (...args: unknown[]) => unknown)(...args),
  ];
  const names = Object.keys(opened) as (keyof LibraryStore)[];
  const folder = newFolder(dataFolder);

  async function writeAnew(fill: (fresh: LibraryStore) => Promise<void>): Promise<void> {
    try {
      const fresh = openLibrary(folder);
      try {
        await fill(fresh);
        for (const [id, value] of current.secrets()) fresh.setSecret(id, value);
      } finally {
        fresh.close();
      }
      // What had no room outside its log would be missing.
      if (statSync(join(folder, LOG), { throwIfNoEntry: false })?.size) throw new Error(DISK_IS_FULL);
      writeFileSync(join(folder, WHOLE), "");
      current.close();
      current = gone;
      try {
        const kept = await setAside(dataFolder);
        await putInPlace(dataFolder).catch(async error => {
          // Another program doesn't let the new one go.
          await moveLibrary(kept, join(dataFolder, FILE));
          throw error;
        });
      } finally {
        if (existsSync(join(dataFolder, FILE))) current = openLibrary(dataFolder);
      }
    } finally {
      if (current !== gone) await rm(folder, { recursive: true, force: true }).catch(console.warn);
    }
  }

  return {
    library: Object.fromEntries(names.map(forward)),
    writeAnew,
    async mend() {
      const isSound = current.isSound();
      const lost = isSound && !existsSync(folder) ? [] : await current.lostTexts();
      await rm(folder, { recursive: true, force: true });
      if (isSound && lost.length === 0) return null;
      const found = await textsOfPoints(dataFolder, new Set(lost));
      await writeAnew(fresh => fresh.replace(() => readable(current, new Set(lost), found)));
      return lost.length - found.size;
    },
    async lookThrough() {
      await current.dropForgotten();
      const isWhole = (await current.lostTexts()).length === 0;
      if (!isWhole) mkdirSync(folder, { recursive: true });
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
      if (text && sha256(text) === name) found.set(name, text);
    }
  }
  return found;
}

/** What can still be read, and what was found elsewhere. In place of the rest stands what is left of it, or nothing. */
async function readable(
  library: LibraryStore,
  lost: ReadonlySet<string>,
  found: Map<string, Uint8Array>,
): Promise<NewLibrary> {
  const whole = await library.freeze(async frozen => {
    const texts = new Map(found);
    const remains = new Map<string, string>();
    for (const name of lost) {
      if (found.has(name)) continue;
      const text = remainsOf(frozen, name);
      if (text) texts.set(sha256(text), Buffer.from(text));
      remains.set(name, text && REFERENCE + sha256(text));
    }
    const without = replaceTexts(frozen.read(), text => {
      if (!isReference(text)) return text;
      const name = text.slice(REFERENCE.length);
      if (!remains.has(name)) texts.set(name, texts.get(name) ?? frozen.text(name));
      return remains.get(name) ?? text;
    });
    return { library: without, texts };
  });
  if (!whole) throw new Error("资料库未就绪。");
  return whole;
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
