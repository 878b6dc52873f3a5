/** A novel made from a save: its records, and what the editor and the manuscript service say to each other. */

export interface NovelChapter {
  /** Id of its first turn. */
  id: string;
  title: string;
  text: string;
  /** The turns that it was made from, in order. */
  turnIds: string[];
}

export interface IllustrationPlace {
  turnId: string;
  id: string;
}

export interface Novel {
  saveId: string;
  bookId: string;
  /** Name of the save that it was made from. */
  source: string;
  title: string;
  /** Times that it was saved; 0 before the first. */
  revision: number;
  chapters: NovelChapter[];
  /** Illustrations that stay out of the exported book. */
  excluded: IllustrationPlace[];
}

export interface OpenedIllustration extends IllustrationPlace {
  name: string;
  included: boolean;
}

export interface OpenedChapter extends NovelChapter {
  illustrations: OpenedIllustration[];
  /** How many of them are included. */
  imageCount: number;
}

export interface OpenedNovel extends Novel {
  chapters: OpenedChapter[];
  /** A text model is connected. */
  model: boolean;
  /** Points that it asks for 1,000 tokens, where it is paid with points. */
  price?: number;
  /** A site keeps it, and not its writer's own machine. */
  isOnSite?: boolean;
}

export type NovelFormat = "html" | "txt";

export interface NovelEdits {
  revision: number;
  title: string;
  chapters: NovelChapter[];
  excluded: IllustrationPlace[];
  format: NovelFormat;
}

export type NovelAction =
  | { action: "open" }
  | ({ action: "image" } & IllustrationPlace)
  | {
      action: "polish";
      /** Names this call for "stop". */
      job: string;
      revision: number;
      id: string;
      title: string;
      text: string;
      /** The end of the chapter before. */
      preceding: string;
    }
  | { action: "stop"; job: string }
  | ({ action: "save" | "export" } & NovelEdits);

/** Carries one action to wherever the manuscripts live. */
export type NovelRequest = (data: NovelAction, signal?: AbortSignal) => Promise<unknown>;

declare global {
  /** The editor's script; see `openNovel`. */
  var LtxyNovel: {
    /** While an editor is open, this only brings it to the front. */
    open(request: NovelRequest, onClose?: () => void): void;
  };
}

/** What comes of an export. */
export interface ExportedNovel {
  saved: boolean;
  /** On a site, where nobody else writes it, the page offers the file. */
  file?: { name: string; text: string };
}
