import type { Protocol } from "../contract/library";
import { isRecords, textOf } from "../contract/loose-values";
import { valueAt } from "../desktop/service-call";
import type { Answer, ServiceRequest } from "../stand-in/model-service";

/** What sets a maker's models apart from those that take every request and just write. */
export interface Maker {
  protocol?: Protocol;
  /** What it has against a request, in its own words. */
  refuse?(body: Record<string, unknown>): unknown;
  /** Refuses with this code; "stream" when it finds out after it has begun to answer. */
  status?: number | "stream";
  /** Characters that its model can read and write together. */
  window?: number;
  /** How it says that a request is longer. */
  tooLong?: string;
  /** Its models think first: beside the answer, in it, or in it without a beginning. */
  thinks?: "beside" | "within" | "open";
}

const THOUGHTS = "玩家想做什么？先看清场景，再决定谁来开口。".repeat(60);

const speakers = (body: Record<string, unknown>): unknown[] =>
  isRecords(body.messages) ? body.messages.map(({ role }) => role) : [];
const goByTurns = (roles: unknown[]) => roles.every((role, at) => role === (at % 2 ? "assistant" : "user"));
const wantsTurns = (body: Record<string, unknown>) => {
  const roles = speakers(body);
  return (
    !goByTurns(roles[0] === "system" ? roles.slice(1) : roles) &&
    "Conversation roles must alternate user/assistant/user/assistant/..."
  );
};
const wantsNoSystem = (body: Record<string, unknown>) =>
  speakers(body).includes("system") ? "System role not supported" : wantsTurns(body);
const wantsStream = ({ stream }: Record<string, unknown>) =>
  !stream && "parameter.enable_thinking must be set to false for non-streaming calls";
const takesAtMost = (most: number, sentence: string) => (body: Record<string, unknown>) =>
  Number(body.max_tokens) > most && sentence;

/** By the names that people know them by, as their services are documented to answer. */
export const makers: Record<string, Maker> = {
  "gpt-4o": { window: 8192, tooLong: "This model's maximum context length is 8192 tokens." },
  "gpt-5, without a right to streams": {
    refuse: ({ max_tokens, temperature, stream }) =>
      (max_tokens && "Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens' instead.") ||
      (temperature !== undefined && "Unsupported value: 'temperature' does not support 0.8 with this model.") ||
      (stream === true && "Your organization must be verified to stream this model."),
    thinks: "beside",
  },
  DeepSeek: {
    refuse: takesAtMost(8192, "Invalid max_tokens value, the valid range of max_tokens is [1, 8192]"),
    thinks: "beside",
  },
  Qwen: { refuse: wantsStream, thinks: "beside", window: 8192, tooLong: "Range of input length should be [1, 8192]" },
  GLM: { thinks: "beside", window: 8192, tooLong: '{"code":"1261","message":"Prompt 超长"}' },
  Kimi: {
    refuse: ({ temperature }) => temperature !== undefined && "invalid temperature: only 1 is allowed for this model",
    window: 8192,
    tooLong: "Invalid request: Your request exceeded model token limit: 8192",
    thinks: "beside",
  },
  Claude: {
    protocol: "anthropic",
    refuse: takesAtMost(4096, "max_tokens: 10000 > 4096, which is the maximum allowed number of output tokens"),
  },
  Gemini: { protocol: "gemini", thinks: "beside" },
  "Gemma with llama.cpp": {
    refuse: wantsNoSystem,
    status: 500,
    window: 4096,
    tooLong: "the request exceeds the available context size, try increasing it",
  },
  "Mistral with vLLM": {
    refuse: wantsTurns,
    window: 4096,
    tooLong: "This model's maximum context length is 4096 tokens. However, you requested 5000 tokens",
  },
  "Mistral with LM Studio": {
    refuse: wantsTurns,
    status: "stream",
    window: 4096,
    tooLong: "The model is loaded with context length of only 4096 tokens, which is not enough.",
  },
  "DeepSeek-R1 with vLLM": { thinks: "open" },
  "Qwen3 with Ollama": { thinks: "within" },
};

/** The stand-in service answers as this maker's would, with what `write` gives for a request. */
export const playMaker =
  (
    { refuse, status = 400, window = Number.POSITIVE_INFINITY, tooLong = "", thinks }: Maker,
    write: (request: ServiceRequest) => string,
  ) =>
  (request: ServiceRequest): Answer => {
    const { body } = request;
    const written =
      valueAt(body, "generationConfig", "maxOutputTokens") ?? body.max_tokens ?? body.max_completion_tokens;
    const read = isRecords(body.messages)
      ? body.messages.reduce((sum, { content }) => sum + textOf(content).length, 0)
      : 0;
    const reason = refuse?.(body) || (read + Number(written ?? 0) > window && tooLong);
    if (reason) {
      const refusal = JSON.stringify({ error: { message: `${reason} ${request.key}` } });
      if (status !== "stream") return { status, type: "application/json", body: [refusal] };
      return { type: "text/event-stream", body: [`event: error\ndata: ${refusal}\n\n`] };
    }
    // Thoughts count, wherever they are sent.
    const room = Math.min(Number(written ?? Number.POSITIVE_INFINITY), window - read);
    const [thoughts, text] = [thinks ? THOUGHTS : "", write(request)];
    const isCut = thoughts.length + text.length > room;
    const rest = text.slice(0, Math.max(0, room - thoughts.length));
    if (thinks === "within")
      return { text: `<think>${thoughts.slice(0, room)}${rest && `</think>\n\n${rest}`}`, isCut };
    if (thinks === "open") return { text: `${thoughts.slice(0, room)}${rest && `</think>\n\n${rest}`}`, isCut };
    return { thoughts: thoughts.slice(0, room), text: rest, isCut };
  };
