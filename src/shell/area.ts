import type { DesktopBridge } from "../../contract/bridge";
import type { PageContext, PageKey } from "../kit/page-context";
import type { LibraryLink } from "./library-link";

export interface Page {
  key: PageKey;
  label: string;
  render(ctx: PageContext): void;
}

/** One area of the application: its page in the rail, and its work beside the pages. */
export interface Area {
  page?: Page;
  /** Once, when the library is open and before the first page is drawn. */
  connect?(ctx: PageContext, links: AreaLinks): void;
  /** When the first page is on the screen, and again after a stop that came to nothing. */
  start?(ctx: PageContext): void;
  /** Something runs that shouldn't end with the window unasked. */
  isBusy?(): boolean;
  /** Ends what runs, and settles when it has ended. */
  stop?(): Promise<void>;
}

interface AreaLinks {
  desktop: DesktopBridge;
  texts: LibraryLink;
  /** Gives the function that draws the page in front again if it is one of these. */
  redraws(...keys: PageKey[]): () => void;
}
