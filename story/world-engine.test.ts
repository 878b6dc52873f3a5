import { describe, expect, test, vi } from "vitest";
import type { Chat } from "../contract/chat";
import type {
  Bond,
  BondMemory,
  BondMessage,
  Book,
  Effects,
  Flags,
  Requirement,
  Save,
  StoryNode,
} from "../contract/library";
import { smallSave } from "./fixtures";
import {
  advance,
  availableChoices,
  bondMessages,
  branchFrom,
  extend,
  generateStory,
  invite,
  latestBooks,
  openingOf,
  permits,
  sceneMemories,
  startSave,
  storyMessages,
  withScenes,
} from "./world-engine";
import { latestTurn } from "./world-scene";

const node = (id: string, more: Partial<StoryNode> = {}): StoryNode => ({
  id,
  title: id,
  text: `${id}的正文`,
  choices: [],
  ...more,
});

const harbour = (more: Partial<Book> = {}): Book => ({
  id: "harbour",
  version: 1,
  title: "雾港",
  opening: "码头",
  nodes: [
    node("码头", {
      choices: [
        { label: "登船", to: "船上", effects: { set: { score: 2 }, add: { score: 3 } } },
        { label: "出示船票", to: "船上", requires: "ticket" },
      ],
    }),
    node("船上", { encounters: ["cheng"], choices: [{ label: "返回", to: "码头" }] }),
    node("终点", { ending: true }),
  ],
  characters: [{ id: "cheng", name: "阿澄" }],
  ...more,
});

const start = (book = harbour()) => startSave(book, "第一周目", "旅人");
const offer = (save: Save, label: string) => {
  const choice = availableChoices(save).find(one => one.label === label);
  if (!choice) throw new Error(`no choice ${label}`);
  return choice;
};
const play = (save: Save, label: string) => advance(save, offer(save, label));
const lastId = (save: Save) => save.turns.at(-1)?.id;

describe("requirements", () => {
  const cases: [requires: Requirement | undefined, flags: Flags, open: boolean][] = [
    [undefined, {}, true],
    ["", {}, true],
    ["ticket", { ticket: 1 }, true],
    ["ticket", { ticket: 0 }, false],
    ["toString", {}, false],
    [["ticket", "coat"], { ticket: true }, false],
    [[], {}, true],
    [{ coins: 1 }, { coins: true }, false],
    [{ coins: 2, coat: null }, { coins: 2, coat: null }, true],
    [{ constructor: null } as never, {}, false],
  ];
  for (const [requires, flags, open] of cases)
    test(`${JSON.stringify(requires)} with ${JSON.stringify(flags)}`, () =>
      expect(permits(requires, flags)).toBe(open));
});

describe("effects", () => {
  const cases: [name: string, effects: unknown, flags: Flags][] = [
    ["none", undefined, { score: 1 }],
    ["a list", ["ticket"], { score: 1, ticket: true }],
    ["set, then add", { set: { score: 2 }, add: { score: 3, coins: 1 } }, { score: 5, coins: 1 }],
    ["the older flat form", { ticket: false }, { score: 1, ticket: false }],
    ["a reserved key", JSON.parse('{"set":{"__proto__":null}}'), JSON.parse('{"score":1,"__proto__":null}')],
  ];
  for (const [name, effects, flags] of cases)
    test(name, () => {
      const save = start(
        harbour({ nodes: [node("码头", { choices: [{ label: "走", to: "码头", effects: effects as Effects }] })] }),
      );
      latestTurn(save).flags = { score: 1 };
      expect(Object.entries(play(save, "走").flags)).toEqual(Object.entries(flags));
    });

  const wrong: [name: string, value: unknown, delta: unknown][] = [
    ["to a switch", true, 1],
    ["of a text", 1, "2"],
    ["beyond all numbers", 1e308, 1e308],
  ];
  for (const [name, value, delta] of wrong)
    test(`an addition ${name} changes nothing`, () => {
      const effects = { set: { ticket: true }, add: { score: delta } } as Effects;
      const save = start(harbour({ nodes: [node("码头", { choices: [{ label: "走", to: "码头", effects }] })] }));
      latestTurn(save).flags = { score: value } as Flags;
      const before = structuredClone(save);
      expect(() => play(save, "走")).toThrow("这项行动包含无效的数值变化");
      expect(save).toEqual(before);
    });
});

