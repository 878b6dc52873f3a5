import { randomUUID } from "node:crypto";
import { type FileHandle, open, readdir, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

/** The longest file name that all common file systems take. */
const MAX_NAME_BYTES = 255;

/** Afterwards the target holds either its old or its whole new contents. */
export const atomicWrite = (filename: string, contents: string | Uint8Array): Promise<void> =>
  atomicWritePieces(filename, file => file.writeFile(contents));

/** The same for a large file, whose contents come piece by piece. */
export const atomicWritePieces = (filename: string, write: (file: FileHandle) => Promise<void>): Promise<void> =>
  atomicMake(filename, temporary => createFile(temporary, write));

/** The same for a file that somebody else writes whole, and onto the disk. */
export async function atomicMake(filename: string, make: (temporary: string) => Promise<void>): Promise<void> {
  const temporary = temporaryBeside(filename);
  try {
    await make(temporary);
    await moveFile(temporary, filename);
  } finally {
    // One that another program holds open stays. What has failed before is what the user must hear of.
    await rm(temporary, { force: true }).catch(console.warn);
  }
}

/** Writes a file that isn't there yet, down to the disk. */
export async function createFile(path: string, write: (file: FileHandle) => Promise<void>): Promise<void> {
  const file = await open(path, "wx");
  try {
    await write(file);
    await file.sync();
  } finally {
    await file.close();
  }
}

/** How long others may look at a file before moving it is given up. */
const HELD_MS = 5000;

/**
 * Windows moves and replaces no file that is open, and virus scanners and cloud folders open each new one for a moment.
 * Whoever else had it open may have written in it: `check` runs before each try, and refuses by failing.
 */
export async function moveFile(from: string, to: string, check?: () => Promise<unknown>): Promise<void> {
  const end = performance.now() + (process.platform === "win32" ? HELD_MS : 0);
  for (;;) {
    await check?.();
    try {
      return await rename(from, to);
    } catch (error) {
      const isHeld = /EACCES|EBUSY|EPERM/.test((error as NodeJS.ErrnoException).code ?? "");
      if (!isHeld || performance.now() >= end) throw error;
      await pause(50);
    }
  }
}

/** A file that is still being written has changed a moment ago. */
const ABANDONED_MS = 60_000;

/** Removes what killed writes have left in a folder, by its names. What can't be removed harms nobody. */
export async function removeRemains(folder: string, isRemains: RegExp): Promise<void> {
  for (const name of (await readdir(folder).catch(() => [])).filter(name => isRemains.test(name))) {
    const path = join(folder, name);
    const { mtimeMs = Infinity } = (await stat(path).catch(() => null)) ?? {};
    if (mtimeMs < Date.now() - ABANDONED_MS) await rm(path).catch(console.warn);
  }
}

function temporaryBeside(filename: string): string {
  const end = `.${randomUUID()}.tmp`;
  return join(dirname(filename), `.${shorten(basename(filename), MAX_NAME_BYTES - 1 - end.length)}${end}`);
}

/** What a file is to be called, if need be with fewer signs before its type. */
export function fittingName(name: string): string {
  // What follows a full stop in a title is no type.
  const [type = ""] = /\.\w{1,20}$/.exec(name) ?? [];
  return shorten(basename(name, type), MAX_NAME_BYTES - type.length) + type;
}

function shorten(name: string, bytes: number): string {
  const signs = [...name];
  while (Buffer.byteLength(signs.join("")) > bytes) signs.pop();
  return signs.join("");
}
