import { build } from "vite";
import { root } from "./prepare.mjs";

/**
 * The main window, guest windows and the browser edition load the same script, each by a tag of its own. What the module
 * exports is the page-wide object; its style sheet lies beside it under the same name.
 * @param {string} outDir
 */
export async function buildNovelEditor(outDir) {
  await build({
    root,
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    build: {
      lib: {
        entry: "site/novel-editor/novel-editor.ts",
        formats: ["iife"],
        name: "LtxyNovel",
        fileName: () => "novel-editor.js",
        cssFileName: "novel-editor",
      },
      outDir,
      target: "chrome128",
      emptyOutDir: false,
      reportCompressedSize: false,
    },
  });
}
