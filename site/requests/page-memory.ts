/** Nothing when the browser keeps nothing for this page. */
export function recall(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** An absent value is forgotten. A page that can't remember works all the same. */
export function remember(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    // The storage is full or switched off.
  }
}

let page = "";

/** By which the service tells this page from others that are open. Loaded anew it is another one. */
export const pageName = (): string => (page ||= crypto.randomUUID());

/** Under which this tab notes something for itself. Loaded anew it finds it again. */
export function tabKey(key: string): string {
  if (!readSessionValue(TAB)) writeSessionValue(TAB, crypto.randomUUID());
  return `${key}_${readSessionValue(TAB) ?? ""}`;
}

const TAB = "ltxy-tab";

/** What other tabs of this browser have noted under a key, by the whole name. */
export function marksOfOthers(key: string): Map<string, string> {
  const own = tabKey(key);
  const isOfOthers = (name: string) => name !== own && (name === key || name.startsWith(`${key}_`));
  return new Map(
    markNames()
      .filter(isOfOthers)
      .map(name => [name, recall(name) ?? ""]),
  );
}

/** Everything that the browser keeps for the site, by its name. */
export function markNames(): string[] {
  try {
    return Object.keys(localStorage);
  } catch {
    return [];
  }
}

/** What this tab keeps until it is closed. */
export function readSessionValue(key: string): string | null {
  try {
    return sessionStorage.getItem(key);
  } catch {
    return null;
  }
}

export function writeSessionValue(key: string, value: string): void {
  try {
    sessionStorage.setItem(key, value);
  } catch {
    // The storage is full or switched off.
  }
}
