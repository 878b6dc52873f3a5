import { createHash } from "node:crypto";
import type { Book } from "../contract/library";

/** World books that an edition ships. */
export interface Catalog {
  books: Book[];
  media: string[];
  revision: string;
}

export function readCatalog(_appRoot: string): Catalog {
  return { books: [], media: [], revision: createHash("sha256").update("[]").digest("hex") };
}
