import { listen } from "./listen";
import { recall, remember } from "./page-memory";

const TOKEN = "brightmoor_token";

/** Whoever reads the page. What they have begun stays theirs when somebody else signs in meanwhile. */
interface PageReader {
  /** Another one once they have signed in anew. Read once: the browser takes some milliseconds to open a page's storage. */
  token?: string;
}

let reader: PageReader = {};

export const pageReader = (): PageReader => reader;

/** Somebody else signs in or out. */
export function changeReader(): void {
  reader = { ...reader };
}

/** What the page asks with; an empty text when nobody is signed in. */
export const readSiteToken = (): string => (reader.token ??= readStored());

const readStored = (): string => recall(TOKEN) ?? "";

export function storeSiteToken(next: string | null): void {
  reader.token = next ?? "";
  // Requests go first.
  queueMicrotask(() => remember(TOKEN, next || null));
}

/** The service doesn't know the page's token any more. Another tab may have stored a new one, which stays. */
export function dropDeadToken(): void {
  if (readStored() === reader.token) remember(TOKEN, null);
}

/** Begins anew with what is stored. */
export function takeStoredToken(): void {
  reader.token = readStored();
}

/** Calls back when another tab has signed in or out. The page keeps its own token until it takes over the new one. */
export function onOtherToken(listener: (stored: string) => void): () => void {
  const look = () => {
    const stored = readStored();
    if (stored !== readSiteToken()) listener(stored);
  };
  const heed = ({ key }: StorageEvent) => {
    if (key === TOKEN || key === null) look();
  };
  // A page that the browser had put away wasn't told.
  const comeBack = ({ persisted }: PageTransitionEvent) => {
    if (persisted) look();
  };
  return listen({ storage: heed, pageshow: comeBack });
}
