import type { Library } from "./library";

/** The lists of the library. Their elements are sent one by one, because most of them stay as they are. */
export const lists = ["books", "saves", "bonds", "drafts"] as const;
export type List = (typeof lists)[number];

/**
 * The library as a page saves it. A number stands for an element that hasn't changed: it is the element's place in the
 * library that both sides know by its revision.
 */
export type LibraryChanges = Omit<Library, List> & { [Name in List]: (Library[Name][number] | number)[] };

/** What the two sides have in common when a page saves. */
export interface CommonGround {
  /** Revision of the library that the numbers refer to; empty when there are none. */
  revision: string;
  /** Long texts under names of the page's own, each once, with references in the library. */
  texts: Record<string, string>;
}

export interface SavedRevision {
  revision: string;
  /** The lasting names of the texts, by the page's own. */
  names: Record<string, string>;
}

export const OUT_OF_STEP = "资料库已在别处更新，请重新打开窗口。";
