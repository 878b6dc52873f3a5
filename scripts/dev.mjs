// A throw-away profile, the stand-in model service already connected, and pages that reload when a source changes.
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { buildWhenStale, prepare, root, sources, stateOf } from "./prepare.mjs";

/** What the host is built from; all else is the pages'. */
const hostSources = ["contract", "desktop"];
let seen = stateOf(sources);
let hostSeen = stateOf(hostSources);

await prepare({ withTools: true });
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

// A watch loses files that an editor puts anew in their place, on Linux up to Node.js 22.
for (;;) {
  await pause(500);
  await rebuild();
}

async function rebuild() {
  const state = stateOf(sources);
  if (state === seen) return;
  seen = state;
  const hostState = stateOf(hostSources);
  if (!(await buildWhenStale())) return;
  if (hostState === hostSeen) return development.reload(profile);
  hostSeen = hostState;
  const last = running;
  running = start();
  last.kill();
}
