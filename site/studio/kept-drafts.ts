import type { StudioApp, StudioConfig } from "../../contract/studio";
import { browserStore } from "../requests/browser-store";

/** Parts of a work: what somebody has written in it, or what stood there before. */
export interface Words {
  app: Partial<StudioApp>;
  config: Partial<StudioConfig>;
}

/**
 * What an author has written and not saved. The studio's storage keeps it when a window closes, and every other window
 * offers it.
 */
export interface KeptDraft {
  words: Words;
  /** Two windows on one work keep a draft each, so that none takes the other's away. */
  key: string;
  /** Milliseconds. */
  keptAt: number;
}

const request = browserStore("ltxy-studio", "drafts");

const keyOf = (userId: string, workId: string): string =>
  `ltxy-studio-draft-v1:${encodeURIComponent(userId)}:${encodeURIComponent(workId)}:`;

/** A place for what one page will keep of a work. */
export const newDraftKey = (userId: string, workId: string): string => keyOf(userId, workId) + crypto.randomUUID();

/** The newest one of a work. */
export async function readDraft(userId: string, workId: string): Promise<KeptDraft | undefined> {
  const key = keyOf(userId, workId);
  const drafts = await request<KeptDraft[]>("readonly", store => store.getAll(IDBKeyRange.bound(key, `${key}\uffff`)));
  return drafts?.sort((a, b) => b.keptAt - a.keptAt)[0];
}

export const keepDraft = (key: string, words: Words): Promise<unknown> =>
  request("readwrite", store => store.put({ words, key, keptAt: Date.now() } satisfies KeptDraft, key));

export const dropDraft = (key: string): Promise<unknown> => request("readwrite", store => store.delete(key));

/** Until the page that writes under this key is left, nobody else drops what it keeps. Gives what ends that. */
export function holdDraft(key: string): () => void {
  let leave = () => {};
  const left = new Promise<void>(done => (leave = done));
  // A browser that keeps nothing for the page may refuse this too.
  navigator.locks?.request(key, () => left).catch(() => {});
  return leave;
}

/** Another page has kept it, which may still be open with these words unsaved. */
export async function dropLeftDraft(key: string): Promise<void> {
  if (!navigator.locks) return;
  await navigator.locks.request(key, { ifAvailable: true }, lock => lock && dropDraft(key)).catch(() => {});
}
