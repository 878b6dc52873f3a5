import type { Envelope, StreamEvent } from "../../contract/guest";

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
  const response = await fetch(`/api${path}${query}`, {
    method,
    ...(body === undefined ? {} : { headers: { "content-type": "application/json" }, body: JSON.stringify(body) }),
  });
  const answer = (await response.json()) as Envelope;
  if (answer.code !== 0 || !("data" in answer))
    throw new RequestFailure("msg" in answer ? answer.msg : "请求失败", answer.code);
  return answer.data as Answer;
}

/** Hands over each event as it arrives, and settles when the stream has ended. */
export async function streamPost<Event extends StreamEvent>(
  path: string,
  body: unknown,
  onEvent: (event: Event) => void,
  signal?: AbortSignal,
): Promise<void> {
  const response = await fetch(`/api${path}`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
    signal,
  });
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
