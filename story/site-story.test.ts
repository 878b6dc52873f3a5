import { describe, expect, test, vi } from "vitest";
import { type Chat, type ChatRequest, ONLY_THOUGHTS } from "../contract/chat";
import type { Book, SiteConfig, Turn } from "../contract/library";
import { readSiteConfig } from "../contract/site-config";
import { smallBook, smallSave } from "./fixtures";
import { generateSiteStory, siteAction, siteConfig, siteLore, siteMessages, siteParams } from "./site-story";
import { invite, storyMessages } from "./world-engine";

const siteSave = (config: SiteConfig, turns: (string | Partial<Turn>)[] = ["雾很浓。"], book: Partial<Book> = {}) =>
  smallSave(turns, { book: smallBook({ siteConfig: config, ...book }) });

describe("the configuration of a book", () => {
  const chunk = (id: string, text: string) => ({ id, name: id, text, visibility: "private" as const });
  const imported = (...worldEntries: Book["worldEntries"] & object) =>
    smallBook({ source: { id: "a", title: "原作" }, catalogKind: "world", worldEntries });

  test("is put together from an import's private entries", () => {
    const pieces = ['{"memory_', "limit", '":', "9}"].map((text, index) =>
      chunk(`source-configuration${index ? `-${index + 8}` : ""}`, text),
    );
    const book = imported(...pieces.reverse(), chunk("author-prompt-1", "讲"), chunk("author-prompt-2", "故事"));
    const config = siteConfig(book);
    expect(config).toEqual({ memory_limit: 9, pre_prompt: "讲故事" });
    expect(siteConfig(book)).toBe(config);
    book.narration = { style: "冷静" };
    expect(siteConfig(book)).toEqual({ memory_limit: 9, pre_prompt: "冷静" });
  });

  test("is absent when it can't be read or the book is a native one", () => {
    expect(siteConfig(imported(chunk("source-configuration", "{")))).toBeNull();
    expect(siteConfig({ ...imported(chunk("source-configuration", "{}")), catalogKind: undefined })).toBeNull();
    expect(siteConfig(smallBook())).toBeNull();
  });
});

const actions: [text: string, played: string][] = [
  [" help ", " 查看四周"],
  ["/help", " 查看四周"],
  ["help me", "help me"],
  ["empty", "empty"],
];
for (const [text, played] of actions)
  test(`the action "${text}"`, () => {
    const quick_commands = [
      { command: " " },
      { command: "help ", content: " 查看四周" },
      { command: "empty", content: " " },
    ];
    expect(siteAction({ quick_commands, banned_words: [""] }, text)).toBe(played);
  });

describe("lore", () => {
  const turns = smallSave([
    { action: "甲", text: "一" },
    { action: "乙", text: "二" },
    { action: "丙", text: "三" },
  ]).turns;
  const cases: [name: string, row: object, triggered: boolean][] = [
    ["without keywords", {}, false],
    ["that is always there", { always: 1 }, true],
    ["for the input", { keywords: "无，丁 海" }, true],
    ["looks only at the input at first", { keywords: ["丙"], scan_depth: 0 }, false],
    ["counts the input as one of the messages", { keywords: ["丙"], scan_depth: 2 }, true],
    ["doesn't look further than its depth", { keywords: ["乙"], scan_depth: 2 }, false],
    ["for the latest narration", { keywords: ["三"], trigger_scope: "ai" }, true],
    ["for an earlier narration", { keywords: ["二"], trigger_scope: "ai" }, false],
    ["with keywords on both sides", { keywords: "丁、三", trigger_scope: "all", match_mode: "and" }, true],
    ["that lacks one of its keywords", { keywords: "丁|三", match_mode: "and" }, false],
    ["under its other name", { keywords: "", keys: ["丁"] }, true],
    ["with blanks around a listed keyword", { keywords: [" 丁"] }, false],
  ];
  for (const [name, row, triggered] of cases)
    test(`a row ${name}`, () => {
      const world_book = [
        { content: "设定", ...row },
        { content: "", always: true },
      ];
      expect(siteLore(readSiteConfig({ world_book }), "丁", turns)).toHaveLength(triggered ? 1 : 0);
    });

  test("doesn't hold up the page, however many keywords a book has", () => {
    const keywords = Array.from({ length: 250 }, (_, index) => `雾很浓，海面${index}`);
    const world_book = Array(2000).fill({ content: "设定", keywords, scan_depth: 100, trigger_scope: "ai" });
    const story = smallSave(Array(100).fill("雾很浓，海面上的灯光时明时暗。".repeat(100))).turns;
    const start = process.cpuUsage();
    expect(siteLore({ world_book }, "", story)).toEqual([]);
    expect(process.cpuUsage(start).user / 1000).toBeLessThan(5000);
  });

  test("with probabilities is drawn by chance, one row a turn", () => {
    const rows = [{ probability: 100 }, {}, { probability: "300" }, { probability: 0 }];
    const world_book = rows.map((row, index) => ({ content: `${index}`, always: true, ...row }));
    const config = readSiteConfig({ world_book });
    const drawn = (ticket: number) => siteLore(config, "", turns, () => ticket).map(row => row.content);
    expect([0, 0.24, 0.26, 0.999].map(drawn)).toEqual([["0"], ["0"], ["2"], ["2"]]);
  });
});

