import { defineConfig } from "vite";

/** The pages. `scripts/build.mjs` puts the host and everything that is served under its own name beside them. */
export default defineConfig({
  base: "./",
  publicDir: false,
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
