import type { MediaResult } from "../contract/bridge";
import { explainRefusal, readReason, refusalText } from "./refusals";
import { parseReply, readJson, readWhole, send, valueAt } from "./service-call";

/** Where a media request goes, and what stops it. */
interface MediaService {
  model: string;
  /** Normalised. */
  base: string;
  /** Empty when the service needs none. */
  key: string;
  signal: AbortSignal;
}

/** The largest generated file. */
const MAX_BYTES = 8 * 1024 * 1024;
const MAX_BASE64 = 4 * Math.ceil(MAX_BYTES / 3);
/** A picture as base64 text, with room for what stands around it. */
const MAX_JSON_BYTES = Math.ceil((MAX_BYTES * 4) / 3) + 65536;

/** Has a picture painted or a text spoken. */
export async function generateMedia({ input, ...service }: MediaService & { input: unknown }): Promise<MediaResult> {
  const kind = valueAt(input, "kind") === "image" ? "image" : "audio";
  const reply = await order(service, kind, input);
  const isJson = reply.headers.get("content-type")?.includes("json");
  // Some services refuse with a success.
  if (kind === "audio" && isJson) throw new Error(refusalText(await readReason(reply), UNKNOWN_FILE, tooLong.audio));
  const bytes = kind === "image" && isJson ? await readPicture(reply, service) : await readLimited(reply, MAX_BYTES);
  if (bytes.length === 0 || bytes.length > MAX_BYTES) throw new Error(WRONG_SIZE);
  const type = mediaType(bytes, kind);
  return { type, dataUrl: `data:${type};base64,${bytes.toString("base64")}` };
}

async function order(service: MediaService, kind: keyof typeof tooLong, input: unknown): Promise<Response> {
  const { path, body } = kind === "image" ? imageRequest(input) : speechRequest(input);
  const headers = { "Content-Type": "application/json" };
  try {
    return await post(service, path, JSON.stringify({ model: service.model, ...body }), tooLong[kind], headers);
  } catch (failure) {
    // Some painters read a few hundred characters, and nobody can shorten the scene that goes along with an order.
    const scene = Array.from(String(valueAt(input, "sourceText") ?? ""));
    const isTold = kind === "image" && scene.length > SHORTEST_SCENE;
    if (!isTold || !(failure instanceof Error) || failure.message !== tooLong.image) throw failure;
    return order(service, kind, { ...(input as object), sourceText: scene.slice(-scene.length / 4).join("") });
  }
}

const SHORTEST_SCENE = 100;

/** Gives the words of a recorded voice clip. */
export async function transcribe({ bytes, ...service }: MediaService & { bytes: Uint8Array }): Promise<string> {
  const form = new FormData();
  form.set("model", service.model);
  const ending = endingOf(bytes);
  form.set("file", new File([Buffer.from(bytes)], `speech.${ending}`, { type: `audio/${ending}` }));
  const text = valueAt(await readJson(await post(service, "/audio/transcriptions", form)), "text");
  if (typeof text !== "string" || !text.trim() || text.length > 6000)
    throw new Error("未识别到可用的语音，请再说一次。");
  return text.trim();
}

/** Our windows record WebM, and the site's readers whatever their browser does. */
function endingOf(clip: Uint8Array): string {
  const head = Buffer.from(clip.subarray(0, 8)).toString("latin1");
  if (head.startsWith("ftyp", 4)) return "mp4";
  return head.startsWith("OggS") ? "ogg" : "webm";
}

/** The type that the first bytes of a file show, whatever a service calls it. */
export function mediaType(bytes: Uint8Array, kind: string): string {
  const head = Buffer.from(bytes.subarray(0, 12)).toString("latin1");
  const type = (kind === "image" ? pictureTypes : soundTypes).find(([isType]) => isType(head))?.[1];
  if (!type) throw new Error(UNKNOWN_FILE);
  return type;
}

type HeadTest = (head: string) => boolean;

const pictureTypes: [HeadTest, type: string][] = [
  [head => head.startsWith("\x89PNG\r\n\x1a\n"), "image/png"],
  [head => head.startsWith("\xff\xd8\xff"), "image/jpeg"],
  [head => head.startsWith("RIFF") && head.startsWith("WEBP", 8), "image/webp"],
  [head => head.startsWith("GIF89a") || head.startsWith("GIF87a"), "image/gif"],
];

