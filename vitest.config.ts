import { defineConfig } from "vitest/config";

// Node.js 25 and later have an empty storage of their own, which would stand in the way of a test page's.
const execArgv = process.allowedNodeEnvironmentFlags.has("--experimental-webstorage")
  ? ["--no-experimental-webstorage"]
  : [];

/** As `tests/patience.ts` has it. */
const poll = { timeout: 60_000 };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "modules",
          sequence: { groupOrder: 0 },
          include: [
            "{assets,contract,story,kit,library,service,stand-in,desktop,src,site,online,scripts}/**/*.test.{ts,tsx}",
          ],
          environment: "node",
          execArgv,
          // Nothing is measured by them: on a machine that is busy with other things, everything takes many times as long.
          testTimeout: 120_000,
          hookTimeout: 120_000,
          setupFiles: ["tests/patience.ts"],
          expect: { poll },
        },
      },
      {
        // Real windows: each file starts the application for itself.
        test: {
          name: "application",
          sequence: { groupOrder: 1 },
          include: ["tests/**/*.test.ts"],
          globalSetup: ["scripts/built.mjs"],
          environment: "node",
          // Each file would read the service and the harness again.
          isolate: false,
          fileParallelism: true,
          maxWorkers: 3,
          testTimeout: 240_000,
          hookTimeout: 240_000,
          expect: { poll },
        },
      },
    ],
  },
});
