import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { smallBook, smallLibrary } from "../../story/fixtures";
import { sha256 } from "../sha256";
import { openOrSetAside } from "./lost-library";
import { openLibrary } from "./storage";

const free = vi.hoisted(() => ({ bytes: 0, isOnlyForLogs: false }));
vi.mock("node:fs", async original => ({
  ...(await original<typeof import("node:fs")>()),
  statfsSync: () => ({ bavail: free.bytes, bsize: 1 }),
}));

vi.mock("./storage-database", async original => {
  const database = await original<typeof import("./storage-database")>();
  const closeDatabase: typeof database.closeDatabase = one => {
    database.closeDatabase(one);
    if (free.isOnlyForLogs) writeFileSync(join(folder, "mending", "library.sqlite-wal"), "unwritten");
  };
  return { ...database, closeDatabase };
});

let folder = "";
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ltxy-full-"));
});
afterEach(() => rmSync(folder, { recursive: true }));
const bytesOnDisk = () => readdirSync(folder).reduce((sum, name) => sum + statSync(join(folder, name)).size, 0);

test("a world that would fill the disk is refused before it takes room; the story goes on", () => {
  const store = openLibrary(folder);
  const library = smallLibrary({ books: [smallBook()] });
  store.save(library);
  const before = bytesOnDisk();

  free.bytes = 5_000_000;
  const cover = `data:image/png;base64,${"A".repeat(3_000_000)}`;
  const illustrated = { ...library, books: [...library.books, smallBook({ id: "illustrated", cover })] };
  expect(() => store.save(illustrated)).toThrow("磁盘空间不足");
  expect(bytesOnDisk()).toBe(before);
  store.save({ ...library, drafts: [] });

  free.bytes = 7_000_000;
  store.save(illustrated);
  expect(store.get()?.books).toHaveLength(2);
  store.close();
});

test("a library that comes back picture by picture needs no room for all of them twice", async () => {
  const store = openLibrary(folder);
  const pictures = [..."ABCD"].map(sign => Buffer.from(`data:image/png;base64,${sign.repeat(5_000_000)}`));
  const texts = new Map(pictures.map(bytes => [sha256(bytes), bytes]));
  const restore = () => store.replace(async () => ({ library: smallLibrary(), texts }));
  free.bytes = 28_000_000;
  await expect(restore()).rejects.toThrow("磁盘空间不足");
  free.bytes = 30_000_000;
  await restore();
  expect(bytesOnDisk()).toBeLessThan(free.bytes);
  store.close();
});

test("a library stays in its place when the new file has no room outside its log", async () => {
  const store = openLibrary(folder);
  store.save(smallLibrary({ books: [smallBook()] }));
  store.close();
  const { library, writeAnew } = await openOrSetAside(folder);
  free.isOnlyForLogs = true;
  await expect(writeAnew(async fresh => void fresh.save(smallLibrary()))).rejects.toThrow("磁盘空间不足");
  free.isOnlyForLogs = false;
  expect(library.get()?.books).toHaveLength(1);
  library.close();
  expect(readdirSync(folder).filter(name => /^(?:mending|library-)/.test(name))).toEqual([]);
});
