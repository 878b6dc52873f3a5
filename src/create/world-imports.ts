import type { TextFile } from "../../contract/bridge";
import type { Book } from "../../contract/library";
import { showFailure } from "../../kit/failures";
import type { PageContext } from "../../kit/page-context";
import { inTurn } from "../../library/in-turn";
import { isCharacterCard } from "../../story/book-kind";
import { importWorld } from "./world-files";

/** Takes in a world book, wherever it comes from, and shows it in its place. */
export function createWorldImports(ctx: PageContext): PageContext["importWorld"] {
  async function importOne(source?: TextFile): Promise<Book | null> {
    const before = new Set(ctx.db.books);
    try {
      const book = await importWorld(ctx, source);
      if (book && isCharacterCard(book)) ctx.openCharacterLibrary();
      else if (book) ctx.showImportedWorld(book, before.has(book));
      return book;
    } catch (error) {
      showFailure(ctx, error);
      return null;
    }
  }

  // Files that arrive together ask one after another, each against the shelf that the one before has left.
  return source => (source ? inTurn(ctx, () => importOne(source)) : importOne());
}
