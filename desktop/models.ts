import type { MediaResult, ModelParams, ModelResult, ModelUsage } from "../contract/bridge";
import { INPUT_TOO_LONG, LONGEST_REPLY_MS, ONLY_THOUGHTS, REPLY_LATE } from "../contract/chat";
import { compactJson } from "../contract/compact-json";
import type { ModelConnection, Settings } from "../contract/library";
import { keyId, mediaModelOf, normaliseBaseUrl } from "../contract/model-address";
import { MAX_INPUT_LENGTH, paramNames, withinRange } from "../contract/model-params";
import { registerMesh } from "./bond-mesh";
import type { ChannelRegistry } from "./channels";
import type { MainWindow } from "./main-window";
import { generateMedia, transcribe } from "./message-media";
import { consumeNative, type RequestTarget, requestFor, type TextRequest } from "./native-text";
import type { AppWindow, Credentials, Desktop } from "./platform/types";
import { readReason, refusalText, serviceError, UNWANTED } from "./refusals";
import { plainerRequest } from "./second-try";
import {
  cutBy,
  exchange,
  openReply,
  readFrame,
  readJson,
  send,
  stopped,
  streamedLines,
  TOO_LONG,
  valueAt,
} from "./service-call";

/** What the gateway needs of the library store. */
interface ModelLibrary {
  settings(): Settings | null;
  secret(id: string): string | null;
  /** An empty value deletes the secret. */
  setSecret(id: string, value: string): void;
}

interface ModelParts {
  ipc: ChannelRegistry;
  library: ModelLibrary;
  credentials: Credentials;
  desktop: Pick<Desktop, "askForPath">;
  whenPageGoes: MainWindow["whenPageGoes"];
}

/** The longest that a service may take, in milliseconds. */
const patience = { text: LONGEST_REPLY_MS, media: 300_000, transcription: 90_000 };

const MAX_MESSAGES = 1000;
const MAX_OUTPUT_LENGTH = 2_000_000;
const MAX_KEY_LENGTH = 12_000;
/** Of a recorded voice clip. */
export const MAX_CLIP_BYTES = 3 * 1024 * 1024;

/** The host's one client of model services. Keys stay here; pages only learn whether there is one. */
export function registerModels({ ipc, library, credentials, desktop, whenPageGoes }: ModelParts): void {
  const keyOf = (id: string, baseUrl: string) => getKey(library, credentials, id, baseUrl);
  const gateway = createModelGateway({ settings: library.settings, keyOf });

  ipc.handle("model:key", (_request, input) => storeKey(library, credentials, input));
  ipc.handle("model:run", ({ window }, input) => gateway.run(window, input));
  ipc.handle("model:media", ({ window }, input) => gateway.makeMedia(window, input));
  ipc.handle("model:transcribe", ({ window }, input) => gateway.transcribe(window, input));
  ipc.handle("model:cancel", ({ window }, id) => gateway.cancel(window, id));
  registerMesh(ipc, desktop, keyOf);

  // Nobody would see the replies.
  whenPageGoes(gateway.stop);
}

/** Whoever asks: a page, which can only cancel its own requests. */
export interface ModelCaller extends Pick<AppWindow, "tell"> {
  id: number | string;
}

/** Speaks to model services in every form that they have. Nobody has checked what it gets. */
export interface ModelGateway {
  run(caller: ModelCaller, input: unknown): Promise<ModelResult>;
  makeMedia(caller: ModelCaller, input: unknown): Promise<MediaResult>;
  transcribe(caller: ModelCaller, input: unknown): Promise<string>;
  cancel(caller: ModelCaller, id: unknown): void;
  /** Stops every request. */
  stop(): void;
}

interface GatewayParts {
  /** The connections that requests can name. */
  settings(): Pick<Settings, "connections" | "mediaModels"> | null;
  /** Empty when none is stored: services on this machine need no key. */
  keyOf(connectionId: string, baseUrl: string): Promise<string>;
}

