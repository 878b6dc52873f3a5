import type { StudioApp, StudioConfig } from "../../contract/studio";
import { browserStore } from "../requests/browser-store";
import { heldNames, holdName, onceFree } from "../requests/hold-name";

/** Parts of a work: what somebody has written in it, or what stood there before. */
export interface Words {
  app: Partial<StudioApp>;
  config: Partial<StudioConfig>;
}

export const isNothing = ({ app, config }: Words): boolean => Object.keys({ ...app, ...config }).length === 0;

/**
 * What an author has written and not saved. The studio's storage keeps it when a window closes, and the next one offers it.
 * From then on nobody writes in it: it goes when its words are in the work, or when the author declines it.
 */
export interface KeptDraft {
  words: Words;
  /** What stood in the same fields before. Older drafts don't say. */
  base?: Words;
  /** Two windows on one work keep a draft each, so that none takes the other's away. */
  key: string;
  /** Milliseconds. */
  keptAt: number;
  /** Key of the draft to which these words gave way. As long as that is neither saved nor declined, they wait. */
  behind?: string;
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

export const readDrafts = async (userId: string, workId: string): Promise<KeptDraft[]> =>
  (await request<KeptDraft[]>("readonly", store => store.getAll(keysOf(userId, workId)))) ?? [];

/** All of a work whose pages are gone, the newest first. What is still being written is in no danger. */
export async function readLeftDrafts(userId: string, workId: string): Promise<KeptDraft[]> {
  const open = await heldNames();
  const drafts = await readDrafts(userId, workId);
  const isLeft = ({ key, behind }: KeptDraft) => !open.includes(key) && !drafts.some(one => one.key === behind);
  return drafts.filter(isLeft).sort((a, b) => b.keptAt - a.keptAt);
}

/** Keeps all of these or, when the storage is full, leaves everything as it was. One without words is dropped. */
export const keepDrafts = (...drafts: KeptDraft[]): Promise<unknown> =>
  request("readwrite", store => {
    const asked = drafts.map(one => (isNothing(one.words) ? store.delete(one.key) : store.put(one, one.key)));
    return asked[0] as IDBRequest<unknown>;
  });

export const dropDraft = (key: string): Promise<unknown> => request("readwrite", store => store.delete(key));

/** When the work is gone. */
export const dropAllDrafts = (userId: string, workId: string): Promise<unknown> =>
  request("readwrite", store => store.delete(keysOf(userId, workId)));

/** Until the page that writes under this key is left, nobody else is offered what it keeps. Gives what ends that. */
export function holdDraft(key: string): () => void {
  const held = holdName(key, {});
  return () => void held.then(leave => leave?.());
}

/** Looks again when another page of the work is gone. One that was closed a moment ago may still be there. */
export async function onceOthersLeave(userId: string, workId: string, look: () => unknown): Promise<void> {
  for (const name of await heldNames()) if (name.startsWith(keyOf(userId, workId))) void onceFree(name).then(look);
}
