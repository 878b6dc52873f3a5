import type { Chat } from "../contract/chat";
import type { StreamEvent } from "../contract/guest";
import type { Draft, Library } from "../contract/library";
import { validate } from "../contract/library-check";
import { createWrites } from "../library/writes";
import { smallLibrary } from "../story/fixtures";
import { dispatch } from "./replica-router";
import type { GuestPage, ServiceContext } from "./service-request";

interface TestService {
  ctx: ServiceContext;
  db: Library;
  /** How often the library was saved. */
  saves(): number;
  /** Makes every save fail until it is called again without a message. */
  failSaves(message?: string): void;
  /** Does something else while the next save is under way. */
  duringSave(task: () => void): void;
  opened: Draft[];
  /** Asks as a guest page does; a streamed answer's steps stand in `events`. */
  ask<Answer = Record<string, unknown>>(
    line: string,
    body?: unknown,
    options?: { session?: GuestPage; signal?: AbortSignal; events?: StreamEvent[] },
  ): Promise<Answer>;
}

/** The local service over a library in memory, which is checked at every save as the host checks it. */
export function testService(changes: Partial<Library> = {}, chat: Chat = async () => ""): TestService {
  const db = smallLibrary({ settings: { routes: {} }, ...changes });
  let failure: string | undefined;
  let meanwhile = () => {};
  let count = 0;
  const save = async () => {
    await Promise.resolve();
    meanwhile();
    meanwhile = () => {};
    if (failure) throw new Error(failure);
    validate(db);
    count++;
  };
  const opened: Draft[] = [];
  const ctx: ServiceContext = {
    db,
    save,
    writes: createWrites(db, save),
    toast: () => {},
    openChapterEditor: draft => void opened.push(draft),
    api: { chat, generateMessageMedia: async () => ({ type: "", dataUrl: "" }), saveText: async () => null },
  };
  return {
    ctx,
    db,
    opened,
    saves: () => count,
    failSaves(message) {
      failure = message;
    },
    duringSave(task) {
      meanwhile = task;
    },
    async ask<Answer>(
      line: string,
      body: unknown = {},
      { session = {}, signal = new AbortController().signal, events = [] as StreamEvent[] } = {},
    ) {
      const [method = "", address = ""] = line.split(" ");
      const { pathname, searchParams } = new URL(address, "http://service");
      const request = {
        method,
        path: decodeURIComponent(pathname),
        query: Object.fromEntries(searchParams),
        body,
        signal,
        onEvent: (event: StreamEvent) => void events.push(event),
      };
      return (await dispatch(ctx, request, session)) as Answer;
    },
  };
}
