import { randomUUID } from "node:crypto";
import { PassThrough } from "node:stream";
import type { ReplicaRequest } from "../../contract/bridge";
import { isStreamed, type StreamEvent } from "../../contract/guest";
import { fieldsOf } from "../../contract/loose-values";
import type { SchemeReply } from "../platform/types";
import { failure, success } from "./envelope";

/** Who asks: a guest window, or all windows of the studio, for as long as one of them is open. */
export interface Guest {
  id: string;
  sessionInfo: ReplicaRequest["sessionInfo"];
  /** Names of the stored pictures and sounds that it has been given. */
  media: Set<string>;
}

/** Carries the requests of guest pages to the main window's page, which answers them from the library. */
export interface Relay {
  /** Settles with what the page gets. The signal is aborted when the page stops reading. */
  dispatch(guest: Guest, req: ReplicaRequest["req"], signal: AbortSignal): Promise<SchemeReply>;
  /** Takes an answer of the main window's page, or a step of one. */
  complete(reply: unknown): void;
  /** The guest is gone: gives up what it has asked, and tells the main window's page. */
  abandon(guest: Guest): void;
  /** The main window's page is gone and can't answer any more. New requests wait for the next one. */
  suspend(): void;
  /** The next page listens. */
  resume(): void;
}

interface Pending {
  guest: Guest;
  timer: NodeJS.Timeout;
  event?(event: unknown): void;
  succeed(data: unknown): void;
  fail(status: number, text: string): void;
}

const WAITING_TIME_MS = 15 * 60 * 1000;
/** The status of a reply that nobody waits for any more. */
const GIVEN_UP = 499;

export function createRelay(tell: (channel: string, payload: unknown) => void): Relay {
  const pending = new Map<string, Pending>();
  /** Requests for a page that doesn't listen yet; null while it does. */
  let waiting: ReplicaRequest[] | null = null;

  function take(id: string): Pending | undefined {
    const request = pending.get(id);
    clearTimeout(request?.timer);
    pending.delete(id);
    return request;
  }

  function giveUp(id: string, text: string): void {
    const request = take(id);
    if (!request) return;
    tell("replica:cancel", id);
    request.fail(GIVEN_UP, text);
  }

  function giveUpAll(text: string, guest?: Guest): void {
    for (const [id, request] of [...pending]) if (!guest || request.guest === guest) giveUp(id, text);
    waiting &&= waiting.filter(({ id }) => pending.has(id));
  }

  return {
    dispatch(guest, req, signal) {
      const id = randomUUID();
      const timer = setTimeout(() => giveUp(id, "请求超时。"), WAITING_TIME_MS);
      // A page may stop what it has asked, or its window may close while others of the same guest stay.
      signal.addEventListener("abort", () => giveUp(id, "请求已取消。"));
      const answer = new Promise<SchemeReply>(answered => {
        if (!isStreamed(req.method, req.path)) {
          pending.set(id, {
            guest,
            timer,
            succeed: data => answered(success(data)),
            fail: (status, text) => answered(failure(status, text)),
          });
          return;
        }
        const stream = openStream();
        pending.set(id, { guest, timer, ...stream });
        answered(stream.reply);
      });
      const request: ReplicaRequest = { id, windowId: guest.id, sessionInfo: guest.sessionInfo, req };
      if (waiting) waiting.push(request);
      else tell("replica:request", request);
      return answer;
    },
    complete(reply) {
      const { id, event, data, error, status, media } = fieldsOf(reply);
      const request = typeof id === "string" ? pending.get(id) : undefined;
      if (typeof id !== "string" || !request) return;
      if (Array.isArray(media)) for (const name of media) if (typeof name === "string") request.guest.media.add(name);
      if (event !== undefined) return request.event?.(event);
      take(id);
      if (error === undefined) request.succeed(data);
      else request.fail(isFailureStatus(status) ? status : 400, String(error));
    },
    abandon(guest) {
      giveUpAll("作品窗口已关闭。", guest);
      tell("replica:closed", guest.id);
    },
    suspend() {
      giveUpAll("主窗口正在重新载入，请稍后再试。");
      waiting ??= [];
    },
    resume() {
      const requests = waiting ?? [];
      waiting = null;
      for (const request of requests) if (pending.has(request.id)) tell("replica:request", request);
    },
  };
}

const isFailureStatus = (status: unknown): status is number =>
  Number.isInteger(status) && (status as number) >= 400 && (status as number) <= 599;

/** An answer that is written piece by piece: one line for each event, and an empty one behind it. */
function openStream() {
  const body = new PassThrough();
  const write = (event: unknown) => void body.write(`data: ${JSON.stringify(event)}\n\n`);
  const reply: SchemeReply = {
    headers: { "Content-Type": "text/event-stream; charset=utf-8", "Cache-Control": "no-store" },
    body,
  };
  return {
    reply,
    event: write,
    succeed: () => void body.end(),
    fail(_status: number, text: string) {
      write({ event: "error", data: { message: text, error: text, msg: text } } satisfies StreamEvent);
      body.end();
    },
  };
}
