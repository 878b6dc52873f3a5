import type { StudioApp, StudioConfig } from "../../contract/studio";

/** What an author has written and not saved. The window's storage keeps it when the window closes. */
export interface KeptDraft {
  app: StudioApp;
  config: StudioConfig;
  /** What the service had when it was written. */
  base?: KeptDraft;
}

const STORE = "drafts";

let opened: Promise<IDBDatabase> | undefined;

const keyOf = (userId: string, workId: string): string =>
  `ltxy-studio-draft-v1:${encodeURIComponent(userId)}:${encodeURIComponent(workId)}`;

export const readDraft = (userId: string, workId: string): Promise<KeptDraft | undefined> =>
  request("readonly", store => store.get(keyOf(userId, workId)));

export const keepDraft = (userId: string, workId: string, draft: KeptDraft): Promise<unknown> =>
  request("readwrite", store => store.put(draft, keyOf(userId, workId)));

export const dropDraft = (userId: string, workId: string): Promise<unknown> =>
  request("readwrite", store => store.delete(keyOf(userId, workId)));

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
