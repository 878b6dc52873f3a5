import { mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { smallBook, smallLibrary } from "../../story/fixtures";
import { openLibrary } from "./storage";

const free = vi.hoisted(() => ({ bytes: 0 }));
vi.mock("node:fs", async original => ({
  ...(await original<typeof import("node:fs")>()),
  statfsSync: () => ({ bavail: free.bytes, bsize: 1 }),
}));

const folder = mkdtempSync(join(tmpdir(), "ltxy-full-"));
afterAll(() => rmSync(folder, { recursive: true }));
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
