import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { ModelChunk } from "../contract/bridge";
import type { Protocol } from "../contract/library";
import { type Answer, type ModelService, startModelService } from "../stand-in/model-service";
import { connectionTo, openGateway } from "../tests/model-gateway";

let service: ModelService;
beforeAll(async () => void (service = await startModelService()));
afterAll(() => service.close());
beforeEach(() => {
  service.requests.length = 0;
  service.reply();
});

const messages = [{ role: "user", content: "走进雨里" }];
const KEY = "sk-secret-4711";

function openPage(connection = {}) {
  const gateway = openGateway({ connections: [connectionTo(service.url, connection)] });
  const chunks: ModelChunk[] = [];
  const call = gateway.openPage(1, chunk => chunks.push(chunk as ModelChunk));
  const run = (input: object = {}) => call("model:run", { id: "call", connectionId: "own", messages, ...input });
  return { ...gateway, chunks, call, run };
}

const protocols: (Protocol | undefined)[] = [undefined, "openai", "anthropic", "gemini"];
for (const protocol of protocols)
  for (const stream of [true, false])
    test(`answers over ${protocol ?? "the usual protocol"}, ${stream ? "streamed" : "whole"}`, async () => {
      const { call, run, chunks, secrets } = openPage({ protocol, streamUsage: true });
      await call("model:key", { id: "own", baseUrl: `${service.url}/chat/completions/`, key: KEY });
      const text = "雨停了。檐角还挂着𠮷兆。";
      service.reply(text);
      const whole = { content: text, cut: undefined, usage: { completion_tokens: text.length } };
      expect(await run({ stream })).toMatchObject(whole);
      expect(chunks.map(({ delta }) => delta).join("")).toBe(text);
      expect(chunks.length > 1).toBe(stream);
      expect(chunks.every(({ id }) => id === "call")).toBe(true);
      expect(service.requests).toMatchObject([{ key: KEY, prompt: "走进雨里" }]);
      expect([...secrets.values()].join()).not.toContain(KEY);
      service.reply({ cut: "雨停" });
      expect(await run({ stream })).toMatchObject({ content: "雨停", cut: "limit" });
    });

const frame = (choice: object, rest: object = {}) => `data: ${JSON.stringify({ choices: [choice], ...rest })}\n\n`;
const says = (content: string) => frame({ delta: { content } });
const halves = (text: string) => {
  const bytes = Buffer.from(text);
  const middle = bytes.indexOf("雨") + 1;
  return [bytes.subarray(0, middle), bytes.subarray(middle)];
};
const done = "data: [DONE]\n\n";
const broken = "模型回复中断，已保留原输入。";

const streams: [name: string, body: (string | Uint8Array)[], outcome: string | object][] = [
  ["a character in two pieces", [...halves(says("夜雨")), done], { content: "夜雨", usage: null }],
  ["lines that end in CR LF", [(says("夜") + done).replaceAll("\n", "\r\n")], { content: "夜" }],
  ["a finish reason without an end mark", [says("夜"), frame({ finish_reason: "stop" })], { content: "夜" }],
  ["no blank line at the end", [says("夜"), "data: [DONE]"], { content: "夜" }],
  [
    "comments and other members",
    [": hello\n", frame({ delta: { role: "assistant" } }), says("夜"), done],
    { content: "夜" },
  ],
  [
    "usage in several frames",
    [frame({}, { usage: { prompt_tokens: 1 } }), says("夜"), frame({}, { usage: { prompt_tokens: 7 } }), done],
    { content: "夜", usage: { prompt_tokens: 7 } },
  ],
  ["neither end mark nor finish reason", [says("夜")], broken],
  ["blank text", [says(" "), done], broken],
  ["thoughts until the limit", [frame({ finish_reason: "length" }), done], "模型只写了思考过程"],
  [
    "thoughts alone",
    [frame({ delta: { reasoning_content: "想" } }), frame({ finish_reason: "stop" }), done],
    { content: "" },
  ],
  [
    "nothing that the filter let pass",
    [frame({ finish_reason: "content_filter: PROHIBITED_CONTENT" }), done],
    "内容审核",
  ],
  ["an error in the middle", [says("夜"), 'data: {"error":{}}\n\n'], "模型流返回错误，当前回复尚未完成。"],
  ["a frame that is cut off", [says("夜"), 'data: {"choices":[{"del'], "模型回复中断或格式不符，已保留原输入。"],
  ["too much text", Array(21).fill(says("夜".repeat(100_000))), "模型输出超过本次上限。"],
  ["a line without an end", Array(21).fill("夜".repeat(100_000)), "模型流数据异常。"],
];
for (const [name, body, outcome] of streams)
  test(`reads a stream with ${name}`, async () => {
    service.reply({ type: "text/event-stream; charset=utf-8", body });
    const result = openPage().run();
    if (typeof outcome === "string") await expect(result).rejects.toThrow(outcome);
    else expect(await result).toMatchObject(outcome);
  });