test("the opening turn holds the opening text and the player's answers", () => {
  const book = harbour({
    opening: "很久以前，{{ 姓名 }}来到这里。",
    identityFields: [{ id: "name", label: "姓名", sourceKey: "姓名" }],
    nodes: [node("码头"), node("船上", { text: "{{name}}，{{旧名}}，{{identity}}" })],
  });
  const answers = [
    { id: "name", label: "姓名", value: "阿$&澄" },
    { id: "旧名", label: "旧名", value: "" },
  ];
  const save = startSave(book, "一", "旅人", "船上", answers);
  expect(save.turns[0]?.text).toBe("很久以前，阿$&澄来到这里。\n\n阿$&澄，{{旧名}}，{{identity}}");
  expect(() => start(harbour({ nodes: [] }))).toThrow("这部作品还没有可读章节");
});

test("a running save doesn't follow its book", () => {
  const quay = node("码头");
  const book = harbour({ nodes: [quay] });
  const save = start(book);
  quay.title = "新码头";
  expect(save.book.nodes[0]?.title).toBe("码头");
  expect(openingOf(book)?.title).toBe("新码头");
});

test("a choice is played once, on the turn for which it was offered", () => {
  const save = start();
  const choice = offer(save, "登船");
  const offered = lastId(save);
  expect(availableChoices(save).map(one => one.label)).toEqual(["登船"]);
  expect(() => advance(save, { ...choice })).toThrow("此行动尚未开放");
  const turn = advance(save, choice, offered);
  expect(turn).toMatchObject({
    nodeId: "船上",
    action: "登船",
    text: "船上的正文",
    flags: { score: 5 },
    encounters: ["cheng"],
  });
  expect(() => advance(save, choice, offered)).toThrow("存档已改变，请重新选择行动");
  expect(save.turns).toHaveLength(2);
});

describe("scenes", () => {
  const cases: [name: string, more: Partial<StoryNode>, book: Partial<Book>, choices: boolean, free: boolean][] = [
    ["without a mode", {}, {}, true, true],
    ["of free action", { narration: { mode: "free" } }, { narration: { mode: "choice" } }, false, true],
    ["of choices", { narration: "" }, { narration: { mode: "choice" } }, true, false],
    ["of an unknown mode", { narration: "dream" }, {}, true, true],
    ["that end the story", { ending: true, narration: "free" }, {}, false, false],
  ];
  for (const [name, more, bookFields, choices, free] of cases)
    test(name, () => {
      const nodes = [node("码头", { choices: [{ label: "走", to: "码头" }], ...more })];
      const save = start(harbour({ nodes, ...bookFields }));
      expect(availableChoices(save).length > 0).toBe(choices);
      const write = () => extend(save, " 等船 ", " 船来了。\n", "handwritten", lastId(save));
      if (free)
        expect(write()).toMatchObject({ nodeId: "码头", action: "等船", text: "船来了。", kind: "handwritten" });
      else expect(write).toThrow("此场景不支持自由行动");
    });
});

test("a continuation is refused when it is blank or its save has moved on", () => {
  const save = start();
  const asked = lastId(save);
  expect(() => extend(save, "等船", " ", "model", asked)).toThrow("请填写行动与结果");
  play(save, "登船");
  for (const expected of [asked, undefined])
    expect(() => extend(save, "等船", "船来了。", "model", expected)).toThrow("存档已改变，本次续写未提交");
  expect(save.turns).toHaveLength(2);
});

test("a site-configured book keeps the quick command's content, a character card what was typed", () => {
  const siteConfig = { quick_commands: [{ command: "help", content: "查看四周" }], banned_words: ["作弊"] };
  const save = start(harbour({ siteConfig }));
  expect(extend(save, "/help", "雾很浓。", "model", lastId(save)).action).toBe("查看四周");
  expect(() => extend(save, "作弊码", "雾很浓。", "model", lastId(save))).toThrow(
    "该行动包含本作品的屏蔽词，请调整后再试。",
  );
  const card = start(harbour({ siteConfig, catalogKind: "character" }));
  expect(extend(card, "/help", "雾很浓。", "model", lastId(card)).action).toBe("/help");
});

