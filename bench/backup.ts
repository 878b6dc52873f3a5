/*
 * Times the export, preview and restore of a backup of a generated library in a fresh temporary
 * folder, each beside plain hashing and file access on the same file. The steps depend on each
 * other: the export writes the file that the preview opens, and the preview yields the token that
 * the restore takes. Each step gives two figures, its duration and the longest delay of the event
 * loop while it ran. The library is closed and the folder removed even if a step fails.
 */
import { createHash, randomBytes } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import type { Book, Library, Save } from "../contract/library";
import { createBackups, createRecovery } from "../desktop/library/backups";
import { openLibrary } from "../desktop/library/storage";
import { smallLibrary } from "../story/fixtures";
import { seedBooks } from "../story/seed";
import { startSave } from "../story/world-engine";
import { type Figure, timeMs } from "./figure";

const BOOKS = 10;
const PICTURES = 10;
/**
 * Length of a picture's base64 text. 3,000,000 × 0.75 = 2,250,000 random bytes encode to exactly
 * 3,000,000 characters, and 10 × 10 such pictures make 300 MB.
 */
const PICTURE_BYTES = 3_000_000;

/** A library with 300 MB of pictures exported, looked into and restored, and how long others had to wait meanwhile. */
export async function benchBackup(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "ltxy-bench-"));
  const path = join(folder, "library.ltbackup");
  const places = { appRoot: folder, dataFolder: folder };
  const library = openLibrary(folder);
  const backups = createBackups({
    library,
    desktop: { askForPath: async () => path },
    places,
    recovery: createRecovery(places),
    catalogRevision: "",
  });
  try {
    library.save(largeLibrary());
    const exported = await measure(() => backups.export());
    // The file is read inside the timed callback, so this covers reading, hashing and a flushed
    // write.
    const written = timeMs(() => writeHashed(join(folder, "bare"), readFileSync(path)));
    let token = "";
    const previewed = await measure(async () => {
      // The token is carried out through the outer variable, because measure returns only times
      // and drops the result of the work.
      token = (await backups.preview())?.token ?? "";
    });
    const read = timeMs(() => createHash("sha256").update(readFileSync(path)).digest());
    // Other pictures, so that the restore has to bring its own.
    library.save(largeLibrary());
    const restored = await measure(() => backups.restore(token));
    const size = `${Math.round(statSync(path).size / 1e6)} MB`;
    return [
      { name: `export a library of ${size}`, unit: "ms", ours: exported.time, bare: written },
      { name: "look into the backup", unit: "ms", ours: previewed.time, bare: read },
      // The library that was there is written as a snapshot first.
      { name: "restore it", unit: "ms", ours: restored.time, bare: 2 * written },
      { name: "longest wait while exporting", unit: "ms", ours: exported.wait, bare: written },
      { name: "longest wait while looking into it", unit: "ms", ours: previewed.wait, bare: read },
      { name: "longest wait while restoring", unit: "ms", ours: restored.wait, bare: 2 * written },
    ];
  } finally {
    library.close();
    rmSync(folder, { recursive: true });
  }
}

async function measure(work: () => Promise<unknown>): Promise<{ time: number; wait: number }> {
  // The histogram counts in nanoseconds, hence the division below: a maximum of 50,000,000 is a
  // wait of 50 ms.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const started = performance.now();
  await work();
  const time = performance.now() - started;
  delay.disable();
  return { time, wait: delay.max / 1e6 };
}

function writeHashed(path: string, bytes: Uint8Array): void {
  createHash("sha256").update(bytes).digest();
  // With flush the data is forced to disk before the call returns, so the time isn't just that of
  // filling a cache.
  writeFileSync(path, bytes, { flush: true });
}

function largeLibrary(): Library {
  const books = Array.from({ length: BOOKS }, (_, at): Book => {
    const assets = Array.from({ length: PICTURES }, (_, picture) => ({
      id: `asset-${picture}`,
      name: `${picture}.png`,
      type: "image/png",
      data: `data:image/png;base64,${randomBytes(PICTURE_BYTES * 0.75).toString("base64")}`,
    }));
    // Ids repeat from call to call while the picture bytes are random, so a second library has the
    // same books with different pictures.
    return { ...(seedBooks[0] as Book), id: `book-${at}`, assets };
  });
  const saves = books.flatMap(book => [1, 2, 3].map(round => playedSave(book, round)));
  return smallLibrary({ books, saves });
}

function playedSave(book: Book, round: number): Save {
  const save = startSave(book, `第 ${round} 周目`, "旅人");
  const [first] = save.turns;
  // Adds 199 copies of the opening turn, each with a suffix from 1 to 199 that keeps the ids apart
  // and with 60 × 7 = 420 characters of text. A save without an opening turn is returned as it
  // started.
  if (first)
    for (let turn = 1; turn < 200; turn++)
      save.turns.push({ ...first, id: `${first.id}+${turn}`, text: "雾散开了一点。".repeat(60) });
  return save;
}
