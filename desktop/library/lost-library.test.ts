import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Library } from "../../contract/library";
import { smallBook, smallLibrary } from "../../story/fixtures";
import { moveFile } from "../atomic-write";
import type { MessageBox } from "../platform/types";
import { sha256 } from "../sha256";
import { createBackups, createRecovery, readBackup, recoveryPoints } from "./backups";
import { offerRecovery, openOrSetAside } from "./lost-library";
import { type LibraryStore, openLibrary } from "./storage";
import { closeDatabase, type Database, openDatabase } from "./storage-database";

vi.mock("../atomic-write", async load => {
  const real = await load<typeof import("../atomic-write")>();
  return { ...real, moveFile: vi.fn(real.moveFile) };
});

let folder = "";
let path = "";
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ltxy-"));
  path = join(folder, "library.sqlite");
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const library = (title: string): Library =>
  smallLibrary({ books: [smallBook({ title })], settings: { siteCatalogRevision: "now" } });

/** A library with two recovery points, of which the newer one can't be read. */
async function begin(): Promise<void> {
  const store = openLibrary(folder);
  store.save(library("雾港"));
  await store.freeze(frozen => createRecovery({ appRoot: folder, dataFolder: folder })("每日", frozen));
  const now = new Date().toISOString().replace(/[:.]/g, "-");
  writeFileSync(join(folder, "recovery", `升级前-${now}.ltbackup`), "{");
  // From a day on which the clock was ahead.
  writeFileSync(join(folder, "recovery", "每日-2999-01-01T08-30-00-000Z.ltbackup"), "{");
  store.save(library("潮声"));
  store.close();
}

/** What a start asks and says, and the titles that the library then has. */
async function start(answer: number) {
  const asked: MessageBox[] = [];
  const told: string[] = [];
  const opened = await openOrSetAside(folder);
  await offerRecovery({
    ...opened,
    dataFolder: folder,
    catalogRevision: "now",
    ask: async box => {
      asked.push(box);
      return answer;
    },
    tell: (message, detail) => void told.push(`${message} ${detail}`),
  });
  const titles = opened.library.load()?.library.books.map(book => book.title);
  await opened.lookThrough();
  opened.library.close();
  return { asked: asked.map(box => box.message), told, titles };
}

const replaced = (text: string) => () => {
  for (const end of ["", "-wal", "-shm"]) rmSync(path + end, { force: true });
  writeFileSync(path, text);
};
const change = (statement: string) => () => {
  const database = new DatabaseSync(path);
  database.exec(statement);
  database.close();
};
const overwriteMarked = () => {
  mkdirSync(join(folder, "mending"));
  replaced("雾".repeat(2000))();
};
const cases: [what: string, harm: () => void, message: string | null, otherwise: string[] | undefined][] = [
  ["whole", () => {}, null, ["潮声"]],
  ["emptied", replaced(""), "资料库是空的", undefined],
  ["overwritten", replaced("雾".repeat(2000)), "资料库文件已损坏", undefined],
  ["overwritten, after a start that met a damaged picture", overwriteMarked, "资料库文件已损坏", undefined],
  ["cut short", change("UPDATE entries SET v = '{'"), "资料库文件已损坏", undefined],
  ["without its sections", change("DELETE FROM entries"), "资料库文件已损坏", undefined],
  ["without a column", change("ALTER TABLE long_texts RENAME COLUMN v TO w"), "资料库文件已损坏", undefined],
  ["against its own rules", change(`UPDATE entries SET v = '{}' WHERE k = 'settings'`), "资料库有一处不完整", ["潮声"]],
];
test.each(cases)("a library that is %s", async (_what, harm, message, otherwise) => {
  await begin();
  harm();
  expect(await start(0)).toEqual({ asked: message ? [message] : [], told: [], titles: otherwise });
  const kept = readdirSync(folder).filter(name => /^library-.*\.sqlite$/.test(name));
  expect(kept).toHaveLength(message === "资料库文件已损坏" ? 1 : 0);
  const { asked, told, titles } = await start(1);
  expect([asked.length, told]).toEqual(message ? [1, [expect.stringContaining("最近的恢复点未能恢复")]] : [0, []]);
  expect(titles).toEqual(message ? ["雾港"] : ["潮声"]);
});