test("whoever answers by a number or a letter does what the model has listed under it", () => {
  const lists: [list: string, sent: string, meant: string][] = [
    ["1. 上岸\n2. **留下** — 等灯亮\n\n你要怎么做？", "２", "留下 — 等灯亮"],
    ["> **A)** Go ashore\n> **B)** Stay", "b", "Stay"],
    ["① 上岸\n② 留下", "选2。", "留下"],
    ["1. 上岸\n2. 留下", "3", "3"],
    ["她问：「几个人？」", "2", "2"],
  ];
  for (const [list, sent, meant] of lists) {
    const save = smallSave([`船靠了岸。\n\n${list}`]);
    expect(extend(save, sent, "灯亮了。", "model", lastId(save)).action).toBe(meant);
  }
});

test("a branch keeps what belongs to its turns", () => {
  const save = start();
  const first = play(save, "登船");
  const later = play(save, "返回");
  Object.assign(save, {
    checkpoints: [first, later].map(turn => ({ id: `在${turn.title}`, turnId: turn.id, name: turn.title })),
    localCharacters: [
      { id: "cheng", name: "阿澄" },
      { id: "guest", name: "过客" },
    ],
    widgetStates: { opening: 1, [`${first.id}:0`]: 2, [`${later.id}:0`]: 3 },
    responseDraft: { turnId: later.id, action: "等", text: "雾" },
    archived: true,
    replicaDeleted: true,
    input: "等",
  } satisfies Partial<Save>);
  const branch = branchFrom(save, first.id, "雨夜之后");
  expect(branch).toMatchObject({
    name: "雨夜之后",
    parent: { saveId: save.id, turnId: first.id, name: "第一周目" },
    turns: save.turns.slice(0, 2),
    checkpoints: [{ id: "在船上" }],
    localCharacters: [{ id: "cheng" }],
    widgetStates: { opening: 1, [`${first.id}:0`]: 2 },
    archived: false,
    input: "",
  });
  expect(branch.id).not.toBe(save.id);
  expect(branch.widgetStates).not.toHaveProperty(`${later.id}:0`);
  expect(branch).not.toHaveProperty("responseDraft");
  expect(branch).not.toHaveProperty("replicaDeleted");
  expect(branch.turns[1]).not.toBe(save.turns[1]);
  expect(save.turns).toHaveLength(3);
  expect(() => branchFrom(save, "none", "一")).toThrow("找不到这段经历");
});

test("whoever is taken along remembers the scenes that come along, as the story tells them", () => {
  const save = start();
  const bonds: Bond[] = [];
  expect(() => invite(bonds, save, "cheng")).toThrow("这个存档里还没有遇见该角色");
  const met = play(save, "登船");
  const gift = extend(save, "问她要去哪里", "她叫你程砚，把哨子留给了你。\n1. 上岸\n2. 留下", "model", lastId(save));
  const alone = extend(save, "上岸", "没有人来。", "model", lastId(save));
  const scenes = [{ turnId: gift.id }, { turnId: met.id }];
  expect(invite(bonds, save, "cheng", false, scenes)).toMatchObject({
    inviteTurn: alone.id,
    origin: { turnId: met.id, excerpt: "船上的正文" },
    memories: [
      { scene: "第2回合「船上」", text: "你：登船\n船上的正文", pinned: true, source: "相遇", turnId: met.id },
      {
        scene: "第3回合「船上」",
        text: "你：问她要去哪里\n她叫你程砚，把哨子留给了你。",
        source: "存档回合",
        turnId: gift.id,
        excerpt: gift.text,
      },
    ],
  });
  const certain = invite([], save, "cheng").memories;
  expect(certain.map(({ turnId }) => turnId)).toEqual([met.id]);
  const [meeting] = invite([], save, "cheng", false, []).memories;
  expect(meeting?.text).toMatch(/船上的正文|旅人与阿澄在「船上」相遇。/);
  // Where the author has placed the meeting, that is the first, whatever else comes along.
  const [opening] = save.turns;
  const all = [{ turnId: met.id }, { turnId: opening?.id ?? "" }];
  expect(invite([], save, "cheng", false, all).origin.turnId).toBe(met.id);
  // Else they had been there already before the story named them.
  met.encounters = [];
  met.text = "阿澄把灯递给你。";
  const earlier = invite([], save, "cheng", false, all);
  expect([earlier.origin.turnId, earlier.memories[0]?.turnId]).toEqual([opening?.id, opening?.id]);
  expect(earlier.memories).toHaveLength(2);
});

