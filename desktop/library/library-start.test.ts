import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Library } from "../../contract/library";
import { smallBook, smallLibrary } from "../../story/fixtures";
import { createRecovery, parseBackup } from "./backups";
import { type LibraryStartParts, saveDailySnapshot, updateLibrary, watchDays } from "./library-start";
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
  await saveDailySnapshot(start(), async () => true);
  store({ autoBackup: true }, smallBook());
  await saveDailySnapshot(start(), async () => false);

  let open = (_isOpen: boolean) => {};
  const opened = new Promise<boolean>(resolve => {
    open = resolve;
  });
  const saving = saveDailySnapshot(start(), () => opened);
  store({ autoBackup: true });
  open(true);
  await saving;
  await saveDailySnapshot(start(), async () => true);
  const [name = "", ...others] = readdirSync(recoveryFolder());
  expect(others).toEqual([]);
  expect((await parseBackup(readFileSync(join(recoveryFolder(), name)))).library.books).toEqual([smallBook()]);
  expect(told).toEqual([]);

  rmSync(recoveryFolder(), { recursive: true });
  writeFileSync(recoveryFolder(), "in the way");
  await saveDailySnapshot(start(), async () => true);
  expect(told).toEqual(["今天的恢复点未能保存"]);
});

test("an application that stays open keeps the library once a day, when it is quiet", async () => {
  const minute = 60_000;
  const names = () => readdirSync(recoveryFolder()).map(name => name.slice(0, "每日-2026-01-02".length));
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "Date"], now: new Date("2026-01-01T23:50:00Z") });
  try {
    store({ autoBackup: true });
    await saveDailySnapshot(start(), async () => true);
    let isQuiet = false;
    const looks: string[] = [];
    let isWhole = true;
    const lookThrough = async () => {
      looks.push(new Date().toISOString().slice(0, 10));
      return isWhole;
    };
    const end = watchDays(start(), () => isQuiet, lookThrough);
    vi.advanceTimersByTime(30 * minute);
    isQuiet = true;
    vi.advanceTimersByTime(30 * minute);
    await vi.waitFor(() => expect(names()).toEqual(["每日-2026-01-01", "每日-2026-01-02"]));
    // The clock is set back to a day that has its point, and then the machine sleeps for some days.
    vi.setSystemTime(new Date("2026-01-01T12:00:00Z"));
    vi.advanceTimersByTime(2 * minute);
    await library.idle();
    vi.setSystemTime(new Date("2026-01-05T12:00:00Z"));
    vi.advanceTimersByTime(2 * minute);
    await vi.waitFor(() => expect(names()).toContain("每日-2026-01-05"));
    isWhole = false;
    vi.setSystemTime(new Date("2026-01-06T12:00:00Z"));
    vi.advanceTimersByTime(2 * minute);
    await vi.waitFor(() => expect(told).toEqual(["今天的恢复点未能保存"]));
    expect(looks).toEqual(["2026-01-02", "2026-01-05", "2026-01-06"]);
    end();
    expect(vi.getTimerCount()).toBe(0);
  } finally {
    vi.useRealTimers();
  }
  await library.idle();
  expect(names()).toHaveLength(3);
});
