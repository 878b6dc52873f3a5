import type { Cut } from "../contract/bridge";
import { parseJson } from "../contract/loose-values";
import { trustSystemCertificates } from "./system-certificates";

/** The longest unterminated line of an event stream. */
const MAX_LINE_LENGTH = 2_000_000;
/** Of a reply that comes whole: the longest text in Chinese, and what stands around it. */
const MAX_REPLY_BYTES = 8 * 1024 * 1024;
export const TOO_LONG = "模型输出超过本次上限。";

/**
 * Runs one exchange with a service on the network, from its first request to the last byte of its reply.
 * Stopped, late or broken, it fails with one sentence for the user. The given handle stops it.
 */
export async function exchange<Result>(
  timeoutMs: number,
  work: (signal: AbortSignal) => Promise<Result>,
  handle = new AbortController(),
  late = LATE,
): Promise<Result> {
  const timer = setTimeout(() => handle.abort(new Error(late)), timeoutMs);
  try {
    return await work(handle.signal);
  } catch (failure) {
    throw handle.signal.aborted ? handle.signal.reason : explained(failure);
  } finally {
    clearTimeout(timer);
    // Closes the connection of a reply that was not read to its end.
    handle.abort();
  }
}

export const stopped = (): DOMException => new DOMException("操作已停止。", "AbortError");

/** Sends one request. Redirects are refused, or a key could reach another address. */
export async function send(
  address: string,
  init: RequestInit & { signal: AbortSignal; headers?: Record<string, string> },
  refusal: (status: number, reply: Response) => string | Promise<string>,
  request: typeof fetch = fetch,
): Promise<Response> {
  if (!canSend(init.headers)) throw new Error("密钥含有无法发送的字符，请重新填写。");
  const ask = () => request(address, { ...init, redirect: "error" });
  const reply = await ask().catch(failure => {
    // Nothing has been sent yet, and loading them takes too long to do it for everybody.
    if (UNTRUSTED.test(codeOf(failure)) && trustSystemCertificates()) return ask();
    throw failure;
  });
  if (!reply.ok) throw new Error(await refusal(reply.status, reply));
  // Once the runtime has collected its request, an abort no longer reaches a reply that is being read.
  const body = reply.body?.pipeThrough(new TransformStream(), { signal: init.signal });
  return body ? new Response(body, reply) : reply;
}

/** The bytes of a whole reply, unpacked. A small packed one can hold gigabytes. */
export async function readWhole(
  reply: ReplyBody,
  limit: number,
  refusal: string,
  isComplete: (pieces: Uint8Array[]) => boolean = () => false,
): Promise<Buffer<ArrayBuffer>> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const bytes of reply.body ?? []) {
      size += bytes.length;
      if (size > limit) throw new Error(refusal);
      pieces.push(bytes);
    }
  } catch (failure) {
    if (!isComplete(pieces)) throw failure;
  }
  return Buffer.concat(pieces);
}

/** Some services announce more than they send, and the connection breaks behind the last letter. */
export const readJson = async (reply: ReplyBody): Promise<unknown> =>
  parseReply(await readWhole(reply, MAX_REPLY_BYTES, TOO_LONG, endsRecord));

function endsRecord(pieces: Uint8Array[]): boolean {
  try {
    return !!parseReply(Buffer.concat(pieces));
  } catch {
    return false;
  }
}

