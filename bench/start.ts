import { execFileSync, spawn } from "node:child_process";
import { mkdtempSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "../desktop/platform/find-browser.js";
import type { OpenWindow } from "../desktop/platform/window";
import { newProfile, removeProfile, startHeadless } from "../tests/harness";
import { type Figure, median } from "./figure";

const ROUNDS = 5;

/** From nothing to a window that can be used, and what it weighs, beside the same browser with one empty page. */
export async function benchStart(): Promise<Figure[]> {
  const profile = newProfile();
  await (await startShown(profile)).end();
  const ours: Measured[] = [];
  const bare: Measured[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const started = performance.now();
    const { end } = await startShown(profile);
    ours.push({ ms: performance.now() - started, mb: memoryOf(profile) });
    await end();
    bare.push(await emptyBrowser());
  }
  await removeProfile(profile);
  return [
    { name: "second start to a usable window", unit: "ms", ours: middle(ours, "ms"), bare: middle(bare, "ms") },
    { name: "memory of the browser's processes", unit: "MB", ours: middle(ours, "mb"), bare: middle(bare, "mb") },
  ];
}

/** Settles when the library is on the screen. */
async function startShown(profile: string): Promise<{ end(): Promise<void> }> {
  const { platform, application } = await startHeadless(profile);
  const { page } = application.window as OpenWindow;
  await page.evaluate(`new Promise(done => {
    const look = () => {
      const isShown = document.querySelector(".rail-link") && getComputedStyle(document.querySelector("#stage")).opacity === "1";
      requestAnimationFrame(isShown ? done : look);
    };
    look();
  }).then(() => 0)`);
  return {
    async end() {
      await application.window.destroy();
      await application.ended;
      await platform.stop();
    },
  };
}

interface Measured {
  ms: number;
  mb: number;
}

/** The browser reports its only page to a server of ours as soon as it runs. */
async function emptyBrowser(): Promise<Measured> {
  const folder = mkdtempSync(join(tmpdir(), "ltxy-bare-"));
  let shown = () => {};
  const isShown = new Promise<void>(done => {
    shown = done;
  });
  const server = createServer((request, response) => {
    if (request.url === "/shown") shown();
    response.setHeader("Content-Type", "text/html");
    response.end("<script>fetch('/shown')</script>");
  });
  await new Promise<void>(done => server.listen(0, "127.0.0.1", done));
  const { port } = server.address() as { port: number };
  const started = performance.now();
  const flags = ["--headless=new", "--no-first-run", "--disable-background-networking", "--disable-component-update"];
  if (process.getuid?.() === 0) flags.push("--no-sandbox");
  const browser = spawn(findBrowser() ?? "", [...flags, `--user-data-dir=${folder}`, `http://127.0.0.1:${port}/`], {
    stdio: "ignore",
  });
  await isShown;
  const measured = { ms: performance.now() - started, mb: memoryOf(folder) };
  const hasEnded = new Promise(done => browser.once("exit", done));
  browser.kill();
  await hasEnded;
  server.close();
  server.closeAllConnections();
  await removeProfile(folder);
  return measured;
}

/** Megabytes; shared pages count by share. */
export const memoryOf = (folder: string): number =>
  familyOf(folder).reduce((total, pid) => total + shareOf(pid), 0) / 1024;

/** The processes whose command line names the folder, and their children. */
export function familyOf(folder: string): string[] {
  const rows = execFileSync("ps", ["-eo", "pid=,ppid=,args="], { encoding: "utf8" })
    .split("\n")
    .map(row => /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(row) ?? []);
  const family = new Set(rows.filter(row => row[3]?.includes(folder)).map(row => row[1]));
  for (let size = -1; size !== family.size; ) {
    size = family.size;
    for (const [, pid, parent] of rows) if (family.has(parent)) family.add(pid);
  }
  return [...family].map(String);
}

/** Kilobytes. */
export function shareOf(pid: string): number {
  try {
    return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, "utf8"))?.[1] ?? 0);
  } catch {
    return 0; // it has just ended
  }
}

const middle = (values: Measured[], field: keyof Measured): number => median(values.map(value => value[field]));