test("who has moved on to a newer edition is who they were, and what its new questions begin with", () => {
  const asked = [
    { id: "b", label: "姓名", sourceKey: "name" },
    { id: "c", label: "营生", sourceKey: "trade", defaultValue: "修伞" },
  ];
  const save = siteSave({ pre_prompt: "{{trade}}的{{name}}来了。" }, ["雾"], { identityFields: asked });
  save.identityFields = [{ id: "a", label: "姓名", value: "林舟" }];
  expect(siteMessages(save, "等")?.[0]?.content).toContain("修伞的林舟来了。");
});

test("the prompt stands in the order that authors rely on", () => {
  const save = siteSave(
    {
      pre_prompt: "扮演{{ identity }}的向导。{{unknown}}",
      pre_text: "（{{称呼}}说）",
      post_text: "请继续。",
      world_book: [
        { name: "灯塔", content: "{{称呼}}建的。", keywords: "灯" },
        { content: "前", always: true, impact_scope: ["pre"] },
        { content: "后", always: true, impact_scope: ["post", "prompt"] },
      ],
      knowledge_base: [
        { name: "潮汐", content: "六小时一次。", always: false },
        { name: "雾", content: "常在清晨。", always: false },
      ],
      regex_replaces: [
        { pattern: "点灯", replacement: "点亮灯", target: "user" },
        { pattern: "点.灯", replacement: "", target: "user" },
      ],
    },
    [{ text: "雾很浓。", flags: { ticket: true, coins: 2 } }],
    {
      flagLabels: { ticket: "船票" },
      narration: { mode: "mixed", perspective: "第二人称", structure: "短章" },
      worldEntries: [
        { id: "quay", name: "码头", text: "木桩很滑。", hidden: "有人看着。" },
        { id: "world_book-1", name: "旧", text: "旧" },
      ],
    },
  );
  save.identityFields = [
    { id: "name", label: "称呼", value: "阿澄" },
    { label: "年龄", value: "" },
  ];
  save.replicaMemory = { summary_on: 1, summary: "1. 上岸。", world_on: 0 };
  const lore: unknown[] = [];
  const messages = siteMessages(
    save,
    "点灯",
    { length: "简短" },
    { summary: "出海。", extra: "附注", onLore: rows => lore.push(...rows) },
  );
  expect(messages).toEqual([
    {
      role: "system",
      content: [
        "扮演旅人的向导。{{unknown}}",
        "【记忆总结】\n1. 上岸。",
        "作品：雾港。玩家身份：旅人。当前章节：码头。",
        "当前已记录状态：船票：true；coins：2",
        "回复下方会列出这些选项，由玩家自己选：「上船」。正文不要列出选项，也不要替玩家演出其中任何一项。",
        "称呼：阿澄",
        "第二人称。短章。篇幅：简短",
        "【世界书】\n「灯塔」：阿澄建的。\n前\n后",
        "【知识库】\n「雾」：常在清晨。",
        "【本次已触发世界书条目】\n「灯塔」：阿澄建的。\n后",
        "闻舟：摆渡人。\n林苇：水文员。\n码头：木桩很滑。\n叙事参考（避免提前揭示）：有人看着。",
        "较早的经历：出海。",
      ].join("\n\n"),
    },
    { role: "assistant", content: "雾很浓。" },
    { role: "user", content: "（阿澄说）\n\n前\n\n点亮灯\n\n请继续。\n\n后\n\n附注" },
  ]);
  expect(lore).toHaveLength(3);
  expect(siteMessages(siteSave({}, ["雾"], { catalogKind: "character" }), "走")).toBeNull();
});

