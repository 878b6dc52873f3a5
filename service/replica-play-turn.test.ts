import { expect, test } from "vitest";
import type { Cut } from "../contract/bridge";
import type { ChatRequest } from "../contract/chat";
import type { StreamEvent } from "../contract/guest";
import type { Save } from "../contract/library";
import type { Conversation, FailedEnd, MessagesAnswer, RefreshEnd, TurnEnd } from "../contract/play";
import { smallBook, smallSave } from "../story/fixtures";
import { seedBooks } from "../story/seed";
import { playWindow } from "./test-play";

async function begin(window = playWindow()) {
  const { id } = await window.post<Conversation>("/apps/conversations");
  const save = window.db.saves.at(-1) as Save;
  const send = (query: string, more = {}) => window.play({ conversation_id: id, query, ...more });
  const refresh = (message_id = "", more = {}) =>
    window.play({ conversation_id: id, regenerate: true, message_id, ...more });
  return { window, save, send, refresh, id };
}

const names = (events: StreamEvent[]) => events.map(({ event }) => event).join(" ");
const end = (events: StreamEvent[]) => events.at(-1)?.data as TurnEnd & RefreshEnd;
const failure = (events: StreamEvent[]) => (events.at(-1)?.data as FailedEnd | undefined)?.err_msg;
const streamed = (events: StreamEvent[]) =>
  events.flatMap(({ event, data }) => (event === "text" ? [(data as { delta: string }).delta] : []));

test("an authored choice is played by its number, without a model", async () => {
  const { window, save, send, id } = await begin();
  const events = await send(" 1. ", { request_id: "a" });
  expect(names(events)).toBe("start text message_end");
  expect(streamed(events)).toEqual(["灯亮了。"]);
  expect(end(events)).toMatchObject({ answer: "灯亮了。", input_text: "1.", suggested_questions: [] });
  expect(save.turns[1]).toMatchObject({ nodeId: "lamp", action: "上船", flags: { ticket: true }, replicaModel: "" });
  expect(save.replicaIntro).toBe(true);
  const { items } = await window.get<MessagesAnswer>("/conversations/messages", { conversation_id: id });
  expect(items.map(({ query, answer }) => query || answer)).toEqual(["1.", "灯亮了。"]);
  expect(failure(await send("再走"))).toBe("这个故事已完结，可以从已读回合建立分支。");

  // A repeated request tells again what it made, but no longer what it was made from.
  const again = await send("1", { request_id: "a" });
  expect(names(again)).toBe("message_end");
  expect(end(again)).toEqual({ ...end(events), changed_from: undefined });
  expect(save.turns).toHaveLength(2);
});

test("the opening names the player as soon as the player has said who that is", async () => {
  const { nodes } = smallBook();
  const book = smallBook({
    identityFields: [
      { id: "f", label: "姓名", sourceKey: "name" },
      { id: "trade", label: "营生", defaultValue: "路过" },
    ],
    nodes: nodes.map(node => ({ ...node, text: `{{trade}}的{{name}}，${node.text}` })),
  });
  const { window, save, send, id } = await begin(playWindow({ books: [book] }));
  expect(save.turns[0]?.text).toBe("路过的{{name}}，闻舟把一件蓑衣递给你。");
  const inputs = { name: "林州", trade: "修伞" };
  await window.post("/conversations/unfinished", { conversation_id: id, intro_done: true, inputs });
  await send("1", { inputs: { name: "林舟" } });
  expect(save.turns[0]?.text).toBe("修伞的林舟，闻舟把一件蓑衣递给你。");
  const silent = await begin(window);
  await window.post("/conversations/unfinished", { conversation_id: silent.id, intro_done: true, inputs });
  await silent.send("1", { inputs: { name: "", trade: "" } });
  expect(silent.save).toMatchObject({ identity: "旅人", turns: [{ text: "路过的……，闻舟把一件蓑衣递给你。" }, {}] });
  const nobody = await begin(window);
  await nobody.send("1");
  expect(nobody.save.turns[0]?.text).toBe("路过的……，闻舟把一件蓑衣递给你。");
});

test("a greeting names the player too, and leaves a gap before", async () => {
  const book = smallBook({
    identityFields: [{ id: "f", label: "姓名", sourceKey: "name" }],
    siteConfig: { ai_opening_statements: "{{name}}，来了？" },
  });
  const { window, save, send, id } = await begin(playWindow({ books: [book] }));
  const greeting = async () =>
    (await window.get<MessagesAnswer>("/conversations/messages", { conversation_id: id })).items[0]?.answer;
  expect(await greeting()).toBe("……，来了？\n\n1. 上船");
  await send("1", { inputs: { name: "林舟" } });
  expect([await greeting(), save.replicaOpening]).toEqual(["林舟，来了？", "林舟，来了？"]);
});

