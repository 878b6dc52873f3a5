import { expect, test } from "vitest";
import type { BondMemory } from "../contract/library";
import { recall, tellMemories, tellTimes } from "./bond-memory";

const scene = (text: string, fields: Partial<BondMemory> = {}): BondMemory => ({
  id: text,
  text,
  source: "存档回合",
  ...fields,
});

const wen = { id: "wen", name: "闻舟", description: "" };

test("what the player wrote or corrected holds over what was told, and it is clear who says 你", () => {
  const memories = [
    scene("他给你一只铜哨。"),
    scene("约在初四。", { corrected: true, scene: "第3回合「堤上」" }),
    scene("你给我的哨子是银的。", { source: "手动补充" }),
    // An earlier version had the player write what came of a scene.
    scene("我把灯给了他。", { excerpt: "你把灯递过去。" }),
    scene("明天我来接你。", { source: "聊天消息", messageId: "letter" }),
  ];
  const messages = [
    { id: "letter", role: "assistant" as const, text: "明天我来接你。", at: `${new Date(2027, 0, 2, 22, 5)}` },
  ];
  expect(tellMemories({ character: wen, memories, messages }, [], 1000).split("\n").slice(1)).toEqual([
    "他给你一只铜哨。",
    "对方写的：",
    "我把灯给了他。",
    "第3回合「堤上」",
    "约在初四。（这一段由对方更正过，与别处不同时以此为准，除非后来又改了）",
    "后来说定的事，与别处不同时以此为准，除非后来又改了：",
    "对方说：你给我的哨子是银的。",
    "闻舟在2027年1月2日 星期六 22:05说：明天我来接你。",
  ]);
});

test("somebody knows themselves in a scene that calls them by another name", () => {
  const character = { ...wen, aliases: ["船家"] };
  expect(tellMemories({ character, memories: [scene("船家解缆。")], messages: [] }, [], 1000)).toMatch(/^[^\n]*船家/);
});

test("scenes are told as they were played, and change what was agreed in a talk before, whenever they came along", () => {
  const day = (number: number) => `2026-01-0${number}T00:00:00.000Z`;
  const messages = [2, 3, 5].map(at => ({ id: `${at}`, role: "user" as const, text: "", at: day(at) }));
  const said = (text: string, messageId: string, fields = {}) =>
    scene(text, { source: "聊天消息", messageId, ...fields });
  const memories = [
    scene("改到初十，不带灯。", { at: day(4), scene: "第12回合「堤上」" }),
    said("那就初五。", "2"),
    said("带上灯。", "3", { corrected: true }),
    said("明天带伞。", "3", { corrected: true, at: day(6) }),
    said("初十见。", "5"),
    // An earlier version didn't say when.
    scene("约在初三。", { scene: "第3回合「堤上」" }),
  ];
  expect(tellMemories({ character: wen, memories, messages }, [], 1000).split("\n").slice(1)).toEqual([
    "第3回合「堤上」",
    "约在初三。",
    expect.stringMatching(/^（这以后在聊天里，对方在2026年1月2日.*说：那就初五。）$/),
    "第12回合「堤上」",
    "改到初十，不带灯。",
    "后来说定的事，与别处不同时以此为准，除非后来又改了：",
    expect.stringMatching(/^对方在2026年1月3日.*说：带上灯。$/),
    // Its 明天 is that of the letter.
    expect.stringMatching(/^对方在2026年1月3日.*说：明天带伞。（对方在2026年1月6日.*更正过）$/),
    expect.stringMatching(/^对方在2026年1月5日.*说：初十见。$/),
  ]);
  // Somebody may have taken all scenes out.
  const talk = memories.filter(({ messageId }) => messageId);
  expect(tellMemories({ character: wen, memories: talk, messages }, [], 1000)).toMatch(
    /对方在2026年1月5日.*说：初十见。$/,
  );
});

