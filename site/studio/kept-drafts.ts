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
  /** Older ones, which were on offer and left alone while these words were written. */
  passedOver?: Pick<KeptDraft, "key" | "keptAt">[];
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

/** What was left alone while these words were written, if it is still as it was then. */
export async function readPassedOver({ passedOver = [] }: KeptDraft): Promise<KeptDraft | null> {
  const [last] = passedOver;
  const draft = last && (await request<KeptDraft>("readonly", store => store.get(last.key)));
  return draft && draft.keptAt === last.keptAt ? draft : null;
}

export function keepDraft(key: string, words: Words, offer: KeptDraft | null): Promise<unknown> {
  const passedOver = offer ? [{ key: offer.key, keptAt: offer.keptAt }, ...(offer.passedOver ?? [])] : [];
  const draft: KeptDraft = { words, key, keptAt: Date.now(), passedOver };
  return request("readwrite", store => store.put(draft, key));
}

export const dropDraft = (key: string): Promise<unknown> => request("readwrite", store => store.delete(key));

/** Until the page that writes under this key is left, nobody else drops what it keeps. Gives what ends that. */
export function holdDraft(key: string): () => void {
  const held = holdName(key, {});
  return () => void held.then(leave => leave?.());
}

/**
 * Another page has kept it, which may still be open with these words unsaved. The older ones go too, or they would be
 * offered next, when newer words are saved.
 */
export async function dropLeftDraft(offer: KeptDraft): Promise<void> {
  for (const { key, keptAt } of [offer, ...(offer.passedOver ?? [])]) {
    const leave = await holdName(key);
    if (leave) await dropSeen(key, keptAt);
    leave?.();
  }
}

/** What its page has kept since then was never on offer. */
async function dropSeen(key: string, keptAt: number): Promise<void> {
  const draft = await request<KeptDraft>("readonly", store => store.get(key));
  if (draft?.keptAt === keptAt) await dropDraft(key);
}