test("a whole scene takes the place of what an earlier version had noted of it, and of nothing that the player wrote", () => {
  const save = smallSave(["闻舟说，初四见。他收下灯。"]);
  const [turnId, source] = ["turn-0", "存档回合"];
  const memories = [
    { id: "met", text: "闻舟说，初三见。", source: "相遇", turnId },
    { id: "own", text: "我把灯给了他。", source, turnId, excerpt: "闻舟说，初三见。他收下灯。" },
    { id: "trait", text: "初三见", source: "人物线索 · 玩家确认", turnId, excerpt: "初三见" },
  ];
  const scenes = sceneMemories(save, { id: "wen", name: "闻舟" }, [{ turnId }]);
  expect(withScenes(memories, scenes).map(({ id, text }) => [id, text])).toEqual([
    ["met", "闻舟说，初四见。他收下灯。"],
    ["own", "我把灯给了他。"],
    ["trait", "初三见"],
  ]);
  // What the player has taken out stays out.
  const [out] = withScenes([{ id: "out", text: "闻舟说，初三见。", source, turnId, excluded: true }], scenes);
  expect(out).toMatchObject({ text: "闻舟说，初四见。他收下灯。", excluded: true });
});

test("the author's memory of a meeting belongs to the author's scene, and to no other", () => {
  const memoriesAfter = (meet: (save: Save) => void) => {
    const save = start();
    Object.assign(save.book.characters[0] ?? {}, { shared: "你们一起登船。" });
    meet(save);
    return invite([], save, "cheng").memories.map(({ text }) => text.startsWith("你们一起登船。"));
  };
  const told = (save: Save) => extend(save, "问路", "阿澄把灯递给你。", "model", lastId(save));
  const authored = (save: Save) => play(save, "登船");
  expect(memoriesAfter(told)).toEqual([false]);
  expect(memoriesAfter(authored)).toEqual([true]);
  expect(memoriesAfter(save => [told(save), authored(save), play(save, "返回"), authored(save)])).toEqual([
    false,
    true,
    false,
  ]);
  expect(memoriesAfter(save => (authored(save).replicaEditedAnswer = true))).toEqual([false]);
});

test("whoever is taken along is who they were to this player", () => {
  const save = start();
  save.identity = "林舟";
  Object.assign(save.book.characters[0] ?? {}, { identity: "{{identity}}的姐姐", shared: "她教{{identity}}点灯。" });
  play(save, "登船");
  const [role] = bondMessages(invite([], save, "cheng"), "在吗？");
  expect(role?.content).toContain("人物资料：林舟的姐姐");
  expect(role?.content).toContain("她教林舟点灯。");
});

test("a save has one bond with a character, and more only when invited independently later", () => {
  const save = start();
  const bonds: Bond[] = [];
  play(save, "登船");
  const bond = invite(bonds, save, "cheng");
  bond.archived = true;
  expect(invite(bonds, save, "cheng")).toBe(bond);
  expect(bond.archived).toBe(false);
  expect(invite(bonds, save, "cheng", true)).toBe(bond);
  play(save, "返回");
  expect(invite(bonds, save, "cheng")).toBe(bond);
  expect(invite(bonds, save, "cheng", true)).not.toBe(bond);
  expect(bonds).toHaveLength(2);
});

test("relationships aren't read from turns made while their switch was off", () => {
  const save = start();
  save.replicaMemory = { world_on: "0" };
  expect(play(save, "登船").relationshipTracking).toBe(false);
  save.replicaMemory = { world_on: 1 };
  expect(play(save, "返回")).not.toHaveProperty("relationshipTracking");
});

test("the shelf shows the latest edition of each book", () => {
  const editions = [
    ["a", "2.9"],
    ["b", 1],
    ["a", "2.10"],
    ["b", "1"],
  ] as const;
  const books = editions.map(([id, version]) => harbour({ id, version }));
  expect(latestBooks(books)).toEqual([books[2], books[1]]);
  expect(latestBooks(books)[1]).toBe(books[1]);
});

