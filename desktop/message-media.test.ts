import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { Settings } from "../contract/library";
import { picture } from "../stand-in/model-answers";
import { type Answer, type ModelService, startModelService } from "../stand-in/model-service";
import { connectionTo, openGateway } from "../tests/model-gateway";
import { mediaType } from "./message-media";

let service: ModelService;
beforeAll(async () => void (service = await startModelService()));
afterAll(() => service.close());
beforeEach(() => {
  service.requests.length = 0;
  service.reply();
});

async function openPage(mediaModels?: Settings["mediaModels"]) {
  const binding = { connectionId: "own", model: "media-1" };
  const all = { image: binding, audio: binding, transcription: binding };
  const gateway = openGateway({ connections: [connectionTo(service.url)], mediaModels: mediaModels ?? all });
  const call = gateway.openPage(1);
  await call("model:key", { id: "own", baseUrl: service.url, key: "secret" });
  return call;
}

const image = (fields: object) => ({ id: "call", kind: "image", ...fields });
const audio = (fields: object) => ({ id: "call", kind: "audio", text: "夜深了。", ...fields });

const requests: [input: object, body: object][] = [
  [image({ sourceText: " 雨停了。 " }), { n: 1, prompt: "雨停了。" }],
  [image({ sourceText: "雨停了。", prompt: "雨停了。" }), { n: 1, prompt: "雨停了。" }],
  [
    image({
      sourceText: "雨停了。",
      prompt: "檐角",
      style: "水墨",
      characters: [{ name: "阿岚", appearance: "青衣" }, { appearance: "白发" }, { name: " " }],
    }),
    { n: 1, prompt: "雨停了。\n\n檐角\n\n画风：水墨\n\n出场角色：\n阿岚 · 青衣\n白发" },
  ],
  [audio({ voice: " ", speed: null }), { input: "夜深了。", voice: "alloy", speed: 1, response_format: "mp3" }],
  [audio({ voice: "echo", speed: 4 }), { input: "夜深了。", voice: "echo", speed: 4, response_format: "mp3" }],
];
for (const [input, body] of requests)
  test(`asks for ${JSON.stringify(body)}`, async () => {
    const { type, dataUrl } = (await (await openPage())("model:media", input)) as { type: string; dataUrl: string };
    expect(service.requests).toMatchObject([{ key: "secret" }]);
    expect(service.requests[0]?.body).toEqual({ model: "media-1", ...body });
    expect(dataUrl.startsWith(`data:${type};base64,`)).toBe(true);
    expect(type).toBe("n" in body ? "image/png" : "audio/wav");
  });

const reasons: [input: object, status: number, reason: string, text: string][] = [
  [audio({}), 400, "String should have at most 4096 characters", "这段文字超过了语音服务一次能读的长度"],
  [audio({}), 400, '{"code":20047,"message":"Invalid voice: alloy"}', "没有所选的音色"],
  [audio({}), 404, "The model 'CosyVoice-2' does not exist", "模型或接口不存在"],
  [audio({}), 200, '{"base_resp":{"status_code":1008,"status_msg":"insufficient balance"}}', "余额不足"],
  [image({ prompt: "檐角" }), 400, "Your request was rejected by our safety system.", "内容审核没有放行"],
  [image({ prompt: "檐角" }), 200, '{"code":"insufficient_user_quota"}', "余额不足"],
];
test.each(reasons)("says why a service refuses %o with %d: %s", async (input, status, reason, text) => {
  service.reply({ status, type: "application/json", body: [reason] });
  await expect((await openPage())("model:media", input)).rejects.toThrow(text);
});

test("a painter who reads little is told the end of a long scene", async () => {
  service.reply(({ prompt }) =>
    prompt.length > 300 ? { status: 400, type: "application/json", body: ["prompt is too long"] } : undefined,
  );
  await (await openPage())("model:media", image({ sourceText: `${"雨".repeat(3000)}灯亮了。`, prompt: "檐角" }));
  expect(service.requests.at(-1)?.prompt).toMatch(/^雨+灯亮了。\n\n檐角$/);
});

const refusals: [input: object, text: string][] = [
  [{ kind: "video" }, "未知的游玩媒体类型。"],
  [image({ prompt: " " }), "请填写画面描述。"],
  [image({ prompt: "檐角", style: 1 }), "画风格式有误。"],
  [image({ prompt: "檐角", style: "墨".repeat(2001) }), "画风太长，请缩短后生成。"],
  [image({ prompt: "檐角", characters: Array(33).fill({}) }), "单张插图最多使用 32 个角色。"],
  [audio({ text: "" }), "请填写配音文本。"],
  [audio({ speed: 0.2 }), "语速需在 0.25 到 4 之间。"],
  [audio({ speed: "fast" }), "语速需在 0.25 到 4 之间。"],
];
for (const [input, text] of refusals)
  test(`refuses with "${text}"`, async () => {
    await expect((await openPage())("model:media", input)).rejects.toThrow(text);
    expect(service.requests).toEqual([]);
  });

const MIB = 1024 * 1024;
const png = picture("檐角");
const padded = (size: number) => Buffer.concat([png], size);
const origin = () => new URL(service.url).origin;
const data = (entry: object): Answer => ({ type: "application/json", body: [JSON.stringify({ data: [entry] })] });

