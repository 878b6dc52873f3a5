import type { Book, Library, Save } from "../../contract/library";
import { latestFirst } from "../../kit/dates";
import { isCharacterCard } from "../../story/book-kind";
import { siteConfig } from "../../story/site-story";
import { latestBooks } from "../../story/world-engine";
import type { ShelfCriteria } from "./shelf-searches";

/** What the shelf shows of a library, worked out anew for every draw. */
export interface ShelfLists {
  /** The newest version of every world, in the order of the library. */
  books: Book[];
  /** Newest first, archived ones too. */
  saves: Save[];
  /** By book id: when it was last played. */
  lastPlayed: Map<string, string>;
  /** By book id: the newest save that is not archived. The first entry is the newest of all. */
  latestSaves: Map<string, Save>;
}

export function shelfLists({ books, saves }: Library): ShelfLists {
  const listed = saves
    .filter(save => !save.replicaDeleted && !isCharacterCard(save.book) && save.turns.length > 0)
    .sort(latestFirst);
  const lastPlayed = new Map<string, string>();
  const latestSaves = new Map<string, Save>();
  for (const save of listed) {
    if (!lastPlayed.has(save.bookId)) lastPlayed.set(save.bookId, save.updatedAt);
    if (!save.archived && !latestSaves.has(save.bookId)) latestSaves.set(save.bookId, save);
  }
  return { books: latestBooks(books).filter(book => !isCharacterCard(book)), saves: listed, lastPlayed, latestSaves };
}

/** The worlds that a scope admits, sorted. */
export function booksInScope(
  db: Library,
  { books, lastPlayed }: ShelfLists,
  { filter: scope, sort }: Pick<ShelfCriteria, "filter" | "sort">,
): Book[] {
  const found = books.filter(book => {
    const { archived, favorite } = marksOf(db, book.id);
    if (scope === "归档" || archived) return scope === "归档" && !!archived;
    if (scope === "收藏") return !!favorite;
    if (scope === "已游玩") return lastPlayed.has(book.id);
    return scope !== "网站作品" || (book.catalogKind === "world" && !!book.source);
  });
  if (sort === "最近添加") {
    // A new version has come in last, wherever its world stands otherwise.
    const isFound = new Set(found);
    return db.books.filter(book => isFound.has(book)).reverse();
  }
  if (sort === "推荐顺序") return found;
  const played = (book: Book) => ({ updatedAt: lastPlayed.get(book.id) ?? "" });
  return found.sort((one, other) => latestFirst(played(one), played(other)));
}

/** Only reads: a world gets a record of its own when something is noted in it. */
function marksOf({ settings: { worldLibrary } }: Library, bookId: string): { favorite?: unknown; archived?: unknown } {
  return (worldLibrary && Object.hasOwn(worldLibrary, bookId) && worldLibrary[bookId]) || {};
}

/** "全部", every tag of the books, and the chosen one even when no book has it any more. */
export function tagChoices(books: Book[], chosen: string): string[] {
  return [...new Set(["全部", ...books.flatMap(book => book.tags ?? []), chosen])];
}

export const hasTag = (book: Book, tag: string): boolean => tag === "全部" || !!book.tags?.includes(tag);

/** The term is in lower case. */
export const matchesTerm = ({ title, author, tags = [] }: Book, term: string): boolean =>
  [title, author, ...tags].some(text =>
    String(text ?? "")
      .toLocaleLowerCase()
      .includes(term),
  );

/** A story that its author has written out. It plays without a model. */
export const isWrittenStory = (book: Book): boolean =>
  !siteConfig(book) && book.nodes.some(node => node.choices.length > 0);
