import type { TextFile } from "../../contract/bridge";
import type { Book } from "../../contract/library";
import { showFailure } from "../kit/failures";
import type { PageContext } from "../kit/page-context";
import { inTurn } from "../library/in-turn";
import { isCharacterCard } from "../story/book-kind";

/** What the pages do with a world book that comes in. */
export interface ImportParts {
  importWorld(ctx: PageContext, source?: TextFile): Promise<Book | null>;
  showImportedWorld(ctx: PageContext, book: Book, wasOnShelf: boolean): void;
  openCharacterLibrary(ctx: PageContext): void;
}

export function createWorldImports(parts: ImportParts, context: () => PageContext): PageContext["importWorld"] {
  async function importOne(source?: TextFile): Promise<Book | null> {
    const ctx = context();
    const before = new Set(ctx.db.books);
    try {
      const book = await parts.importWorld(ctx, source);
      if (book && isCharacterCard(book)) parts.openCharacterLibrary(ctx);
      else if (book) parts.showImportedWorld(ctx, book, before.has(book));
      return book;
    } catch (error) {
      showFailure(ctx, error);
      return null;
    }
  }

  // Files that arrive together ask one after another, each against the shelf that the one before has left.
  return source => (source ? inTurn(parts, () => importOne(source)) : importOne());
}
