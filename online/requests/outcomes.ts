import { PassThrough } from "node:stream";
import type { StreamEvent } from "../../contract/guest";
import type { Operation } from "../../contract/online";
import { failure, success } from "../../desktop/guest/envelope";
import type { SchemeReply } from "../../desktop/platform/types";

/**
 * What a request has led to. It doesn't end with the connection on which it came: the same request, sent again, listens
 * to the same outcome from its beginning.
 */
export interface Outcome {
  isDone: boolean;
  /** Only a success is given again; anything else is tried anew. */
  hasFailed: boolean;
  /** Settles with the whole answer, or with the head of a stream when its first event is there. */
  head: Promise<SchemeReply>;
  isStream: boolean;
  /** The events of a stream so far. */
  text: string;
  followers: Set<PassThrough>;
  /** Connections on which somebody waits for it. */
  waiting: Set<AbortSignal>;
  /** Aborted when the last of them has gone. */
  left: AbortController;
}

interface Refusal {
  status: number;
  text: string;
}

interface Work {
  onEvent(event: StreamEvent): void;
  left: AbortSignal;
}

const streamHeaders = {
  "Content-Type": "text/event-stream; charset=utf-8",
  "Cache-Control": "no-store",
  "X-Content-Type-Options": "nosniff",
};

/** Starts the work of a request. */
export function run(work: (parts: Work) => unknown, refusalOf: (error: unknown) => Refusal): Outcome {
  const left = new AbortController();
  let answer: (head: SchemeReply) => void = () => {};
  const outcome: Outcome = {
    isDone: false,
    hasFailed: false,
    head: new Promise(resolve => {
      answer = resolve;
    }),
    isStream: false,
    text: "",
    followers: new Set(),
    waiting: new Set(),
    left,
  };
  const onEvent = (event: StreamEvent) => {
    outcome.isStream = true;
    outcome.hasFailed ||= isFailedEnd(event);
    const text = `data: ${JSON.stringify(event)}\n\n`;
    outcome.text += text;
    for (const follower of outcome.followers) follower.write(text);
    answer({ status: 200, headers: streamHeaders });
  };
  const finish = (reply: SchemeReply) => {
    outcome.isDone = true;
    for (const follower of outcome.followers) follower.end();
    outcome.followers.clear();
    answer(reply);
  };
  void Promise.resolve({ onEvent, left: left.signal })
    .then(work)
    // What can't be written out is a refusal too, and no end of the service.
    .then(success)
    .then(finish, (error: unknown) => {
      const { status, text } = refusalOf(error);
      outcome.hasFailed = true;
      if (outcome.isStream) onEvent({ event: "error", data: { msg: text } });
      finish(failure(status, text));
    });
  return outcome;
}

const isFailedEnd = ({ event, data }: StreamEvent): boolean =>
  event === "message_end" && (data as { finish_reason?: unknown }).finish_reason === "error";

/** The answer for one connection. The signal is aborted when that ends. */
export async function replyWith(outcome: Outcome, signal: AbortSignal): Promise<SchemeReply> {
  const leave = () => {
    outcome.waiting.delete(signal);
    if (outcome.waiting.size === 0 && !outcome.isDone) outcome.left.abort();
  };
  outcome.waiting.add(signal);
  if (signal.aborted) leave();
  else signal.addEventListener("abort", leave, { once: true });
  const head = await outcome.head;
  if (!outcome.isStream) return head;
  const body = new PassThrough();
  body.write(outcome.text);
  if (outcome.isDone) body.end();
  else if (!signal.aborted) {
    outcome.followers.add(body);
    signal.addEventListener("abort", () => outcome.followers.delete(body), { once: true });
  }
  return { ...head, body };
}

// what was done is remembered for a while

interface Kept {
  /** "METHOD /path". */
  line: string;
  at: number;
  outcome: Outcome;
}

/** By user and request, oldest first. */
export type Outcomes = Map<string, Kept>;

const KEPT_MS = 15 * 60 * 1000;

const keyOf = (userId: string, requestId: string): string => JSON.stringify([userId, requestId]);

/** What the same request has led to before, or is leading to. */
export function findOutcome(outcomes: Outcomes, userId: string, requestId: string, line: string): Outcome | undefined {
  const now = Date.now();
  for (const [key, { at, outcome }] of outcomes) {
    if (now - at < KEPT_MS) break;
    if (outcome.isDone) outcomes.delete(key);
  }
  const kept = outcomes.get(keyOf(userId, requestId));
  return kept?.line === line && !kept.outcome.hasFailed ? kept.outcome : undefined;
}

export function keepOutcome(
  outcomes: Outcomes,
  userId: string,
  requestId: string,
  line: string,
  outcome: Outcome,
): void {
  const key = keyOf(userId, requestId);
  outcomes.delete(key);
  outcomes.set(key, { line, at: Date.now(), outcome });
}

/** Only who sent a request may read what came of it. */
export async function findOperation(
  outcomes: Outcomes,
  userId: string,
  requestId: string,
): Promise<Operation | undefined> {
  const outcome = outcomes.get(keyOf(userId, requestId))?.outcome;
  if (!outcome) return undefined;
  if (!outcome.isDone) return { state: "running", status: 0, body: "" };
  const { status = 200, body } = await outcome.head;
  return { state: "completed", status, body: outcome.isStream ? outcome.text : String(body) };
}
