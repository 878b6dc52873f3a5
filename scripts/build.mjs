import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  unlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { buildNovelEditor } from "./build-novel-editor.mjs";
import { buildFonts } from "./fonts.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
const out = join(root, "dist");
/** @type {import("vite").InlineConfig} Without the settings of the pages. */
const plain = { root, configFile: false, publicDir: false, logLevel: "warn" };

removeOldAssets();
await build({ root, logLevel: "warn" });
// By itself, so that the main window's page has all it begins with in one file.
await build({ root, logLevel: "warn", build: { rolldownOptions: { input: "src/companion.html" } } });
await build({
  ...plain,
  build: {
    ssr: "desktop/main.ts",
    // Threads find their files beside the modules that start them.
    rolldownOptions: { checks: { bundlerTimings: false }, output: { chunkFileNames: "[name].js" } },
    outDir: join(out, "desktop"),
    target: "node20",
    emptyOutDir: false,
    reportCompressedSize: false,
  },
});
await buildNovelEditor(join(out, "assets", "site-ui"), "chrome128");
await buildSite();
copyFolder(join(root, "desktop", "platform", "extension"), join(out, "desktop", "extension"));
// A thread or a process starts from a file.
for (const path of [
  "platform/keyring.js",
  "library/library-copier.js",
  "office/script-worker.js",
  "office/script-guest.js",
])
  copyFileSync(join(root, "desktop", path), join(out, "desktop", basename(path)));

// Library records name these pictures at run time.
const assets = join(out, "assets");
copyFolder(join(root, "assets"), assets, /\.(webp|png|ico)$/);
await buildFonts(assets);

const { name, productName, version, type, ltxyEdition } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
writeFileSync(
  join(out, "package.json"),
  `${JSON.stringify({ name, productName, version, type, ltxyEdition }, null, 2)}\n`,
);

/** Guest windows load the application by fixed names, from the root of their own address. */
async function buildSite() {
  const names = { entryFileNames: "[name].js", chunkFileNames: "[name].js", assetFileNames: "[name][extname]" };
  await build({
    ...plain,
    build: {
      rolldownOptions: {
        checks: { bundlerTimings: false },
        input: { application: "site/guest/main.tsx" },
        // What the page begins with is there before the rest has been read.
        output: { ...names, codeSplitting: { groups: [{ name: "start", test: /guest.start\.ts$/ }] } },
        // Libraries that also run on servers mark what is for the browser.
        onLog: (level, log, show) => log.code !== "MODULE_LEVEL_DIRECTIVE" && show(level, log),
      },
      outDir: join(out, "assets", "site-ui"),
      target: "chrome128",
      emptyOutDir: false,
      // The content policy refuses inlined fonts and scripts.
      assetsInlineLimit: 0,
      modulePreload: false,
      reportCompressedSize: false,
      chunkSizeWarningLimit: 2000,
    },
    worker: { format: "es", rolldownOptions: { output: names } },
  });
  copyFileSync(join(root, "site", "guest", "index.html"), join(out, "assets", "site-ui", "index.html"));
}

/**
 * By single files: on Windows some versions of Node.js end when `cpSync` meets a Chinese letter in a path, and `rmSync`
 * removes nothing there.
 * @param {string} from @param {string} to
 */
function copyFolder(from, to, names = /./) {
  mkdirSync(to, { recursive: true });
  for (const name of readdirSync(from)) if (names.test(name)) copyFileSync(join(from, name), join(to, name));
}

/** A window that is open during a build may still load what it started with, so only files of earlier days go. */
function removeOldAssets() {
  const folder = join(out, "assets");
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder)) {
    const path = join(folder, name);
    const isOld = Date.now() - statSync(path).mtimeMs > 24 * 60 * 60 * 1000;
    if (isOld && /-[\w-]{8}\.\w+$/.test(name)) unlinkSync(path);
  }
}