const soundTypes: [HeadTest, type: string][] = [
  [head => head.startsWith("ID3") || /^\xff[\xe0-\xff]/.test(head), "audio/mpeg"],
  [head => head.startsWith("RIFF") && head.startsWith("WAVE", 8), "audio/wav"],
  [head => head.startsWith("OggS"), "audio/ogg"],
  [head => /^ftyp(M4A |isom|mp42)/.test(head.slice(4)), "audio/mp4"],
];

const tooLong = {
  image: "画面描述超过了图片服务能读的长度，请缩短后生成。",
  audio: "这段文字超过了语音服务一次能读的长度，请分成短一些的几段。",
};
const UNKNOWN_FILE = "服务返回的文件无法识别，请检查模型和接口。";
const WRONG_SIZE = "生成资源为空或超过 8 MiB。";

function post(
  { base, key, signal }: MediaService,
  path: string,
  body: string | FormData,
  tooLong?: string,
  headers: Record<string, string> = {},
): Promise<Response> {
  const credentials = key && { Authorization: `Bearer ${key}` };
  const refusal = (status: number, reply: Response) => explainRefusal(status, reply, tooLong);
  return send(base + path, { method: "POST", headers: { ...headers, ...credentials }, body, signal }, refusal);
}

function speechRequest(input: unknown) {
  const text = textField(input, "text", "配音文本", 32000);
  if (!text) throw new Error("请填写配音文本。");
  const voice = textField(input, "voice", "音色", 160) || "alloy";
  const speed = Number(valueAt(input, "speed") ?? 1);
  if (!(speed >= 0.25 && speed <= 4)) throw new Error("语速需在 0.25 到 4 之间。");
  return { path: "/audio/speech", body: { input: text, voice, speed, response_format: "mp3" } };
}

function imageRequest(input: unknown) {
  const passage = textField(input, "sourceText", "剧情原文", 32000);
  const description = textField(input, "prompt", "画面描述", 32000);
  if (!passage && !description) throw new Error("请填写画面描述。");
  const style = textField(input, "style", "画风", 2000);
  const characters = valueAt(input, "characters") ?? [];
  if (!Array.isArray(characters) || characters.length > 32) throw new Error("单张插图最多使用 32 个角色。");
  const cast = characters
    .map(one => joined(" · ", textField(one, "name", "角色名", 150), textField(one, "appearance", "角色外观", 3000)))
    .filter(Boolean);
  const prompt = joined(
    "\n\n",
    passage,
    description === passage ? "" : description,
    style && `画风：${style}`,
    cast.length > 0 ? `出场角色：\n${cast.join("\n")}` : "",
  );
  return { path: "/images/generations", body: { n: 1, prompt } };
}

const joined = (separator: string, ...texts: string[]): string => texts.filter(Boolean).join(separator);

/** A trimmed text; empty when the field is missing. */
function textField(input: unknown, name: string, label: string, limit: number): string {
  const value = valueAt(input, name) ?? "";
  if (typeof value !== "string") throw new Error(`${label}格式有误。`);
  const text = value.trim();
  if (text.length > limit) throw new Error(`${label}太长，请缩短后生成。`);
  return text;
}

/** Services give a picture inside their JSON or an address to load it from. */
async function readPicture(reply: Response, { base, signal }: MediaService): Promise<Buffer> {
  const answer = parseReply(await readLimited(reply, MAX_JSON_BYTES));
  const base64 = valueAt(answer, "data", 0, "b64_json");
  if (typeof base64 === "string" && base64.length <= MAX_BASE64) return Buffer.from(base64, "base64");
  const address = valueAt(answer, "data", 0, "url");
  if (typeof address !== "string")
    throw new Error(
      refusalText(base64 ? "" : JSON.stringify(answer), "服务未返回可用的图片，或图片超过 8 MiB。", tooLong.image),
    );
  if (!isPictureAddress(address, base)) throw new Error("图片下载地址无效。");
  // Without the key: the picture may lie with somebody else.
  const download = await send(address, { signal }, status => `服务已生成图片，但下载失败（HTTP ${status}）。`);
  return readLimited(download, MAX_BYTES);
}

function isPictureAddress(address: string, base: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, origin, username, password } = new URL(address);
  if (username || password) return false;
  return protocol === "https:" || (protocol === "http:" && origin === new URL(base).origin);
}

async function readLimited(reply: Response, limit: number): Promise<Buffer<ArrayBuffer>> {
  if (!reply.body || Number(reply.headers.get("content-length")) > limit) throw new Error(WRONG_SIZE);
  return readWhole(reply, limit, "生成资源超过 8 MiB。");
}
