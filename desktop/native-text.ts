import type { Cut, ModelParams, ModelResult } from "../contract/bridge";
import type { Protocol } from "../contract/library";
import { UNWANTED } from "./refusals";
import {
  cutBy,
  openReply,
  type ReplyBody,
  readFrame,
  readJson,
  streamedLines,
  TOO_LONG,
  valueAt,
} from "./service-call";

export interface TextRequest {
  /** Normalised. */
  base: string;
  /** Empty when the service needs none. */
  key: string;
  model: string;
  messages: unknown[];
  stream: boolean;
  /** Within their ranges. */
  params: ModelParams;
}

export interface RequestTarget {
  url: string;
  headers: Record<string, string>;
  body: Record<string, unknown>;
}

interface Turn {
  role: "user" | "assistant";
  content: string;
}

const MAX_TEXT_LENGTH = 2_000_000;
const MAX_EVENT_LINES = 1000;

interface Interface {
  write(request: TextRequest, system: string[], turns: Turn[]): RequestTarget;
  /** Takes in one piece of a reply. */
  accept(frame: unknown, reading: Reading): void;
}

/** Every text interface but Chat Completions: Anthropic Messages and Gemini generateContent. */
const interfaces = new Map<string, Interface>(
  Object.entries({
    anthropic: { write: anthropicRequest, accept: acceptAnthropic },
    gemini: { write: geminiRequest, accept: acceptGemini },
  } satisfies Record<Exclude<Protocol, "openai">, Interface>),
);

function interfaceOf(protocol: string): Interface {
  const found = interfaces.get(protocol);
  if (!found) throw new Error("无法识别这个文本连接的协议。");
  return found;
}

/** Writes a text run in the form that the protocol wants. */
export function requestFor(protocol: string, request: TextRequest): RequestTarget {
  const { system, turns } = splitMessages(request.messages);
  return interfaceOf(protocol).write(request, system, turns);
}

/** Reads the reply, streamed or whole; `onChunk` gets every piece of its text. */
export async function consumeNative(
  reply: Response,
  protocol: string,
  onChunk: (delta: string) => void,
): Promise<ModelResult> {
  const reading: Reading = { content: "", ended: false, input: null, output: null, onChunk };
  const { accept } = interfaceOf(protocol);
  const acceptFrame = (frame: unknown) => {
    if (valueAt(frame, "error") || valueAt(frame, "type") === "error") throw new Error("供应商未能完成本次回复。");
    accept(frame, reading);
  };

  const answer = await openReply(reply);
  if (answer.isStream)
    await readEvents(answer, acceptFrame).catch(failure => {
      // What breaks behind the end of a text takes nothing away from it.
      if (!reading.ended || !reading.content.trim()) throw failure;
    });
  else {
    // The frames of a stream may come as one list.
    for (const frame of [await readJson(answer)].flat()) acceptFrame(frame);
    reading.ended = true;
  }

  const { content, ended, cut, input, output } = reading;
  if (!content.trim() && cut === "filter") throw new Error(UNWANTED);
  if (!content.trim() || !ended) throw new Error("模型回复中断或没有正文，已保留原输入。");
  const isCounted = input !== null || output !== null;
  return { content, cut, usage: isCounted ? { prompt_tokens: input, completion_tokens: output } : null };
}

function splitMessages(messages: unknown[]): { system: string[]; turns: Turn[] } {
  const system: string[] = [];
  const turns: Turn[] = [];
  for (const message of messages) {
    const role = valueAt(message, "role");
    const content = valueAt(message, "content");
    if (typeof content !== "string") throw new Error(WRONG_MESSAGE);
    if (role === "system" || role === "developer") system.push(content);
    else if (role !== "user" && role !== "assistant") throw new Error(WRONG_MESSAGE);
    else if (content.trim()) turns.push({ role, content });
  }
  if (turns.length === 0) throw new Error("请提供至少一条对话消息。");
  // Both interfaces want the user to speak first.
  if (turns[0]?.role === "assistant") turns.unshift({ role: "user", content: "以下是此前的对话。" });
  return { system, turns };
}

const WRONG_MESSAGE = "此连接需要文字格式的消息。";

function anthropicRequest({ base, key, model, stream, params }: TextRequest, system: string[], turns: Turn[]) {
  return {
    url: `${versioned(base, "/v1").replace(/\/messages$/, "")}/messages`,
    headers: {
      "Content-Type": "application/json",
      "anthropic-version": "2023-06-01",
      ...(key && { "x-api-key": key }),
    },
    body: {
      model,
      messages: turns,
      max_tokens: params.max_tokens ?? 4096,
      stream,
      ...(system.length > 0 && { system: system.join("\n\n") }),
    },
  };
}