export function createModelGateway(parts: GatewayParts): ModelGateway {
  const gateway: Gateway = { ...parts, running: new Map() };
  return {
    run: (caller, input) => runModel(gateway, caller, input),
    makeMedia: (caller, input) => makeMedia(gateway, caller, input),
    transcribe: (caller, input) => transcribeClip(gateway, caller, input),
    cancel: (caller, id) => cancelCall(gateway, callKey(caller, id)),
    stop() {
      for (const handle of gateway.running.values()) handle.abort(stopped());
      gateway.running.clear();
    },
  };
}

interface Gateway extends GatewayParts {
  /** What stops each request, by its page and call id. One that is cancelled before it comes stands here already. */
  running: Map<string, AbortController>;
}

const callKey = (caller: ModelCaller, id: unknown): string => `${caller.id}:${id}`;

async function runModel(gateway: Gateway, window: ModelCaller, input: unknown): Promise<ModelResult> {
  const connection = findConn(gateway, valueAt(input, "connectionId"));
  const { baseUrl: base, model, protocol = "openai" } = connection;
  const messages = readMessages(valueAt(input, "messages"));
  const stream = valueAt(input, "stream") !== false;
  const id = valueAt(input, "id");
  const onChunk = (delta: string) => window.tell("model:chunk", { id, delta });

  return callService(gateway, window, id, connection, "text", async (key, signal) => {
    const run = { base, key, model, messages, stream };
    const { url, headers, body } =
      protocol === "openai"
        ? openAiRequest({ ...run, params: openAiParams(input) }, connection.streamUsage)
        : requestFor(protocol, { ...run, params: nativeParams(input) });
    /** A refused request costs nothing, so it is sent again in a form that the service takes. */
    const ask = async (body: Record<string, unknown>, triesLeft: number): Promise<ModelResult> => {
      let reason = "";
      const refuse: Refuse = (given, sentence) => {
        reason = given;
        return new Error(refusalText(given, sentence));
      };
      const refusal = async (status: number, reply: Response) => {
        const given = await readReason(reply);
        if (minding.has(status)) reason = given;
        return refusalText(given, serviceError(status));
      };
      try {
        const reply = await send(url, { method: "POST", headers, body: JSON.stringify(body), signal }, refusal);
        return protocol === "openai"
          ? await consume(reply, onChunk, refuse)
          : await consumeNative(reply, protocol, onChunk);
      } catch (failure) {
        const plainer = triesLeft > 0 && reason && plainerRequest(body, reason);
        if (!plainer) throw failure;
        return ask(plainer, triesLeft - 1);
      }
    };
    return ask(body, 2);
  });
}

/** Remembers what a service has against a request, and gives the error with which it fails. */
type Refuse = (reason: string, sentence: string) => Error;
/** Status codes of refusals that say what a service minds about a request. */
const minding = new Set([400, 413, 422, 500]);

async function makeMedia(gateway: Gateway, window: ModelCaller, input: unknown): Promise<MediaResult> {
  const kind = valueAt(input, "kind");
  if (kind !== "image" && kind !== "audio") throw new Error("未知的游玩媒体类型。");
  const binding = mediaModelOf(gateway.settings() ?? {}, kind);
  if (!binding) throw new Error("请在设置 → 模型连接 → 游玩图片与配音中选择连接并填写模型名称。");
  const connection = findConn(gateway, binding.connectionId);
  const { baseUrl: base } = connection;
  return callService(gateway, window, valueAt(input, "id"), connection, "media", (key, signal) =>
    generateMedia({ input, model: binding.model, base, key, signal }),
  );
}

async function transcribeClip(gateway: Gateway, window: ModelCaller, input: unknown): Promise<string> {
  const bytes = valueAt(input, "bytes");
  if (!(bytes instanceof Uint8Array) || bytes.length === 0 || bytes.length > MAX_CLIP_BYTES)
    throw new Error("请录制较短的语音片段。");
  const binding = mediaModelOf(gateway.settings() ?? {}, "transcription");
  if (!binding) throw new Error("请先在模型连接中设置语音转录服务。");
  const connection = findConn(gateway, binding.connectionId);
  const { baseUrl: base } = connection;
  return callService(gateway, window, valueAt(input, "id"), connection, "transcription", (key, signal) =>
    transcribe({ bytes, model: binding.model, base, key, signal }),
  );
}

