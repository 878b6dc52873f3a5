import type { Envelope, StreamEvent } from "../../contract/guest";
import { isRecord } from "../../contract/loose-values";
import { readSiteToken } from "./site-token";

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

/** The sentence to show for a request that failed. What the service says stands as it is. */
export function describeRequestError(error: unknown): string {
  const { name, message } = error instanceof Error ? error : { name: "", message: "" };
  if (name === "AbortError") return "已取消";
  if (name === "TimeoutError" || message === "请求超时。") return "等待回复超时，请先刷新确认记录，再重试原请求。";
  if (error instanceof RequestFailure && message) return message;
  if (name === "TypeError" || /failed to fetch|network/i.test(message))
    return "网络连接中断，已保留当前对话。请恢复连接后重试。";
  return message || "暂时无法完成，请稍后重试。";
}

type Params = Record<string, string | number | boolean>;

/** The local service, as pages ask it. The caller names the form of the answer, which `contract/` describes. */
export const siteApi = {
  get: <Answer>(path: string, params?: Params) => apiRequest<Answer>(path, { params }),
  post: <Answer>(path: string, body?: unknown) => apiRequest<Answer>(path, { method: "POST", body }),
  put: <Answer>(path: string, body?: unknown) => apiRequest<Answer>(path, { method: "PUT", body }),
  del: <Answer>(path: string, body?: unknown) => apiRequest<Answer>(path, { method: "DELETE", body }),
};

async function apiRequest<Answer>(
  path: string,
  { method = "GET", params, body }: { method?: string; params?: Params; body?: unknown },
): Promise<Answer> {
  const query = params
    ? `?${new URLSearchParams(Object.entries(params).map(([key, value]) => [key, String(value)]))}`
    : "";
  const response = await fetch(`/api${path}${query}`, { method, ...contentOf(method, body) });
  const answer = (await response.json()) as Envelope;
  if (answer.code !== 0 || !("data" in answer))
    throw new RequestFailure("msg" in answer ? answer.msg : "请求失败", answer.code);
  return answer.data as Answer;
}

/** Everything that is posted has an id, by which the service recognises what it has done before. */
function contentOf(method: string, body: unknown): RequestInit {
  const authorization = `Bearer ${readSiteToken()}`;
  if (body === undefined) return { headers: { authorization } };
  const content =
    method === "POST" && isRecord(body) && !body.request_id ? { ...body, request_id: crypto.randomUUID() } : body;
  return { headers: { authorization, "content-type": "application/json" }, body: JSON.stringify(content) };
}

/** Hands over each event as it arrives, and settles when the stream has ended. */
export async function streamPost<Event extends StreamEvent>(
  path: string,
  body: unknown,
  onEvent: (event: Event) => void,
  signal?: AbortSignal,
): Promise<void> {
  const response = await fetch(`/api${path}`, { method: "POST", ...contentOf("POST", body), signal });
  if (!response.ok || !response.body) {
    const answer = (await response.json().catch(() => null)) as Envelope | null;
    throw new RequestFailure((answer && "msg" in answer && answer.msg) || "请求失败", response.status);
  }
  const decoder = new TextDecoder();
  const reader = response.body.getReader();
  let waiting = "";
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
    waiting += decoder.decode(piece.value, { stream: true });
    const blocks = waiting.split("\n\n");
    waiting = blocks.pop() ?? "";
    for (const block of blocks) readBlock(block, onEvent);
  }
}

function readBlock<Event>(block: string, onEvent: (event: Event) => void): void {
  const line = block.split("\n").find(one => one.startsWith("data:"));
  if (!line) return;
  try {
    onEvent(JSON.parse(line.slice("data:".length)) as Event);
  } catch (error) {
    // One event that can't be read or shown doesn't cost the rest of the reply.
    console.error(error);
  }
}
