import { listen } from "./listen";
import { recall, remember } from "./page-memory";

const TOKEN = "brightmoor_token";

/** Read once: the browser takes some milliseconds to open a page's storage. */
let token: string | undefined;

/** What the page asks with; an empty text when nobody is signed in. */
export const readSiteToken = (): string => (token ??= readStored());

const readStored = (): string => recall(TOKEN) ?? "";

export function storeSiteToken(next: string | null): void {
  token = next ?? "";
  // Requests go first.
  queueMicrotask(() => remember(TOKEN, next || null));
}

/** The service doesn't know the page's token any more. Another tab may have stored a new one, which stays. */
export function dropDeadToken(): void {
  if (readStored() === token) remember(TOKEN, null);
}

/** Begins anew with what is stored. */
export function takeStoredToken(): void {
  token = readStored();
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