describe("the native prompt", () => {
  const told = (count: number, book: Partial<Book> = {}) => {
    const save = start(harbour(book));
    for (let number = 2; number <= count; number++)
      extend(save, `行动${number}`, `经过${number}`, "model", lastId(save));
    return save;
  };
  const systemOf = (save: Save, preferences = {}) => storyMessages(save, "点灯", preferences)[0]?.content ?? "";

  test("holds everything in its order", () => {
    const save = told(1, {
      narration: { mode: "mixed", perspective: "第二人称", style: "冷静", structure: "短章" },
      nodes: [node("码头", { narration: { mode: "free", style: "热烈" } as StoryNode["narration"] })],
      worldEntries: [
        { id: "a", name: "灯塔", text: "百年前建成。", keywords: ["灯"], hidden: "里面有人。", visibility: "narrator" },
        { id: "b", name: "密室", text: "没人知道。", visibility: "private" },
      ],
    });
    save.identityFields = [
      { label: "姓名", value: "阿澄" },
      { label: "年龄", value: "" },
    ];
    save.replicaMemory = { summary_on: 1, summary: "1. 上岸。", world_on: 0 };
    expect(storyMessages(save, "点灯", { length: "详尽" })).toEqual([
      {
        role: "system",
        content: [
          "为互动作品《雾港》续写当前场景。玩家身份：旅人。当前章节：码头。用中文叙述玩家行动的后果，保留原剧情选择，不解锁新角色或凭空改写进度。篇幅：详尽。",
          "【记忆总结】\n1. 上岸。",
          "姓名：阿澄；年龄：",
          "第二人称。热烈。短章",
          "灯塔：百年前建成。（叙事参考，避免提前揭示：里面有人。）",
        ].join("\n"),
      },
      { role: "assistant", content: "码头的正文" },
      { role: "user", content: "点灯" },
    ]);
  });

  test("knows what the choices have come to", () => {
    const save = start(harbour({ flagLabels: { score: "信任" } }));
    play(save, "登船");
    expect(systemOf(save)).toContain("\n当前已记录状态：信任：5");
  });

  test("asks for the language of the work", () => {
    for (const language of ["", "简体中文", "zh-CN"]) expect(systemOf(told(1, { language }))).toContain("用中文叙述");
    for (const language of ["English", "繁體中文", "中文（繁體）", "zh-TW"])
      expect(systemOf(told(1, { language }))).toContain(`用${language}叙述`);
  });

  test("tells recent turns in full, and in a line each the fifty before them and the first action", () => {
    const save = told(70);
    const messages = storyMessages(save, "点灯", { memory: 15 });
    const digest = systemOf(save).split("之前完成的事件（可按回合号核对）\n")[1]?.split("\n");
    expect(messages.slice(1, 3).map(message => message.content)).toEqual(["行动56", "经过56"]);
    expect(digest).toHaveLength(51);
    expect(digest?.slice(0, 2)).toEqual(["第2回合 码头：行动2；经过2", "第6回合 码头：行动6；经过6"]);
    expect(digest?.at(-1)).toBe("第55回合 码头：行动55；经过55");
    expect(systemOf(told(2), { memory: 1 })).toContain("第1回合 码头：开场；码头的正文");
    const long = told(2);
    Object.assign(long.turns[0] ?? {}, {
      text: `她哼着歌。${"雾".repeat(200)}暗号是三短一长。\n\n1. 跳海\n2. 回头<button>喊</button>`,
    });
    expect(systemOf(long, { memory: 1 })).toMatch(/；她哼着歌。雾{29}…雾{42}暗号是三短一长。$/);
    expect(systemOf(told(10))).not.toContain("之前完成的事件");
  });

  test.each([{}, { siteConfig: {} }])("has a short history for a small window %#", async book => {
    const save = told(70, book);
    for (const turn of save.turns) turn.text += "雾".repeat(200);
    save.replicaMemory = {
      summary_on: 1,
      summary: save.turns.map((_, at) => `${at + 1}. 点了一盏灯。`.repeat(9)).join("\n"),
    };
    const chat = vi.fn<Chat>(async () => "灯亮了。");
    await generateStory(save, "点灯", {}, { chat });
    const { messages, within } = chat.mock.calls[0]?.[0] ?? {};
    const [{ content: brief = "" } = {}] = within?.(1500) ?? [];
    expect(messages?.[0]?.content.length).toBeGreaterThan(4000);
    expect(brief.length).toBeLessThan(2500);
    // What the dialogue loses to a small window stands here, and so does the beginning.
    for (const place of [2, 63]) expect(brief).toContain(`第${place}回合 码头：行动${place}；经过${place}`);
  });

  test("is told by the model, as long and as bold as the reader wants it, else the author", async () => {
    const params = { temperature: 0.4, max_tokens: 900 };
    const siteConfig = { memory_limit: 2, completion_params: params, model_name: "tide" };
    const card = told(9, { siteConfig, catalogKind: "character" });
    const connections = [{ id: "local", model: "tide" }];
    const asked = async (save: Save, preferences = {}) => {
      const chat = vi.fn<Chat>(async () => "灯亮了。");
      await generateStory(save, "点灯", preferences, { chat, connections, connectionId: "removed since" });
      return chat.mock.calls[0]?.[0];
    };
    expect(await asked(card)).toMatchObject({ connectionId: "local", params: { temperature: 0.4 }, maxTokens: 900 });
    expect((await asked(card))?.messages).toHaveLength(6);
    const chosen = { temperature: 1.3, max_tokens: 300, context: 5 };
    const native = await asked(told(9), chosen);
    expect(native).toMatchObject({ params: { temperature: 1.3 }, maxTokens: 300 });
    expect(native?.messages).toHaveLength(4);
    expect(native?.messages[0]?.content).toMatch(/\n第8回合 .*$/);
  });

  test("continues character cards too, whatever their site configuration says", () => {
    const siteConfig = { pre_prompt: "网站提示" };
    expect(systemOf(told(1, { siteConfig }))).toContain("网站提示");
    expect(systemOf(told(1, { siteConfig, catalogKind: "character" }))).toMatch(/^为互动作品/);
  });

  test("tells the person of a card their name, and what they share with the player", () => {
    const characters = [{ id: "lead", name: "阿澄", shared: "雨夜里，你替她点了灯。" }];
    expect(systemOf(told(1, { catalogKind: "character", characters }))).toContain(
      "\n阿澄：玩家遇见的人，由你扮演。与玩家的共同记忆：雨夜里，你替她点了灯。",
    );
  });

  test("holds what the author of a card wrote in the studio", () => {
    const save = told(1, {
      catalogKind: "character",
      narration: { mode: "free", style: "叫对方{{name}}。" },
      siteConfig: {
        pre_text: "（夜里）",
        post_text: "不要替{{name}}说话。",
        world_book: [{ name: "井公", content: "{{name}}的祖父。", keywords: "井" }],
        knowledge_base: [{ content: "盐税三年没有收过。", always: true }],
      },
    });
    save.identityFields = [{ id: "name", label: "名字", value: "林舟" }];
    expect(systemOf(save)).toMatch(/叫对方林舟。\n【世界书】\n「井公」：林舟的祖父。\n【知识库】\n盐税三年没有收过。/);
    expect(storyMessages(save, "点灯").at(-1)?.content).toBe("（夜里）\n\n点灯\n\n不要替林舟说话。");
  });
});

