import { expect, test, vi } from "vitest";
import type { ModelMessage } from "../contract/bridge";
import type { ChatRequest } from "../contract/chat";
import type { Character } from "../contract/library";
import { smallSave } from "./fixtures";
import { modelWindows } from "./model-windows";
import { offerScene, readScenes, sceneAsKnown } from "./shared-scenes";

const wen: Character = { id: "wen", name: "闻舟", description: "摆渡人。" };
const save = smallSave([
  "雾。",
  { action: "我怕水。我跟着他。", text: "他把铜哨放进你手心。你没有说自己怕水。\n1. 吹哨\n2. 收好" },
  { action: "去邮局", text: "“闻舟的事别告诉他。”她说。" },
]);

test("a model tells in which scenes somebody took part, and they know nothing of what was kept from them", async () => {
  const chat = vi.fn(async (_: ChatRequest) => '好的：{"scenes":[{"scene":2,"unseen":[0,3,9]},{"scene":7}]}');
  const { scenes, left } = await readScenes(save, wen, save.turns.length, { chat });
  expect([scenes, left]).toEqual([[{ turnId: "turn-1", unseen: [0, 3] }], 0]);
  expect(chat.mock.calls[0]?.[0].messages[1]?.content).toContain(
    "场景 2「码头」\n0 你：我怕水。\n1 你：我跟着他。\n2 他把铜哨放进你手心。",
  );
  const loose = async () => '{"scenes":[{"scene":1,"unseen":null},{"scene":2,"unseen":"0、2-3"}]}';
  expect((await readScenes(save, wen, 2, { chat: loose })).scenes.map(({ unseen }) => unseen)).toEqual([[], [0, 2, 3]]);
  // Novels call the player by name.
  const named = { ...save, identityFields: [{ label: "姓名", value: "林舟" }] };
  await readScenes(named, wen, 3, { chat });
  expect(chat.mock.lastCall?.[0].messages[0]?.content).toMatch(/玩家是旅人.*林舟/);
  const known = save.turns[1] && sceneAsKnown(save, save.turns[1], scenes[0]?.unseen);
  expect(known).toBe("你：我跟着他。\n他把铜哨放进你手心。");
  for (const unclear of ["他都在。", '{"scenes":[2]}', '{"scenes":[{"scene":"第2回合"},{"scene":9}]}'])
    await expect(readScenes(save, wen, 3, { chat: async () => unclear })).rejects.toThrow("模型没有读出同场的场景");
});

test("what is said right behind a sentence is told and kept with the mark that opens it", async () => {
  const said = smallSave(["她没有回头。「走吧。」他说。“慢点！”（雾更浓了。）『好？』「好。」"]);
  const chat = vi.fn(async (_: ChatRequest) => '{"scenes":[{"scene":1,"unseen":[0,2,4]}]}');
  const { scenes } = await readScenes(said, wen, 1, { chat });
  expect(chat.mock.calls[0]?.[0].messages[1]?.content).toBe(
    "场景 1「码头」\n0 她没有回头。\n1 「走吧。」\n2 他说。\n3 “慢点！”\n4 （雾更浓了。）\n5 『好？』\n6 「好。」",
  );
  expect(said.turns[0] && sceneAsKnown(said, said.turns[0], scenes[0]?.unseen)).toBe(
    "「走吧。」“慢点！”『好？』「好。」",
  );
});

test("an opening that stands above the messages is a scene too", () => {
  const beginningOf = (turns: Parameters<typeof smallSave>[0], replicaOpening: string) => {
    const begun = smallSave(turns, { replicaOpening });
    return begun.turns[0] && offerScene(begun, begun.turns[0]).beginning;
  };
  expect(beginningOf(["他按住铜钱。", "雾。"], "")).toBe("他按住铜钱。");
  expect(beginningOf(["他按住铜钱。", "雾。"], "来了？")).toBe("来了？");
  expect(beginningOf(["他按住铜钱。", { kind: "import", text: "雾。" }], "")).toBe("");
});

test("a scene is named after what the player did, and a long action shows that it goes on", () => {
  const acted = smallSave(["雾。", { action: `我${"等".repeat(90)}`, text: "船来了。" }]);
  expect(acted.turns[1] && offerScene(acted, acted.turns[1]).name).toMatch(/^第 2 回合 · 码头 · 我等+…$/);
});

test("a long story is read from its end, as much at once as a small window holds", async () => {
  const long = smallSave(Array.from({ length: 30 }, (_, at) => `${at}${"雾".repeat(at === 9 ? 20_000 : 998)}。`));
  const lengths: number[] = [];
  const chat = async ({ messages }: ChatRequest) => {
    lengths.push(messages.reduce((sum, { content }) => sum + content.length, 0));
    return '{"scenes":[]}';
  };
  for (let left = long.turns.length; left > 0; ) ({ left } = await readScenes(long, wen, left, { chat }));
  // What came before is not looked at again: the player may have taken it out.
  expect(await readScenes(long, wen, 30, { chat, from: 28 })).toEqual({ scenes: [], left: 28 });
  expect(lengths.pop()).toBeLessThan(3500);
  expect(lengths.length).toBeGreaterThan(4);
  expect(Math.max(...lengths)).toBeLessThan(7500);
});

test("a window that holds less is given the newest", async () => {
  const long = smallSave(Array.from({ length: 5 }, (_, at) => `${at}${"雾".repeat(998)}。`));
  const asked = vi.fn(async (messages: ModelMessage[]) => {
    if ((messages[1]?.content.length ?? 0) > 3000) throw new Error("本次材料过长，请分段处理。");
    return messages[1]?.content.includes("场景 5") ? '{"scenes":[{"scene":5}]}' : '{"scenes":[{"scene":1}]}';
  });
  const chat = (request: ChatRequest) => modelWindows().ask("small", request, asked);
  expect(await readScenes(long, wen, 5, { chat })).toEqual({
    scenes: [{ turnId: "turn-4", unseen: [] }],
    left: 4,
  });
  // A single scene that is too long must not stand in the way of all before it.
  const chapter = smallSave([`他来了。${"雾从堤上漫下来，看不见灯。".repeat(300)}他走了。`]);
  const { scenes, left } = await readScenes(chapter, wen, 1, { chat });
  expect(left).toBe(0);
  expect(asked.mock.lastCall?.[0][1]?.content).toMatch(/^场景 1「码头」\n0 他来了。.*\n301 他走了。$/s);
  // Nobody has looked for secrets in what is left out.
  const known = chapter.turns[0] && sceneAsKnown(chapter, chapter.turns[0], scenes[0]?.unseen);
  expect(known).toMatch(/^他来了。.*他走了。$/s);
  expect(known?.length).toBeLessThan(3000);
});
