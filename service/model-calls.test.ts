import { expect, test, vi } from "vitest";
import type { ModelChunk, ModelMessage, ModelResult, ModelRun } from "../contract/bridge";
import { IN_CHINESE, inAnyRoom, ONLY_THOUGHTS, REPLY_LATE } from "../contract/chat";
import type { Library, Settings } from "../contract/library";
import { smallBook, smallSave } from "../story/fixtures";
import { newest } from "../story/plain-text";
import { bondMessages, bondRequest, invite, storyMessages } from "../story/world-engine";
import { createModelCalls } from "./model-calls";

const connection = {
  id: "a",
  name: "甲",
  baseUrl: "http://localhost/v1",
  model: "moon",
  inputPrice: 2,
  outputPrice: 8,
};

/** Calls against a host that answers as the test says. */
function shell(
  settings: Partial<Settings>,
  run: (run: ModelRun, tell: (delta: string) => void) => Promise<ModelResult>,
) {
  const db = { settings: { connections: [connection], routes: {}, usage: [], generationLanguage: "", ...settings } };
  let tell = (_chunk: ModelChunk) => {};
  const cancelled: string[] = [];
  const saves: string[] = [];
  let failSave = false;
  const calls = createModelCalls({
    db: db as unknown as Library,
    save: async () => {
      if (failSave) throw new Error("磁盘已满");
      saves.push(JSON.stringify(db));
    },
    desktop: {
      onChunk: listener => {
        tell = listener;
        return () => {};
      },
      cancelModel: async id => void cancelled.push(id),
      generateMessageMedia: async () => ({ type: "image/png", dataUrl: "data:" }),
      runModel: request => run(request, delta => tell({ id: request.id, delta })),
    },
  });
  return { calls, db, cancelled, saves, failSaves: () => (failSave = true) };
}

const answer = (content: string): ModelResult => ({ content, usage: { prompt_tokens: 1000, completion_tokens: 500 } });
const messages = [{ role: "user" as const, content: "走。" }];
/** A talk whose latest messages, as many as there is room for, always go along with what is asked. */
const talkOf = (said: ModelMessage[]) =>
  inAnyRoom(room => [...newest(said.slice(0, -1), room, ({ content }) => content), ...said.slice(-1)]);

test("a call takes the route of its purpose, streams, and says what it cost", async () => {
  const routed = { ...connection, id: "b", model: "sun" };
  let sent: ModelRun | undefined;
  const { calls, db } = shell({ connections: [connection, routed], routes: { worlds: "b" } }, async (run, tell) => {
    sent = run;
    tell("雾");
    tell("散了");
    return answer("雾散了");
  });
  const pieces: string[] = [];
  expect(await calls.chat({ messages, purpose: "worlds", onChunk: piece => pieces.push(piece) })).toBe("雾散了");
  expect(pieces).toEqual(["雾", "散了"]);
  expect(sent?.connectionId).toBe("b");
  expect(db.settings.usage).toMatchObject([
    { group: "worlds", model: "sun", input: 1000, output: 500, estimate: 0.006 },
  ]);
});

test("a call for a connection that is gone takes the default one", async () => {
  const asked: string[] = [];
  const { calls } = shell({ routes: { worlds: "gone" } }, async run => {
    asked.push(run.connectionId);
    return answer("好");
  });
  await calls.chat({ messages, purpose: "worlds" });
  await calls.chat({ messages, connectionId: "gone" });
  expect(asked).toEqual(["a", "a"]);
});

test("the output language goes into a copy of the system message", async () => {
  const system = { role: "system" as const, content: `甲。除非另有要求，${IN_CHINESE}乙。` };
  const { calls } = shell({ generationLanguage: "English" }, async run => answer(JSON.stringify(run.messages)));
  const sent = async (message: ModelMessage) => JSON.parse(await calls.chat({ messages: [message] }))[0].content;
  expect(await sent(system)).toMatch(/^甲。乙。\nUse English for/);
  expect(system.content).toContain(IN_CHINESE);
  const byAuthor = { ...system, content: `只写潮水。${IN_CHINESE}原文：${IN_CHINESE}` };
  expect(await sent(byAuthor)).toMatch(/^只写潮水。原文：输出使用简体中文。\nUse English for/);
  const save = smallSave([{ text: "闻舟解缆。", encounters: ["wen"] }]);
  const translated = smallSave(["闻舟解缆。"], { book: smallBook({ language: "繁體中文" }) });
  const siteConfig = { pre_prompt: `只写潮水。${IN_CHINESE}` };
  const directed = smallSave(["闻舟解缆。"], { book: smallBook({ language: "繁體中文", siteConfig }) });
  for (const [prompt] of [
    storyMessages(save, "上船"),
    storyMessages(translated, "上船"),
    storyMessages(directed, "上船"),
    bondMessages(invite([], save, "wen"), "在吗？"),
    bondMessages({ ...invite([], save, "wen"), language: "繁體中文" }, "在吗？"),
    [{ ...system, content: "你是互动小说作者的中文写作助手。" }],
  ])
    expect(await sent(prompt as ModelMessage)).not.toContain("中文");
  expect(JSON.parse(await calls.chat({ messages }))).toHaveLength(2);
});

