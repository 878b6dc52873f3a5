import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { isDeepStrictEqual } from "node:util";
import { build } from "vite";
import { parseBackup } from "../desktop/library/backups";
import { openLibrary } from "../desktop/library/storage";
import { closeDatabase, hasForeignLog, openDatabase } from "../desktop/library/storage-database";
import { numberedLibrary } from "./numbered-library";

const root = fileURLToPath(new URL("..", import.meta.url));
/** The busy process works for so long at most before it is killed. */
const LONGEST_LIFE_MS = 60;

/**
 * Kills processes in the middle of saving, backing up and restoring, and fails unless each leaves a library that is
 * whole and either the old or the new one. Every process goes on with the library that the last one left. Gives how
 * many were killed before the time was over.
 */
export async function killBusyLibraries(kills: number, atOnce: number, longestMs = Infinity): Promise<number> {
  const program = await buildProgram();
  const end = performance.now() + longestMs;
  let killed = 0;
  const kill = async () => {
    const folder = mkdtempSync(join(tmpdir(), "ltxy-killed-"));
    let possible = [0];
    for (let run = 1; killed < kills && performance.now() < end; run++) {
      killed++;
      possible = await workUntilKilled(program, folder, possible);
      // Opened by a start that would set it aside, its last writes would be gone.
      if (hasForeignLog(join(folder, "library.sqlite"))) throw new Error(`${folder} has a log that seems foreign.`);
      // Every other one goes on with the log that the last one has left.
      if (run % 2 === 0) possible = [await checkLibrary(folder, possible)];
    }
    await checkLibrary(folder, possible);
    await checkRemains(folder);
    rmSync(folder, { recursive: true });
  };
  try {
    await Promise.all(Array.from({ length: atOnce }, kill));
    return killed;
  } finally {
    rmSync(join(program, ".."), { recursive: true });
  }
}

/** The child runs as plain JavaScript: it starts in a moment, and finds the packages of this project. */
async function buildProgram(): Promise<string> {
  const outDir = join(root, "node_modules", ".cache", `killing-${process.pid}`);
  await build({
    root,
    configFile: false,
    publicDir: false,
    logLevel: "error",
    build: { ssr: "tests/busy-library.ts", outDir, target: "node20", emptyOutDir: true },
  });
  return join(outDir, "busy-library.js");
}

/** Gives the numbers of the libraries that may be stored afterwards. */
async function workUntilKilled(program: string, folder: string, before: number[]): Promise<number[]> {
  const child = spawn(process.execPath, [program, folder, String(Math.max(...before) + 1)]);
  let said = "";
  let complaint = "";
  child.stdout.on("data", text => (said += text));
  child.stderr.on("data", text => (complaint += text));
  const closed = once(child, "close");
  await Promise.race([once(child.stdout, "data"), closed]);
  await pause(Math.random() * LONGEST_LIFE_MS);
  child.kill("SIGKILL");
  const [, signal] = await closed;
  if (signal !== "SIGKILL") throw new Error(`The busy process ended by itself: ${complaint}`);
  let possible = before;
  for (const [, step, number] of said.matchAll(/(begins|ends) (\d+)\n/g))
    possible = step === "ends" ? [Number(number)] : [...possible, Number(number)];
  return possible;
}

async function checkLibrary(folder: string, possible: number[]): Promise<number> {
  const store = openLibrary(folder);
  const stored = store.get();
  store.close();
  const number = Number(stored?.books[0]?.title ?? 0);
  const isWhole = stored ? isDeepStrictEqual(stored, numberedLibrary(number)) : true;
  if (!isWhole || !possible.includes(number))
    throw new Error(`${folder} holds library ${number}, ${isWhole ? "whole" : "broken"}; possible were ${possible}.`);
  for (const backup of backupsIn(folder)) await parseBackup(readFileSync(backup));
  return number;
}

/** Pictures that were on their way must not stay for ever. */
async function checkRemains(folder: string): Promise<void> {
  const store = openLibrary(folder);
  store.save(numberedLibrary(0));
  store.close();
  const next = openLibrary(folder);
  await next.dropForgotten();
  next.close();
  const database = openDatabase(join(folder, "library.sqlite"));
  const pictures = database.prepare("SELECT count(*) AS number FROM long_texts").get().number;
  closeDatabase(database);
  if (pictures !== 2) throw new Error(`${folder} holds ${pictures} pictures instead of 2.`);
}

const backupsIn = (folder: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: "utf8" })
    .filter(name => name.endsWith(".ltbackup"))
    .map(name => join(folder, name));
