/**
 * What a widget uses as its storage: its document has none of its own. It is sent as text, like what calls it.
 * @param {Record<string, string>} kept
 * @param {(state: Record<string, string>) => void} tell Takes everything whenever something has changed.
 * @param {string} refusal Of what is too long.
 */
// biome-ignore lint/correctness/noUnusedVariables: the document hands it to the script that begins it.
function openStorage(kept, tell, refusal) {
  const store = new Map(Object.entries(kept));
  const changed = () => tell(Object.fromEntries(store));
  const storage = {
    get length() {
      return store.size;
    },
    key: (/** @type {number} */ index) => [...store.keys()][index] ?? null,
    getItem: (/** @type {unknown} */ key) => store.get(String(key)) ?? null,
    setItem(/** @type {unknown} */ key, /** @type {unknown} */ value) {
      const [name, text] = [String(key), String(value)];
      if (name.length > 200 || text.length > 32_768) throw new Error(refusal);
      store.set(name, text);
      changed();
    },
    removeItem(/** @type {unknown} */ key) {
      store.delete(String(key));
      changed();
    },
    clear() {
      store.clear();
      changed();
    },
  };
  for (const name of ["localStorage", "sessionStorage"]) Object.defineProperty(window, name, { value: storage });
  return storage;
}