const limits: [sent: object, protocol: Protocol, received: object][] = [
  [
    { params: { temperature: 3, top_p: -1, top_k: 40, max_tokens: 40000.7, seed: 1 } },
    "openai",
    { temperature: 2, top_p: 0, top_k: 40, max_tokens: 32768 },
  ],
  [{ params: { temperature: "1", max_tokens: 9.9 } }, "openai", { max_tokens: 9 }],
  [{ params: { max_tokens: 9 }, maxTokens: 0 }, "openai", { max_tokens: 9 }],
  [{ params: { max_tokens: 9 }, maxTokens: 32 }, "openai", { max_tokens: 32 }],
  [{ maxTokens: "many" }, "openai", { max_tokens: 2048 }],
  [{ params: { max_tokens: 9 }, maxTokens: "many" }, "anthropic", { max_tokens: 4096 }],
  [{ maxTokens: 32.5 }, "anthropic", { max_tokens: 32 }],
];
for (const [sent, protocol, received] of limits)
  test(`keeps ${JSON.stringify(sent)} within the limits of ${protocol}`, async () => {
    await openPage({ protocol }).run({ ...sent, stream: false });
    const body: object = { model: "quiet-1", stream: false, messages, ...received };
    expect(service.requests[0]?.body).toEqual(body);
  });

const failures: [answer: Answer, text: string][] = [
  [{ status: 400 }, "服务拒绝了请求，请检查模型名称及接口兼容性。"],
  [{ status: 401 }, "密钥无效，请在模型设置中更新。"],
  [{ status: 429 }, "供应商限流或额度不足，请稍后重试。"],
  [{ status: 500 }, "模型服务返回 HTTP 500"],
  [{ fault: "redirect" }, "服务要求转到另一个地址，已拒绝。请填写服务最终的基础地址。"],
  [{ fault: "page" }, "服务的回复不是约定的格式，请检查基础地址和接口协议。"],
  [{ fault: "cut" }, "与服务的连接中断，请检查地址和网络后重试。"],
];
for (const [answer, text] of failures)
  test(`says what ${JSON.stringify(answer)} means`, async () => {
    service.reply(answer);
    const { call, run } = openPage();
    await call("model:key", { id: "own", baseUrl: service.url, key: KEY });
    await expect(run()).rejects.toThrow(new Error(text));
    expect(service.requests).toHaveLength(1);
  });

const quibbles: [reason: string, sent: object, second: object][] = [
  [
    "Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens' instead.",
    { maxTokens: 32, params: { temperature: 0.8 } },
    { model: "quiet-1", messages, stream: true, max_completion_tokens: 32 },
  ],
  [
    "Unrecognized request argument supplied: top_k",
    { params: { temperature: 0.8, top_k: 40 } },
    { temperature: 0.8, stream: true },
  ],
  ["enable_thinking must be false for non-streaming calls", { stream: false }, { stream: true }],
  [
    "Conversation roles must alternate user/assistant",
    {
      messages: [
        { role: "system", content: "守灯" },
        { role: "assistant", content: "雨停了" },
        ...messages,
        ...messages,
      ],
    },
    {
      messages: [
        { role: "system", content: "守灯" },
        { role: "user", content: "以下是此前的对话。" },
        { role: "assistant", content: "雨停了" },
        { role: "user", content: "走进雨里\n\n走进雨里" },
      ],
    },
  ],
];
for (const [reason, sent, second] of quibbles)
  test(`asks again where a service says: ${reason}`, async () => {
    const refusal = { status: 400, type: "application/json", body: [reason] };
    service.reply(() => (service.requests.length === 1 ? refusal : "雨停了"));
    expect(await openPage().run(sent)).toMatchObject({ content: "雨停了" });
    expect(service.requests[1]?.body).toMatchObject(second);
  });

const unpaid = "这个模型的服务账户余额不足，充值之前请换一个模型。";
const tooLong = "本次材料过长，请分段处理。";
const notHere = "这个服务不对当前网络所在的地区开放，请换一个服务。";
const unwanted = "服务的内容审核没有放行这段内容，请换一种写法，或换一个模型。";

