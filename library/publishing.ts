import type { Book, Library } from "../contract/library";
import type { PageContext, Writes } from "../kit/page-context";
import { portableWorld } from "../story/author-model";
import { withEmbeddedMedia } from "../story/embedded-media";
import { type ConflictClass, conflictOf } from "../story/package-world";

export const findVersion = (books: Book[], { id, version }: Book): Book | undefined =>
  books.find(book => book.id === id && String(book.version) === String(version));

/**
 * How a world stands to the shelf. A shelf book may name pictures that its file carries with it; where one is missing
 * here, the two differ.
 */
export async function classify(books: Book[], world: Book): Promise<ConflictClass> {
  const same = findVersion(books, world);
  if (!same) return conflictOf(books, world);
  const own = await portableWorld(same)
    .then(world => withEmbeddedMedia(world))
    .catch(() => same);
  return conflictOf([own], await withEmbeddedMedia(world));
}

/**
 * Puts a version onto the shelf; false when it is there already. Commits follow one another, so that each is held
 * against the shelf that the one before has left.
 */
export function commitBook({ db, writes }: Pick<PageContext, "db" | "writes">, world: Book): Promise<boolean> {
  return writes.turn(async writes => {
    const conflict = await classify(db.books, world);
    if (conflict === "identical") return false;
    if (conflict === "collision") throw new Error("这个版本已存在，请为更新填写新的版本号。");
    // At once they go out in one write: both, or none.
    await Promise.all([writes.insert(db.books, world), bringBack(db, writes, world)]);
    return true;
  });
}

/** The next version of an archived world shows it on the shelf again. */
export async function bringBack({ settings }: Library, writes: Writes, { id }: Book): Promise<void> {
  const marks = settings.worldLibrary?.[id];
  if (marks?.archived) await writes.change(marks, { archived: false });
}
