import { expect, test } from "vitest";
import type { ModelMessage } from "../contract/bridge";
import type { ChatRequest } from "../contract/chat";
import { type StreamEvent, studioRouteId } from "../contract/guest";
import type { Settings } from "../contract/library";
import { smallBook } from "../story/fixtures";
import { modelWindows } from "../story/model-windows";
import { testService } from "./test-service";

const answering = (answer: string, calls: ChatRequest[] = []) =>
  testService({ books: [smallBook()] }, async request => {
    calls.push(request);
    request.onChunk?.(answer);
    return answer;
  });

const entry = (name: string) => ({ name, keywords: ["雾", "港"], content: "常年有雾。" });
const fills: [field: string, answer: string, outcome: unknown][] = [
  [
    "world",
    JSON.stringify({ world: [...Array.from("一二三四五六七八九十", entry), { name: "空" }] }),
    Array.from("一二三四五六七八", name => ({ name, keywords: "雾，港", content: "常年有雾。" })),
  ],
  [
    "suggested",
    "1. 上船\n2、问路\n\n3. 等雾散\n1.8 米的浪？\n5. 喊人\n6. 睡觉",
    ["上船", "问路", "等雾散", "1.8 米的浪？", "喊人"],
  ],
  ["summary", '```json\n{"value":" 雾里的信。 "}\n```', "雾里的信。"],
  ["all", '{"payload":{"name":"雾港","summary":7}}', { name: "雾港" }],
  ["summary", '{"value":"雾里\n有信。",\n}', "雾里\n有信。"],
  ["all", '{"pre_prompt":["你是灯。",{"语气":"冷"}]}', { pre_prompt: "你是灯。\n语气：冷" }],
];
test.each(fills)("fills %s", async (field, answer, outcome) => {
  const reply = await answering(answer).ask("POST /studio/ai-fill", { field, info: "雾港" });
  expect(reply).toEqual(field === "all" ? { field, payload: outcome } : { field, value: outcome });
});

test.each(["all", "summary"])("a record that breaks off fills nothing: %s", async field =>
  expect(answering('{"summary":"雾里').ask("POST /studio/ai-fill", { field, info: "雾港" })).rejects.toThrow(
    "格式有误",
  ),
);

test("what a model has finished before it was cut is filled in, and says so", async () => {
  const cutAfter = (answer: string) =>
    testService({}, async ({ onCut }) => {
      onCut?.("time");
      return answer;
    }).ask("POST /studio/ai-fill", { field: "all", info: "雾港" });
  const world = [entry("灯塔")];
  const answer = JSON.stringify({ name: "雾, {港}", world: [...world, entry("码头")] });
  const notice = expect.stringContaining("四分钟");
  for (const end of [-1, -20])
    expect(await cutAfter(answer.slice(0, end))).toMatchObject({
      payload: { name: "雾, {港}", world: [{ name: "灯塔" }, ...(end === -1 ? [{ name: "码头" }] : [])] },
      notice,
    });
  await expect(cutAfter('{"name":"雾')).rejects.toThrow("四分钟");
});

test("a small model is told less of a long work, first of its entries, and less of a long talk", async () => {
  const told: [work: number, talk: number][] = [];
  const answer = async ([, work, ...talk]: ModelMessage[]) => {
    expect(work?.content).toContain("夜里");
    // The one that is asked about stays, and none is told in part: its rewrite would lose the rest.
    const rows = JSON.parse(work?.content.replace(/^.*\n/, "") ?? "").world;
    expect(rows).toContainEqual(world[20]);
    expect(rows.every((row: object) => JSON.stringify(row).length > 900)).toBe(true);
    expect(talk.at(-1)?.content).toBe("短笛短一点");
    const length = told.push([work?.content.length ?? 0, talk.length]);
    if (length < 5) throw new Error("Error invoking remote method 'model:run': Error: 本次材料过长，请分段处理。");
    return "雾里的信。";
  };
  const windows = modelWindows();
  const { ask } = testService({}, request => windows.ask("small", request, answer));
  const world = Array.from({ length: 60 }, (_, at) => ({ name: at === 20 ? "短笛" : "灯", content: "雾".repeat(900) }));
  const context = { world, post_text: "夜里" };
  const history = Array.from({ length: 15 }, (_, at) => ({
    role: at % 2 ? "assistant" : "user",
    content: at < 14 ? "雾".repeat(900) : "短笛短一点",
  }));
  expect(await ask("POST /studio/ai-chat", { field: "summary", history, context })).toMatchObject({
    reply: "雾里的信。",
  });
  expect(told[0]?.[0]).toBeGreaterThan(35_000);
  expect(told[0]?.[1]).toBe(12);
  expect(told.at(-1)?.[0]).toBeLessThan(6000);
  expect(told.at(-1)?.[1]).toBeLessThan(5);
});