/** In the words of the makers. */
const reasons: [status: number, reason: string, text: string][] = [
  [400, "request (9000 tokens) exceeds the available context size (4096 tokens)", tooLong],
  [413, "", tooLong],
  [400, "Content Exists Risk", unwanted],
  [400, '{"code":"DataInspectionFailed"}', unwanted],
  [402, "", unpaid],
  [429, '{"code":"insufficient_quota","message":"You exceeded your current quota"}', unpaid],
  [429, '{"code":"1113","message":"余额不足或无可用资源包,请充值。"}', unpaid],
  [403, "Sorry, your account balance is insufficient", unpaid],
  [400, "Your credit balance is too low to access the API.", unpaid],
  [400, "Access denied, please make sure your account is in good standing. Arrearage", unpaid],
  [429, "You have reached the token limit for this minute.", "供应商限流或额度不足，请稍后重试。"],
  [400, "API key not valid. Please pass a valid API key.", "密钥无效，请在模型设置中更新。"],
  [400, "Incorrect API key provided: na***ys.", "密钥无效，请在模型设置中更新。"],
  [400, "User location is not supported for the API use.", notHere],
  [403, "Country, region, or territory not supported", notHere],
  [403, '{"error":{"type":"forbidden","message":"Request not allowed"}}', notHere],
  [
    403,
    '{"message":"Your input was flagged","metadata":{"flagged_input":"他说：\\"Invalid API key\\"，你欠费了"}}',
    unwanted,
  ],
  [
    200,
    '{"error":"Unexpected endpoint or method. (POST /chat/completions)"}',
    "模型或接口不存在，请检查基础地址和模型名。",
  ],
  [503, '{"message":"Loading model","type":"unavailable_error"}', "模型还在载入，请过一会儿再试。"],
  [200, '{"choices":null,"base_resp":{"status_code":1008,"status_msg":"insufficient balance"}}', unpaid],
];
test.each(reasons)("says what %d means with: %s", async (status, reason, text) => {
  service.reply({ status, type: "application/json", body: [reason] });
  await expect(openPage().run()).rejects.toThrow(new Error(text));
  expect(service.requests).toHaveLength(1);
});

const whole = `\n${JSON.stringify({ choices: [{ message: { content: "夜雨" }, finish_reason: "stop" }] })}`;
const finished = says("夜雨") + frame({ finish_reason: "stop" });
async function* breaking(text: string) {
  yield text;
  throw new Error("Cut on purpose");
}
const mislabelled: [
  name: string,
  protocol: Protocol,
  type: string,
  body: AsyncIterable<string> | (string | Uint8Array)[],
][] = [
  ["one record in parts", "openai", "application/json", halves(whole)],
  ["one record under the name of a stream", "openai", "text/event-stream", halves(whole)],
  ["one record as the only frame", "openai", "text/event-stream", [`data:${whole.trim()}\n\n`]],
  ["a record that is announced longer than it is", "openai", "application/json", breaking(whole)],
  ["a stream of plain text", "openai", "text/plain", halves(`: hello\n\n${finished}`)],
  ["a stream without a name", "openai", "", [finished, done]],
  ["a stream that breaks behind its end", "openai", "text/event-stream", breaking(finished)],
  [
    "all frames as one list",
    "gemini",
    "application/json",
    [JSON.stringify(["夜", "雨"].map(text => ({ candidates: [{ content: { parts: [{ text }] } }] })))],
  ],
];
test.each(mislabelled)("reads %s", async (_name, protocol, type, body) => {
  service.reply({ type, body });
  expect(await openPage({ protocol }).run()).toMatchObject({ content: "夜雨" });
});

test("refuses what cannot be sent before anything is sent", async () => {
  const long = "本次材料过长，请分段处理。";
  const { run } = openPage();
  await expect(run({ connectionId: "gone" })).rejects.toThrow("请先在设置中连接模型。");
  await expect(run({ messages: "夜" })).rejects.toThrow(long);
  await expect(run({ messages: Array(1001).fill(messages[0]) })).rejects.toThrow(long);
  await expect(run({ messages: [{ role: "user", content: "夜".repeat(2_000_000) }] })).rejects.toThrow(long);
  await expect(openPage({ baseUrl: "http://example.com" }).run()).rejects.toThrow("在线服务须使用 HTTPS");
  await expect(openPage({ protocol: "telex" }).run()).rejects.toThrow("无法识别这个文本连接的协议。");
  expect(service.requests).toEqual([]);
  await run({ messages: Array(1000).fill(messages[0]) });
});

