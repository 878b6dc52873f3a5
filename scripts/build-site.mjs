import { join } from "node:path";
import { build } from "vite";
import { buildNovelEditor } from "./build-novel-editor.mjs";
import { root } from "./prepare.mjs";
import { namedFieldSizes, siteBrowsers } from "./site-browsers.mjs";

await Promise.all([
  build({ configFile: join(root, "site", "web", "vite.config.ts"), logLevel: "warn" }),
  // The service reads some modules only when it needs them, so it is built and not merely imported.
  build({
    root,
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    build: {
      ssr: true,
      rolldownOptions: {
        checks: { bundlerTimings: false },
        input: ["online/main.ts", "online/play/rule-thread.ts"],
      },
      outDir: join(root, ".cache", "online"),
      target: "node20",
      emptyOutDir: true,
      reportCompressedSize: false,
    },
  }),
]);
await buildNovelEditor(join(root, "dist-site"), siteBrowsers, [namedFieldSizes]);