test("a private chat knows the shared memories and the latest messages", () => {
  const save = start();
  play(save, "登船");
  const bond = invite([], save, "cheng");
  bond.memories = [];
  Object.assign(bond.character, { identity: "守灯人", description: "怕黑", hidden: "灯是她弄灭的" });
  bond.identityFields = [{ label: "姓名", value: "林舟" }];
  bond.messages = Array.from({ length: 60 }, (_, index) => ({
    id: `${index}`,
    role: index % 2 ? "assistant" : "user",
    text: `${index}`.padEnd(index < 50 ? 400 : 0),
    ...(index >= 52 && { at: new Date(2027, 0, 2, 22, index).toISOString() }),
    excluded: index >= 55,
  }));
  const messages = bondMessages(bond, "在吗？", new Date(2027, 0, 24, 8));
  expect(messages[0]?.content).toBe(
    "请用中文扮演阿澄和对方私下交谈。人物资料：守灯人。怕黑。对方在故事里的身份：旅人。仅可使用以下共同记忆和本聊天消息，未知的事情请坦言不知。现在是2027年1月24日 星期日 08点多；「52」说于2027年1月2日 星期六 22:52。共同记忆：\n无。身份细节：姓名=林舟",
  );
  expect(messages).toHaveLength(42);
  expect(messages[1]?.content).toMatch(/^15 /);
  for (const message of bond.messages) message.text = message.text.trim();
  expect(bondMessages(bond, "在吗？")[1]?.content, "short ones all have room").toBe("0");
  expect(messages.at(-1)).toEqual({ role: "user", content: "在吗？" });
  save.book.language = "English";
  expect(bondMessages(invite([], save, "cheng"), "Hi")[0]?.content).toMatch(/^请用English扮演阿澄和/);
});

