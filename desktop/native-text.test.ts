import { expect, test } from "vitest";
import { consumeNative, requestFor, type TextRequest } from "./native-text";

const request = (rest: Partial<TextRequest> = {}): TextRequest => ({
  base: "https://example.com",
  key: "",
  model: "quiet-1",
  messages: [{ role: "user", content: "走进雨里" }],
  stream: true,
  params: {},
  ...rest,
});

const addresses: [protocol: string, base: string, model: string, url: string][] = [
  ["anthropic", "", "quiet-1", "/v1/messages"],
  ["anthropic", "/v1", "quiet-1", "/v1/messages"],
  ["anthropic", "/v1/messages", "quiet-1", "/v1/messages"],
  ["anthropic", "/proxy", "quiet-1", "/proxy/messages"],
  ["gemini", "", "models/quiet-1", "/v1beta/models/quiet-1:streamGenerateContent?alt=sse"],
  ["gemini", "/v1/models", "quiet-1", "/v1/models/quiet-1:streamGenerateContent?alt=sse"],
];
for (const [protocol, base, model, url] of addresses)
  test(`${protocol} at "${base}" with ${model} is called at ${url}`, () => {
    const target = requestFor(protocol, request({ base: `https://example.com${base}`, model }));
    expect(target.url).toBe(`https://example.com${url}`);
  });

const conversation = [
  { role: "system", content: "安静地讲。" },
  { role: "assistant", content: "夜深了。" },
  { role: "developer", content: "不要总结。" },
  { role: "user", content: " " },
  { role: "user", content: "走进雨里" },
];
const params = { temperature: 1, top_p: 0.5, presence_penalty: 1 };

test("Anthropic gets the system texts apart and no sampling", () => {
  const { headers, body } = requestFor("anthropic", request({ messages: conversation, params, key: "secret" }));
  expect(headers).toMatchObject({ "x-api-key": "secret", "anthropic-version": "2023-06-01" });
  expect(body).toEqual({
    model: "quiet-1",
    stream: true,
    max_tokens: 4096,
    system: "安静地讲。\n\n不要总结。",
    messages: [
      { role: "user", content: "以下是此前的对话。" },
      { role: "assistant", content: "夜深了。" },
      { role: "user", content: "走进雨里" },
    ],
  });
});

test("Gemini gets parts, its own role names and no penalties", () => {
  const { headers, body } = requestFor("gemini", request({ messages: conversation, params }));
  expect(headers).toEqual({ "Content-Type": "application/json" });
  expect(body).toEqual({
    contents: [
      { role: "user", parts: [{ text: "以下是此前的对话。" }] },
      { role: "model", parts: [{ text: "夜深了。" }] },
      { role: "user", parts: [{ text: "走进雨里" }] },
    ],
    systemInstruction: { parts: [{ text: "安静地讲。" }, { text: "不要总结。" }] },
    generationConfig: { temperature: 1, topP: 0.5 },
  });
});

const refusals: [protocol: string, rest: Partial<TextRequest>, text: string][] = [
  ["telex", { messages: [{ role: "user", content: ["夜"] }] }, "此连接需要文字格式的消息。"],
  ["gemini", { messages: [{ role: "tool", content: "夜" }] }, "此连接需要文字格式的消息。"],
  ["anthropic", { messages: [{ role: "system", content: "夜" }] }, "请提供至少一条对话消息。"],
  ["telex", {}, "无法识别这个文本连接的协议。"],
  ["gemini", { model: "quiet/../1" }, "请填写 Gemini API 的模型标识。"],
  ["gemini", { model: "" }, "请填写 Gemini API 的模型标识。"],
];
for (const [protocol, rest, text] of refusals)
  test(`${protocol} refuses ${JSON.stringify(rest)}`, () =>
    expect(() => requestFor(protocol, request(rest))).toThrow(text));

const says = (text: string) => ({ type: "content_block_delta", delta: { type: "text_delta", text } });
const thinks = { type: "content_block_delta", delta: { type: "thinking_delta", thinking: "？" } };
const usage = (counts: object) => ({ type: "message_delta", usage: counts });
const stop = { type: "message_stop" };
const parts = (...texts: object[]) => ({ candidates: [{ content: { parts: texts } }] });
const finish = (finishReason: string) => ({ candidates: [{ finishReason }] });
const unfinished = "模型回复中断或没有正文，已保留原输入。";

const replies: [protocol: string, frames: object[], outcome: object | string][] = [
  ["anthropic", [thinks, says("夜"), says("雨"), stop], { content: "夜雨", usage: null }],
  [
    "anthropic",
    [{ type: "message_start", message: { usage: { input_tokens: 10, cache_read_input_tokens: 5 } } }, says("夜"), stop],
    { usage: { prompt_tokens: 15, completion_tokens: null } },
  ],
  [
    "anthropic",
    [usage({ output_tokens: 1 }), says("夜"), usage({ output_tokens: 0 }), stop],
    { usage: { completion_tokens: 0 } },
  ],
  ["anthropic", [says("夜")], unfinished],
  ["anthropic", [says(" "), stop], unfinished],
  ["anthropic", [{ type: "message_delta", delta: { stop_reason: "refusal" } }, stop], "内容审核没有放行"],
  ["anthropic", [says("夜"), { type: "error" }], "供应商未能完成本次回复。"],
  ["gemini", [parts({ text: "？", thought: true }, { text: "夜" }), finish("MAX_TOKENS")], { content: "夜" }],
  [
    "gemini",
    [parts({ text: "夜" }), { ...finish("STOP"), usageMetadata: { candidatesTokenCount: 2, thoughtsTokenCount: 3 } }],
    { usage: { prompt_tokens: null, completion_tokens: 5 } },
  ],
  ["gemini", [parts({ text: "夜" })], unfinished],
  ["gemini", [parts({ text: "夜" }), finish("SAFETY")], "Gemini 未返回完整的可用正文。"],
  ["gemini", [{ promptFeedback: { blockReason: "OTHER" } }], "Gemini 未返回完整的可用正文。服务的内容审核没有放行"],
];
for (const [protocol, frames, outcome] of replies)
  test(`reads ${protocol} ${JSON.stringify(frames)}`, async () => {
    // JSON may be spread over several lines of one event, an event may hold nothing, and the last blank line may be missing.
    const events = ["data:", ...frames.map(frame => JSON.stringify(frame, null, 1).replace(/^/gm, "data: "))];
    const reply = new Response(events.join("\r\n\r\n"), { headers: { "content-type": "text/event-stream" } });
    let shown = "";
    const result = consumeNative(reply, protocol, delta => (shown += delta));
    if (typeof outcome === "string") return expect(result).rejects.toThrow(outcome);
    expect(await result).toMatchObject(outcome);
    expect(shown).toBe((await result).content);
  });
