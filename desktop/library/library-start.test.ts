import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { Library } from "../../contract/library";
import { smallBook, smallLibrary } from "../../story/fixtures";
import { createRecovery, parseBackup } from "./backups";
import { type LibraryStartParts, saveDailySnapshot, updateLibrary } from "./library-start";
import { type LibraryStore, openLibrary } from "./storage";

let folder = "";
let library: LibraryStore;
let told: string[] = [];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ltxy-"));
  library = openLibrary(folder);
  told = [];
});
afterEach(() => {
  library.close();
  rmSync(folder, { recursive: true, force: true });
});

const recoveryFolder = () => join(folder, "recovery");
const store = (settings: object, ...books: Library["books"]) => library.save(smallLibrary({ books, settings }));

function start(): LibraryStartParts {
  const places = { appRoot: folder, dataFolder: folder };
  return {
    library,
    catalog: { books: [smallBook()], media: [], revision: "new" },
    version: "0.3.0",
    places,
    recovery: createRecovery(places),
    tell: message => void told.push(message),
  };
}

test("a new catalogue waits for a start whose snapshot succeeds", async () => {
  await updateLibrary(start()); // a first run has nothing to lose
  store({ appVersion: "0.3.0", siteCatalogRevision: "old" });
  writeFileSync(recoveryFolder(), "in the way");
  await updateLibrary(start());
  expect(told).toEqual(["升级前的恢复点未能保存"]);
  expect(library.get()?.books).toEqual([]);

  rmSync(recoveryFolder());
  await updateLibrary(start());
  await updateLibrary(start());
  expect(library.get()?.books).toEqual([smallBook()]);
  expect(readdirSync(recoveryFolder())).toEqual([expect.stringMatching(/^升级前-/)]);
  store({ appVersion: "0.2.0", siteCatalogRevision: "new" });
  await updateLibrary(start());
  expect(readdirSync(recoveryFolder())).toHaveLength(2);
  expect(told).toHaveLength(1);
});

test("the day's first start keeps the library that it found, once the window is open", async () => {
  store({ autoBackup: false });
  await saveDailySnapshot(start(), Promise.resolve(true));
  store({ autoBackup: true }, smallBook());
  await saveDailySnapshot(start(), Promise.resolve(false));

  let open = (_isOpen: boolean) => {};
  const opened = new Promise<boolean>(resolve => {
    open = resolve;
  });
  const saving = saveDailySnapshot(start(), opened);
  store({ autoBackup: true });
  open(true);
  await saving;
  await saveDailySnapshot(start(), Promise.resolve(true));
  const [name = "", ...others] = readdirSync(recoveryFolder());
  expect(others).toEqual([]);
  expect((await parseBackup(readFileSync(join(recoveryFolder(), name)))).library.books).toEqual([smallBook()]);
  expect(told).toEqual([]);

  rmSync(recoveryFolder(), { recursive: true });
  writeFileSync(recoveryFolder(), "in the way");
  await saveDailySnapshot(start(), Promise.resolve(true));
  expect(told).toEqual(["今天的恢复点未能保存"]);
});
