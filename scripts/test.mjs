import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { buildSiteWhenStale, prepare, root } from "./prepare.mjs";

await prepare({ withTools: true });
await buildSiteWhenStale();
const steps = [
  ...[".", "contract", "site"].map(project => ["typescript/bin/tsc", "--noEmit", "-p", project]),
  ["@biomejs/biome/bin/biome", "check"],
  ["vitest/vitest.mjs", "run", ...process.argv.slice(2)],
];
for (const [tool = "", ...args] of steps) {
  const { status } = spawnSync(process.execPath, [join(root, "node_modules", tool), ...args], {
    cwd: root,
    stdio: "inherit",
  });
  if (status !== 0) process.exit(status ?? 1);
}
