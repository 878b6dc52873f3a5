import { cpSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { buildFonts } from "./fonts.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
const out = join(root, "dist");

await build({ root, logLevel: "warn" });
await build({
  root,
  configFile: false,
  publicDir: false,
  logLevel: "warn",
  build: {
    ssr: "desktop/main.ts",
    outDir: join(out, "desktop"),
    target: "node20",
    emptyOutDir: true,
    reportCompressedSize: false,
  },
});
cpSync(join(root, "desktop", "platform", "extension"), join(out, "desktop", "extension"), { recursive: true });

// Library records name these pictures at run time.
const assets = join(out, "assets");
mkdirSync(assets, { recursive: true });
for (const name of readdirSync(join(root, "assets")))
  if (/\.(webp|png|ico)$/.test(name)) cpSync(join(root, "assets", name), join(assets, name));
await buildFonts(assets);

const { name, productName, version, type, ltxyEdition } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
writeFileSync(
  join(out, "package.json"),
  `${JSON.stringify({ name, productName, version, type, ltxyEdition }, null, 2)}\n`,
);
writeFileSync(join(out, ".built"), "");
