import type { MediaWish } from "../contract/bridge";
import type { ChatRequest } from "../contract/chat";
import type { StreamEvent } from "../contract/guest";
import type { Library } from "../contract/library";
import { smallBook } from "../story/fixtures";
import type { GuestPage } from "./service-request";
import { testService } from "./test-service";

/** A window of the small book's play page. */
export function playWindow({ session = { bookId: "harbour" }, ...library }: Partial<Library> & Options = {}) {
  const service = testService({ books: [smallBook()], ...library }, async call => {
    window.calls.push(call);
    call.signal?.throwIfAborted();
    const text = await window.answer(call);
    call.signal?.throwIfAborted();
    const half = Math.ceil(text.length / 2);
    if (call.stream !== false) for (const piece of [text.slice(0, half), text.slice(half)]) call.onChunk?.(piece);
    return text;
  });
  const { db, ctx, failSaves, saves, ask } = service;
  ctx.api.generateMessageMedia = async wish => ({ type: "image/png", dataUrl: await window.paint(wish) });

  const window = {
    db,
    session,
    failSaves,
    saves,
    /** What the models were asked. */
    calls: [] as ChatRequest[],
    /** How a model answers; the text reaches the caller in two pieces. */
    answer: (_call: ChatRequest): string | Promise<string> => "雾散了。",
    paint: async (_wish: MediaWish): Promise<string> => "data:image/png;base64,AAAA",
    connect: () =>
      db.settings.connections.push({ id: "local", name: "本机", model: "tide", baseUrl: "http://tide/v1" }),
    get: <Answer>(path: string, query: Record<string, string> = {}) =>
      ask<Answer>(`GET ${path}?${new URLSearchParams(query)}`, {}, { session }),
    post: <Answer>(path: string, body: unknown = {}) => ask<Answer>(`POST ${path}`, body, { session }),
    put: (path: string) => ask(`PUT ${path}`, {}, { session }),
    /** The events of a turn. */
    async play(body: object, signal?: AbortSignal): Promise<StreamEvent[]> {
      const events: StreamEvent[] = [];
      await ask("POST /apps/chat-messages", body, { session, signal, events });
      return events;
    },
  };
  return window;
}

interface Options {
  session?: GuestPage;
}
