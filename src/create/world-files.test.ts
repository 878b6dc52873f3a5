import { expect, test } from "vitest";
import type { Book } from "../../contract/library";
import { classify, commitBook } from "../../library/publishing";
import { createWrites } from "../../library/writes";
import { smallBook, smallLibrary } from "../../story/fixtures";
import { worldFileName } from "./world-files";

const names: [title: string, version: string | number, name: string][] = [
  ["雾港/来信?", "1.0 beta", "雾港_来信_-1.0_beta.ltworld"],
  ["", 2, "世界书-2.ltworld"],
  ["字".repeat(100), "1", `${"字".repeat(80)}-1.ltworld`],
  [`${"字".repeat(79)}𠮷`, "2026-04-01T08:00", `${"字".repeat(79)}-2026-04-01T08_00.ltworld`],
];
test.each(names)("a file for %j", (title, version, name) => {
  expect(worldFileName({ title, version })).toBe(name);
});

function shelf(books: Book[], save = async () => {}) {
  const db = smallLibrary({ books });
  return { db, writes: createWrites(db, save) };
}

test("a world is held against the version of the same name", async () => {
  const changed = smallBook({ summary: "另一个开头。" });
  const books = [smallBook({ version: 1 }), smallBook()];
  const kinds = [smallBook({ id: "new" }), smallBook({ version: "2" }), smallBook({ version: 1 }), changed];
  expect(await Promise.all(kinds.map(world => classify(books, world)))).toEqual([
    "new",
    "version",
    "identical",
    "collision",
  ]);
  const torn = smallBook({ cover: `assets/site-media/${"0".repeat(64)}.webp` });
  expect(await classify([torn], smallBook())).toBe("collision");
});

test("the same world sent twice at once comes in once, and a failed write takes it out again", async () => {
  let canSave = false;
  const ctx = shelf([], async () => {
    if (!canSave) throw new Error("磁盘已满。");
  });
  await expect(commitBook(ctx, smallBook())).rejects.toThrow("磁盘已满。");
  expect(ctx.db.books).toEqual([]);
  canSave = true;
  expect(await Promise.all([commitBook(ctx, smallBook()), commitBook(ctx, smallBook())])).toEqual([true, false]);
  await expect(commitBook(ctx, smallBook({ summary: "" }))).rejects.toThrow("这个版本已存在，请为更新填写新的版本号。");
  expect(ctx.db.books).toHaveLength(1);
});