test("somebody with a long story and a long talk answers without holding the page", () => {
  const dated = (at: number) => ({ id: `${at}`, at: new Date(2026, 0, 1, 0, at).toISOString() });
  const tellingTime = (size: number) => {
    const messages = Array.from({ length: size / 10 }, (_, at) => ({
      ...dated(at * 10),
      role: "user" as const,
      text: "",
    }));
    const memories = [
      ...messages.map(({ id }) => scene("好。", { source: "聊天消息", messageId: id })),
      ...Array.from({ length: size }, (_, at) => scene("他点头。", dated(at))),
    ];
    const start = performance.now();
    tellMemories({ character: wen, memories, messages }, [], 1000);
    return performance.now() - start;
  };
  tellingTime(200);
  expect(tellingTime(2000)).toBeLessThan(100 * Math.max(tellingTime(200), 1));
});

test("of a long story those scenes are told whole that are new or have to do with the question, the others in a line", () => {
  const scenes = Array.from({ length: 60 }, (_, at) =>
    scene(
      `第${at}夜，${[20, 24, 28].includes(at) ? "他给你起名半靴" : "风很大"}。${"潮水涨了又退。".repeat(60)}第${at}夜完。`,
    ),
  );
  const tellingOf = (question: string) =>
    tellMemories({ character: wen, memories: scenes, messages: [] }, [question], 4800).split("\n").slice(1);
  const isWhole = (lines: string[], night: number) => lines.includes(scenes[night]?.text ?? "");
  const asked = tellingOf("为什么叫我半靴？");
  expect([isWhole(asked, 20), isWhole(asked, 59), isWhole(asked, 30)]).toEqual([true, true, false]);
  expect(isWhole(tellingOf("今天冷吗？"), 20)).toBe(false);
  expect(asked.some(line => line.startsWith("第45夜") && line.length < 100)).toBe(true);
  expect(asked.join("").length).toBeLessThan(7000);
});

test("it is told when something was said or played: of the last day to the hour, and in which order", () => {
  const at = (...[day, hour, minute]: [number, number, number]) => `${new Date(2027, 0, day, hour, minute)}`;
  const said = (text: string, ...moment: [number, number, number]) => ({
    id: text,
    role: "user" as const,
    text,
    at: at(...moment),
  });
  const letters = [
    { ...said("旧", 1, 1, 1), at: undefined },
    said("明天拔牙。", 2, 9, 0),
    said("嗯", 2, 22, 40),
    said("改到初十。", 23, 20, 0),
    said("好", 23, 20, 10),
    said("两小时后上船。", 24, 18, 0),
    // The clock was set back.
    said("早", 1, 9, 0),
  ];
  const scenes = [scene("改到初五。", { scene: "第9回合「堤上」", at: at(23, 20, 5) })];
  const tellingOf = (room: number) => tellTimes(letters, scenes, new Date(2027, 0, 24, 19, 30), room).split("；");
  const latest = [
    "「改到初十。」说于2027年1月23日 星期六 20:00",
    "第9回合「堤上」经历于2027年1月23日 星期六 20:05",
    "「好」说于2027年1月23日 星期六 20:10",
    "「两小时后上船。」说于2027年1月24日 星期日 18:00。",
  ];
  expect(tellingOf(Infinity)).toEqual([
    "现在是2027年1月24日 星期日 19点多",
    "「早」说于2027年1月1日 星期五 09:00",
    "「明天拔牙。」说于2027年1月2日 星期六 09:00",
    ...latest,
  ]);
  expect(tellingOf(800).slice(1)).toEqual(latest);
});

test("in a small window the player's own corrections and what they have pinned go before all else", () => {
  const agreed = Array.from({ length: 60 }, (_, at) => scene(`第${at}次约好下回去看潮水。`, { source: "聊天约定" }));
  const memories = [
    scene("花生一口也不能吃。", { source: "手动补充", pinned: true }),
    scene("猫叫阿黄。", { source: "聊天消息", corrected: true }),
    ...agreed,
  ];
  const told = tellMemories({ character: wen, memories, messages: [] }, ["下回去哪里看潮水？"], 200);
  expect(told).toContain("花生一口也不能吃。");
  expect(told).toContain("猫叫阿黄。");
  expect(told).toContain("第59次");
  expect(told).not.toContain("第30次");
});

