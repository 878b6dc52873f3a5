import type { Envelope, StreamEvent } from "../../contract/guest";
import { keptBeside } from "../../contract/kept-beside";
import { isRecord } from "../../contract/loose-values";
import { failureText } from "../../kit/failures";
import { pageReader, readSiteToken } from "./site-token";

/** Why the service refused: its sentence, and the number by which callers tell refusals apart. */
export class RequestFailure extends Error {
  constructor(
    message: string,
    readonly code: number,
  ) {
    super(message);
    this.name = "RequestFailure";
  }
}

/** Somebody has changed meanwhile what the request was about. */
export const isOutdated = (error: unknown): boolean => error instanceof RequestFailure && error.code === 409;

/** The connection broke before the answer was there. Nobody knows whether the service has done what was asked. */
export class LostAnswer extends Error {
  constructor(path: string, cause: unknown) {
    super(aboutTalk.test(path) ? "网络连接中断，已保留当前对话。请恢复连接后重试。" : BROKEN, { cause });
    this.name = "LostAnswer";
  }
}

const BROKEN = "网络连接中断，请恢复连接后重试。";
const aboutTalk = /^\/(?:conversations|messages|apps\/(?:chat-|conversations|branch))/;

/** The sentence to show for a request that failed. What the service says stands as it is. */
export function describeRequestError(error: unknown): string {
  const { name, message } = error instanceof Error ? error : { name: "", message: "" };
  if (name === "AbortError") return "已取消";
  if (name === "TimeoutError" || message === "请求超时。") return "等待回复超时，请先刷新确认记录，再重试原请求。";
  // Files and parts of the page are fetched without this client, and each browser has its own words for it.
  if (name === "TypeError" && /fetch|network|load failed|module|input stream/i.test(message)) return BROKEN;
  if (message.startsWith("Unable to preload CSS")) return BROKEN;
  return failureText(error, "暂时无法完成，请稍后重试。");
}

type Params = Record<string, string | number | boolean>;

/** The service, as pages ask it. The caller names the form of the answer, which `contract/` describes. */
export const siteApi = {
  get: <Answer>(path: string, params?: Params) => apiRequest<Answer>(path, { params }),
  /** What stands in a list that the service keeps. */
  list: async <Item>(path: string, params?: Params): Promise<Item[]> =>
    (await apiRequest<{ items?: Item[] }>(path, { params })).items ?? [],
  post: <Answer>(path: string, body?: unknown, signal?: AbortSignal) =>
    isRecord(body) && !body.request_id
      ? postOnce<Answer>(path, body, signal)
      : apiRequest<Answer>(path, { method: "POST", body, signal }),
  put: <Answer>(path: string, body?: unknown) => apiRequest<Answer>(path, { method: "PUT", body }),
  del: <Answer>(path: string, body?: unknown) => apiRequest<Answer>(path, { method: "DELETE", body }),
};

/** Ids of what somebody has posted that hasn't been answered, by path and body. */
const unansweredOf = keptBeside((_reader: object) => new Map<string, string>());

/** The service recognises by its id what it has done before. Posted again after a lost answer, a request keeps its own. */
async function postOnce<Answer>(path: string, body: object, signal?: AbortSignal): Promise<Answer> {
  const unanswered = unansweredOf(pageReader());
  const request = `${path} ${JSON.stringify(body)}`;
  const request_id = unanswered.get(request) ?? crypto.randomUUID();
  unanswered.set(request, request_id);
  try {
    const answer = await apiRequest<Answer>(path, { method: "POST", body: { ...body, request_id }, signal });
    // Whoever has gone on since means it anew when they post the same once more.
    for (const earlier of unanswered.keys()) if (earlier.startsWith(`${path} `)) unanswered.delete(earlier);
    return answer;
  } catch (error) {
    if (error instanceof LostAnswer) unanswered.set(request, request_id);
    else unanswered.delete(request);
    throw error;
  }
}

/** Characters that a page can still send while it ends: browsers take no more than 64 KB of that at a time. */
const MOST_AT_THE_END = 20_000;

interface RequestParts {
  method?: string;
  params?: Params;
  body?: unknown;
  signal?: AbortSignal;
  /** It goes out also when its page ends, unless it is too long for that. */
  keepalive?: boolean;
  /** In place of the page's own. Such a request asks who somebody is, and says nothing about the page's session. */
  token?: string;
}

