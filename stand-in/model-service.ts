import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { setTimeout as pause } from "node:timers/promises";
import type { ModelConnection } from "../contract/library";
import { MESHY_BASE_URL } from "../contract/model-address";
import { valueAt } from "../desktop/service-call";
import { formFor } from "./asked-forms";
import { figure, picture, remark, sound, story } from "./model-answers";

/**
 * A model service on this machine, for tests and for trying the application without a provider.
 * It speaks the OpenAI-compatible, Anthropic and Gemini forms, paints, speaks, transcribes and makes figures.
 */
export interface ModelService {
  /** Base address for a connection of any protocol. */
  url: string;
  /** As a reader would have made it in the settings. */
  connection: ModelConnection;
  /** Oldest first; none where they aren't kept. */
  requests: ServiceRequest[];
  /** What it answers from now on. Without an answer it goes by itself, as it does at first. */
  reply(answer?: Answer | ((request: ServiceRequest) => Answer | undefined | Promise<Answer | undefined>)): void;
  /** Leads the fixed address of the figure service here. */
  fetch: typeof fetch;
  close(): Promise<void>;
}

export interface ServiceRequest {
  kind: Kind;
  path: string;
  headers: IncomingHttpHeaders;
  /** Empty when none was sent. */
  key: string;
  /** The JSON, or the fields of a form. */
  body: Record<string, unknown>;
  /** What the user said last, or what is to be painted, spoken or modelled. */
  prompt: string;
  /** The caller hung up before the answer was complete. */
  isDropped: boolean;
}

export type Answer =
  /** The model's text, in the form that the request asks for. Pieces are sent as they come. */
  | string
  | AsyncIterable<string>
  /** The same, ended by the limit for output. */
  | { cut: string }
  /** The same, after thoughts that aren't part of it. */
  | { text: string; thoughts?: string; isCut?: boolean }
  /** A refusal such as 401, 429 or 500. */
  | { status: number }
  | { fault: Fault }
  /** Sent as it is; the pieces one by one. */
  | { type: string; body: Body; status?: number };

type Body = Iterable<string | Uint8Array> | AsyncIterable<string | Uint8Array>;

/**
 * cut: the connection breaks halfway, in the middle of a character.
 * hang: halfway nothing more comes.
 * endless: the answer never ends.
 * redirect: to another path of this service.
 * page: a web page in place of JSON or a stream.
 */
type Fault = "cut" | "hang" | "endless" | "redirect" | "page";

type Kind = "text" | "image" | "speech" | "transcription" | "figure" | "other";

const kinds: [path: RegExp, kind: Kind][] = [
  [/\/(chat\/completions|messages|models\/[^/]+:\w+)$/, "text"],
  [/\/images\/generations$/, "image"],
  [/\/audio\/speech$/, "speech"],
  [/\/audio\/transcriptions$/, "transcription"],
  [/\/text-to-3d(\/|$)/, "figure"],
];

export async function startModelService({ paceMs = 0, keepsRequests = true } = {}): Promise<ModelService> {
  const requests: ServiceRequest[] = [];
  /** Figure job to the number of times that its state was asked. */
  const jobs = new Map<string, number>();
  let reply: Parameters<ModelService["reply"]>[0];

  async function serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const request = await readRequest(incoming);
    if (keepsRequests) requests.push(request);
    outgoing.on("close", () => (request.isDropped = !outgoing.writableFinished));
    const answer = typeof reply === "function" ? await reply(request) : reply;
    const { status = 200, type, headers, body } = replyTo(request, answer, jobs, paceMs);
    outgoing.writeHead(status, { "content-type": type, ...headers });
    await pipeline(Readable.from(body), outgoing);
  }

  const server = createServer((incoming, outgoing) => {
    // A caller that hangs up, or a connection cut on purpose, ends the pipeline early.
    serve(incoming, outgoing).catch(() => outgoing.destroy());
  });
  // On a busy machine a caller would send its next request just when the connection is being closed.
  Object.assign(server, { keepAliveTimeout: 0, requestTimeout: 0 });
  await new Promise<void>((listening, failed) => {
    server.once("error", failed).listen(0, "127.0.0.1", listening);
  });
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  return {
    url: `${origin}/v1`,
    connection: { id: "pen", name: "替身", baseUrl: `${origin}/v1`, model: "stand-in" },
    requests,
    reply: answer => (reply = answer),
    fetch: (address, init) => fetch(String(address).replace(MESHY_BASE_URL, origin), init),
    close: () =>
      new Promise(closed => {
        server.close(() => closed());
        server.closeAllConnections();
      }),
  };
}

async function readRequest(incoming: IncomingMessage): Promise<ServiceRequest> {
  const { headers, url: path = "" } = incoming;
  const bytes = await buffer(incoming);
  const type = headers["content-type"] ?? "";
  const body = type.startsWith("multipart/")
    ? Object.fromEntries(await new Response(bytes, { headers: { "content-type": type } }).formData())
    : JSON.parse(bytes.toString() || "{}");
  const key = headers["x-api-key"] ?? headers["x-goog-api-key"] ?? headers.authorization?.replace("Bearer ", "");
  const kind = kinds.find(([pattern]) => pattern.test(path.replace(/\?.*/, "")))?.[1] ?? "other";
  return { kind, path, headers, key: String(key ?? ""), body, prompt: promptIn(body), isDropped: false };
}

