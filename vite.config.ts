import { defineConfig, type Plugin } from "vite";

/**
 * The script comes before the first picture: otherwise the browser draws the empty page, and what the script has to show
 * waits for that. What it begins with runs at once, while the rest is still being read.
 */
const scriptOrder: Plugin = {
  name: "script-order",
  transformIndexHtml: {
    order: "post",
    handler: html =>
      html
        .replace('<script type="module"', '$& blocking="render"')
        .replace(
          /<link rel="modulepreload" crossorigin href="([^"]*\/first-[^"]*)">/,
          '<script type="module" async crossorigin src="$1"></script>',
        ),
  },
};

/** The pages. `scripts/build.mjs` puts the host and everything that is served under its own name beside them. */
export default defineConfig({
  base: "./",
  publicDir: false,
  plugins: [scriptOrder],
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
    rolldownOptions: {
      // Who starts the application on a slow machine needn't read what took its time.
      checks: { bundlerTimings: false },
      output: { codeSplitting: { groups: [{ name: "first", test: /src.first\.ts$/ }] } },
    },
  },
  worker: { format: "es" },
});
