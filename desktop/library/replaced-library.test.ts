import {
  copyFileSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Library } from "../../contract/library";
import { smallBook, smallLibrary, smallSave } from "../../story/fixtures";
import { createBackups, createRecovery, readBackup, recoveryPoints } from "./backups";
import { openOrSetAside } from "./lost-library";
import { keepOthers, watchPlace } from "./replaced-library";
import { openLibrary } from "./storage";

let folder = "";
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ltxy-"));
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});

const cover = `data:image/png;base64,${"A".repeat(8000)}`;
const evening = (text: string): Library => smallLibrary({ books: [smallBook({ cover })], saves: [smallSave([text])] });

/** What the recovery points of a library hold; each has the picture as well. */
const kept = async (place: string) =>
  Promise.all(
    (await recoveryPoints(place)).map(async ({ path }) => {
      const { library, texts } = await readBackup(path);
      expect(texts.size).toBe(1);
      return library.saves[0]?.turns[0]?.text;
    }),
  );

test("the evening that a program has put aside under another name can be restored, and is told of once", async () => {
  const library = openLibrary(folder);
  library.save(evening("在火车上写的。"));
  library.close();
  const other = join(folder, "library (conflicted copy).sqlite");
  renameSync(join(folder, "library.sqlite"), other);
  utimesSync(other, 1e9, 1e9);
  writeFileSync(join(folder, "library-2026-12-24T20-15-00-000Z.sqlite"), "set aside here");
  const told: string[] = [];
  const look = () => keepOthers({ dataFolder: folder, tell: (_message, detail) => void told.push(detail) });
  await look();
  await look();
  expect(readdirSync(folder)).toHaveLength(3);
  expect(await kept(folder)).toEqual(["在火车上写的。"]);

  const next = openLibrary(folder);
  next.save(evening("在家写的。"));
  const recovery = createRecovery({ appRoot: folder, dataFolder: folder }, 1000);
  for (let restore = 0; restore < 3; restore++) await next.freeze(stored => recovery("恢复前", stored));
  next.close();
  await look();
  expect(told).toEqual([expect.stringContaining("library (conflicted copy).sqlite")]);
  expect(await kept(folder)).toContain("在火车上写的。");
});

// Windows lets nobody replace an open file.
test.skipIf(process.platform === "win32")(
  "an evening that is written while another computer's library arrives is told of and kept, and so is the other one",
  async () => {
    const [here, there] = [join(folder, "here"), join(folder, "there")];
    const other = openLibrary(there);
    other.save(evening("在家写的。"));
    other.close();

    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    const library = openLibrary(here);
    library.save(evening("昨晚写的。"));
    const told: string[] = [];
    const places = { appRoot: here, dataFolder: here };
    // So small that each point is a copy of the file itself, as it is for a library with many pictures.
    const recovery = createRecovery(places, 1000);
    const leave = watchPlace({ library, recovery, tell: message => void told.push(message) });
    vi.advanceTimersByTime(60_000);
    expect(told).toEqual([]);

    copyFileSync(join(there, "library.sqlite"), join(here, "arriving"));
    renameSync(join(here, "arriving"), join(here, "library.sqlite"));
    vi.advanceTimersByTime(60_000);
    await vi.waitFor(() => expect(told).toEqual([expect.stringContaining("换掉")]));
    // What is restored now would be gone after the next start.
    const [point = ""] = readdirSync(join(here, "recovery"));
    const desktop = { askForPath: async () => join(here, "recovery", point) };
    const backups = createBackups({ library, desktop, places, recovery, catalogRevision: "now" });
    await expect(backups.restore((await backups.preview())?.token)).rejects.toThrow("关闭软件再打开");

    library.save(evening("今晚写的。"));
    vi.advanceTimersByTime(600_000);
    await vi.waitFor(async () => expect(await kept(here)).toContain("今晚写的。"));
    // The machine may lose its power now.
    const killed = join(folder, "killed");
    cpSync(here, killed, { recursive: true });
    library.save(evening("最后写的。"));
    await leave();
    library.close();
    expect([await kept(killed), await kept(here)]).toEqual([
      expect.arrayContaining(["今晚写的。"]),
      expect.arrayContaining(["最后写的。"]),
    ]);
    for (const place of [here, killed]) {
      const { library: next } = await openOrSetAside(place);
      expect(next.get()).toEqual(evening("在家写的。"));
      // Whoever looks into other points first still finds it.
      for (let restore = 0; restore < 3; restore++) await next.freeze(stored => recovery("恢复前", stored));
      next.close();
    }
    expect(await kept(here)).toContain("最后写的。");
  },
);

test.skipIf(process.platform === "win32")("a file that was away for a moment loses nothing in a crash", async () => {
  const library = openLibrary(folder);
  library.save(evening("今晚写的。"));
  const [path, away] = [join(folder, "library.sqlite"), join(folder, "away")];
  renameSync(path, away);
  expect(library.isDisplaced()).toBe(true);
  renameSync(away, path);
  library.save(evening("最后写的。"));
  const killed = join(folder, "killed");
  mkdirSync(killed);
  for (const name of ["library.sqlite", "library.sqlite-wal"]) copyFileSync(join(folder, name), join(killed, name));
  library.close();
  const { library: next, lastWrites } = await openOrSetAside(killed);
  expect([next.get(), lastWrites]).toEqual([evening("最后写的。"), null]);
  next.close();
});
