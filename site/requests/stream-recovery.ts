import { LONGEST_REPLY_MS } from "../../contract/chat";
import type { Envelope, StreamEvent } from "../../contract/guest";
import type { Operation } from "../../contract/online";
import { LostAnswer, RequestFailure, readBlock, siteApi, streamPost, tellSpent } from "./site-api";

/** How often the service is asked about a request that it doesn't know of. */
const TRIES = 10;
const PAUSE_MS = 500;
const PAUSE_WHILE_RUNNING_MS = 2000;

/**
 * Like `streamPost`, and goes on when the connection breaks: the service finishes what was asked and keeps its answer under
 * the request's id. Each event is handed over once.
 */
export async function streamWithRecovery<Event extends StreamEvent>(
  path: string,
  body: { request_id: string },
  onEvent: (event: Event) => void,
  signal?: AbortSignal,
): Promise<void> {
  let seen = 0;
  // A reply that the page has turned away from may be written to its end all the same, and cost something.
  signal?.addEventListener("abort", () => void findOutcome(body.request_id).then(tellSpent, () => {}));
  try {
    await streamPost<Event>(
      path,
      body,
      event => {
        seen++;
        onEvent(event);
      },
      signal,
    );
  } catch (error) {
    if (!(error instanceof LostAnswer)) throw error;
    const { status, body: answer } = await findOutcome(body.request_id, signal, seen > 0);
    if (status >= 400) throw new RequestFailure(readRefusal(answer) || "原请求未完成，请刷新记录", status);
    for (const block of answer.split("\n\n")) readBlock<Event>(block, event => seen-- > 0 || onEvent(event));
  }
}

/** What has begun goes on while there is no connection. */
async function findOutcome(request: string, signal?: AbortSignal, hasBegun = false): Promise<Operation> {
  const end = Date.now() + LONGEST_REPLY_MS;
  for (let tries = 0; tries < TRIES; tries++) {
    signal?.throwIfAborted();
    // A machine that has slept meanwhile asks once more.
    const isLast = Date.now() >= end;
    const operation = await askAbout(request, hasBegun ? running : null);
    if (operation?.state === "completed") return operation;
    if (operation?.state === "interrupted" || isLast) break;
    const isRunning = operation?.state === "running";
    if (isRunning) tries = 0;
    await pause(isRunning ? PAUSE_WHILE_RUNNING_MS : PAUSE_MS, signal);
  }
  throw new Error("连接已断开，请刷新会话确认原请求结果后再发送，避免重复操作");
}

/** Settles when the service no longer works on a request whose answer was lost, or nobody wants to know any more. */
export async function whileRunning(request: string, isWanted: () => boolean): Promise<void> {
  const end = Date.now() + LONGEST_REPLY_MS;
  while (isWanted() && Date.now() < end && (await askAbout(request))?.state === "running") await pause(PAUSE_MS);
}

/** Asks again as long as there is no connection and a reply may still be written. */
export async function onceConnected<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  const end = Date.now() + LONGEST_REPLY_MS;
  for (;;) {
    try {
      return await ask();
    } catch (error) {
      if (!(error instanceof LostAnswer) || Date.now() >= end) throw error;
    }
    await pause(PAUSE_MS);
  }
}

const running: Operation = { state: "running", status: 0, body: "" };

const askAbout = (request: string, unreached: Operation | null = null): Promise<Operation | null> =>
  siteApi
    .get<Operation>(`/operations/${encodeURIComponent(request)}`)
    .catch(error => (error instanceof LostAnswer ? unreached : null));

const pause = (ms: number, signal?: AbortSignal): Promise<void> =>
  new Promise(resolve => {
    setTimeout(resolve, ms);
    signal?.addEventListener("abort", () => resolve(), { once: true });
  });

function readRefusal(text: string): string {
  try {
    const answer = JSON.parse(text) as Envelope;
    return "msg" in answer ? answer.msg : "";
  } catch {
    return "";
  }
}