test("nobody sees what a model thinks, and thoughts alone are no answer", async () => {
  const answers = ["灯<think>怎么写</think>亮了。", "先想想</think>灯亮了。", "再想想</think>灯亮了。", "<think>想"];
  const { calls } = shell({}, async (_run, tell) => {
    const text = answers.shift() ?? "";
    for (const piece of text.match(/.{1,4}/gs) ?? []) tell(piece);
    return answer(text);
  });
  const shown: string[] = [];
  const ask = async () => {
    const at = shown.push("") - 1;
    return calls.chat({ messages, onChunk: piece => (shown[at] += piece) });
  };
  for (let times = 0; times < 3; times++) expect(await ask()).toBe("灯亮了。");
  // How a model begins is known after its first answer.
  expect([shown[0], shown[2]]).toEqual(["灯亮了。", "灯亮了。"]);
  await expect(ask()).rejects.toThrow("模型只写了思考过程");
});

test("a talk is told again in less where no room is left, and later begins with what fits", async () => {
  const said = Array.from({ length: 14 }, (_, at) => ({ role: "user" as const, content: `${at}`.padStart(10, "潮") }));
  const sizes: number[] = [];
  const { calls } = shell({}, async ({ messages }) => {
    sizes.push(messages.length);
    if (messages.length > 10)
      throw new Error("Error invoking remote method 'model:run': Error: 本次材料过长，请分段处理。");
    return messages.length > 4 ? { content: "<think>还没想完", cut: "limit", usage: null } : answer("灯亮了。");
  });
  const ask = () => calls.chat(talkOf(said));
  for (let turns = 0; turns < 3; turns++) expect(await ask()).toBe("灯亮了。");
  expect(sizes).toEqual([14, 6, 3, 3, 3]);
  await expect(calls.chat({ messages: said })).rejects.toThrow("本次材料过长");
});

test("a long dialogue ends in an answer also where a window is very small", async () => {
  const sizes: number[] = [];
  const { calls } = shell({}, async ({ messages }) => {
    sizes.push(messages.length);
    if (messages.length > 4) throw new Error("本次材料过长，请分段处理。");
    return answer("灯亮了。");
  });
  const said = Array.from({ length: 42 }, () => ({ role: "user" as const, content: "潮" }));
  expect(await calls.chat(talkOf(said))).toBe("灯亮了。");
  expect(sizes).toEqual([42, 20, 9, 4]);
  // What is noted beside it is always short.
  for (let notes = 0; notes < 50; notes++) await calls.chat({ messages });
  await calls.chat(talkOf(said));
  expect(sizes.filter(size => size === 42)).toHaveLength(1);
});

test("a talk that was stopped isn't told again in less", async () => {
  const stop = new AbortController();
  const run = vi.fn(() => Promise.reject(new Error("本次材料过长，请分段处理。")));
  const asked = inAnyRoom(room => {
    if (room < Infinity) stop.abort();
    return [{ role: "user", content: "潮".repeat(Math.min(room, 100)) }];
  });
  await expect(shell({}, run).calls.chat({ ...asked, signal: stop.signal })).rejects.toThrow("操作已停止。");
  expect(run).toHaveBeenCalledOnce();
});

test("a first message too long for a model is said in short, and from then on at once", async () => {
  const sizes: number[] = [];
  const { calls } = shell({}, async ({ messages: [first] }) => {
    sizes.push(first?.content.length ?? 0);
    if ((first?.content.length ?? 0) > 100) throw new Error("本次材料过长，请分段处理。");
    return answer("记得。");
  });
  const asked = inAnyRoom(room => [
    { role: "system", content: "雾".repeat(room < 200 ? 1 : 900) },
    { role: "user", content: "还记得吗？" },
  ]);
  for (let letters = 0; letters < 2; letters++) expect(await calls.chat(asked)).toBe("记得。");
  expect(sizes).toEqual([900, 1, 1]);
});

