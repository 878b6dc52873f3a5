import type { StreamEvent } from "../contract/guest";
import type { Save } from "../contract/library";
import type { PageApi, PageContext } from "../kit/page-context";
import type { MediaLoader } from "../story/embedded-media";
import type { StoryRequest } from "../story/site-story";

/** What the local service needs of the main window. A test makes its own. */
export type ServiceContext = Pick<PageContext, "db" | "save" | "writes" | "toast" | "openChapterEditor"> & {
  api: Pick<PageApi, "chat" | "generateMessageMedia" | "saveText">;
  /** See the page's context. */
  lengthOf?(text: string): number;
  /** Tags that an author can always choose, beside the fixed ones and those of the library's own works. */
  knownTags?: readonly string[];
  /** Players are somebody else than the author, whose world book they don't get to read. */
  hidesLore?: boolean;
  /** The page has no place for an opening beside its messages, so that the opening is the first of them. */
  opensWithMessage?: boolean;
  /** What readers call the author, who hasn't signed their works by hand. */
  authorName?: string;
  /** Reads the media that records name by their paths, where those don't lie beside the page. */
  loadMedium?: MediaLoader;
  startRegexWorker?: StoryRequest["startRegexWorker"];
};

/** A request of a guest page. */
export interface ServiceRequest {
  method: string;
  /** Percent-decoded, without the leading "/api". */
  path: string;
  query: Record<string, string>;
  /** An empty record when the page sent none; anything else that JSON can hold must be checked. */
  body: unknown;
  /** Sends one step of a streamed answer. */
  onEvent(event: StreamEvent): void;
  /** Aborted once nobody waits for the answer any more. */
  signal: AbortSignal;
}

/** What is no encoding stands for itself. */
export function decoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

/** One guest window, from its first request until it closes. Every request of the window shares the record. */
export interface GuestPage {
  /** The book of a play window; absent in the studio. */
  bookId?: string;
  /** The id in the address of a play page. */
  routeId?: string;
  /** The save that the window was opened for, then the one whose messages it read last. */
  saveId?: string;
  /** The window plays a draft. */
  preview?: boolean;
  // kept by the play service
  /** The book of the last request that named one. */
  playBookId?: string;
  playPreview?: boolean;
  /** The saves for which turns are being written, by task id. */
  playTasks?: Map<string, Save>;
}

/**
 * One part of the service. Gives the answer's data, or undefined for a path that it doesn't know, so that the next part
 * is asked. A route without an answer of its own gives an empty record.
 */
export type ServicePart = (ctx: ServiceContext, request: ServiceRequest, session: GuestPage) => Promise<unknown>;

/** A refusal whose number a page may look at. Any other error of a part counts as 400. */
export class ServiceRefusal extends Error {
  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
    this.name = "ServiceRefusal";
  }
}