const long = "雾".repeat(4000);
const rewrites: [field: string, work: object][] = [
  ["pre_prompt", { description: long, pre_prompt: `${long}灯下没有影子。` }],
  ["world", { description: long, pre_prompt: long, world: [{ name: "灯塔", content: "灯下没有影子。" }] }],
];
test.each(rewrites)("a small model is told to its end what it is to write anew: %s", async (field, context) => {
  let told = "";
  const windows = modelWindows();
  const { ask } = testService({}, request =>
    windows.ask("small", request, async messages => {
      told = messages.map(({ content }) => content).join();
      if (told.length > 6000) throw new Error("本次材料过长，请分段处理。");
      return "好。";
    }),
  );
  await ask("POST /studio/ai-chat", { field, context, history: [{ role: "user", content: "把灯塔写得冷一些" }] });
  expect(told).toContain("灯下没有影子。");
});

test("a chat offers only what was asked for, and shows the model a form's whole source and how it hands in", async () => {
  const calls: ChatRequest[] = [];
  const service = answering('好的。{"update":{"form_html":"<b>","summary":"x"}}', calls);
  const content = `${"表".repeat(20_000)}把按钮放大`;
  const body = {
    field: "form",
    history: [{ role: "user", content }],
    current: { summary: "雾", form_html: "<i>", key: 1 },
  };
  expect(await service.ask("POST /studio/ai-chat", body)).toEqual({ reply: "好的。", update: { form_html: "<b>" } });
  const [task, reference, wish] = calls[0]?.messages ?? [];
  expect(task?.content).toContain('parent.postMessage({type:"lxy-form"');
  expect(reference?.content).toBe('已有作品设定：\n{"summary":"雾","form_html":"<i>"}');
  expect(wish?.content.endsWith("把按钮放大")).toBe(true);
});

const proposals: [field: string, answer: string, update: object][] = [
  ["opening", '{"reply":"好的。","opening":"船来了。"}', { opening_statement: "船来了。" }],
  ["world", '{"reply":"好的。","update":{"world":{"name":"雾"}}}', { world: [{ name: "雾" }] }],
  ["form", '{"reply":"好的。","update":{"form_html":"<b id="a">"}}', { form_html: '<b id="a">' }],
  ["name", '{"reply":"好的。","update":{"name":"《雾港》"}}', { name: "雾港" }],
  ["summary", '{"reply":"好的。","update":"雾里有信。"}', { summary: "雾里有信。" }],
  ["world", '好的。\n```json\n[{"name":"雾"}]\n```', { world: [{ name: "雾" }] }],
  ["form", '{"reply":"好的。"}\n```html\n<b>{"a":1}</b>\n```', { form_html: '<b>{"a":1}</b>' }],
  ["form", "好的。\n```html\n<b>{}</b>\n```\n试试看。", { form_html: "<b>{}</b>" }],
];
test.each(proposals)(
  "offers what a model has written for %s, also in another form than it was asked for: %s",
  async (field, answer, update) => {
    const history = [{ role: "user", content: "冷一些" }];
    expect(await answering(answer).ask("POST /studio/ai-chat", { field, history })).toEqual({
      reply: "好的。",
      update,
    });
  },
);

test("a form is offered also where its quotes have broken the record around it", async () => {
  const code = '<b id="a">\n{"a":1},"b"</b>';
  const asked = { field: "form", history: [{ role: "user", content: "冷一些" }] };
  const answer = `{"reply":"好的。","update":{"form_html":"${code.replace("\n", "\\n")}"}}`;
  expect(await answering(answer).ask("POST /studio/ai-chat", asked)).toMatchObject({ update: { form_html: code } });
});