test("what a slow model has written in time goes to whoever takes a cut reply", async () => {
  let thoughts = "";
  const { calls, db } = shell({}, async (_run, tell) => {
    tell(`${thoughts}灯亮了。雾`);
    throw new Error(`Error invoking remote method 'model:run': Error: ${REPLY_LATE}`);
  });
  const onCut = vi.fn();
  expect(await calls.chat({ messages, onCut })).toBe("灯亮了。雾");
  expect(onCut.mock.calls).toEqual([["time"]]);
  await expect(calls.chat({ messages })).rejects.toThrow(REPLY_LATE);
  thoughts = "<think>";
  await expect(calls.chat({ messages, onCut })).rejects.toThrow(REPLY_LATE);
  thoughts = "先想想。";
  db.settings.connections = [{ ...connection, model: "moon-r1" }];
  await expect(calls.chat({ messages, onCut })).rejects.toThrow(REPLY_LATE);
});

test("somebody with a long character remembers, and knows what was said last, also in a small window", async () => {
  const bond = invite([], smallSave([{ text: "闻舟解缆。", encounters: ["wen"] }]), "wen");
  bond.character.description = "雾".repeat(4000);
  bond.messages = Array.from({ length: 120 }, (_, at) => ({
    id: `${at}`,
    role: at % 2 ? "assistant" : "user",
    text: `${at}。`.padStart(100, "潮"),
  }));
  let told = "";
  const { calls } = shell({}, async ({ messages }) => {
    told = messages.map(({ content }) => content).join("\n");
    if (told.length > 7000) throw new Error("本次材料过长，请分段处理。");
    return answer("记得。");
  });
  await calls.chat(bondRequest(bond, "还记得吗？"));
  for (const known of ["闻舟解缆。", bond.messages.at(-1)?.text]) expect(told).toContain(known);
});

const manyDays = smallSave(
  Array.from({ length: 150 }, (_, day) => ({
    text: "闻舟解缆。",
    encounters: ["wen"],
    createdAt: new Date(2025, 0, day).toISOString(),
  })),
);
const manyEntries = smallSave([""], {
  book: smallBook({
    siteConfig: { world_book: Array.from({ length: 3000 }, () => ({ name: "灯", content: "亮着。" })) },
  }),
});
test.each([
  ["somebody who was met on many days", bondRequest(invite([], manyDays, "wen"), "在吗？")],
  ["a world of many entries", inAnyRoom(room => storyMessages(manyEntries, "上船", {}, { room }))],
])("%s has room in a very small window", async (_what, request) => {
  const { calls } = shell({}, async ({ messages }) => {
    if (messages.map(({ content }) => content).join("").length > 2500) throw new Error("本次材料过长，请分段处理。");
    return answer("在。");
  });
  expect(await calls.chat(request)).toBe("在。");
});

test("a model forgets nothing for a service that ends every answer early", async () => {
  const said = Array.from({ length: 14 }, (_, at) => ({ role: "user" as const, content: `${at}`.padStart(10, "潮") }));
  const sizes: number[] = [];
  const { calls } = shell({}, async ({ messages }) => {
    sizes.push(messages.length);
    return { content: "灯亮了，雾", cut: "limit", usage: null };
  });
  await calls.chat({ messages });
  for (let turns = 0; turns < 5; turns++) await calls.chat(talkOf(said));
  expect(sizes).toEqual([1, 14, 14, 7, 14, 14]);
});

test("a talk goes on in less where a service ends what it can't read without a word", async () => {
  const said = Array.from({ length: 14 }, (_, at) => ({ role: "user" as const, content: `${at}`.padStart(10, "潮") }));
  const sizes: number[] = [];
  const { calls } = shell({}, async ({ messages }) => {
    sizes.push(messages.length);
    if (messages.length > 4) throw new Error(ONLY_THOUGHTS);
    return answer("灯亮了。");
  });
  for (let turns = 0; turns < 3; turns++) await calls.chat(talkOf(said));
  expect(sizes).toEqual([14, 6, 3, 3, 3]);
});

