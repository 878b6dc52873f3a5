import { expect, test, vi } from "vitest";
import type { Chat } from "../contract/chat";
import type { MemoryRecord, Save, Turn } from "../contract/library";
import { smallSave } from "./fixtures";
import { branchMemory, improveMemory, manualMemory, memoryOf, memoryPrompt, recordedMemory } from "./replica-memory";

const remembering = (replicaMemory: MemoryRecord, turns: (string | Partial<Turn>)[] = [""]): Save =>
  smallSave(turns, { replicaMemory });
const lastTurn = (save: Save): Turn => save.turns.at(-1) as Turn;

test("a save without a memory follows relationships only", () => {
  expect(memoryOf(smallSave())).toEqual({
    conversation_id: "save",
    summary: "",
    world: "",
    summary_on: 0,
    world_on: 1,
    revision: 0,
    updated_at: 0,
  });
});

const stored: [memory: MemoryRecord, read: MemoryRecord][] = [
  [
    { summary_on: "1", world_on: null },
    { summary_on: 1, world_on: 1 },
  ],
  [
    { summary_on: true, world_on: "0" },
    { summary_on: 1, world_on: 0 },
  ],
  [
    { summary_on: 2, world_on: 2 },
    { summary_on: 0, world_on: 0 },
  ],
  [
    { revision: "7", updated_at: "soon" },
    { revision: 7, updated_at: 0 },
  ],
  [
    { summary: { a: 1 }, world: null },
    { summary: "", world: "" },
  ],
];
for (const [memory, read] of stored)
  test(`stored ${JSON.stringify(memory)}`, () => expect(memoryOf(remembering(memory))).toMatchObject(read));

test("an edit changes what it gives and raises the revision", () => {
  const save = remembering({ summary: "1. 雾起", world: "闻舟是摆渡人", revision: 4 });
  const edited = manualMemory(save, { summary_on: 1, world: "", summary: undefined, revision: 99 });
  expect(edited).toMatchObject({ summary: "1. 雾起", world: "", summary_on: 1, world_on: 1, revision: 5 });
  expect(edited.updated_at).toBeGreaterThan(1.7e9);
  expect(manualMemory(save, { summary: "雾".repeat(9000) }).summary).toHaveLength(8000);
});

test("a turn is recorded under its number, with the people met", () => {
  const save = remembering({ summary_on: 1, summary: "1. 雾起\n手写的一行\n2. 灯灭", revision: 2 }, ["", "闻舟来了。"]);
  save.localCharacters = [{ id: "an", name: "阿安" }];
  const turn = {
    ...lastTurn(save),
    id: "new",
    action: "喊<b>他</b>",
    text: "<script>if (a) '</style>'</script>他回头。",
  };
  const memory = recordedMemory(save, { ...turn, encounters: ["an", "wen"] });
  expect(memory.summary.split("\n").at(-1)).toBe("3. 码头 · 喊 他 · 他回头。");
  expect(memory.world).toBe("第 2 次行动 · 码头。喊 他。相遇：闻舟、阿安。他回头。");
  expect(memory.revision).toBe(3);
  expect(save.replicaMemory?.revision).toBe(2);
  expect(recordedMemory(save, lastTurn(save), { summary: "8. 更早" })).toMatchObject({ summary: "8. 更早", world: "" });
});

test("the summary keeps thirty lines while the numbers rise", () => {
  const save = remembering({ summary_on: 1 });
  for (let i = 0; i < 33; i++) save.replicaMemory = recordedMemory(save, lastTurn(save));
  const lines = memoryOf(save).summary.split("\n");
  expect([lines.length, lines[0], lines[29]]).toEqual([30, "4. 码头", "33. 码头"]);
});

