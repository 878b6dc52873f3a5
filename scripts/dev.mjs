// A throw-away profile, the stand-in model service already connected, and pages that reload when a source changes.
import { spawn, spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, watch } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { prepare, root, sources } from "./prepare.mjs";

prepare({ withTools: true });
const { runnerImport } = await import("vite");
const { module: development } = await runnerImport(join(root, "tests", "development.ts"), { root, logLevel: "warn" });

const profile = mkdtempSync(join(tmpdir(), "ltxy-dev-"));
process.on("exit", () => rmSync(profile, { recursive: true, force: true, maxRetries: 5 }));
await development.connectModel(profile);

const start = () => {
  const host = spawn(process.execPath, [join(root, "dist", "desktop", "main.js"), ...process.argv.slice(2)], {
    stdio: "inherit",
    env: { ...process.env, LTXY_TEST_PROFILE: profile },
  });
  host.once("exit", code => {
    if (host === running) process.exit(code ?? 0);
  });
  return host;
};
let running = start();
// The browser writes into the profile until it has ended.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => running.kill());

/** @type {NodeJS.Timeout | undefined} */
let waiting;
let isHostStale = false;
for (const source of sources)
  watch(join(root, source), { recursive: true }, (_event, name) => {
    if (!name || /\.test\.tsx?$/.test(name)) return;
    isHostStale ||= source === "contract" || source === "desktop";
    clearTimeout(waiting);
    waiting = setTimeout(() => void rebuild(), 150);
  });

async function rebuild() {
  const done = spawnSync(process.execPath, [join(root, "scripts", "build.mjs")], { cwd: root, stdio: "inherit" });
  if (done.status !== 0) return;
  if (!isHostStale) return development.reload(profile);
  isHostStale = false;
  const last = running;
  running = start();
  last.kill();
}
