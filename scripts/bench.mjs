// Figures that matter, each beside the bare thing measured in the same run. `npm run bench -- start library` runs some.
import { join } from "node:path";
import { prepare, root } from "./prepare.mjs";

await prepare({ withTools: true });
const { runnerImport } = await import("vite");
const { module: bench } = await runnerImport(join(root, "bench", "main.ts"), { root, logLevel: "warn" });
await bench.run(process.argv.slice(2));
process.exit(0);