test("an author reads to its end what a model says, whatever brackets it holds", async () => {
  const reply = "玩家的名字写作 {{user}}，开场时会换成真名。";
  const asked = { field: "summary", history: [{ role: "user", content: "怎么写名字" }] };
  expect(await answering(reply).ask("POST /studio/ai-chat", asked)).toEqual({ reply, update: {} });
});

test("a model is told what an author has written beside the studio's settings, and what a card is", async () => {
  const calls: ChatRequest[] = [];
  const characters = [{ id: "wen", name: "闻舟", identity: "摆渡人", description: "寡言。", hidden: "左手缺一指。" }];
  const worldEntries = [
    { id: "salt", name: "盐街", text: "四十一户。", hidden: "少了两户。" },
    { id: "source-configuration", name: "原始配置", text: '{"memory_limit":9}', visibility: "private" as const },
  ];
  const book = smallBook({ characters, worldEntries });
  const drafts = [book, { ...book, id: "card", catalogKind: "character" as const }].map(
    book => ({ id: book.id, book, mode: "simple", updatedAt: "2026-01-01T00:00:00.000Z" }) as const,
  );
  const { ask } = testService({ drafts }, async request => {
    calls.push(request);
    return "雾里的信。";
  });
  const current = { world: [{ name: "盐街" }], greetings: "船来了。" };
  for (const { id } of drafts)
    await ask("POST /studio/ai-fill", { app_id: studioRouteId(id), field: "summary", info: "短", current });
  const [world = "", card = ""] = calls.map(({ messages }) => messages[1]?.content);
  for (const text of [
    "摆渡人",
    "寡言。",
    "左手缺一指。",
    "盐街（2）",
    "四十一户。",
    "少了两户。",
    "灯亮了。",
    "船来了。",
  ])
    expect(world).toContain(text);
  expect(world).not.toContain("memory_limit");
  expect([world, card].map(told => told.includes("角色卡"))).toEqual([false, true]);
});

test.each([
  [{ info: " " }, "请输入 1 至 1200 字的作品设定。"],
  [{ info: "雾", byok_id: "gone" }, "选定的模型连接已移除，请重新选择。"],
])("refuses %j", async (body, message) =>
  expect(answering("{}").ask("POST /studio/ai-fill", body)).rejects.toThrow(message),
);

test("the preview plays one turn of the draft and keeps nothing", async () => {
  const service = answering("船离了岸。");
  await service.ask("GET /my/apps/harbour");
  const before = structuredClone(service.db);
  const play = async (test_message: string) => {
    const events: StreamEvent[] = [];
    await service.ask("POST /my/apps/harbour/preview", { test_message }, { events });
    return events;
  };
  const end = (text: string) => [
    { event: "text", data: { delta: text } },
    { event: "done", data: { len: text.length } },
  ];
  expect(await play("1")).toEqual(end("灯亮了。"));
  expect(await play("问路")).toEqual(end("船离了岸。"));
  expect(service.db).toEqual(before);
  await expect(play(" ")).rejects.toThrow("请输入测试消息。");
});

test("a preview that its author stops says so, and one that fails says why", async () => {
  const stop = new AbortController();
  const run = async (signal: AbortSignal) => {
    const events: StreamEvent[] = [];
    const service = testService(
      { books: [smallBook()], settings: { connections: [], routes: {} } as unknown as Settings },
      async () => {
        stop.signal.throwIfAborted();
        throw new Error("Error invoking remote method 'model:run': Error: 服务没有接受连接。");
      },
    );
    await service.ask("POST /my/apps/harbour/preview", { test_message: "问路" }, { events, signal });
    return events;
  };
  const done = { event: "done", data: { len: 0 } };
  expect(await run(new AbortController().signal)).toEqual([
    { event: "error", data: { msg: "服务没有接受连接。" } },
    done,
  ]);
  stop.abort();
  expect(await run(stop.signal)).toEqual([{ event: "stopped", data: {} }, done]);
});

test("a preview that the limit has cut off says so behind its text", async () => {
  const events: StreamEvent[] = [];
  const { ask } = testService({ books: [smallBook()] }, async ({ onCut }) => {
    onCut?.("limit");
    return "船离了";
  });
  await ask("POST /my/apps/harbour/preview", { test_message: "问路" }, { events });
  expect(events).toMatchObject([
    { event: "text" },
    { data: { msg: expect.stringContaining("上限") } },
    { event: "done" },
  ]);
});
