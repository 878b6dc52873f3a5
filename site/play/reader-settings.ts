import { useEffect, useMemo, useSyncExternalStore } from "react";
import { type ReaderChange, type ReaderSettings, readReaderSettings } from "../../contract/reader-settings";
import { type Host, useHost } from "../requests/host";
import { listen } from "../requests/listen";
import { recall } from "../requests/page-memory";
import { useSession } from "../requests/session";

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
  const host = useHost();
  const { user } = useSession();
  // The application has one reader, and draws before it has asked who it is.
  const reader = host.readerSettings ? undefined : user?.id;
  const store = useMemo(() => bookStore(book, host, reader), [book, host, reader]);
  const { value, error } = useSyncExternalStore(store.subscribe, store.read);
  useEffect(() => {
    void store.load();
    return listen({
      focus: store.load,
      // The other windows keep much more there, some with every letter.
      storage: ({ key }) => key?.startsWith(KEPT) && store.load(),
      pagehide: store.sendAll,
    });
  }, [store]);
  return { value, error, change: store.change, whenKept: store.whenKept };
}

export function bookStore(book: string, { readerSettings }: Host, reader?: string) {
  const keep = readerSettings ?? keepHere(reader);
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

  const ask = async (fields?: ReaderChange): Promise<ReaderSettings> =>
    readReaderSettings(await keep(book, fields && { ...fields, client, order: ++sent }));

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

const KEPT = "ltxy:play:appearance:1:";

/** In an ordinary browser each world has a record in the page's own storage, apart for each reader who signs in there. */
const keepHere =
  (reader?: string): NonNullable<Host["readerSettings"]> =>
  async (book, change) => {
    const key = `${KEPT}${book}${reader ? `:${reader}` : ""}`;
    const settings = readReaderSettings(JSON.parse(recall(key) ?? "{}"));
    if (!change) return settings;
    const next = changed(settings, change);
    localStorage.setItem(key, JSON.stringify(next));
    return next;
  };

const isAboutCommand = (fields: ReaderChange): boolean => !!fields.put || !!fields.remove;

function changed(settings: ReaderSettings, { put, remove, ...fields }: ReaderChange): ReaderSettings {
  const { commands } = settings;
  const place = commands.findIndex(one => one.id === (put?.id ?? remove));
  if (put) return { ...settings, ...fields, commands: place < 0 ? [...commands, put] : commands.with(place, put) };
  return { ...settings, ...fields, commands: remove ? commands.filter(one => one.id !== remove) : commands };
}