test("what a killed run has left in its log doesn't undo the library that was copied here since, and is kept", async () => {
  openLibrary(folder).close();
  const away = join(folder, "away");
  mkdirSync(away);
  copyFileSync(path, join(away, "library.sqlite"));
  const traveller = openLibrary(away);
  traveller.save(library("潮声"));
  traveller.close();

  const killed = openLibrary(folder);
  killed.save(library("灯塔"));
  const log = readFileSync(`${path}-wal`);
  killed.close();
  copyFileSync(join(away, "library.sqlite"), path);
  writeFileSync(`${path}-wal`, log);
  expect(await start(0)).toEqual({ asked: [], told: [expect.stringContaining("恢复点")], titles: ["潮声"] });
  const [point] = await recoveryPoints(folder);
  expect((await readBackup(point?.path ?? "")).library.books[0]?.title).toBe("灯塔");
  expect(await start(0)).toEqual({ asked: [], told: [], titles: ["潮声"] });
});

/** Ends a run as a kill does: what it has written last lies only in the log. */
function kill(store: LibraryStore): void {
  const [file, log] = [readFileSync(path), readFileSync(`${path}-wal`)];
  store.close();
  writeFileSync(path, file);
  writeFileSync(`${path}-wal`, log);
}

const lastWrites: [what: string, write: (store: LibraryStore) => void, told: string][] = [
  ["an evening, after a crash before which both were one", store => store.save(library("灯塔")), "已存为恢复点"],
  ["only a key", store => store.setSecret("mine", "k-2"), "可能没有保住"],
];
test.each(lastWrites)("a log is known for that of another library when it holds %s", async (_what, write, fate) => {
  const begun = openLibrary(folder);
  begun.setSecret("mine", "k-1");
  begun.save(library("雾港"));
  kill(begun);
  const away = join(folder, "away");
  mkdirSync(away);
  for (const name of ["library.sqlite", "library.sqlite-wal"]) copyFileSync(join(folder, name), join(away, name));
  const traveller = openLibrary(away);
  traveller.save(library("潮声".repeat(5000)));
  traveller.close();

  const killed = openLibrary(folder);
  write(killed);
  kill(killed);
  copyFileSync(join(away, "library.sqlite"), path);
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  expect(await start(0)).toEqual({ asked: [], told: [expect.stringContaining(fate)], titles: ["潮声".repeat(5000)] });
  warn.mockRestore();
});

test("an older copy that is put back beside a log isn't mixed with what has been written since", async () => {
  const store = openLibrary(folder);
  store.save(library("雾港"));
  store.close();
  const copy = readFileSync(path);
  const killed = openLibrary(folder);
  // So much that the database begins its log anew.
  const cover = `data:image/png;base64,${"A".repeat(6_000_000)}`;
  killed.save(smallLibrary({ books: [smallBook({ cover })], settings: { siteCatalogRevision: "now" } }));
  killed.save(library("灯塔"));
  kill(killed);
  writeFileSync(path, copy);
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  expect(await start(0)).toMatchObject({ asked: [], told: [expect.any(String)], titles: ["雾港"] });
  warn.mockRestore();
});

test("a library that was put elsewhere after a crash has its last writes when it comes back", async () => {
  const killed = openLibrary(folder);
  killed.save(library("灯塔"));
  kill(killed);
  const elsewhere = join(folder, "elsewhere");
  renameSync(path, elsewhere);
  await expect(start(0)).rejects.toThrow("放回去再启动");
  renameSync(elsewhere, path);
  expect(await start(0)).toEqual({ asked: [], told: [], titles: ["灯塔"] });
});

test("the log makes a library whole whose first page was half written when the power failed", async () => {
  const killed = openLibrary(folder);
  killed.save(library("灯塔"));
  const [file, log] = [readFileSync(path), readFileSync(`${path}-wal`)];
  killed.close();
  writeFileSync(path, file.fill(255, 0, 512));
  writeFileSync(`${path}-wal`, log);
  expect(await start(0)).toEqual({ asked: [], told: [], titles: ["灯塔"] });
});

