import { expect, test } from "vitest";
import type { Book, Turn } from "../contract/library";
import { smallBook, smallSave } from "./fixtures";
import { siteMessages } from "./site-story";
import { storyMessages } from "./world-engine";
import { latestTurn } from "./world-scene";

const kinds: [name: string, book: Partial<Book>][] = [
  ["a world", {}],
  ["a world with the studio's settings", { siteConfig: { pre_prompt: "扮演向导。" } }],
  ["a character card", { catalogKind: "character" }],
  ["a character card with the studio's settings", { catalogKind: "character", siteConfig: { pre_prompt: "扮演她。" } }],
];

for (const [name, changes] of kinds)
  test(`the narrator of ${name} is told all that others are`, () => {
    const book = smallBook({
      playerIdentity: "代班邮差",
      language: "English",
      flagLabels: { ticket: "船票" },
      narration: { perspective: "只写{{name}}看见的", style: "冷峻", structure: "三段" },
      worldEntries: [{ id: "bell", name: "旧钟", text: "{{name}}敲过它。", hidden: "{{name}}会再敲一次。" }],
      ...changes,
    });
    const scenes = Array.from({ length: 30 }, (_, number) => ({
      action: `1. 走到第${number}根木桩`,
      text: `雾很浓。\n\n第${number}根木桩上系着一枚铜印。\n\n1. 收下\n2. 走开`,
      flags: { ticket: true },
    }));
    const identityFields = [{ id: "name", label: "name", value: "顾晚" }];
    const save = smallSave(scenes, { book, identity: "顾晚", identityFields });
    const [system, ...dialogue] = storyMessages(save, "敲钟", { memory: 10, context: 250 });
    for (const fact of [
      "雾港",
      "代班邮差，名叫顾晚",
      "。用English叙述玩家行动的后果",
      "船票：true",
      "由玩家自己选：「上船」。",
      "name：顾晚",
      "只写顾晚看见的。冷峻。三段",
      "旧钟：顾晚敲过它。",
      "顾晚会再敲一次。",
    ])
      expect(system?.content).toContain(fact);
    // What there is no room for in the dialogue is told in a line, in no more than that room again.
    const older = system?.content.split("之前完成的事件（可按回合号核对）\n")[1] ?? "";
    const [, number] =
      /\n第(\d+)回合 码头：1. 走到第\d+根木桩；雾很浓。 第\d+根木桩上系着一枚铜印。$/.exec(older) ?? [];
    expect(dialogue.map(({ content }) => content)).toContain(`1. 走到第${number}根木桩`);
    expect(older.length).toBeLessThan(310);
  });

test("what came of a choice can be told anew, and where nothing is offered nothing is said of it", () => {
  const told = (action: string, book: Partial<Book> = {}) =>
    storyMessages(smallSave(["雾很浓。"], { book: smallBook(book) }), action)[0]?.content;
  expect(told("等")).toContain("「上船」");
  expect(told("上船")).not.toContain("选项");
  expect(told("等", { narration: { mode: "free" } })).not.toContain("选项");
});

test("the narrator knows whom the author placed in a scene without naming them, and of a long cast the latest", () => {
  const characters = Array.from({ length: 60 }, (_, number) => ({
    id: `${number}`,
    name: `船工${number}号`,
    description: "话少。",
  }));
  const save = smallSave(
    characters.map(({ name }) => `${name}来了。`),
    { book: smallBook({ characters }) },
  );
  const told = () => [...(storyMessages(save, "等", { memory: 100 })[0]?.content.matchAll(/船工(\d+)号：/g) ?? [])];
  expect(told().map(([, number]) => Number(number))).toEqual(Array.from({ length: 20 }, (_, index) => 59 - index));
  save.turns.push({ ...latestTurn(save), text: "有人站在窗边。", encounters: ["3"] });
  expect(told()[0]?.[1]).toBe("3");
});

test("the narrator still knows whom the player is with when they have long been only 他", () => {
  const told = (changes: Partial<Turn>, book: Partial<Book> = {}) => {
    const turns = [changes, ...Array.from({ length: 8 }, () => "他没有说话。")];
    return storyMessages(smallSave(turns, { book: smallBook({ characters, ...book }) }), "等他", { memory: 3 })[0]
      ?.content;
  };
  const [quay] = smallBook().nodes;
  // So many that not all of them are told.
  const others = Array.from({ length: 20 }, (_, id) => ({ id: `${id}`, name: `船工${id}号`, description: "话少。" }));
  const characters = [...others, ...smallBook().characters];
  expect(told({ text: "有人在等你。" })).toContain("闻舟：摆渡人。");
  const nodes = quay ? [{ ...quay, encounters: [] }] : [];
  expect(told({ text: "闻舟在等你。" }, { nodes })).toContain("闻舟：摆渡人。");
  expect(told({ text: "有人在等你。" }, { nodes })).not.toContain("闻舟");
});

test("only the first of the older turns is an opening, whatever a player has taken out", () => {
  const turns = ["雾很浓。", { action: "", text: "钟响了。" }, { action: "敲钟", text: "" }, "灯亮了。"];
  const told = storyMessages(smallSave(turns), "等", { memory: 1 })[0]?.content;
  expect(told).toMatch(/\n第1回合 码头：开场；雾很浓。\n第2回合 码头：钟响了。\n第3回合 码头：敲钟$/);
});

