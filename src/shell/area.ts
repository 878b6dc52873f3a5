import type { DesktopBridge } from "../../contract/bridge";
import type { Told } from "../../contract/library-changes";
import type { PageContext, PageKey } from "../../kit/page-context";
import type { LibraryLink } from "./library-link";

/** A place in the rail. */
export interface Page {
  key: PageKey;
  label: string;
}

/** One area of the application: its page in the rail, and its work beside the pages. */
export interface Area {
  page?: { key: PageKey; render(ctx: PageContext): void };
  /** Once, when the library is open and before any page of the area is drawn. */
  connect?(ctx: PageContext, links: AreaLinks): void;
  /** When the first page is on the screen, and again after a stop that came to nothing. */
  start?(ctx: PageContext): void;
  /** Something runs that shouldn't end with the window unasked. */
  isBusy?(): boolean;
  /** Ends what runs, and settles when it has ended. */
  stop?(ctx: PageContext): Promise<unknown>;
}

interface AreaLinks {
  desktop: DesktopBridge;
  texts: LibraryLink;
  /** Gives the function that draws the page in front again if it is one of these. */
  redraws(...keys: PageKey[]): () => void;
  /** Tells what each save of the library was about. */
  onSaved(listener: (told: Told[]) => void): void;
}
