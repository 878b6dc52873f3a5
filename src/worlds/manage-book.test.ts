// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { PageContext } from "../../kit/page-context";
import { createWrites } from "../../library/writes";
import { smallBook, smallLibrary } from "../../story/fixtures";
import { createSaveQueue } from "../shell/save-queue";
import { manageBook } from "./manage-book";

test("a world that can't be removed stays with all its versions, and one that is published meanwhile too", async () => {
  const db = smallLibrary({ books: [smallBook(), smallBook({ version: "2" })] });
  const write = vi.fn(async () => {});
  const { save } = createSaveQueue(write, () => {});
  const writes = createWrites(db, save);
  const ctx = { db, save, writes, lengthOf: () => 0 } as unknown as PageContext;
  const shelf = vi.fn();
  manageBook(ctx, db.books[0] as never, shelf, () => {});
  document.querySelector<HTMLElement>("[data-act=remove]")?.click();
  const answer = document.querySelector<HTMLElement>("dialog [type=submit]");
  write.mockRejectedValueOnce(new Error("磁盘已满"));
  answer?.click();
  await vi.waitFor(() => expect(document.querySelector(".dlg-alert")?.textContent).toBe("磁盘已满"));
  expect(db.books).toHaveLength(2);
  const publishing = writes.insert(db.books, smallBook({ id: "other" }));
  answer?.click();
  await publishing;
  await vi.waitFor(() => expect(shelf).toHaveBeenCalled());
  expect(db.books.map(({ id }) => id)).toEqual(["other"]);
  // With one for each version, some could be gone and others not.
  expect(write).toHaveBeenCalledTimes(3);
});

test("a world that a new version has brought back meanwhile isn't put away by the button that brings it back", () => {
  const marks = { archived: true };
  const db = smallLibrary({ books: [smallBook()], settings: { worldLibrary: { harbour: marks } } });
  const ctx = { db, save: async () => {}, lengthOf: () => 0 } as unknown as PageContext;
  manageBook(
    ctx,
    db.books[0] as never,
    () => {},
    () => {},
  );
  marks.archived = false;
  document.querySelector<HTMLElement>("dialog[open] [data-act=archive]")?.click();
  expect(marks.archived).toBe(false);
});
