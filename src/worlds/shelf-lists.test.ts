import { expect, test } from "vitest";
import type { Book, Library, Save } from "../../contract/library";
import { smallBook, smallSave } from "../../story/fixtures";
import { booksInScope, matchesTerm, shelfLists, tagChoices } from "./shelf-lists";
import { shelfCriteria } from "./shelf-searches";

const book = (id: string, changes: Partial<Book> = {}) => smallBook({ id, title: id, ...changes });
const played = (id: string, of: Book, day: number, changes: Partial<Save> = {}) =>
  smallSave(["开场"], { id, book: of, updatedAt: `2026-01-0${day}T00:00:00.000Z`, ...changes });

const [harbour, hills, train, site] = [
  book("mist-harbor"),
  book("hills"),
  book("train"),
  book("site", { catalogKind: "world", source: { id: "1", title: "" } }),
];
const library = (saves: Save[], marks: Record<string, Record<string, unknown>> = {}) =>
  ({
    books: [
      harbour,
      book("hills", { version: "0.9.0" }),
      train,
      hills,
      site,
      book("card", { catalogKind: "character" }),
    ],
    saves,
    settings: { worldLibrary: marks },
  }) as unknown as Library;

const db = library(
  [
    played("old", hills, 1),
    played("put away", train, 5, { archived: true }),
    played("deleted", site, 6, { replicaDeleted: true }),
  ],
  { train: { favorite: true }, site: { archived: true, favorite: true } },
);

const cases: [criteria: unknown, ids: string[]][] = [
  [{}, ["mist-harbor", "hills", "train"]],
  [{ filter: "归档" }, ["site"]],
  [{ filter: "收藏" }, ["train"]],
  [{ filter: "网站作品" }, []],
  // A save that is put away still counts as played, one deleted in its own window doesn't.
  [{ filter: "已游玩" }, ["hills", "train"]],
  [{ sort: "最近游玩" }, ["train", "hills", "mist-harbor"]],
  // The newer version of the hills came in after the train.
  [{ sort: "最近添加" }, ["hills", "train", "mist-harbor"]],
  [{ filter: "没有这个范围", sort: 7 }, ["mist-harbor", "hills", "train"]],
];
test.each(cases)("the shelf under %j", (criteria, ids) => {
  expect(booksInScope(db, shelfLists(db), shelfCriteria(criteria)).map(({ id }) => id)).toEqual(ids);
});

test("the newest version of a book stands where the book first came in", () => {
  expect(shelfLists(db).books[1]).toBe(hills);
});

test("a search looks at title, author and tags, and takes whatever an old book holds there", () => {
  const odd = { ...book("Nocturne"), author: 7, tags: ["Noir"] } as unknown as Book;
  expect(["noct", "7", "noir", "雾"].map(term => matchesTerm(odd, term))).toEqual([true, true, true, false]);
});

test("a chosen tag stays on offer when no book has it any more", () => {
  expect(tagChoices([harbour, hills], "深海")).toEqual(["全部", "海港", "深海"]);
});