test("a player who has given a name is still what the author made of them", () => {
  const identityFields = [{ id: "name", label: "name", value: "顾晚" }];
  for (const config of [{}, { siteConfig: {} }]) {
    const book = smallBook({ playerIdentity: "代班邮差", ...config });
    const told = (identity: string) => storyMessages(smallSave(["雾"], { book, identity, identityFields }), "等")[0];
    expect(told("顾晚")?.content).toContain("玩家身份：代班邮差，名叫顾晚。");
    expect(told("医生")?.content).toContain("玩家身份：医生。");
    const met = smallSave([{ encounters: ["wen"] }], { book, identity: "顾晚", identityFields });
    expect(invite([], met, "wen").identity).toBe("代班邮差，名叫顾晚");
  }
});

test("the narrator knows the whole cast, those whom the latest turns name before all others", () => {
  const characters = [
    { id: "lin", name: "林苇", description: "观测员。" },
    { id: "wen", name: "闻舟", aliases: ["老闻"], identity: "摆渡人", description: "话少。", hidden: "他见过那艘船。" },
  ];
  const turns = ["老闻不说话。", "雾散了。"];
  const systemOf = (book: Book) => storyMessages(smallSave(turns, { book }), "等")[0]?.content;
  for (const config of [{}, { siteConfig: {} }]) {
    const system = systemOf(smallBook({ characters, ...config }));
    expect(system).toMatch(
      /闻舟（也叫老闻）：摆渡人。话少。\n?（?叙事参考.*避免提前揭示.*他见过那艘船。）?\n林苇：观测员。/,
    );
  }
  // What the person of a card is like stands in its style, also where it is played as a world.
  expect(systemOf(smallBook({ characters: characters.toReversed(), catalogKind: "character" }))).not.toContain("话少");
  const card = { characters: [{ id: "lead", name: "老闻", description: "话少。" }], narration: { style: "话少。" } };
  expect(systemOf(smallBook({ ...card, siteConfig: {} }))?.split("话少。")).toHaveLength(2);
});

test("a reply that was deleted or never came leaves no empty message in a prompt", () => {
  const turns = ["雾很浓。", { action: "敲钟", text: "" }];
  for (const messages of [siteMessages(siteSave({}, turns), "再敲"), storyMessages(smallSave(turns), "再敲")])
    expect(messages?.slice(1).map(({ content }) => content)).toEqual(["雾很浓。", "敲钟", "再敲"]);
});

test("a story goes on after a reply without end, and after more long ones than one call can send", () => {
  const endless = ["雾散了。", { action: "敲钟", text: `钟响${"\u0001".repeat(2_000_000)}停了。` }];
  for (const messages of [siteMessages(siteSave({}, endless), "再敲"), storyMessages(smallSave(endless), "再敲")]) {
    expect(messages?.map(({ role }) => role)).toEqual(["system", "assistant", "user", "assistant", "user"]);
    expect(messages?.[3]?.content).toMatch(/^钟响.{9000,}….{9000,}停了。$/su);
  }
  const many = Array.from({ length: 100 }, (_, turn) => `${turn}${"\u0001".repeat(19_000)}`);
  const messages = storyMessages(smallSave(many), "再敲", { memory: 100 });
  expect(JSON.stringify(messages).length).toBeLessThan(2_000_000);
  expect(messages.length).toBeGreaterThan(10);
  expect(messages.at(-2)?.content).toMatch(/^99/);
  expect(messages.at(-1)?.content).toBe("再敲");
});

test("a book can't fill its prompt without end", () => {
  const save = siteSave({
    pre_prompt: "{{identity}}",
    world_book: Array(9).fill({ content: "{{identity}}".repeat(400) }),
  });
  save.identity = "雾".repeat(1000);
  const { length } = siteMessages(save, "走")?.[0]?.content ?? "";
  expect(length).toBeGreaterThan(900_000);
  expect(length).toBeLessThan(1_100_000);
});

test("an author's own order takes the texts around the input into the system message", () => {
  const config = { pre_text: "前", pre_prompt: "主", post_text: "后", pre_prompt_sort: 1, pre_text_sort: 2 };
  const messages = siteMessages(siteSave(config), "走") ?? [];
  expect(messages[0]?.content).toMatch(/^后\n\n主\n\n前\n\n作品/);
  expect(messages.at(-1)?.content).toBe("走");
});

