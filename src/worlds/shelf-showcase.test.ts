import { expect, test } from "vitest";
import type { Book, Library, Save } from "../../contract/library";
import { smallBook, smallSave } from "../../story/fixtures";
import { booksInScope, shelfLists } from "./shelf-lists";
import { shelfCriteria } from "./shelf-searches";
import { showcaseOf } from "./shelf-showcase";

const book = (id: string) => smallBook({ id, title: id });
const played = (id: string, of: Book, day: number, changes: Partial<Save> = {}) =>
  smallSave(["开场"], { id, book: of, updatedAt: `2026-01-0${day}T00:00:00.000Z`, ...changes });
const [harbour, hills, train] = [book("mist-harbor"), book("hills"), book("train")];

function showcase(saves: Save[], criteria: unknown = {}, featured = 0) {
  const narrowed = shelfCriteria(criteria);
  const shelf = { books: [harbour, hills, train], saves, settings: {} } as unknown as Library;
  const lists = shelfLists(shelf);
  const shown = showcaseOf(lists, booksInScope(shelf, lists, narrowed), narrowed, featured);
  return shown && [shown.hero.id, shown.isFirstPlay && "first", shown.isResume && "resume"].filter(Boolean);
}

test("the showcase leads with the first story, later with what was played last", () => {
  const put = played("put away", train, 5, { archived: true });
  const last = played("last", hills, 3);
  expect(showcase([])).toEqual(["mist-harbor", "first"]);
  expect(showcase([put])).toEqual(["mist-harbor"]);
  expect(showcase([put, last, played("older", train, 1)])).toEqual(["hills", "resume"]);
  expect(showcase([last], {}, 4)).toEqual(["mist-harbor"]);
  expect(showcase([last], { sort: "最近添加" })).toEqual(["train"]);
  expect(showcase([], { filter: "收藏" })).toBeNull();
});