function geminiRequest({ base, key, model, stream, params }: TextRequest, system: string[], turns: Turn[]) {
  const name = model.replace(/^models\//, "");
  if (!/^[\w-][\w.-]*$/.test(name)) throw new Error("请填写 Gemini API 的模型标识。");
  const generationConfig = {
    ...(params.temperature !== undefined && { temperature: params.temperature }),
    ...(params.top_p !== undefined && { topP: params.top_p }),
    ...(params.max_tokens !== undefined && { maxOutputTokens: params.max_tokens }),
  };
  const method = stream ? "streamGenerateContent?alt=sse" : "generateContent";
  return {
    url: `${versioned(base, "/v1beta").replace(/\/models$/, "")}/models/${name}:${method}`,
    headers: { "Content-Type": "application/json", ...(key && { "x-goog-api-key": key }) },
    body: {
      contents: turns.map(({ role, content }) => ({
        role: role === "assistant" ? "model" : "user",
        parts: [{ text: content }],
      })),
      ...(system.length > 0 && { systemInstruction: { parts: system.map(text => ({ text })) } }),
      ...(Object.keys(generationConfig).length > 0 && { generationConfig }),
    },
  };
}

/** An address with a path of its own, a gateway's for one, is used as it stands. */
const versioned = (base: string, version: string): string => (new URL(base).pathname === "/" ? base + version : base);

/** What has been read of a reply so far. */
interface Reading {
  content: string;
  ended: boolean;
  cut?: Cut;
  /** Tokens; null until the service reports them. */
  input: number | null;
  output: number | null;
  onChunk: (delta: string) => void;
}

async function readEvents(reply: ReplyBody, accept: (frame: unknown) => void): Promise<void> {
  let data: string[] = [];
  const endEvent = () => {
    const frame = data.join("\n");
    // Proxies keep a quiet stream awake with events that hold nothing.
    if (frame.trim()) accept(readFrame(frame));
    data = [];
  };
  for await (const lines of streamedLines(reply)) {
    for (const received of lines) {
      const line = received.replace(/\r$/, "");
      if (!line) endEvent();
      else if (line.startsWith("data:")) data.push(line.slice(5).trimStart());
    }
    if (data.length > MAX_EVENT_LINES) throw new Error("模型流数据异常。");
  }
  endEvent();
}

function acceptAnthropic(frame: unknown, reading: Reading): void {
  const usage = valueAt(frame, "usage") ?? valueAt(frame, "message", "usage");
  const input = valueAt(usage, "input_tokens") ?? null;
  const output = valueAt(usage, "output_tokens") ?? null;
  if (input !== null)
    reading.input = sum(
      input,
      valueAt(usage, "cache_read_input_tokens"),
      valueAt(usage, "cache_creation_input_tokens"),
    );
  if (output !== null) reading.output = sum(output);

  reading.cut ??= cutBy(valueAt(frame, "stop_reason") ?? valueAt(frame, "delta", "stop_reason"));

  const type = valueAt(frame, "type");
  if (type === "content_block_start" && valueAt(frame, "content_block", "type") === "text")
    append(reading, valueAt(frame, "content_block", "text"));
  if (type === "content_block_delta" && valueAt(frame, "delta", "type") === "text_delta")
    append(reading, valueAt(frame, "delta", "text"));
  if (type === "message_stop") reading.ended = true;

  const content = valueAt(frame, "content");
  if (!Array.isArray(content)) return;
  for (const part of content) if (valueAt(part, "type") === "text") append(reading, valueAt(part, "text"));
  reading.ended = true;
}

function acceptGemini(frame: unknown, reading: Reading): void {
  const candidate = valueAt(frame, "candidates", 0);
  const finish = valueAt(candidate, "finishReason") || "FINISH_REASON_UNSPECIFIED";
  const isComplete = finish === "STOP" || finish === "MAX_TOKENS";
  const isRefused = !isComplete && finish !== "FINISH_REASON_UNSPECIFIED";
  if (isRefused || valueAt(frame, "promptFeedback", "blockReason"))
    throw new Error(`Gemini 未返回完整的可用正文。${reading.content ? "" : UNWANTED}`);

  const parts = valueAt(candidate, "content", "parts");
  if (Array.isArray(parts))
    for (const part of parts) if (!valueAt(part, "thought")) append(reading, valueAt(part, "text"));
  if (isComplete) reading.ended = true;
  reading.cut ??= cutBy(finish);

  const input = valueAt(frame, "usageMetadata", "promptTokenCount") ?? null;
  const output = valueAt(frame, "usageMetadata", "candidatesTokenCount") ?? null;
  if (input !== null) reading.input = sum(input);
  if (output !== null) reading.output = sum(output, valueAt(frame, "usageMetadata", "thoughtsTokenCount"));
}

function append(reading: Reading, piece: unknown): void {
  if (typeof piece !== "string" || !piece) return;
  if (reading.content.length + piece.length > MAX_TEXT_LENGTH) throw new Error(TOO_LONG);
  reading.content += piece;
  reading.onChunk(piece);
}

const sum = (...counts: unknown[]): number => counts.reduce<number>((total, count) => total + (Number(count) || 0), 0);