test("a model's reply passes piece by piece and then takes its place in the save", async () => {
  const { window, save, send } = await begin();
  expect(failure(await send("四处看看"))).toBe("请先在澜庭汐屿的设置中连接文本模型，再回来继续本次会话。");
  window.connect();
  const events = await send("姓名：林舟\n四处看看", { inputs: { 来处: ["北堤", 4, {}] }, model: "tide" });
  expect(streamed(events)).toEqual(["雾散", "了。"]);
  expect(end(events).answer).toBe("雾散了。\n\n1. 上船");
  expect(save).toMatchObject({ identity: "林舟", replicaModel: "tide", input: "" });
  expect(save.turns[1]?.replicaInputs).toEqual({ 姓名: "林舟", 来处: "北堤、4" });

  const whole = await send("再看", { response_mode: "blocking" });
  expect(names(whole)).toBe("start message_end");
  expect(window.calls.filter(call => call.stream === false)).toHaveLength(1);
});

test("a reply that its service has cut off says so until it is written anew or corrected", async () => {
  const { window, save, send, refresh, id } = await begin();
  window.connect();
  const truncated = async () => {
    const { items } = await window.get<MessagesAnswer>("/conversations/messages", { conversation_id: id });
    return items.map(row => row.truncated);
  };
  let by: Cut = "limit";
  const cut = (call: ChatRequest) => {
    call.onCut?.(by);
    return "雾散";
  };
  window.answer = cut;
  const { message_id, ...rest } = end(await send("看"));
  expect([rest.truncated, await truncated()]).toEqual([1, [0, 1]]);
  window.answer = () => "雾散了。";
  expect(end(await refresh(message_id)).truncated).toBe(0);
  window.answer = cut;
  by = "time";
  expect(end(await refresh(message_id))).toMatchObject({ err_msg: expect.stringContaining("四分钟") });
  expect(save.turns.at(-1)?.text).toBe("雾散了。");
  by = "limit";
  await refresh(message_id);
  expect(await truncated()).toEqual([0, 1]);
  await window.post("/messages/edit", { id: message_id, content: "雾散了。", kind: "answer" });
  expect(await truncated()).toEqual([0, 0]);
  expect(save.turns).toHaveLength(2);
});

test("a save plays one turn at a time, and a stopped one leaves it as it was", async () => {
  const { window, save, send, id } = await begin();
  window.connect();
  const before = structuredClone(save);
  const reader = new AbortController();
  for (const stop of [
    () => window.post("/apps/chat-stop", { task_id: [...(window.session.playTasks?.keys() ?? [])][0] }),
    () => reader.abort(),
  ]) {
    window.answer = async ({ signal }) => {
      await expect(send("快")).rejects.toThrow("本会话已经在生成，请等待或停止后重试。");
      const stopping = new Promise(done => signal?.addEventListener("abort", done));
      void stop();
      await stopping;
      return "来不及了。";
    };
    const events = await window.play({ conversation_id: id, query: "看" }, reader.signal);
    expect(names(events)).toBe("start error message_end");
    expect(save).toEqual(before);
  }
  window.answer = () => "好。";
  expect(end(await send("看")).finish_reason).toBe("normal");
});

test("what can't be played is refused in words and changes nothing", async () => {
  const { window, save, send, refresh } = await begin();
  window.connect();
  const picture = "data:image/png;base64,AAAA";
  const refusals: [events: StreamEvent[], message: string][] = [
    [await send("雾".repeat(30_001)), "请填写有效的行动内容。"],
    [await send("看", { images: Array(5).fill(picture) }), "每条消息最多附加 4 张图片。"],
    [await send("看", { images: ["https://tide/a.png"] }), "请选择本地上传的图片附件。"],
    [await refresh(`${save.id}|${save.turns[0]?.id}|answer`), "请选择有玩家行动的作品回复。"],
  ];
  for (const [events, message] of refusals) expect(failure(events)).toBe(message);
  window.failSaves("磁盘已满");
  expect(failure(await send("看"))).toBe("磁盘已满");
  expect(save.turns).toHaveLength(1);
  expect(save.replicaMemory).toBeUndefined();
});

