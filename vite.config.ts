import { defineConfig, type Plugin } from "vite";

/** Otherwise the browser first draws the empty page, and what the script has to show waits for that. */
const scriptBeforePicture: Plugin = {
  name: "script-before-picture",
  transformIndexHtml: {
    order: "post",
    handler: html => html.replace('<script type="module"', '$& blocking="render"'),
  },
};

/** The pages. `scripts/build.mjs` puts the host and everything that is served under its own name beside them. */
export default defineConfig({
  base: "./",
  publicDir: false,
  plugins: [scriptBeforePicture],
  build: {
    outDir: "dist",
    emptyOutDir: false,
    assetsDir: "assets",
    // The content policy refuses inlined fonts and scripts.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    target: "chrome128",
    reportCompressedSize: false,
    // In kB. Nothing travels over a network.
    chunkSizeWarningLimit: 2000,
    rolldownOptions: { input: ["index.html", "src/companion.html"] },
  },
  worker: { format: "es" },
});
