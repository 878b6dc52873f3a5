import type { StudioApp, StudioConfig } from "../../contract/studio";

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

const STORE = "drafts";

let opened: Promise<IDBDatabase> | undefined;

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

/** The editor works on without a storage that refuses; there is then nothing to restore. */
async function request<Answer>(
  mode: IDBTransactionMode,
  ask: (store: IDBObjectStore) => IDBRequest<Answer>,
): Promise<Answer | undefined> {
  try {
    opened ??= open();
    const transaction = (await opened).transaction(STORE, mode);
    const asked = ask(transaction.objectStore(STORE));
    // The window may be closing.
    transaction.commit();
    return await settled(asked);
  } catch (error) {
    console.error(error);
    return undefined;
  }
}

function open(): Promise<IDBDatabase> {
  const opening = indexedDB.open("ltxy-studio", 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore(STORE);
  return settled(opening);
}

const settled = <Answer>(asked: IDBRequest<Answer>): Promise<Answer> =>
  new Promise((resolve, reject) => {
    asked.onsuccess = () => resolve(asked.result);
    asked.onerror = () => reject(asked.error);
  });