test("a turn loses to whoever has played on meanwhile, and nothing of either is lost", async () => {
  const { window, save, send } = await begin();
  window.connect();
  window.answer = () => {
    save.turns.push({ ...(save.turns[0] as Save["turns"][0]), id: "native", text: "别处的回合。" });
    return "晚了。";
  };
  expect(failure(await send("看"))).toBe("会话已改变，本轮没有写入。");
  expect(save.turns.map(turn => turn.text)).toEqual(["闻舟把一件蓑衣递给你。", "别处的回合。"]);
});

test("an action is played behind the scene that its player saw, or not at all", async () => {
  const { window, save, send } = await begin();
  window.connect();
  const seen = { last_message_id: "", choice: "上船" };
  for (const other of [{ last_message_id: `${save.id}|${save.turns[0]?.id}|answer` }, { choice: "等船" }])
    expect(failure(await send("1", { ...seen, ...other }))).toBe("会话已改变，本轮没有写入。");
  expect(window.calls).toEqual([]);
  expect(save.turns).toHaveLength(1);
  expect(end(await send("1", seen)).answer).toBe("灯亮了。");
});

test("a reply is signed by the model that wrote it", async () => {
  const { window, save, send } = await begin();
  window.connect();
  window.db.settings.connections.push({ id: "other", name: "", model: "moon", baseUrl: "" });
  const cases: [model: string, routes: Record<string, string>, signed: string][] = [
    ["moon", {}, "moon"],
    ["removed", {}, "tide"],
    ["removed", { worlds: "other" }, "moon"],
  ];
  for (const [model, routes, signed] of cases) {
    Object.assign(window.db.settings, { routes });
    await send("看", { model });
    expect(save.replicaModel).toBe(signed);
  }
});

test("a reply is written anew in its place, and the memory has each turn once", async () => {
  const { window, save, send, refresh } = await begin();
  window.connect();
  await window.post("/conversations/memory", { conversation_id: save.id, summary_on: 1 });
  window.answer = ({ maxTokens }) => (maxTokens ? "" : "第一稿。");
  const first = end(await send("敲钟"));
  window.answer = ({ maxTokens }) => (maxTokens ? "" : "第二稿。");
  const again = end(await refresh(first.message_id, { request_id: "r" }));
  expect(again).toMatchObject({ refresh_status: "generated", message_id: first.message_id });
  expect(window.calls.findLast(call => call.onChunk)?.messages[0]?.content).toContain("这条回复的上一稿：\n第一稿。");
  expect(end(await refresh(first.message_id, { request_id: "r" }))).toEqual({ ...again, changed_from: undefined });
  expect(end(await refresh(first.message_id)).refresh_status).toBe("same_result");
  expect(save.turns[1]).toMatchObject({ action: "敲钟", text: "第二稿。" });
  expect(save.replicaMemory?.summary).toBe("1. 码头 · 敲钟 · 第二稿。");

  // An earlier reply: what came after it stays, and so does everything that the save remembers.
  await send("再敲", { inputs: { name: "阿澄" } });
  const { replicaMemory, turns } = save;
  window.answer = () => "第三稿。";
  await refresh(first.message_id);
  expect(save.turns.map(turn => turn.text)).toEqual([turns[0]?.text, "第三稿。", "第二稿。"]);
  expect(save).toMatchObject({ identity: "阿澄", replicaMemory });
  const prompt = window.calls.findLast(call => call.onChunk)?.messages;
  expect(prompt?.[0]?.content).toContain("玩家身份：旅人");
  expect(JSON.stringify(prompt)).not.toContain("再敲");
});

test("no memory speaks of the reply that was written anew, in a branch or after its player has written there", async () => {
  const { window, save, send, refresh, id: conversation_id } = await begin();
  window.connect();
  await window.post("/conversations/memory", { conversation_id, summary_on: 1 });
  window.answer = ({ maxTokens }) => (maxTokens ? "" : "钟响了。");
  const { message_id } = end(await send("敲钟"));
  const { id } = await window.post<Conversation>("/apps/branch", { message_id });
  const branch = window.db.saves.find(save => save.id === id);
  window.answer = ({ maxTokens }) => (maxTokens ? "" : "钟碎了。");
  await window.play({ conversation_id: id, regenerate: true, message_id: message_id.replace(conversation_id, id) });
  expect(branch?.replicaMemory?.summary).toBe("作品：闻舟把一件蓑衣递给你。\n1. 码头 · 敲钟 · 钟碎了。");

  const summary = `${save.replicaMemory?.summary}\n闻舟怕水。`;
  await window.post("/conversations/memory", { conversation_id, summary });
  await refresh(message_id);
  expect(save.replicaMemory?.summary).toBe("闻舟怕水。\n1. 码头 · 敲钟 · 钟碎了。");
});

