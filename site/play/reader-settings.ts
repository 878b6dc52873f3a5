import { useEffect, useMemo, useSyncExternalStore } from "react";
import {
  type ReaderChange,
  type ReaderPatch,
  type ReaderSettings,
  readReaderSettings,
} from "../../contract/reader-settings";

/** What the play page hands to everything that shows or changes these settings. */
export interface ReaderPreferences {
  value: ReaderSettings;
  /** Why the last reading or saving failed, or an empty text. */
  error: string;
  /** Shows at once, and is kept for every window of the book. */
  change(fields: ReaderChange): void;
  /** Settles when what was changed has been kept, and fails when it couldn't be. */
  whenKept(): Promise<void>;
}

/** The settings of a book, by the id in the address of its play page. The play page calls this once and hands it on. */
export function useSettings(book: string): ReaderPreferences {
  const store = useMemo(() => createStore(book), [book]);
  const { value, error } = useSyncExternalStore(store.subscribe, store.read);
  useEffect(() => {
    void store.load();
    addEventListener("focus", store.load);
    addEventListener("pagehide", store.sendAll);
    return () => {
      removeEventListener("focus", store.load);
      removeEventListener("pagehide", store.sendAll);
    };
  }, [store]);
  return { value, error, change: store.change, whenKept: store.whenKept };
}

export function createStore(book: string) {
  const address = `/__reader-settings/${encodeURIComponent(book)}`;
  const client = crypto.randomUUID();
  const listeners = new Set<() => void>();
  const waiting: ReaderChange[] = [];
  let shown = { value: readReaderSettings({}), error: "" };
  let changes = 0;
  let sent = 0;
  let sending: Promise<void> | null = null;

  function show(next: Partial<typeof shown>): void {
    shown = { ...shown, ...next };
    for (const listener of listeners) listener();
  }

  async function load(): Promise<void> {
    if (sending) return;
    const before = changes;
    try {
      const value = await ask();
      if (changes === before) show({ value, error: "" });
    } catch {
      show({ error: "本作品的阅读设置读取失败。" });
    }
  }

  function change(fields: ReaderChange): void {
    show({ value: changed(shown.value, fields), error: "" });
    changes++;
    const last = waiting.at(-1);
    // A slider moves many times while one request is under way.
    if (last && !isAboutCommand(last) && !isAboutCommand(fields)) Object.assign(last, fields);
    else waiting.push({ ...fields });
    sending ??= send();
  }

  async function send(): Promise<void> {
    for (let next = waiting.shift(); next; next = waiting.shift())
      try {
        const value = await ask(next);
        if (waiting.length === 0) show({ value, error: "" });
      } catch {
        show({ error: "无法保存阅读设置，请重试。" });
      }
    sending = null;
  }

  async function whenKept(): Promise<void> {
    await sending;
    if (shown.error) throw new Error(shown.error);
  }

  async function ask(fields?: ReaderChange): Promise<ReaderSettings> {
    const response = await (fields
      ? fetch(address, {
          method: "PATCH",
          headers: { "content-type": "application/json" },
          body: JSON.stringify({ ...fields, client, order: ++sent } satisfies ReaderPatch),
          // What was changed last is kept also when the window closes now.
          keepalive: true,
        })
      : fetch(address));
    if (!response.ok) throw new Error(`${response.status}`);
    return readReaderSettings(await response.json());
  }

  return {
    read: () => shown,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    load,
    change,
    whenKept,
    /** Without waiting for answers, since the page is going. */
    sendAll() {
      for (const fields of waiting.splice(0)) ask(fields).catch(() => {});
    },
  };
}

const isAboutCommand = (fields: ReaderChange): boolean => !!fields.put || !!fields.remove;

function changed(settings: ReaderSettings, { put, remove, ...fields }: ReaderChange): ReaderSettings {
  const { commands } = settings;
  const place = commands.findIndex(one => one.id === (put?.id ?? remove));
  if (put) return { ...settings, ...fields, commands: place < 0 ? [...commands, put] : commands.with(place, put) };
  return { ...settings, ...fields, commands: remove ? commands.filter(one => one.id !== remove) : commands };
}