describe("in a long talk", () => {
  const scene = (turn: number, told: string): BondMemory => ({
    id: `scene ${turn}`,
    text: `${"雾从堤上漫下来，看不见灯。".repeat(60)}${told}${"船都没有出港。".repeat(60)}`,
    source: "存档回合",
    scene: `第${turn}回合「码头」`,
    pinned: false,
  });
  const letters = Array.from(
    { length: 600 },
    (_, at): BondMessage => ({
      id: `${at}`,
      role: at % 2 ? "assistant" : "user",
      text: `${at}，${at < 400 ? "还记得吗？" : ""}${"今天也很冷。".repeat(8)}`,
      at: new Date(2026, 0, 1, at).toISOString(),
    }),
  );
  Object.assign(letters[20] ?? {}, { text: "我那把琵琶放哪儿好？" });
  Object.assign(letters[21] ?? {}, { text: "挂在阁楼的梁上。" });
  Object.assign(letters[30] ?? {}, { text: "赏灯改到初十，在城南。" });
  Object.assign(letters[500] ?? {}, { text: "街上挂起灯来，像是要赏灯了。" });
  Object.assign(letters[40] ?? {}, { text: "我的猫叫半靴。", excluded: true });
  // The answer before the question is about everything that the other scenes tell.
  Object.assign(letters.at(-1) ?? {}, {
    text: "第三十盏灯、第三十一盏灯、第三十二盏灯都是我点的，用的是桐油和旧棉线。",
  });
  const save = start();
  play(save, "登船");
  const bond = invite([], save, "cheng");
  bond.messages = letters;
  bond.memories = Array.from({ length: 60 }, (_, turn) =>
    scene(turn, turn === 5 ? "她把铜哨埋在井边。" : `第三十${turn}盏灯用的是桐油和旧棉线。`),
  );
  bond.memories.push({ id: "kept", text: "赏灯定在初八。", source: "聊天约定 · 玩家确认", messageId: "28" });
  const asked = (text: string, room?: number) => bondMessages(bond, text, new Date(2026, 1, 1), room);

  test.each([undefined, 1000])("somebody knows what a question names, in a room of %s", room => {
    expect(asked("铜哨埋在哪里？", room)[0]?.content).toContain("她把铜哨埋在井边。");
    expect(asked("还记得琵琶在哪里吗？", room).at(-1)?.content).toMatch(
      /以前聊天时说过.*\n对方在2026年1月1日.*琵琶.*\n阿澄在.*梁上。.*）\n\n还记得琵琶在哪里吗？$/s,
    );
    expect(JSON.stringify(asked("猫叫半靴吗？", room))).not.toContain("我的猫");
    // A memory still has it as it was agreed first.
    for (const question of ["赏灯是哪天？", "八号有什么安排？"])
      expect(JSON.stringify(asked(question, room))).toMatch(/赏灯定在初八。.*赏灯改到初十/);
    if (room) expect(JSON.stringify(asked("琵琶在哪里？", room)).length).toBeLessThan(5 * room);
  });

  test("many messages after each other begin with the same letter", () => {
    const first = Array.from({ length: 20 }, (_, sent) => {
      bond.messages = letters.slice(0, 400 + sent);
      return asked("在吗？")[1]?.content;
    });
    expect(new Set(first).size).toBeLessThan(3);
  });
});
