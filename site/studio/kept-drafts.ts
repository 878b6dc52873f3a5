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
  /** Two windows on one work keep a draft each, so that none takes the other's away. */
  key: string;
  /** Milliseconds. */
  keptAt: number;
  /** Older ones, which were on offer before these words were written. They go with the next save. */
  passedOver?: Seen[];
}

/** A draft as it was on offer. Its page may have kept more since. */
interface Seen extends Pick<KeptDraft, "key" | "keptAt"> {
  /** Its words have come back, and stand among the newer ones. */
  isBack?: boolean;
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

/** The newest one of a work. */
export async function readDraft(userId: string, workId: string): Promise<KeptDraft | undefined> {
  const drafts = await request<KeptDraft[]>("readonly", store => store.getAll(keysOf(userId, workId)));
  return drafts?.sort((a, b) => b.keptAt - a.keptAt)[0];
}

/** The same draft as its page has kept it by now. There is none once its words are saved. */
export const readAgain = async ({ key }: Seen): Promise<KeptDraft | null> =>
  (await request<KeptDraft>("readonly", store => store.get(key))) ?? null;

/** These drafts, and all that were passed over for them: each once, or there would be twice as many after every visit. */
export function withOlder(drafts: (KeptDraft & Seen)[]): Seen[] {
  const seen = drafts.flatMap(({ key, keptAt, isBack, passedOver = [] }) => [{ key, keptAt, isBack }, ...passedOver]);
  return [...new Map(seen.map(one => [one.key, one])).values()];
}

export function keepDraft(key: string, words: Words, passedOver: Seen[]): Promise<unknown> {
  const draft: KeptDraft = { words, key, keptAt: Date.now(), passedOver };
  return request("readwrite", store => store.put(draft, key));
}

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
export async function dropLeftDrafts(drafts: Seen[]): Promise<void> {
  for (const draft of drafts) {
    const leave = await holdName(draft.key);
    if (leave && (await readAgain(draft))?.keptAt === draft.keptAt) await dropDraft(draft.key);
    leave?.();
  }
}