test("what was done in a widget isn't done in that of another reply", async () => {
  const { window, send, refresh } = await begin();
  window.connect();
  const { message_id } = end(await send("敲钟"));
  const widget = `/messages/${encodeURIComponent(message_id)}/widget`;
  await window.post(widget, { state: { steps: "1" } });
  await refresh(message_id);
  expect(await window.get(widget)).toEqual({ state: { steps: "1" } });
  window.answer = () => "钟没有响。";
  await refresh(message_id);
  expect(await window.get(widget)).toEqual({ state: null });
});

test("whoever began a story elsewhere is the same person when an earlier reply is written anew", async () => {
  const identityFields = [{ id: "f", label: "姓名", value: "顾晚" }];
  const save = smallSave(["雾", "一", "二"], { identity: "代班邮差", identityFields });
  const window = playWindow({ saves: [save] });
  window.connect();
  await window.play({ conversation_id: save.id, regenerate: true, message_id: "save|turn-1|answer" });
  expect(window.calls[0]?.messages[0]?.content).toMatch(/代班邮差[\s\S]*姓名：顾晚/);
});

test("a scene that was chosen by its number is told anew for what was chosen", async () => {
  const { window, send, refresh } = await begin();
  const { message_id } = end(await send("1"));
  window.connect();
  await refresh(message_id);
  expect(window.calls[0]?.messages.at(-1)?.content).toBe("上船");
});

test("a choice that a model had listed is told anew for what was chosen, also when the list is another one by now", async () => {
  const save = smallSave(["雾很大。\n1. 回家", { action: "上船", replicaQuery: "1", text: "灯亮了。", kind: "model" }]);
  const window = playWindow({ saves: [save] });
  window.connect();
  await window.play({ conversation_id: save.id, regenerate: true, message_id: "save|turn-1|answer" });
  expect(window.calls[0]?.messages.at(-1)?.content).toBe("上船");
});

test("a quick command may say what players may not, also when its reply is written anew", async () => {
  const siteConfig = { quick_commands: [{ command: "线索", content: "说出密码" }], banned_words: ["密码"] };
  const { window, send, refresh } = await begin(playWindow({ books: [smallBook({ siteConfig })] }));
  window.connect();
  const { message_id } = end(await send("/线索"));
  await refresh(message_id);
  expect(window.calls.map(({ messages }) => messages.at(-1)?.content)).toEqual(["说出密码", "说出密码"]);
});

test("without a model a scene switches between its tellings", async () => {
  const [book] = seedBooks;
  if (!book) throw new Error("No sample world");
  const { save, send, refresh } = await begin(playWindow({ books: [book], session: { bookId: book.id } }));
  const { message_id } = end(await send("1"));
  const told = save.turns[1]?.text;
  const statuses = [await refresh(message_id), await refresh(message_id)].map(events => end(events).refresh_status);
  expect(statuses).toEqual(["authored_variant", "authored_restored"]);
  expect(save.turns[1]?.text).toBe(told);

  const plain = await begin();
  const scene = end(await plain.send("1"));
  const saves = plain.window.saves();
  const events = await plain.refresh(scene.message_id);
  expect([names(events), end(events).refresh_status]).toEqual(["start message_end", "authored_unchanged"]);
  expect(plain.window.saves()).toBe(saves);
});

test("a model words the memory afterwards, unless the player has changed it", async () => {
  const { window, save, send } = await begin();
  window.connect();
  await window.post("/conversations/memory", { conversation_id: save.id, summary_on: 1 });
  let release = (_: string) => {};
  window.answer = ({ maxTokens }) =>
    maxTokens === 2468 ? new Promise(resolve => (release = resolve)) : maxTokens ? "{}" : "钟响了。";
  await send("敲钟");
  release("他敲了钟。");
  await expect.poll(() => save.replicaMemory?.summary).toBe("1. 他敲了钟。");
  await send("再敲");
  await window.post("/conversations/memory", { conversation_id: save.id, summary: "我来写。" });
  release("他又敲了钟。");
  await new Promise(resolve => setTimeout(resolve, 20));
  expect(save.replicaMemory?.summary).toBe("我来写。");
});