test.each([
  ["that no start has seen", 0],
  ["of a known library, at the second start", 1],
])("a page of the file that held a picture takes nothing else with it: a file %s", async (_what, earlier) => {
  const picture = (sign: string) => `data:image/png;base64,${sign.repeat(20_000)}`;
  const book = (...signs: string[]) =>
    smallBook({ assets: signs.map(sign => ({ id: sign, name: sign, type: "image/png", data: picture(sign) })) });
  const store = openLibrary(folder);
  store.save(smallLibrary({ books: [book("A")] }));
  await store.freeze(frozen => createRecovery({ appRoot: folder, dataFolder: folder })("每日", frozen));
  store.save(smallLibrary({ books: [book("A", "B", "C")], settings: { siteCatalogRevision: "now" } }));
  store.setSecret("key", "ciphertext");
  store.close();
  for (let round = 0; round < earlier; round++) await start(0);
  const file = readFileSync(path);
  // Such a page begins with the number of the next one.
  for (const sign of ["A", "B"]) {
    const page = Math.floor(file.indexOf(sign.repeat(4000)) / 4096) * 4096;
    file.fill(0xff, page, page + 4096);
  }
  replaced("")();
  writeFileSync(path, file);

  // Nobody waits for all pictures to be read, and the others can be seen meanwhile.
  for (let round = 0; round < earlier; round++) expect(await start(0)).toMatchObject({ told: [], titles: ["雾港"] });
  expect(await start(0)).toMatchObject({ asked: [], told: [expect.stringContaining("有 1 份图片或声音没有找回")] });
  expect(await start(0)).toMatchObject({ asked: [], told: [] });
  const mended = openLibrary(folder);
  expect(mended.get()?.books[0]?.assets?.map(({ data }) => data)).toEqual([picture("A"), "", picture("C")]);
  expect(mended.secret("key")).toBe("ciphertext");
  mended.close();
  expect(readdirSync(folder).filter(name => !name.startsWith("library"))).toEqual(["recovery"]);
  // Nothing held the old file open. Not every system moves an open one.
  expect(readdirSync(folder).filter(name => /^library-.*-shm$/.test(name))).toEqual([]);
});

test("a picture in which bytes have changed comes back from a recovery point, and spoils no later one", async () => {
  const picture = (sign: string) => `data:image/png;base64,${sign.repeat(20_000)}`;
  const books = ["A", "B"].map(sign => smallBook({ id: sign, cover: picture(sign) }));
  const keepPoint = async () => {
    const store = openLibrary(folder);
    await store.freeze(frozen => createRecovery({ appRoot: folder, dataFolder: folder })("每日", frozen));
    store.close();
  };
  const store = openLibrary(folder);
  store.save(smallLibrary({ books: books.slice(0, 1) }));
  await keepPoint();
  store.save(smallLibrary({ books, settings: { siteCatalogRevision: "now" } }));
  store.close();
  const file = readFileSync(path);
  for (const sign of ["A", "B"]) file[file.indexOf(sign.repeat(4000)) + 2000] = 0xff;
  replaced("")();
  writeFileSync(path, file);

  await keepPoint();
  for (const point of await recoveryPoints(folder)) await readBackup(point.path);
  expect(await start(0)).toMatchObject({ asked: [], told: [] });
  expect(await start(0)).toMatchObject({ told: [expect.stringContaining("有 1 份图片或声音没有找回")] });
  expect(await start(0)).toMatchObject({ asked: [], told: [] });
  const mended = openLibrary(folder);
  const [a, b] = mended.get()?.books.map(({ cover }) => cover) ?? [];
  expect(a).toBe(picture("A"));
  expect(b?.replace("\ufffd", "B")).toBe(picture("B"));
  mended.close();
});

test("a picture whose row has been emptied comes back before a page asks for it", async () => {
  const cover = `data:image/png;base64,${"A".repeat(20_000)}`;
  const store = openLibrary(folder);
  store.save(smallLibrary({ books: [smallBook({ title: "潮声", cover })], settings: { siteCatalogRevision: "now" } }));
  await store.freeze(frozen => createRecovery({ appRoot: folder, dataFolder: folder })("每日", frozen));
  store.close();
  const file = readFileSync(path);
  const row = file.indexOf(`${sha256(cover)}data:`);
  replaced("")();
  writeFileSync(path, file.fill(0, row - 10, row + 100));
  expect(await start(0)).toMatchObject({ told: [expect.stringContaining("资料都在。")], titles: ["潮声"] });
});

const readers: [who: string, read: (library: LibraryStore, picture: string) => unknown][] = [
  ["a page", (library, picture) => library.text(picture)],
  [
    "a backup",
    library => {
      const desktop = { askForPath: async () => join(folder, "mine.ltbackup") };
      const places = { appRoot: folder, dataFolder: folder };
      const recovery = createRecovery(places);
      return createBackups({ library, desktop, places, recovery, catalogRevision: "now" }).export();
    },
  ],
];
test.each(readers)(
  "what %s has found damaged is mended by the next start, though nothing had looked through the library",
  async (_who, read) => {
    const cover = `data:image/png;base64,${"A".repeat(20_000)}`;
    const store = openLibrary(folder);
    store.save(smallLibrary({ books: [smallBook({ cover })], settings: { siteCatalogRevision: "now" } }));
    store.close();
    await start(0);
    const file = readFileSync(path);
    const page = Math.floor(file.indexOf("A".repeat(4000)) / 4096) * 4096;
    writeFileSync(path, file.fill(0xff, page, page + 4));

    const { library } = await openOrSetAside(folder);
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    await expect((async () => read(library, sha256(cover)))()).rejects.toThrow("重新启动");
    warn.mockRestore();
    library.close();
    expect(await start(0)).toMatchObject({ told: [expect.stringContaining("有 1 份图片或声音没有找回")] });
    expect(await start(0)).toMatchObject({ told: [] });
  },
);