describe("the history", () => {
  const long = `${"头".repeat(500)}${"尾".repeat(500)}`;
  const turns = [
    { action: "", text: "一".repeat(100) },
    { action: "二".repeat(50), text: long },
    { action: "三", text: long },
  ];
  const short = `${"头".repeat(280)}…${"尾".repeat(280)}`.length;
  const cases: [name: string, config: SiteConfig, preferences: object, lengths: number[]][] = [
    ["holds whole turns", {}, {}, [100, 50, 1000, 1, 1000]],
    ["holds the latest turns", { memory_limit: 2 }, { memory: 1 }, [1, 1000]],
    ["shortens older answers", { memory_type: "2" }, {}, [100, 50, short, 1, 1000]],
    ["fits the budget", { completion_params: { context: 1 } }, { context: 1667 }, [1, 1000]],
    ["fills the budget", { completion_params: { context: 1668 }, memory_type: 2 }, {}, [100, 50, short, 1, 1000]],
    ["keeps at least one message", { completion_params: { context: 1 } }, {}, [1000]],
  ];
  for (const [name, config, preferences, lengths] of cases)
    test(name, () => {
      const messages = siteMessages(siteSave(config, turns), "走", preferences) ?? [];
      expect(messages.slice(1, -1).map(message => message.content.length)).toEqual(lengths);
    });
});

test("a shortened answer ends with what happened last, and not with its panel", () => {
  const panel = `【状态栏】${"灯油：3｜".repeat(60)}【/状态栏】\n1. 上船`;
  const save = siteSave({ memory_type: 2 }, [`${"雾".repeat(600)}灯灭了。\n${panel}`, "天亮了。"]);
  expect(siteMessages(save, "走")?.[1]?.content).toMatch(/^雾+…雾+灯灭了。$/);
});

test("sampling parameters stay in their ranges", () => {
  const config = readSiteConfig({
    completion_params: { temperature: 1, top_p: "0.5", max_tokens: 40_000, presence_penalty: -3, seed: 7 },
  });
  expect(siteParams(config)).toEqual({ temperature: 1, max_tokens: 32_768, presence_penalty: -2 });
  expect(siteParams(config, { temperature: "0.5", max_tokens: 0.4 })).toEqual({ max_tokens: 1, presence_penalty: -2 });
});