function promptIn(body: Record<string, unknown>): string {
  const messages = body.messages ?? body.contents;
  if (!Array.isArray(messages)) return String(body.input ?? body.prompt ?? "");
  const last = messages.findLast(message => valueAt(message, "role") === "user");
  const content = valueAt(last, "content") ?? valueAt(last, "parts");
  return Array.isArray(content) ? content.map(part => valueAt(part, "text") ?? "").join("") : String(content ?? "");
}

function ownWords({ body, prompt }: ServiceRequest): string {
  const instructions = String(valueAt(body, "messages", 0, "content"));
  // Who plays a character is told how long they may speak.
  const isBrief = /每次不超过.{1,4}字/.test(instructions);
  return formFor(instructions, prompt) ?? (isBrief ? remark(prompt) : story(prompt));
}

interface Reply {
  status?: number;
  type: string;
  headers?: Record<string, string>;
  body: Body;
}

function replyTo(
  request: ServiceRequest,
  answer: Answer | undefined,
  jobs: Map<string, number>,
  paceMs: number,
): Reply {
  if (answer === undefined) return usualReply(request, inPieces(ownWords(request), paceMs), jobs);
  if (typeof answer === "string") return usualReply(request, inPieces(answer, paceMs), jobs);
  if ("cut" in answer) return replyTo(request, { text: answer.cut, isCut: true }, jobs, paceMs);
  if ("text" in answer) {
    const reply = usualReply(request, inPieces(answer.text, paceMs), jobs, answer.thoughts);
    return answer.isCut ? { ...reply, body: limited(reply.body) } : reply;
  }
  if ("type" in answer) return answer;
  // Real services repeat the key in such texts, so nobody may show them.
  if ("status" in answer) return { ...json({ error: { message: `Refused: ${request.key}` } }), status: answer.status };
  if (!("fault" in answer)) return usualReply(request, answer, jobs);
  const { fault } = answer;
  if (fault === "redirect") return { status: 307, type: "text/plain", headers: { location: "/elsewhere" }, body: [] };
  if (fault === "page") return { type: "text/html", body: "<!doctype html><title>Welcome</title>" };
  const whole = usualReply(request, inPieces(story(request.prompt), 0), jobs);
  return { ...whole, body: broken(whole.body, fault) };
}

function usualReply(
  request: ServiceRequest,
  text: AsyncIterable<string>,
  jobs: Map<string, number>,
  thoughts = "",
): Reply {
  const { kind, path, body, prompt } = request;
  if (kind === "text") {
    const form = path.includes("/messages") ? anthropic : path.includes(":") ? gemini : openAi;
    if (body.stream || path.includes(":stream"))
      return { type: "text/event-stream", body: form.stream(text, request, thoughts) };
    return { type: "application/json", body: whole(text, form, thoughts) };
  }
  if (kind === "image") return json({ data: [{ b64_json: picture(prompt).toString("base64") }] });
  if (kind === "speech") return { type: "audio/wav", body: [sound(prompt)] };
  if (kind === "transcription") return json({ text: "我想沿着河边再走一段。" });
  if (kind === "figure") return figureJob(path, jobs);
  if (path.endsWith("/models")) return json({ data: modelNames.map(id => ({ id, object: "model" })) });
  if (path === FIGURE_FILE) return { type: "model/gltf-binary", body: [figure()] };
  return { ...json({ error: { message: "No such path" } }), status: 404 };
}

const json = (value: unknown): Reply => ({ type: "application/json", body: [JSON.stringify(value)] });

/** It doesn't matter which of them is asked. */
const modelNames = ["stand-in", "stand-in-mini", "stand-in-image", "stand-in-tts", "stand-in-embedding"];

const FIGURE_FILE = "/figure.glb";

/** A job waits, works and is done, one step each time somebody asks. */
function figureJob(path: string, jobs: Map<string, number>): Reply {
  const id = path.split("/text-to-3d/")[1];
  if (!id) {
    const result = crypto.randomUUID();
    jobs.set(result, 0);
    return json({ result });
  }
  const asked = jobs.get(id);
  if (asked === undefined) return { ...json({ message: "No such job" }), status: 404 };
  jobs.set(id, asked + 1);
  if (asked === 0) return json({ id, status: "PENDING", progress: 0, model_urls: {} });
  if (asked === 1) return json({ id, status: "IN_PROGRESS", progress: 50, model_urls: {} });
  return json({ id, status: "SUCCEEDED", progress: 100, model_urls: { glb: MESHY_BASE_URL + FIGURE_FILE } });
}

async function* inPieces(text: string, paceMs: number): AsyncGenerator<string> {
  for (const [piece] of text.matchAll(/.{1,3}/gsu)) {
    yield piece;
    if (paceMs > 0) await pause(paceMs);
  }
}