test("a summary takes nothing from what a narrator is told without it", () => {
  const save = smallSave(["雾很浓。", "钟响了。", "灯亮了。", "船来了。"], { book: smallBook({ siteConfig: {} }) });
  const told = (summary: string) => siteMessages(save, "等", { memory: 2 }, { summary })?.[0]?.content;
  expect(told("")).toMatch(/\n第1回合 .*\n第2回合 .*$/);
  expect(told("上岸。")).toBe(told("")?.replace("之前完成", "较早的经历：上岸。\n\n$&"));
});

test.each(kinds)("the narrator of %s is told again what an action names of long ago", (_name, changes) => {
  const fog = "雾很浓。".repeat(40);
  const scenes = Array.from({ length: 90 }, () => ({ action: "继续往前走", text: `${fog}潮水在退。${fog}` }));
  scenes[3] = { action: "走到栈桥", text: `${fog}林苇塞给你一把铜钥匙，说是七号仓的。${fog}` };
  const told = (action: string, turns = 90, options = {}) => {
    const save = smallSave(scenes.slice(0, turns), { book: smallBook(changes) });
    return storyMessages(save, action, { memory: 10 }, options).at(-1)?.content;
  };
  const action = "把那天给我的铜钥匙拿出来";
  const scene = /^（.*\n第4回合 码头：走到栈桥；[^第]*铜钥匙，说是七号仓的。[^第]*）\n\n把那天给我的铜钥匙拿出来$/;
  expect(told(action)).toMatch(scene);
  expect(told(action, 90, { summary: "上岸。", room: 1000 })).toMatch(scene);
  expect(told("继续往前走")).toBe("继续往前走");
  expect(told(action, 20), "a line tells how the scene begins and ends").toMatch(scene);
  scenes[3] = { action: "走到栈桥", text: "林苇塞给你一把铜钥匙。" };
  expect(told(action, 20), "a line tells all of it").toBe(action);
  scenes[3] = { action: "I go to the pier", text: `${fog}Mara hands you an astrolabe. ${fog}` };
  expect(told("I look through the astrolabe")).toContain("Mara hands you an astrolabe.");
});

test("the narrator of a work with a short memory knows also the middle of the latest scenes, where an action names it", () => {
  const fog = "雾很浓。".repeat(100);
  const found = { action: "走到栈桥", text: `${fog}林苇塞给你一把铜钥匙，说是七号仓的。${fog}` };
  const book = smallBook({ siteConfig: { memory_type: 2 } });
  const told = (action: string) =>
    storyMessages(smallSave(["起雾了。", found, "船来了。"], { book }), action).at(-1)?.content;
  expect(told("用铜钥匙开门")).toMatch(/第2回合 码头：走到栈桥；[^第]*林苇塞给你一把铜钥匙，说是七号仓的。/);
  expect(told("上船")).toBe("上船");
});

const lore = Array.from("子丑寅卯辰巳午未申酉戌亥", sign => {
  const name = `${sign}时的钟`;
  return { id: sign, name, keywords: ["钟"], text: `${name}在塔上。${"雾很浓。".repeat(100)}` };
});
const worldBooks: [name: string, book: Partial<Book>][] = [
  ["the entries of a world", { worldEntries: lore }],
  ["the studio's entries", { siteConfig: { world_book: lore.map(({ text, ...row }) => ({ ...row, content: text })) } }],
  ["entries that say the same", { siteConfig: { world_book: lore.map(() => ({ content: lore[6]?.text ?? "" })) } }],
];
test.each(worldBooks)("in a small window, %s leave room for the story", (_name, book) => {
  const save = smallSave(["雾很浓。", `${"潮水在退。".repeat(40)}灯亮了。`], { book: smallBook(book) });
  const [system, ...dialogue] = storyMessages(save, "敲午时的钟", {}, { room: 600 });
  expect(system?.content).toContain("午时的钟在塔上。");
  expect(system?.content.length).toBeLessThan(1000);
  expect(dialogue.at(-2)?.content).toMatch(/^潮水在退。.*灯亮了。$/);
});

test("in a small window the narrator knows the scene that an action speaks of, the first action and the last one", () => {
  const scenes = Array.from({ length: 30 }, () => ({ action: "沿着堤走", text: "雾很浓。".repeat(30) }));
  const save = smallSave(
    scenes.with(1, { action: "我来找哥哥", text: "" }).with(5, { action: "记下贺家的口令", text: "" }),
  );
  const told = storyMessages(save, "我照那句口令回答", {}, { room: 800 })[0]?.content ?? "";
  expect(Array.from(told.matchAll(/第(\d+)回合/g), ([, place]) => Number(place))).toEqual([2, 6, 24]);
});

test("a model is told the end of the last scene, however little room an author's own prompt leaves", () => {
  const save = smallSave([`${"雾很浓。".repeat(200)}灯灭了。`]);
  expect(storyMessages(save, "点灯", {}, { room: 1 }).at(-2)?.content).toMatch(/^…(雾很浓。){50,}灯灭了。$/);
});