test("of what the player has written at length a small window is told the part that is asked about, beside all short notes", () => {
  const text = `${"雾很大。".repeat(200)}暗语是潮生。${"雾很大。".repeat(200)}`;
  const notes = Array.from({ length: 9 }, (_, at) => `第${at}次${"带了灯，".repeat(14)}没有下雨。`);
  const memories = [...notes, text].map(one => scene(one, { source: "手动补充" }));
  const told = tellMemories({ character: wen, memories, messages: [] }, ["暗语是什么？"], 900);
  for (const known of [...notes, "暗语是潮生。"]) expect(told).toContain(known);
});

test("a part of a long scene has no half signs, which services refuse", () => {
  const memories = [scene(`潮${"🌊".repeat(900)}`)];
  const told = tellMemories({ character: wen, memories, messages: [] }, [], 1000);
  expect(told).toContain("🌊");
  expect(told.isWellFormed()).toBe(true);
});

test("of a long letter that is too old to go along, a small window is told what the question names", () => {
  const letter = (role: "user" | "assistant", text: string) => ({ id: text, role, text });
  const older = [
    letter("user", `${"雾很大。".repeat(100)}馄饨里别放香菜，我过敏。${"雾很大。".repeat(100)}`),
    letter("assistant", `记下了。${"潮水涨了又退。".repeat(60)}`),
  ];
  const told = recall("闻舟", older, [], "馄饨怎么点？", 300);
  expect(told).toContain("馄饨里别放香菜，我过敏。");
  expect(told.length).toBeLessThan(400);
});

test("a recipe that the question names is recalled whole, beside other long letters that it may mean", () => {
  const steps = Array.from({ length: 40 }, (_, at) => `第${at}步，放${at}颗红豆，等水开。`).join("");
  const letters = [
    `外婆的红豆汤：${steps}`,
    ...Array.from("甲乙丙", at => `外婆${at}。${`${at}潮水涨了又退。`.repeat(90)}`),
  ];
  const older = letters.map(text => ({ id: text, role: "user" as const, text }));
  const latest = Array.from({ length: 40 }, (_, at) => ({
    id: `${at}`,
    role: "user" as const,
    text: `第${at}天很冷。`,
  }));
  const told = recall("闻舟", older, latest, "外婆的红豆汤怎么煮？", 2400);
  expect(told).toContain(steps);
  for (const at of "甲乙丙") expect(told).toContain(`外婆${at}。`);
});

test.each([
  ["你还记得我妈不能吃什么吗？", "贝类"],
  ["2月6日是什么日子来着？", "成绩"],
  ["她那条蛇叫啥？", "豆豆"],
  ["マリアの好き嫌い、覚えてる？", "ピーマン"],
])("asked %s, somebody recalls what is meant, not earlier questions in the same words", (question, meant) => {
  const said = [
    "她从来不吃贝类。",
    "成绩2月6日公布。",
    "阿宁养了玉米蛇，名字是豆豆。",
    "マリアはピーマンが食べられない。",
    ..."一二三四五六".split("").map(at => `${at}，你还记得是什么日子来着？`),
  ];
  const older = said.map(text => ({ id: text, role: "user" as const, text }));
  expect(recall("闻舟", older, [], question, 40)).toContain(meant);
});

test("somebody recalls what was written on a day that is named", () => {
  const older = ["面坨了。", "牙终于不疼了。", "我又去买了伞。"].map((text, day) => ({
    id: text,
    role: "user" as const,
    text,
    at: `${new Date(2026, 11, 2 + day, 20)}`,
  }));
  expect(recall("闻舟", older, [], "12月3号我干嘛去了？", 10).split("\n").slice(1)).toEqual([
    "对方在2026年12月3日 星期四 20:00说：牙终于不疼了。）",
  ]);
});

test("two of many letters that go along name somebody else's 爷爷, and the player's is recalled all the same", () => {
  const letter = (text: string) => ({ id: text, role: "user" as const, text });
  const latest = Array.from({ length: 20 }, (_, at) => letter(at < 2 ? `邵爷爷又来了${at}次。` : `第${at}天很冷。`));
  expect(recall("闻舟", [letter("林守潮是我爷爷。")], latest, "你爷爷叫什么？", 100)).toContain("林守潮");
});