export function parseReply(bytes: Uint8Array): unknown {
  const text = new TextDecoder().decode(bytes);
  const isJson = /^\s*[{[]/.test(text);
  const refusal = isJson ? "服务的回复不完整，请重试。" : "服务的回复不是约定的格式，请检查基础地址和接口协议。";
  return parseJson(text, refusal);
}

/** What there is to read of a reply. */
export interface ReplyBody {
  body: AsyncIterable<Uint8Array> | null;
}

/**
 * Begins to read a reply. Its first letter tells whether it is a stream of events: services answer a request for one with
 * a single record, and send streams under any name.
 */
export async function openReply(reply: Response): Promise<ReplyBody & { isStream: boolean }> {
  const isNamed = reply.headers.get("content-type")?.includes("text/event-stream");
  const rest = reply.body?.[Symbol.asyncIterator]();
  const decoder = new TextDecoder();
  const read: Uint8Array[] = [];
  let letter = "";
  while (!letter) {
    const piece = await rest?.next();
    if (!piece || piece.done) break;
    read.push(piece.value);
    letter = decoder.decode(piece.value, { stream: true }).trimStart().charAt(0);
  }
  async function* whole() {
    yield* read;
    if (rest) yield* { [Symbol.asyncIterator]: () => rest };
  }
  return { isStream: isNamed ? !/[{[]/.test(letter) : /[:deir]/.test(letter), body: whole() };
}

/** The lines that each received piece of an event stream completes; at its end, what is left. */
export async function* streamedLines(reply: ReplyBody): AsyncGenerator<string[]> {
  const decoder = new TextDecoder();
  let rest = "";
  for await (const bytes of reply.body ?? []) {
    const lines = decoder.decode(bytes, { stream: true }).split("\n");
    lines[0] = rest + lines[0];
    rest = lines.pop() ?? "";
    yield lines;
    if (rest.length > MAX_LINE_LENGTH) throw new Error("模型流数据异常。");
  }
  yield [rest + decoder.decode()];
}

/** One message of an event stream. */
export const readFrame = (json: string): unknown => parseJson(json, "模型回复中断或格式不符，已保留原输入。");

const cuts: [reason: RegExp, cut: Cut][] = [
  [/^(length|max_tokens|model_context_window_exceeded)$/i, "limit"],
  // Some say behind it what they have found.
  [/^(content_filter|refusal|sensitive)\b/i, "filter"],
  [/^insufficient_system_resource$/i, "busy"],
];

/** Why a text ends too early, by the reason that a service gives for its end. */
export const cutBy = (reason: unknown): Cut | undefined => cuts.find(([pattern]) => pattern.test(String(reason)))?.[1];

/** What stands at a path of a reply whose shape nobody has checked. */
export function valueAt(value: unknown, ...path: (string | number)[]): unknown {
  return path.reduce(
    (found, step) =>
      typeof found === "object" && found !== null && Object.hasOwn(found, step) ? Reflect.get(found, step) : undefined,
    value,
  );
}

/** The runtime's own refusal of a header would quote the key. */
function canSend(headers: Record<string, string> | undefined): boolean {
  try {
    return !!new Headers(headers);
  } catch {
    return false;
  }
}

const LATE = "等待服务超时，请检查网络，或稍后重试。";

const UNTRUSTED = /CERT|LEAF_SIGNATURE/;

const causes: [code: RegExp, text: string][] = [
  [/ENOTFOUND|EAI_AGAIN/, "找不到服务地址，请检查基础地址的拼写和网络连接。"],
  [/ECONNREFUSED/, "服务没有接受连接，请检查地址和端口，并确认服务已经启动。"],
  [UNTRUSTED, "服务的安全证书无效，请检查基础地址和本机时间。"],
  [/SSL|EPROTO/, "无法与服务建立安全连接，请检查地址应以 https 还是 http 开头。"],
  [/TIMEOUT|TIMEDOUT/, LATE],
  [/redirect/, "服务要求转到另一个地址，已拒绝。请填写服务最终的基础地址。"],
];

function explained(failure: unknown): unknown {
  const code = codeOf(failure);
  if (!code) return failure;
  const text = causes.find(([pattern]) => pattern.test(code))?.[1] ?? "与服务的连接中断，请检查地址和网络后重试。";
  return new Error(text, { cause: (failure as Error).cause });
}

/** The system's error code, or the runtime's words where it gives none. Empty for what is no failure of the network. */
function codeOf(failure: unknown): string {
  // The runtime reports every such failure as a TypeError with a cause.
  if (!(failure instanceof TypeError && failure.cause instanceof Error)) return "";
  const { cause } = failure;
  return "code" in cause ? String(cause.code) : cause.message;
}