const pictures: [name: string, answer: () => Answer, outcome: string][] = [
  ["bytes of exactly 8 MiB", () => ({ type: "image/jpeg", body: [padded(8 * MIB)] }), "image/png"],
  ["one byte more", () => ({ type: "image/png", body: [padded(8 * MIB + 1)] }), "生成资源超过 8 MiB。"],
  ["8 MiB as text", () => data({ b64_json: padded(8 * MIB).toString("base64") }), "image/png"],
  ["an address of this service", () => data({ url: `${origin()}/picture.png` }), "image/png"],
  ["an open address elsewhere", () => data({ url: "http://localhost:9/picture.png" }), "图片下载地址无效。"],
  ["an address with a name", () => data({ url: "https://me@example.com/picture.png" }), "图片下载地址无效。"],
  ["an address that is none", () => data({ url: "picture.png" }), "图片下载地址无效。"],
  ["a missing file", () => data({ url: `${origin()}/gone.png` }), "服务已生成图片，但下载失败（HTTP 404）。"],
  ["nothing", () => data({}), "服务未返回可用的图片，或图片超过 8 MiB。"],
  ["no bytes", () => ({ type: "image/png", body: [] }), "生成资源为空或超过 8 MiB。"],
  ["a web page", () => ({ fault: "page" }), "服务返回的文件无法识别，请检查模型和接口。"],
  ["a refusal", () => ({ status: 429 }), "供应商限流或额度不足，请稍后重试。"],
];
for (const [name, answer, outcome] of pictures)
  test(`takes a picture given as ${name}`, async () => {
    service.reply(({ kind, path }) => {
      if (path === "/picture.png") return { type: "text/plain", body: [png] };
      return kind === "image" ? answer() : undefined;
    });
    const result = (await openPage())("model:media", image({ prompt: "檐角" }));
    if (!outcome.startsWith("image/")) return expect(result).rejects.toThrow(outcome);
    expect(await result).toMatchObject({ type: outcome });
    // The picture may lie with somebody else, who must not see the key.
    expect(service.requests.slice(1).every(({ key }) => key === "")).toBe(true);
  });

test("a generation can be stopped while its picture is loading", async () => {
  service.reply(({ kind }) => (kind === "image" ? data({ url: `${origin()}/picture.png` }) : new Promise(() => {})));
  const call = await openPage();
  const outcome = call("model:media", image({ prompt: "檐角" })).catch((error: Error) => error.message);
  await vi.waitFor(() => expect(service.requests).toHaveLength(2));
  await call("model:cancel", "call");
  expect(await outcome).toBe("操作已停止。");
});

test("media need a chosen model", async () => {
  const call = await openPage({
    audio: { connectionId: "own", model: " " },
    image: { connectionId: "gone", model: "1" },
  });
  await expect(call("model:media", audio({}))).rejects.toThrow("请在设置 → 模型连接 → 游玩图片与配音中");
  await expect(call("model:media", image({}))).rejects.toThrow("请先在设置中连接模型。");
  await expect(call("model:transcribe", { bytes: Buffer.from("a") })).rejects.toThrow(
    "请先在模型连接中设置语音转录服务。",
  );
});

test("sends a voice clip of up to 3 MiB and gives its words", async () => {
  const call = await openPage();
  const transcribe = (size: number) => call("model:transcribe", { id: "call", bytes: new Uint8Array(size) });
  for (const size of [0, 3 * MIB + 1]) await expect(transcribe(size)).rejects.toThrow("请录制较短的语音片段。");
  expect(service.requests).toEqual([]);

  expect(await transcribe(3 * MIB)).toBe("我想沿着河边再走一段。");
  const [request] = service.requests;
  expect(request).toMatchObject({ key: "secret", body: { model: "media-1" } });
  expect(request?.body.file).toMatchObject({ name: "speech.webm", type: "audio/webm", size: 3 * MIB });

  for (const text of [" ", "夜".repeat(6001), 7]) {
    service.reply({ type: "application/json", body: [JSON.stringify({ text })] });
    await expect(transcribe(1)).rejects.toThrow("未识别到可用的语音，请再说一次。");
  }
});

const recordings: [head: string, file: object][] = [
  ["\x1aE\xdf\xa3", { name: "speech.webm", type: "audio/webm" }],
  ["\0\0\0\x1cftypiso5", { name: "speech.mp4", type: "audio/mp4" }],
  ["OggS", { name: "speech.ogg", type: "audio/ogg" }],
];
test("sends a recording as what it is", async () => {
  const call = await openPage();
  for (const [head, file] of recordings) {
    await call("model:transcribe", { id: "call", bytes: Buffer.from(head, "latin1") });
    expect(service.requests.at(-1)?.body.file).toMatchObject(file);
  }
});

const heads: [kind: string, head: string, type: string][] = [
  ["image", "\xff\xd8\xff\xe0", "image/jpeg"],
  ["image", "RIFF\0\0\n\0WEBP", "image/webp"],
  ["image", "GIF87a", "image/gif"],
  ["audio", "ID3", "audio/mpeg"],
  ["audio", "\xff\xfb", "audio/mpeg"],
  ["audio", "RIFF\0\0\n\0WAVE", "audio/wav"],
  ["audio", "OggS", "audio/ogg"],
  ["audio", "\0\0\0\x20ftypM4A ", "audio/mp4"],
];
for (const [kind, head, type] of heads)
  test(`knows ${type} by its first bytes`, () => {
    expect(mediaType(Buffer.from(head, "latin1"), kind)).toBe(type);
    expect(() => mediaType(Buffer.from(head, "latin1"), kind === "image" ? "audio" : "image")).toThrow("无法识别");
  });