test("replies grow again when a model was loaded with a smaller window", async () => {
  const replies: number[] = [];
  let window = 0;
  const { calls } = shell({}, async ({ messages }) => {
    replies.push(window - messages.reduce((sum, { content }) => sum + content.length, 0));
    return { content: "灯".repeat(replies.at(-1) ?? 0), cut: "limit", usage: null };
  });
  for (const [size, length] of [
    [150, 140],
    [60, 50],
    [60, 52],
    [60, 54],
  ] as const) {
    window = size;
    await calls.chat(
      talkOf([
        { role: "user", content: "潮".repeat(length - 10) },
        { role: "user", content: "潮".repeat(10) },
      ]),
    );
  }
  expect(replies).toEqual([10, 10, 8, 50]);
});

test("a model that was loaded with a larger window is soon told all again, however long it had a small one", async () => {
  const said = Array.from({ length: 14 }, () => ({ role: "user" as const, content: "潮".repeat(10) }));
  let [most, told] = [4, 0];
  const { calls } = shell({}, async ({ messages }) => {
    told = messages.length;
    if (told > most) throw new Error("本次材料过长，请分段处理。");
    return answer("灯亮了。");
  });
  for (let turns = 0; turns < 100; turns++) await calls.chat(talkOf(said));
  most = 14;
  for (let turns = 0; turns < 21 && told < 14; turns++) await calls.chat(talkOf(said));
  expect(told).toBe(14);
});

const early: [what: string, cuts: number[], reply: string, sizes: number[]][] = [
  ["goes on reading the whole story after one answer that ended early", [5], "灯亮了。", Array(30).fill(14)],
  ["reads less after two that met the end of its window, and more after a while", [9, 1], "灯", [14, 14, 6, 6, 14]],
  ["reads it all again as soon as more has fitted in", [9, 1], "灯".repeat(100), [14, 14, 6, 14, 14]],
];
test.each(early)("a model %s", async (_what, cuts, reply, expected) => {
  const sizes: number[] = [];
  const { calls } = shell({}, async ({ messages }) => {
    const written = cuts[sizes.push(messages.length) - 1];
    return written ? { content: "灯".repeat(written), cut: "limit", usage: null } : answer(reply);
  });
  // Each turn makes the story longer.
  for (let turn = 0; turn < 30; turn++) {
    const said = Array.from({ length: 14 }, (_, at) => ({
      role: "user" as const,
      content: `${at}`.padStart(10, "潮"),
    }));
    await calls.chat(talkOf([...said.slice(1), { role: "user", content: "潮".repeat(10 + turn) }]));
  }
  expect([...sizes.slice(0, expected.length - 1), sizes.at(-1)]).toEqual(expected);
});

test("what is remembered meanwhile gives way to a story on a service of this machine", async () => {
  const { calls, cancelled } = shell({}, run =>
    run.maxTokens ? new Promise(() => {}) : Promise.resolve(answer("走")),
  );
  void calls.chat({ messages, purpose: "memory", maxTokens: 400 });
  while (!calls.isBusy()) await new Promise(done => setTimeout(done));
  await calls.chat({ messages, purpose: "worlds" });
  expect(cancelled).toHaveLength(1);
});

test("a paid reply survives a failed save and is logged once", async () => {
  const parts = shell({}, async () => {
    parts.failSaves();
    return answer("留下了");
  });
  expect(await parts.calls.chat({ messages })).toBe("留下了");
  expect(parts.db.settings.usage).toHaveLength(1);
});

test("stopping cancels the running call, which fails as stopped, and refuses new ones", async () => {
  let end = (_error: Error) => {};
  const { calls, db, cancelled } = shell({}, () => new Promise((_done, failed) => (end = failed)));
  const call = calls.chat({ messages });
  const outcome = expect(call).rejects.toMatchObject({ name: "AbortError", message: "操作已停止。" });
  while (!calls.isBusy()) await new Promise(done => setTimeout(done));
  const idle = calls.stop();
  expect(cancelled).toHaveLength(1);
  end(new Error("Error invoking remote method 'model:run': Error: socket closed"));
  await outcome;
  await idle;
  expect(db.settings.usage).toMatchObject([{ status: "cancelled" }]);
  await expect(calls.chat({ messages })).rejects.toThrow("操作已停止。");
  calls.resume();
  expect(calls.isBusy()).toBe(false);
});

test("without a connection nothing is saved", async () => {
  const { calls, saves } = shell({ connections: [] }, async () => answer(""));
  await expect(calls.chat({ messages })).rejects.toThrow("请打开设置，添加一个本机或在线模型连接。");
  expect(saves).toEqual([]);
});
