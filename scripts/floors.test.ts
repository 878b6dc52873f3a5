import { readFileSync } from "node:fs";
import { dirname, join } from "node:path/posix";
import { expect, test } from "vitest";

/**
 * How the house stands, from the ground up, one staircase for each of its parts. A folder imports what lies lower on one of
 * its staircases. Folders on the same floor don't know each other, and modules of one folder do as they like.
 */
const staircases = {
  application: [
    ["contract", "assets"],
    ["story", "src/languages"],
    ["kit"],
    ["library"],
    ["service"],
    ["src/shell", "src/worlds", "src/bonds", "src/create", "src/office"],
    ["src"],
  ],
  host: [["contract"], ["desktop/platform"], ["desktop"]],
  site: [
    ["contract", "assets"],
    ["story"],
    ["kit"],
    ["site/requests"],
    ["site/languages"],
    ["site/controls"],
    ["site/texts", "site/worlds"],
    ["site/conversation", "site/works"],
    [
      "site/play",
      "site/studio",
      "site/novel-editor",
      "site/explore",
      "site/characters",
      "site/account",
      "site/community",
      "site/workshop",
      "site/console",
    ],
    ["site/frame"],
    ["site/guest", "site/web"],
  ],
  // The stand-in writes for everybody on it.
  online: [
    ["contract", "story", "kit", "library", "service", "stand-in", "desktop/platform", "desktop"],
    ["online/content"],
    ["online/readers"],
    ["online/requests"],
    ["online/worlds"],
    ["online/libraries"],
    ["online/explore", "online/play", "online/community", "online/works", "online/account"],
    ["online/console"],
    ["online"],
  ],
};

const folders = new Set(Object.values(staircases).flat(2));
/** Named in this way, each of them is known as one on which the test depends. */
const files = import.meta.glob([
  "/{contract,story,kit,library,service,src,desktop,site,online}/**/*.{ts,tsx,js}",
  "!/**/*.test.{ts,tsx}",
  "!/**/vite.config.ts",
]);

test("every import leads downstairs", () => {
  const faults = Object.keys(files).flatMap(file => {
    const from = folderOf(file);
    if (!from) return `${file} stands on no floor`;
    return importsOf(readFileSync(`.${file}`, "utf8"))
      .map(path => join(dirname(file), path))
      .filter(path => !mayImport(from, folderOf(path)))
      .map(path => `${file} imports ${path}`);
  });
  expect(faults).toEqual([]);
});

const sheets = import.meta.glob(
  "/site/{texts,worlds,conversation,works,play,studio,novel-editor,explore,characters,account,community,workshop,console}/*.css",
);

test("a page that was visited before restyles no other: its sheet stays when it is left", () => {
  const owners = new Map<string, Set<string>>();
  for (const file of Object.keys(sheets))
    for (const [name] of readFileSync(`.${file}`, "utf8").matchAll(/^\.[\w-]+(?= \{|,$)/gm))
      owners.set(name, (owners.get(name) ?? new Set()).add(dirname(file)));
  expect([...owners].filter(([, folders]) => folders.size > 1)).toEqual([]);
});

/** The innermost folder with a floor of its own. */
function folderOf(path: string): string | undefined {
  for (let folder = dirname(path); folder !== "/"; folder = dirname(folder))
    if (folders.has(folder.slice(1))) return folder.slice(1);
  return undefined;
}

function importsOf(code: string): string[] {
  const withoutComments = code.replace(/^\s*(?:\/?\*|\/\/).*$/gm, "");
  return Array.from(withoutComments.matchAll(/(?:from|import|import\()\s*"(\..*?)"/g), ([, path = ""]) => path);
}

function mayImport(from: string, to = ""): boolean {
  if (from === to) return true;
  return Object.values(staircases).some(floors => {
    const floorOf = (folder: string) => floors.findIndex(one => one.includes(folder));
    return floorOf(to) >= 0 && floorOf(to) < floorOf(from);
  });
}
