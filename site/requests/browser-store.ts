/**
 * Records that the browser keeps for a page, in a database of their own. The page works on when the browser keeps nothing:
 * an answer is then undefined.
 */
export function browserStore(database: string, name: string) {
  let opened: Promise<IDBDatabase> | undefined;

  /** Settles when everything that `ask` wants is stored, with the answer to what it gives back. */
  return async function request<Answer>(
    mode: IDBTransactionMode,
    ask: (store: IDBObjectStore) => IDBRequest<Answer>,
  ): Promise<Answer | undefined> {
    try {
      opened ??= open(database, name);
      const transaction = (await opened).transaction(name, mode);
      const asked = ask(transaction.objectStore(name));
      // The window may be closing. A large answer would come after the end of a transaction that was ended by hand.
      if (mode === "readwrite") transaction.commit();
      await new Promise((done, fail) => {
        transaction.oncomplete = done;
        transaction.onabort = () => fail(transaction.error);
      });
      return asked.result;
    } catch (error) {
      console.error(error);
      // The browser may have closed it, such as when somebody has emptied its storage.
      opened = undefined;
      return undefined;
    }
  };
}

function open(database: string, name: string): Promise<IDBDatabase> {
  const opening = indexedDB.open(database, 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore(name);
  return new Promise((done, fail) => {
    opening.onsuccess = () => done(opening.result);
    opening.onerror = () => fail(opening.error);
  });
}
