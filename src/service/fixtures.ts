import type { ChatRequest } from "../../contract/chat";
import type { StreamEvent } from "../../contract/guest";
import type { Library, Settings } from "../../contract/library";
import { validate } from "../../contract/library-check";
import { createWrites } from "../library/writes";
import { smallBook } from "../story/fixtures";
import { playRequest } from "./replica-play";
import type { PlayContext } from "./replica-play-saves";
import type { GuestSession } from "./service-request";

/** A window of the small book's play page, with a library in memory that is checked with every save. */
export function playWindow({ session = { bookId: "harbour" }, ...library }: Partial<Library> & Options = {}) {
  const db: Library = {
    books: [smallBook()],
    saves: [],
    bonds: [],
    drafts: [],
    office: {},
    settings: { connections: [], routes: {}, usage: [] } as unknown as Settings,
    ...library,
  };
  const calls: ChatRequest[] = [];
  const window = {
    db,
    session,
    /** What the models were asked. */
    calls,
    /** How a model answers; the text reaches the caller in two pieces. */
    answer: (_call: ChatRequest): string | Promise<string> => "雾散了。",
    paint: async (): Promise<string> => "data:image/png;base64,AAAA",
    /** Set for saves to fail with it. */
    failure: "",
    saves: 0,
    connect: () =>
      db.settings.connections.push({ id: "local", name: "本机", model: "tide", baseUrl: "http://tide/v1" }),
    get: <Answer>(path: string, query: Record<string, string> = {}) => ask<Answer>("GET", path, query, {}),
    post: <Answer>(path: string, body: unknown = {}) => ask<Answer>("POST", path, {}, body),
    /** The events of a turn. */
    async play(body: object, signal = new AbortController().signal): Promise<StreamEvent[]> {
      const events: StreamEvent[] = [];
      await ask("POST", "/apps/chat-messages", {}, body, signal, event => events.push(event));
      return events;
    },
    ask,
  };
  const save = async () => {
    window.saves++;
    await null;
    if (window.failure) throw new Error(window.failure);
    validate(structuredClone(db));
  };
  const ctx = {
    db,
    save,
    writes: createWrites(db, save),
    replicaDraft: id => db.drafts.find(draft => draft.id === id),
    api: {
      async chat(call) {
        calls.push(call);
        call.signal?.throwIfAborted();
        const text = await window.answer(call);
        call.signal?.throwIfAborted();
        const half = Math.ceil(text.length / 2);
        if (call.stream !== false) for (const piece of [text.slice(0, half), text.slice(half)]) call.onChunk?.(piece);
        return text;
      },
      generateMessageMedia: async () => ({ type: "image/png", dataUrl: await window.paint() }),
      saveText: async () => null,
    },
    toast() {},
    openChapterEditor() {},
  } satisfies PlayContext;

  function ask<Answer>(
    method: string,
    path: string,
    query: Record<string, string>,
    body: unknown,
    signal = new AbortController().signal,
    onEvent: (event: StreamEvent) => void = () => {},
  ): Promise<Answer> {
    return playRequest(ctx, { method, path, query, body, signal, onEvent }, session) as Promise<Answer>;
  }
  return window;
}

interface Options {
  session?: GuestSession;
}
