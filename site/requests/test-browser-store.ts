type Asked = (store: object) => { result: unknown };

/** Stands for the module `browser-store` in tests without a browser, and answers at once from these records. */
export const storeIn = (records: () => Map<string, unknown>) => ({
  browserStore: () => async (_mode: string, ask: Asked) =>
    ask({
      get: (key: string) => ({ result: records().get(key) }),
      getAllKeys: () => ({ result: [...records().keys()] }),
      put: (value: unknown, key: string) => ({ result: records().set(key, value) }),
      delete: (key: string) => ({ result: records().delete(key) }),
    }).result,
});
