import { type Fields, isRecord } from "../../contract/loose-values";

/** A page that may keep nothing works all the same: its storage can be full or switched off. */
function attempt<Answer>(use: () => Answer): Answer | null {
  try {
    return use();
  } catch {
    return null;
  }
}

/** An absent value is forgotten. */
function keep(storage: Storage, key: string, value: string | null): void {
  if (value === null) storage.removeItem(key);
  else storage.setItem(key, value);
}

export const recall = (key: string): string | null => attempt(() => localStorage.getItem(key));

export const remember = (key: string, value: string | null): void => void attempt(() => keep(localStorage, key, value));

/** Everything that the browser keeps for the site, by its name. */
export const markNames = (): string[] => attempt(() => Object.keys(localStorage)) ?? [];

/** What this tab keeps until it is closed. */
export const readSessionValue = (key: string): string | null => attempt(() => sessionStorage.getItem(key));

export const writeSessionValue = (key: string, value: string | null): void =>
  void attempt(() => keep(sessionStorage, key, value));

/** The record that was kept as this text, if it is one. */
export function recordIn(text: string | null): Fields | undefined {
  const kept: unknown = attempt(() => JSON.parse(text ?? "null"));
  return isRecord(kept) ? kept : undefined;
}