test("the prompt holds what is switched on", () => {
  const texts = { summary: "1. 雾起", world: "旧识" };
  const turns = ["闻舟救下你。"];
  const event = "第 1 回合 · 闻舟 → 玩家（救下） · 闻舟救下你。";
  expect(memoryPrompt(remembering({ ...texts, summary_on: 1 }, turns))).toBe(
    `【记忆总结】\n1. 雾起\n\n【人物关系网】\n旧识\n${event}`,
  );
  expect(memoryPrompt(remembering({ ...texts, world_on: 0 }, turns))).toBe("");
  expect(memoryPrompt(smallSave(["雾很大。"]))).toBe("");
  // In a small window it says how a long paragraph begins, and no heading stands alone.
  const long = remembering({ summary: `我是守塔人的女儿。${"雾".repeat(800)}`, summary_on: 1 });
  expect(memoryPrompt(long, "点灯", 20)).toBe(`【记忆总结】\n我是守塔人的女儿。${"雾".repeat(11)}`);
  expect(memoryPrompt(long, "点灯", 0.5)).toBe("");
});

test("a branch remembers its last visible exchanges", () => {
  const turns = Array.from({ length: 30 }, (_, i) => ({
    text: `第${i}幕\n【状态栏】生命：${i}【/状态栏】\n① 上船\n② 等天亮`,
    replicaHideQuery: i > 5,
    replicaHideAnswer: i > 20,
  }));
  const save = remembering({ summary: "旧", world: "旧", summary_on: 1, world_on: 0, revision: 8 }, turns);
  save.replicaMemoryAnchor = { turnId: "turn-1", base: {}, revision: 8 };
  branchMemory(save);
  const lines = memoryOf(save).summary.split("\n");
  expect([lines.length, lines[0], lines[4], lines[19]]).toEqual([20, "作品：第3幕", "作品：第5幕", "作品：第20幕"]);
  expect(save.replicaMemory).toMatchObject({ world: "", summary_on: 1, world_on: 0, revision: 0 });
  expect(save).not.toHaveProperty("replicaMemoryAnchor");

  const plain = smallSave();
  branchMemory(plain);
  expect(plain).not.toHaveProperty("replicaMemory");
});

const base = { summary_on: 1, summary: "1. 雾起" };
const improvements: [name: string, base: MemoryRecord, valid: boolean, answer: () => string, summary: string][] = [
  ["a better line", base, true, () => "1. 闻舟<b>撑船</b>\n离岸。", "1. 雾起\n2. 闻舟 撑船 离岸。"],
  ["a line that begins with a measure", base, true, () => "3.5米深的水。", "1. 雾起\n2. 3.5米深的水。"],
  ["a refusal", base, true, () => "你好，这个问题我暂时无法回答，让我们换个话题再聊聊吧。", "1. 雾起\n2. 码头"],
  ["an empty answer", base, true, () => " 1. ", "1. 雾起\n2. 码头"],
  [
    "a failure",
    base,
    true,
    () => {
      throw new Error("已停止");
    },
    "1. 雾起\n2. 码头",
  ],
  ["no longer wanted", base, false, () => "新", "1. 雾起\n2. 码头"],
  ["switched off", { ...base, summary_on: 0 }, true, () => "新", "1. 雾起"],
];
for (const [name, before, wanted, answer, summary] of improvements)
  test(`a model's summary: ${name}`, async () => {
    const save = remembering(before);
    const factual = recordedMemory(save, lastTurn(save));
    const chat = vi.fn<Chat>(async () => answer());
    const improved = await improveMemory(save, lastTurn(save), before, factual, { chat, valid: () => wanted });
    expect(improved).toEqual({ ...factual, summary });
    expect(chat).toHaveBeenCalledTimes(wanted && before.summary_on ? 1 : 0);
  });

test("a turn's note tells neither what is only offered nor the author's chapter, in which a free story can have gone on for days", async () => {
  const save = remembering({ summary_on: 1 }, [
    "雾很浓。",
    { title: "第一夜 · 码头", action: "等到天黑", text: "钟响了。\n\n**A.** 敲门\n**B.** 离开" },
  ]);
  const chat = vi.fn<Chat>(async () => "天黑时钟响了。");
  await improveMemory(save, lastTurn(save), { summary_on: 1 }, { summary_on: 1 }, { chat, valid: () => true });
  expect(chat.mock.calls.map(([{ messages }]) => messages[1]?.content).join()).toMatch(
    /玩家是旅人。沿用正文的语言.*\n（此前：…雾很浓。）\n/,
  );
  expect(JSON.stringify(chat.mock.calls)).not.toMatch(/第一夜|敲门/);
});
