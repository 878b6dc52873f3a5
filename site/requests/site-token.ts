const TOKEN = "brightmoor_token";

/** Read once: the browser takes some milliseconds to open a page's storage. */
let token: string | undefined;

/** What the reader is signed in with; an empty text when nobody is. */
export const readSiteToken = (): string => (token ??= localStorage.getItem(TOKEN) ?? "");

export function storeSiteToken(next: string | null): void {
  token = next ?? "";
  // Requests go first.
  queueMicrotask(() => {
    if (next) localStorage.setItem(TOKEN, next);
    else localStorage.removeItem(TOKEN);
  });
}