describe("a continuation", () => {
  /** A model that gives these answers one after another and remembers what it was asked. */
  const modelOf = (...answers: (string | Error)[]) => {
    const calls: ChatRequest[] = [];
    const chat = async (call: ChatRequest) => {
      calls.push(call);
      const answer = answers[calls.length - 1] ?? "";
      if (answer instanceof Error) throw answer;
      for (const piece of answer.match(/.{1,3}/gsu) ?? []) call.onChunk?.(piece);
      return answer;
    };
    return { calls, chat };
  };
  const contents = (call?: ChatRequest) => call?.messages.map(message => message.content);

  test("runs the author's steps and tells the last one as the story", async () => {
    const workflow = [
      { name: "构思", prompt: "构思{{input}}", model: "small" },
      { prompt: "忽略", enabled: false },
      { prompt: "检查{{prev}}" },
      { prompt: "写出{{prev}}" },
    ];
    const config = {
      source_mode: "advanced",
      workflow,
      model_name: "large",
      pre_prompt: "讲到天亮。",
      completion_params: { max_tokens: 500 },
    };
    const save = siteSave(config, undefined, { narration: { style: config.pre_prompt } });
    const { calls, chat } = modelOf("提纲", new Error(ONLY_THOUGHTS), " 灯亮了。");
    const connections = [
      { id: "1", model: "small" },
      { id: "2", model: "large" },
    ];
    let shown = "";
    const story = await generateSiteStory(
      save,
      "点灯",
      {},
      { chat, connections, onChunk: delta => void (shown += delta) },
    );
    expect(story).toBe("灯亮了。");
    expect(shown).toBe(" 灯亮了。");
    expect(calls.map(call => [call.purpose, call.connectionId, call.maxTokens])).toEqual([
      ["worlds", "1", undefined],
      ["worlds", "2", undefined],
      ["worlds", "2", 500],
    ]);
    // Who plans the scene has to know it.
    expect(contents(calls[0])).toEqual([expect.stringMatching(/^构思点灯\n\n作品：雾港。/), "雾很浓。", "点灯"]);
    expect(contents(calls[1])).toEqual([expect.stringMatching(/^检查提纲\n\n作品：雾港。/), "雾很浓。", "点灯"]);
    expect(calls[2]?.messages[0]?.content).toMatch(/^写出提纲\n\n/);
    // The steps stand in the place of the main prompt.
    expect(JSON.stringify(calls)).not.toContain("讲到天亮");
    expect(calls[2]?.messages.at(-1)?.content).toBe(
      "点灯\n\n\n【步骤「构思」输出】\n提纲\n【步骤「步骤2」输出】\n提纲",
    );
  });

  test("draws its lore once, for the author's steps and for the story", async () => {
    const world_book = ["晴", "雨"].map(content => ({ content, always: true, probability: 50, impact_scope: ["pre"] }));
    const workflow = [{ prompt: "构思" }, { prompt: "写出" }];
    const { calls, chat } = modelOf("提纲", "灯亮了。");
    const random = vi.spyOn(Math, "random").mockReturnValueOnce(0.1).mockReturnValue(0.9);
    await generateSiteStory(siteSave({ source_mode: "advanced", workflow, world_book }), "点灯", {}, { chat });
    random.mockRestore();
    expect(calls.map(call => contents(call)?.at(-1)?.slice(0, 5))).toEqual(["晴\n\n点灯", "晴\n\n点灯"]);
  });

  test("tells an author's entries and steps which choice a number takes", async () => {
    const config = {
      source_mode: "advanced",
      workflow: [{ prompt: "推演「{{input}}」" }, { prompt: "写出" }],
      world_book: [{ keywords: "玉佩", content: "玉佩会发热。", impact_scope: ["pre"] }],
    };
    const { calls, chat } = modelOf("热了。", "灯亮了。");
    await generateSiteStory(siteSave(config, ["他走了。\n1. 收下玉佩\n2. 离开"]), "1", {}, { chat });
    expect(contents(calls[0])?.[0]).toContain("推演「收下玉佩」");
    expect(contents(calls[1])?.at(-1)).toContain("玉佩会发热。\n\n收下玉佩");
  });

  test.each([Infinity, 3000])("forgets no scene that is too long ago for a summary in a room of %s", async room => {
    const turns = Array.from({ length: 30 }, (_, at) => `第${at}盏灯。${"雾".repeat(900)}`);
    const told: string[] = [];
    const chat: Chat = async ({ messages, within }) => {
      told.push(...(told.length > 0 ? messages : (within?.(room) ?? [])).map(({ content }) => content));
      return "灯都亮着。";
    };
    await generateSiteStory(siteSave({ ai_summary_enabled: 1, memory_limit: 1 }, turns), "等", {}, { chat });
    expect(turns.filter((_, at) => !told.join().includes(`第${at}盏灯`))).toEqual([]);
    expect(told[1]?.length).toBeLessThanOrEqual(Math.min(room, 12_000));
  });

  test("goes on without a summary when that fails, but not when it was stopped", async () => {
    const opening = "开场\n【状态】灯油：3【/状态】\n1. 上船";
    const save = siteSave({ ai_summary_enabled: 1, memory_limit: 1 }, [opening, { action: "走", text: "海边" }]);
    const { calls, chat } = modelOf(new Error("忙"), "天亮了。");
    expect(await generateSiteStory(save, "等", {}, { chat })).toBe("天亮了。");
    expect(contents(calls[0])?.[1], "what happened, without panels, figures and offers").toBe("开场");
    // Nobody is asked about an opening that was deleted, and answers that there is none.
    const silent = siteSave({ ai_summary_enabled: 1, memory_limit: 1 }, ["", { action: "走", text: "海边" }]);
    const model = modelOf("天亮了。");
    await generateSiteStory(silent, "等", {}, model);
    expect(model.calls).toHaveLength(1);
    // A hundred words are more than six hundred signs.
    const foreign = modelOf(`${"The lamp went out. ".repeat(99)}Ann has the key.`, "Dawn came.");
    await generateSiteStory(save, "wait", {}, foreign);
    expect(contents(foreign.calls[1])?.[0]).toContain("Ann has the key.");
    // Without a summary each earlier turn is told in a line.
    const refusing = modelOf("抱歉，我无法概括这段内容。", "天亮了。");
    await generateSiteStory(save, "等", {}, refusing);
    expect(contents(refusing.calls[1])?.[0]).toMatch(/^(?!.*抱歉).*开场/s);

    const stop = new AbortController();
    const stopped = generateSiteStory(
      save,
      "等",
      {},
      {
        signal: stop.signal,
        chat: async () => {
          stop.abort(new Error("停"));
          throw new Error("忙");
        },
      },
    );
    await expect(stopped).rejects.toThrow("停");
  });

  test("refuses a banned word before it asks a model", async () => {
    const { calls, chat } = modelOf();
    const save = siteSave({ banned_words: ["作弊"] });
    await expect(generateSiteStory(save, "作弊码", {}, { chat })).rejects.toThrow(
      "该行动包含本作品的屏蔽词，请调整后再试。",
    );
    expect(calls).toHaveLength(0);
  });
});