export async function apiRequest<Answer>(
  path: string,
  { method = "GET", params, body, signal, keepalive, token }: RequestParts = {},
): Promise<Answer> {
  const query = params
    ? `?${new URLSearchParams(Object.entries(params).map(([key, value]) => [key, String(value)]))}`
    : "";
  const own = readSiteToken();
  const answer = await reach(path, async () => {
    const content = contentOf(method, body, token ?? own);
    const goesOn = keepalive && String(content.body).length < MOST_AT_THE_END;
    const response = await fetch(`/api${path}${query}`, { method, ...content, signal, keepalive: goesOn });
    return (await response.json()) as Envelope;
  });
  if (answer.code === 401 && token === undefined) tellRefusal(method, own);
  if (answer.code !== 0 || !("data" in answer))
    throw new RequestFailure("msg" in answer ? answer.msg : "请求失败", answer.code);
  if (method === "POST" && mayCost.test(path)) tellSpent();
  return answer.data as Answer;
}

/** Everything that is posted has an id, by which the service recognises what it has done before. */
function contentOf(method: string, body: unknown, token: string): RequestInit {
  const authorization = `Bearer ${token}`;
  if (body === undefined || body instanceof FormData) return { headers: { authorization }, body };
  const content =
    method === "POST" && isRecord(body) && !body.request_id ? { ...body, request_id: crypto.randomUUID() } : body;
  return { headers: { authorization, "content-type": "application/json" }, body: JSON.stringify(content) };
}

export interface Refusal {
  /** The token with which the request was sent. */
  token: string;
  /** The reader has done something; otherwise the page only looked. */
  isAction: boolean;
}

const refusalListeners = new Set<(refusal: Refusal) => void>();

/** Calls back when the service answers that one must sign in. */
export function onRefusal(listener: (refusal: Refusal) => void): () => void {
  refusalListeners.add(listener);
  return () => void refusalListeners.delete(listener);
}

function tellRefusal(method: string, token: string): void {
  for (const listener of refusalListeners) listener({ token, isAction: method !== "GET" });
}

/** What changes a reader's points besides a reply, which says itself what it has cost. */
const mayCost =
  /^\/(?:admin\/users\/points|tts|messages\/(?:edit|[^/]+\/(?:characters|illustrate|narrate))|conversations\/novel|studio\/ai-\w+|ip\/generation\/jobs(?:\/[^/]+\/cancel)?)$/;

const spendingListeners = new Set<() => void>();

/** Calls back when something may have cost the reader points, or has given them back. */
export function onSpent(listener: () => void): () => void {
  spendingListeners.add(listener);
  return () => void spendingListeners.delete(listener);
}

export function tellSpent(): void {
  for (const listener of spendingListeners) listener();
}

/** Whatever breaks on the way is a lost answer, except that the page itself has given up. */
async function reach<Result>(path: string, ask: () => Promise<Result>): Promise<Result> {
  try {
    return await ask();
  } catch (error) {
    if (error instanceof DOMException) throw error;
    throw new LostAnswer(path, error);
  }
}

/** Hands over each event as it arrives, and settles when the stream has ended. */
export async function streamPost<Event extends StreamEvent>(
  path: string,
  body: unknown,
  onEvent: (event: Event) => void,
  signal?: AbortSignal,
): Promise<void> {
  const token = readSiteToken();
  const response = await reach(path, () =>
    fetch(`/api${path}`, { method: "POST", ...contentOf("POST", body, token), signal }),
  );
  if (!response.ok || !response.body) {
    const answer = (await response.json().catch(() => null)) as Envelope | null;
    if (response.status === 401) tellRefusal("POST", token);
    throw new RequestFailure((answer && "msg" in answer && answer.msg) || "请求失败", response.status);
  }
  const decoder = new TextDecoder();
  const reader = response.body.getReader();
  let waiting = "";
  const read = () => reach(path, () => reader.read());
  for (let piece = await read(); !piece.done; piece = await read()) {
    waiting += decoder.decode(piece.value, { stream: true });
    const blocks = waiting.split("\n\n");
    waiting = blocks.pop() ?? "";
    for (const block of blocks) readBlock(block, onEvent);
  }
}

/** Hands over the event of one block of a stream, if it holds one. */
export function readBlock<Event>(block: string, onEvent: (event: Event) => void): void {
  const line = block.split("\n").find(one => one.startsWith("data:"));
  if (!line) return;
  try {
    const event = JSON.parse(line.slice("data:".length)) as Event;
    onEvent(event);
    if (isRecord(event) && isRecord(event.data) && Number(event.data.total_cost) > 0) tellSpent();
  } catch (error) {
    // One event that can't be read or shown doesn't cost the rest of the reply.
    console.error(error);
  }
}
