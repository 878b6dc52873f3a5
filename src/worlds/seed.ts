import type { Book } from "../../contract/library";

export const seedBooks: Book[] = [];
