import type { Book } from "../contract/library";

/** A card is one character to talk with. Every other book is a world, also one that doesn't say what it is. */
export const isCharacterCard = ({ catalogKind }: Pick<Book, "catalogKind">): boolean => catalogKind === "character";