test("only the page that asked can stop a reply, and the connection closes", async () => {
  setFlagsFromString("--expose-gc");
  const collectGarbage = runInNewContext("gc");
  service.reply({ fault: "hang" });
  const { run, call, chunks, openPage: openAnother } = openPage();
  const outcome = run().catch((error: Error) => error);
  await vi.waitFor(() => expect(chunks).not.toEqual([]));
  // A long reply outlives the runtime's memory of its request.
  collectGarbage();
  await new Promise(resolve => setTimeout(resolve, 50));

  await openAnother(2)("model:cancel", "call");
  await call("model:cancel", "another call");
  expect(service.requests[0]?.isDropped).toBe(false);
  await call("model:cancel", "call");
  expect(await outcome).toMatchObject({ name: "AbortError", message: "操作已停止。" });
  await vi.waitFor(() => expect(service.requests[0]?.isDropped).toBe(true));
});

test("cancelling counts when it comes before its long request", async () => {
  const { run, call } = openPage();
  await call("model:cancel", "call");
  await expect(run()).rejects.toMatchObject({ name: "AbortError", message: "操作已停止。" });
  expect(service.requests).toEqual([]);
  await run();

  // One whose request never comes isn't kept for ever.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  await call("model:cancel", "call");
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await run();
});

test("a request that waits for its key can be stopped", async () => {
  const { run, call, keyring } = openPage();
  await call("model:key", { id: "own", baseUrl: service.url, key: KEY });
  keyring.open = () => new Promise(() => {});
  const outcome = run();
  await call("model:cancel", "call");
  await expect(outcome).rejects.toMatchObject({ name: "AbortError", message: "操作已停止。" });
});

test("a whole reply is as long as a streamed one at most", async () => {
  const { run } = openPage();
  const whole = (content: string, rest = "") => {
    const body = [JSON.stringify({ choices: [{ message: { content } }], rest })];
    service.reply({ type: "application/json", body });
    return run({ stream: false });
  };
  expect(await whole("夜".repeat(2_000_000))).toMatchObject({ usage: null });
  await expect(whole("夜".repeat(2_000_001))).rejects.toThrow("模型输出超过本次上限。");
  await expect(whole("夜", " ".repeat(2 ** 23))).rejects.toThrow("模型输出超过本次上限。");
});

test("a reply that never ends is given up after four minutes", async () => {
  service.reply({ fault: "endless" });
  const { run, chunks } = openPage();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const outcome = run().catch((error: Error) => error.message);
    while (chunks.length < 100) await new Promise(resolve => setImmediate(resolve));
    vi.advanceTimersByTime(239_000);
    const received = chunks.length;
    while (chunks.length < received + 10) await new Promise(resolve => setImmediate(resolve));
    vi.advanceTimersByTime(1000);
    expect(await outcome).toBe("模型用了四分钟还没有写完，请让回复短一些，或换一个更快的模型。");
  } finally {
    vi.useRealTimers();
  }
});

test("a key belongs to its address and can be taken away", async () => {
  const { call, run, secrets, keyring } = openPage();
  const store = (key: string, baseUrl = service.url) => call("model:key", { id: "own", baseUrl, key });
  const keyOfNextRun = async () => {
    await run();
    return service.requests.at(-1)?.key;
  };
  await store(KEY, "https://example.com/v1//chat/completions//");
  expect(await keyOfNextRun()).toBe("");
  await store(KEY);
  expect(await keyOfNextRun()).toBe(KEY);
  await store("");
  expect(await keyOfNextRun()).toBe("");
  expect([...secrets.keys()]).toEqual(["own@https://example.com/v1"]);

  await expect(store("k".repeat(12_001))).rejects.toThrow("密钥长度异常。");
  await expect(store(KEY, "http://example.com")).rejects.toThrow("在线服务须使用 HTTPS");
  keyring.open = () => Promise.reject(new Error("系统的钥匙串没有打开。"));
  await expect(store(KEY)).rejects.toThrow("系统的钥匙串没有打开。");
  expect(secrets.size).toBe(1);
});

test("a key that no header can carry is not shown", async () => {
  const { call, run } = openPage();
  for (const key of [`${KEY}\n${KEY}`, `${KEY}钥`]) {
    await call("model:key", { id: "own", baseUrl: service.url, key });
    await expect(run()).rejects.toThrow(new Error("密钥含有无法发送的字符，请重新填写。"));
  }
});