test("a page that can't load the library is told what helps", async () => {
  const cover = `data:image/png;base64,${"A".repeat(20_000)}`;
  const store = openLibrary(folder);
  store.save(smallLibrary({ books: [smallBook({ cover })], settings: { siteCatalogRevision: "now" } }));
  store.isSound(); // makes the index from which pages learn of the pictures
  store.close();
  const database = openDatabase(path);
  const { rootpage } = database
    .prepare("SELECT rootpage FROM library.sqlite_master WHERE name = 'long_text_types'")
    .get();
  closeDatabase(database);
  const at = (Number(rootpage) - 1) * 4096;
  writeFileSync(path, readFileSync(path).fill(0xff, at, at + 16));

  const { library } = await openOrSetAside(folder);
  expect(() => library.load()).toThrow("请重新启动");
  library.close();
  expect(await start(0)).toMatchObject({ told: [expect.stringContaining("资料都在。")], titles: ["雾港"] });
});

test("a file that was written anew takes its place though the start was killed before that", async () => {
  await begin();
  const mending = join(folder, "mending");
  mkdirSync(mending);
  renameSync(path, join(mending, "library.sqlite"));
  writeFileSync(join(mending, "whole"), "");
  expect(await start(0)).toEqual({ asked: [], told: [], titles: ["潮声"] });
  expect(readdirSync(folder)).not.toContain("mending");
});

const held: [what: string, isHeld: (from: string, to: string) => boolean, isUsable: boolean][] = [
  ["the old one", from => from === path, true],
  ["the new one", from => from.includes("mending"), true],
  ["both", (_from, to) => to === path, false],
];
test.each(held)("a library stays whole when another program holds its file: %s", async (_what, isHeld, isUsable) => {
  await begin();
  mkdirSync(join(folder, "mending"));
  const real = vi.mocked(moveFile).getMockImplementation() as typeof moveFile;
  vi.mocked(moveFile).mockImplementation(async (from, to) => {
    if (isHeld(from, to)) throw new Error("EBUSY");
    return real(from, to);
  });
  const first = start(0);
  if (isUsable) expect(await first).toMatchObject({ told: [expect.stringContaining("没有修好")], titles: ["潮声"] });
  else await expect(first).rejects.toThrow("正被其他程序占用");
  vi.mocked(moveFile).mockImplementation(real);
  expect(await start(0)).toEqual({ asked: [], told: [], titles: ["潮声"] });
});

const sections = (database: Database) =>
  database.prepare("SELECT rootpage FROM library.sqlite_master WHERE name LIKE '%autoindex_entries%'").get().rootpage;
const needed: [what: string, pageOf: (file: Buffer, database: Database) => number, harm: (page: Buffer) => void][] = [
  ["the index of its sections", (_file, database) => sections(database), page => page.fill(0xff)],
  // The next save would write each section a second time.
  ["that index without its entries", (_file, database) => sections(database), page => page.fill(0, 3, 5)],
  ["the list of its free pages", file => file.readUInt32BE(32), page => page.fill(0xff)],
];
test.each(needed)("a file that can be read and not written is written anew: %s", async (_what, pageOf, harm) => {
  const store = openLibrary(folder);
  store.save(library("雾".repeat(50_000)));
  store.save(library("潮声"));
  store.close();
  const database = openDatabase(path);
  const file = readFileSync(path);
  const page = pageOf(file, database);
  closeDatabase(database);
  replaced("")();
  harm(file.subarray((page - 1) * 4096, page * 4096));
  writeFileSync(path, file);
  expect(await start(0)).toMatchObject({ told: [expect.stringContaining("资料都在。")], titles: ["潮声"] });
  const mended = openLibrary(folder);
  mended.save(library("灯塔"));
  mended.close();
  expect(await start(0)).toEqual({ asked: [], told: [], titles: ["灯塔"] });
});

test("a first start asks nothing, and a damaged library without recovery points is named", async () => {
  expect(await start(1)).toEqual({ asked: [], told: [], titles: undefined });
  replaced("雾".repeat(2000))();
  await expect(start(1)).rejects.toThrow(`资料库文件已损坏：${path}`);
  expect(readdirSync(folder)).toEqual(["library.sqlite"]);
});
