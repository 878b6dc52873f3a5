// Builds the browser edition and starts the service behind it.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { checkNode, installPackages, root } from "./prepare.mjs";

checkNode();
installPackages(false);
const { build } = await import("vite");
const service = join(root, ".cache", "online");
const pages = join(root, "site", "web", "vite.config.ts");
await Promise.all([
  existsSync(pages) && build({ configFile: pages, logLevel: "warn" }),
  // The service reads some modules only when it needs them, so it is built and not merely imported.
  build({
    root,
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    build: { ssr: "online/main.ts", outDir: service, target: "node20", emptyOutDir: true, reportCompressedSize: false },
  }),
]);
const { main } = await import(pathToFileURL(join(service, "main.js")).href);
await main(root, process.argv.slice(2));
