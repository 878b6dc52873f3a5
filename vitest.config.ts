import { defineConfig } from "vitest/config";

// Node.js 25 and later have an empty storage of their own, which would stand in the way of a test page's.
const execArgv = process.allowedNodeEnvironmentFlags.has("--experimental-webstorage")
  ? ["--no-experimental-webstorage"]
  : [];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "modules",
          sequence: { groupOrder: 0 },
          include: ["{assets,contract,story,kit,library,service,desktop,src,site,online,scripts}/**/*.test.{ts,tsx}"],
          environment: "node",
          execArgv,
          testTimeout: 30_000,
          hookTimeout: 30_000,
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
          testTimeout: 60_000,
          hookTimeout: 90_000,
          // A page that has just loaded may need longer than the usual second on a busy machine.
          expect: { poll: { timeout: 10_000 } },
        },
      },
    ],
  },
});
