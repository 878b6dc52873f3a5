import { createHash } from "node:crypto";
import { createReadStream, statfsSync, statSync } from "node:fs";
import { open } from "node:fs/promises";
import { dirname } from "node:path";
import { pipeline } from "node:stream/promises";
import { Worker } from "node:worker_threads";
import { atomicMake } from "../atomic-write";
import { type Database, DISK_IS_FULL, FIRST_BYTES } from "./storage-database";

/**
 * Writes the library file once more, without the keys, under another name. A thread does it: each gigabyte takes seconds.
 * Only the open database itself reaches a file that has lost its name.
 */
export function copyLibrary(from: string | Database, target: string): Promise<void> {
  const { bavail, bsize } = statfsSync(dirname(target));
  if (typeof from === "string" && statSync(from).size > bavail * bsize) throw new Error(DISK_IS_FULL);
  return atomicMake(target, async to => {
    if (typeof from !== "string") from.prepare("VACUUM library INTO ?").run(to);
    const workerData = { from: typeof from === "string" ? from : null, to };
    const worker = new Worker(new URL("./library-copier.js", import.meta.url), { workerData });
    let failure: unknown;
    worker.once("error", error => {
      failure = error;
    });
    // Until then a thread that has failed holds the library open.
    await new Promise(done => worker.once("exit", done));
    if (failure) throw failure;
  });
}

/** Tells such a copy from a backup file, which has the same kind of name. */
export async function isLibraryCopy(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const { buffer } = await file.read(Buffer.alloc(FIRST_BYTES.length), 0, FIRST_BYTES.length, 0);
    return buffer.toString("latin1") === FIRST_BYTES;
  } finally {
    await file.close();
  }
}

export async function sealOf(path: string): Promise<string> {
  const hash = createHash("sha256");
  await pipeline(createReadStream(path), hash);
  return hash.digest("hex");
}