async function* whole(text: AsyncIterable<string>, form: Form, thoughts: string): AsyncGenerator<string> {
  let content = "";
  for await (const piece of text) content += piece;
  yield JSON.stringify(form.whole(content, thoughts));
}

const limitReasons = new Map([
  ['"stop"', '"length"'],
  ['"end_turn"', '"max_tokens"'],
  ['"STOP"', '"MAX_TOKENS"'],
]);

async function* limited(body: Body): AsyncGenerator<string> {
  for await (const piece of body)
    yield String(piece).replace(/"(stop|end_turn|STOP)"/, reason => limitReasons.get(reason) ?? reason);
}

async function* broken(body: Body, fault: "cut" | "hang" | "endless"): AsyncGenerator<Uint8Array> {
  const pieces: Buffer[] = [];
  for await (const piece of body) pieces.push(Buffer.from(piece));
  if (fault === "endless") {
    const middle = pieces.length >> 1;
    yield* pieces.slice(0, middle);
    for (;;) {
      yield* pieces.slice(middle, middle + 1);
      await pause(1);
    }
  }
  const bytes = Buffer.concat(pieces);
  const half = bytes.length >> 1;
  const character = bytes.findIndex((byte, at) => at >= half && byte >= 0xe0);
  yield bytes.subarray(0, Math.max(half, character) + 1);
  // What was sent must arrive before the connection breaks.
  await pause(fault === "cut" ? 20 : 3_600_000);
  throw new Error("Cut on purpose");
}

/** How a protocol writes the model's text. */
interface Form {
  whole(text: string, thoughts: string): unknown;
  stream(text: AsyncIterable<string>, request: ServiceRequest, thoughts: string): AsyncGenerator<string>;
}

const event = (data: unknown, name?: string): string =>
  `${name ? `event: ${name}\n` : ""}data: ${JSON.stringify(data)}\n\n`;

/** Tokens of everything that was asked, roughly. */
const INPUT_TOKENS = 120;

const openAi: Form = {
  whole: (content, reasoning_content) => ({
    choices: [{ index: 0, message: { role: "assistant", reasoning_content, content }, finish_reason: "stop" }],
    usage: { prompt_tokens: INPUT_TOKENS, completion_tokens: content.length },
  }),
  async *stream(text, { body }, reasoning_content) {
    const frame = (delta: unknown, finish_reason: string | null = null) =>
      event({ choices: [{ index: 0, delta, finish_reason }], usage: null });
    let output = 0;
    yield frame({ role: "assistant" });
    if (reasoning_content) yield frame({ reasoning_content, content: null });
    for await (const content of text) {
      output += content.length;
      yield frame({ content });
    }
    yield frame({}, "stop");
    if (valueAt(body, "stream_options", "include_usage"))
      yield event({ choices: [], usage: { prompt_tokens: INPUT_TOKENS, completion_tokens: output } });
    yield "data: [DONE]\n\n";
  },
};

const anthropic: Form = {
  whole: (text, thinking) => ({
    type: "message",
    role: "assistant",
    content: [...(thinking ? [{ type: "thinking", thinking }] : []), { type: "text", text }],
    stop_reason: "end_turn",
    usage: { input_tokens: INPUT_TOKENS, output_tokens: text.length },
  }),
  async *stream(text, _request, thinking) {
    const frame = (type: string, rest: object) => event({ type, ...rest }, type);
    let output = 0;
    yield frame("message_start", { message: { content: [], usage: { input_tokens: INPUT_TOKENS, output_tokens: 1 } } });
    if (thinking) yield frame("content_block_delta", { index: 0, delta: { type: "thinking_delta", thinking } });
    yield frame("content_block_start", { index: 0, content_block: { type: "text", text: "" } });
    for await (const piece of text) {
      output += piece.length;
      yield frame("content_block_delta", { index: 0, delta: { type: "text_delta", text: piece } });
    }
    yield frame("content_block_stop", { index: 0 });
    yield frame("message_delta", { delta: { stop_reason: "end_turn" }, usage: { output_tokens: output } });
    yield frame("message_stop", {});
  },
};

const thoughtParts = (text: string) => (text ? [{ text, thought: true }] : []);

const gemini: Form = {
  whole: (text, thoughts) => ({
    candidates: [{ content: { role: "model", parts: [...thoughtParts(thoughts), { text }] }, finishReason: "STOP" }],
    usageMetadata: { promptTokenCount: INPUT_TOKENS, candidatesTokenCount: text.length },
  }),
  async *stream(text, _request, thoughts) {
    let output = 0;
    if (thoughts) yield event({ candidates: [{ content: { role: "model", parts: thoughtParts(thoughts) } }] });
    for await (const piece of text) {
      output += piece.length;
      yield event({ candidates: [{ content: { role: "model", parts: [{ text: piece }] } }] });
    }
    yield event({
      candidates: [{ content: { role: "model", parts: [] }, finishReason: "STOP" }],
      usageMetadata: { promptTokenCount: INPUT_TOKENS, candidatesTokenCount: output },
    });
  },
};
