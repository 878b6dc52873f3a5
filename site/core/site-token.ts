const TOKEN = "brightmoor_token";

/** What the reader is signed in with; an empty text when nobody is. */
export const readSiteToken = (): string => localStorage.getItem(TOKEN) ?? "";

export function storeSiteToken(token: string | null): void {
  if (token) localStorage.setItem(TOKEN, token);
  else localStorage.removeItem(TOKEN);
}