/** A long request takes longer to arrive than its cancellation, which counts in whatever order the two come. */
function handleOf({ running }: Gateway, caller: string): AbortController {
  const handle = running.get(caller) ?? new AbortController();
  running.set(caller, handle);
  return handle;
}

/** For so long a cancellation waits for its request. */
const LONGEST_WAY_MS = 60_000;

function cancelCall(gateway: Gateway, caller: string): void {
  const handle = handleOf(gateway, caller);
  handle.abort(stopped());
  const forget = () => gateway.running.get(caller) === handle && gateway.running.delete(caller);
  setTimeout(forget, LONGEST_WAY_MS).unref();
}

/** Makes one exchange that its page can cancel. */
async function callService<Result>(
  gateway: Gateway,
  window: ModelCaller,
  id: unknown,
  connection: ModelConnection,
  kind: keyof typeof patience,
  work: (key: string, signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const caller = callKey(window, id);
  const handle = handleOf(gateway, caller);
  try {
    handle.signal.throwIfAborted();
    // The system may ask for the keyring's password, and whoever stops the request needn't answer.
    const stop = new Promise<never>((_done, fail) =>
      handle.signal.addEventListener("abort", () => fail(handle.signal.reason)),
    );
    const key = await Promise.race([gateway.keyOf(connection.id, connection.baseUrl), stop]);
    return await exchange(patience[kind], signal => work(key, signal), handle, late[kind]);
  } finally {
    gateway.running.delete(caller);
  }
}

const TOO_SLOW = "服务没有在时限内完成，请稍后重试，或换一个更快的模型。";
const late: Record<keyof typeof patience, string> = { text: REPLY_LATE, media: TOO_SLOW, transcription: TOO_SLOW };

/** The stored connection, its address normalised. Pages save before they call. */
function findConn({ settings }: Gateway, id: unknown): ModelConnection {
  const connection = settings()?.connections?.find(one => one.id === id);
  if (!connection) throw new Error("请先在设置中连接模型。");
  return {
    ...connection,
    baseUrl: normaliseBaseUrl(connection.baseUrl),
    protocol: connection.protocol || "openai",
  };
}

async function storeKey(library: ModelLibrary, credentials: Credentials, input: unknown): Promise<void> {
  const name = keyId(String(valueAt(input, "id")), String(valueAt(input, "baseUrl")));
  const key = valueAt(input, "key") ?? "";
  if (key === "") return library.setSecret(name, "");
  if (typeof key !== "string" || key.length > MAX_KEY_LENGTH) throw new Error("密钥长度异常。");
  const encrypted = await credentials.encrypt(key);
  library.setSecret(name, encrypted.toString("base64"));
}

async function getKey(library: ModelLibrary, credentials: Credentials, id: string, baseUrl: string): Promise<string> {
  const stored = library.secret(keyId(id, baseUrl));
  return stored ? credentials.decrypt(Buffer.from(stored, "base64")) : "";
}

function readMessages(messages: unknown): unknown[] {
  if (!Array.isArray(messages) || messages.length > MAX_MESSAGES || compactJson(messages).length > MAX_INPUT_LENGTH)
    throw new Error(INPUT_TOO_LONG);
  return messages;
}

function sampling(params: unknown): ModelParams {
  const clamped: ModelParams = {};
  for (const name of paramNames) {
    const value = valueAt(params, name);
    if (typeof value !== "number" || !Number.isFinite(value)) continue;
    clamped[name] = withinRange(name, name === "max_tokens" ? Math.trunc(value) : value);
  }
  return clamped;
}

/** The call's own limit replaces the one among its parameters; zero means none. */
const ownLimit = (input: unknown): unknown => valueAt(input, "maxTokens") || null;

function openAiParams(input: unknown): ModelParams {
  const params = sampling(valueAt(input, "params"));
  const limit = ownLimit(input);
  return limit === null ? params : { ...params, max_tokens: withinRange("max_tokens", Number(limit) || 2048) };
}

function nativeParams(input: unknown): ModelParams {
  const params = sampling(valueAt(input, "params"));
  const limit = ownLimit(input);
  return limit === null ? params : { ...params, max_tokens: sampling({ max_tokens: limit }).max_tokens };
}

function openAiRequest(
  { base, key, model, messages, stream, params }: TextRequest,
  streamUsage: boolean | undefined,
): RequestTarget {
  return {
    url: `${base}/chat/completions`,
    headers: { "Content-Type": "application/json", ...(key && { Authorization: `Bearer ${key}` }) },
    body: {
      ...params,
      model,
      messages: messages.map(message => ({ role: valueAt(message, "role"), content: valueAt(message, "content") })),
      stream,
      ...(stream && streamUsage && { stream_options: { include_usage: true } }),
    },
  };
}

const BROKEN_STREAM = "模型流返回错误，当前回复尚未完成。";

/** Reads an OpenAI-compatible reply, streamed or whole; `onChunk` gets every piece of its text. */
async function consume(reply: Response, onChunk: (delta: string) => void, refuse: Refuse): Promise<ModelResult> {
  const answer = await openReply(reply);
  const { isStream } = answer;
  let content = "";
  let usage: ModelUsage | null = null;
  let finish: unknown;
  let hasThoughts = false;
  let isEnded = !isStream;
  const accept = (frame: unknown) => {
    const choice = valueAt(frame, "choices", 0);
    // Some services send the whole text as the only frame of a stream, or once more at its end.
    const delta = valueAt(choice, "delta", "content") ?? (content ? undefined : valueAt(choice, "message", "content"));
    // Others begin to answer before they find out that they can't.
    const error = valueAt(frame, "error") || valueAt(frame, "base_resp", "status_code");
    if (isStream ? error : !choice) {
      if (content) throw new Error(BROKEN_STREAM);
      throw refuse(JSON.stringify(frame), isStream ? BROKEN_STREAM : NO_TEXT);
    }
    usage = readUsage(frame) ?? usage;
    finish = valueAt(choice, "finish_reason") || finish;
    const message = valueAt(choice, "delta") ?? valueAt(choice, "message");
    hasThoughts ||= !!(valueAt(message, "reasoning_content") || valueAt(message, "reasoning"));
    if (typeof delta !== "string") return;
    content += delta;
    if (content.length > MAX_OUTPUT_LENGTH) throw new Error(TOO_LONG);
    onChunk(delta);
  };
  const acceptLine = (line: string) => {
    const payload = line.startsWith("data:") ? line.slice(5).trim() : "";
    if (payload === "[DONE]") isEnded = true;
    else if (payload) accept(readFrame(payload));
  };

  if (!isStream) accept(await readJson(answer));
  else
    try {
      for await (const lines of streamedLines(answer)) {
        lines.forEach(acceptLine);
        if (isEnded) break;
      }
    } catch (failure) {
      // What breaks behind the end of a text takes nothing away from it.
      if (!finish || !content.trim()) throw failure;
    }
  const cut = cutBy(finish);
  if (!content.trim() && finish === "length") throw new Error(ONLY_THOUGHTS);
  if (!content.trim() && cut === "filter") throw new Error(UNWANTED);
  // Whoever asks knows what to do when a model has only thought.
  if (!(content.trim() || hasThoughts) || !(isEnded || finish))
    throw new Error(isStream ? "模型回复中断，已保留原输入。" : NO_TEXT);
  return { content, cut, usage };
}

const NO_TEXT = "模型没有返回可用文本。";

function readUsage(reply: unknown): ModelUsage | null {
  const usage = valueAt(reply, "usage");
  return typeof usage === "object" ? usage : null;
}
