import { build } from "vite";
import { root } from "./prepare.mjs";

/**
 * The main window, guest windows and the browser edition load the same script, each by a tag of its own. What the module
 * exports is the page-wide object; its style sheet lies beside it under the same name.
 * @param {string} outDir
 * @param {string | string[]} target Browsers, each with its oldest version.
 * @param {import("vite").Plugin[]} [plugins]
 */
export async function buildNovelEditor(outDir, target, plugins) {
  await build({
    root,
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    plugins,
    build: {
      lib: {
        entry: "site/novel-editor/novel-editor.ts",
        formats: ["iife"],
        name: "LtxyNovel",
        fileName: () => "novel-editor.js",
        cssFileName: "novel-editor",
      },
      outDir,
      target,
      emptyOutDir: false,
      reportCompressedSize: false,
    },
  });
}
