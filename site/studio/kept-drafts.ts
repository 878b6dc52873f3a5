import type { StudioApp, StudioConfig } from "../../contract/studio";
import { browserStore } from "../requests/browser-store";
import { holdName } from "../requests/hold-name";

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
  /** What stood in the same fields before. Older drafts don't say. */
  base?: Words;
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

/** Of every page. */
function keysOf(userId: string, workId: string): IDBKeyRange {
  const key = keyOf(userId, workId);
  return IDBKeyRange.bound(key, `${key}\uffff`);
}

/** All of a work, the newest first. */
export async function readDrafts(userId: string, workId: string): Promise<KeptDraft[]> {
  const drafts = await request<KeptDraft[]>("readonly", store => store.getAll(keysOf(userId, workId)));
  return (drafts ?? []).sort((a, b) => b.keptAt - a.keptAt);
}

/** Gives undefined when nothing has been kept. */
export const keepDraft = (draft: KeptDraft): Promise<unknown> =>
  request("readwrite", store => store.put(draft, draft.key));

/** When the work is gone. */
export const dropAllDrafts = (userId: string, workId: string): Promise<unknown> =>
  request("readwrite", store => store.delete(keysOf(userId, workId)));

export const dropDraft = (key: string): Promise<unknown> => request("readwrite", store => store.delete(key));

/** Until the page that writes under this key is left, nobody else drops what it keeps. Gives what ends that. */
export function holdDraft(key: string): () => void {
  const held = holdName(key, {});
  return () => void held.then(leave => leave?.());
}

/** Other pages have kept them, which may still be open with these words unsaved, or have kept more since. */
export async function dropLeftDrafts(drafts: KeptDraft[]): Promise<void> {
  for (const { key, keptAt } of drafts) {
    const leave = await holdName(key);
    const now = leave && (await request<KeptDraft | undefined>("readonly", store => store.get(key)));
    if (now?.keptAt === keptAt) await dropDraft(key);
    leave?.();
  }
}
