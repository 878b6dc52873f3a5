import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { defineConfig, type Plugin } from "vite";
import { namedFieldSizes, siteBrowsers } from "../../scripts/site-browsers.mjs";
import { buildWebFonts } from "../../scripts/web-fonts.mjs";

const root = fileURLToPath(new URL("../..", import.meta.url));

/**
 * The browser edition's pages. `dist-site/` is served as it lies there: a file under `static/` has a hash in its name and
 * never changes.
 */
export default defineConfig({
  root: join(root, "site", "web"),
  cacheDir: join(root, "node_modules", ".cache", "site"),
  plugins: [typefaces(), namedFieldSizes],
  build: {
    outDir: join(root, "dist-site"),
    emptyOutDir: true,
    assetsDir: "static",
    // The content policy refuses inlined fonts and scripts.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    target: siteBrowsers,
    reportCompressedSize: false,
    chunkSizeWarningLimit: 1000,
    rolldownOptions: {
      checks: { bundlerTimings: false },
      // Libraries that also run on servers mark what is for the browser.
      onLog: (level, log, show) => log.code !== "MODULE_LEVEL_DIRECTIVE" && show(level, log),
    },
  },
  worker: { format: "es" },
  // The service that "npm run site" has started answers pages that are being written.
  server: {
    proxy: {
      "^/(?:api|assets|__frames|__scene-image|uploads/ip-)": { target: "http://127.0.0.1:8030", changeOrigin: true },
    },
  },
});

/** Makes the sheets of the typefaces. */
function typefaces(): Plugin {
  return {
    name: "typefaces",
    config: async () => ({ resolve: { alias: { typefaces: await buildWebFonts() } } }),
  };
}
