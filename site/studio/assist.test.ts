import { expect, test, vi } from "vitest";
import { ask } from "../controls/ask";
import { change } from "../controls/store";
import { aiFillAll, applyFieldSuggestion, storyContext, type TalkField, talk } from "./assist";
import { editorWith } from "./test-editor";
import {
  chooseAssistModel,
  isWrittenOn,
  reopen,
  replaceWords,
  setAppField,
  setConfigField,
  takeBack,
} from "./work-editor";

vi.mock("../controls/ask");

const texts = (count: number) => Array.from({ length: count }, (_, at) => `${at}`);
const entries = (count: number) => texts(count).map(name => ({ name, keywords: ["潮", "汐"], content: "…" }));

test("a proposal is written into its field alone", () => {
  const editor = editorWith({ pre_text: "旧", suggested_questions: ["旧"] });
  const update = { name: "海图", pre_text: "新", suggested_questions: texts(7), opening_statement: "窗外有岛。" };
  for (const field of ["name", "suggested", "opening"] satisfies TalkField[])
    expect(applyFieldSuggestion(editor, field, update)).toBe("");
  const { app, config } = editor.state;
  expect(app.name).toBe("海图");
  expect(config).toMatchObject({
    pre_text: "旧",
    opening_statement: "窗外有岛。",
    suggested_questions: texts(5),
  });
});

test("a model sees its proposals, and is told when their author has gone on from another text", async () => {
  const send = vi.fn(async (_path: string, _request: { body: string }) => Response.json({ code: 0, data: {} }));
  vi.stubGlobal("fetch", send);
  const said = (stood: string) => ({ role: "user", content: "再短一点", stood }) as const;
  const answer = (pre_prompt: string) => ({ role: "assistant", content: "写好了。", update: { pre_prompt } }) as const;
  await talk(editorWith(), "pre_prompt", [said("旧"), answer("甲"), said("旧"), answer("乙"), said("乙，改过")]);
  const { history } = JSON.parse(send.mock.lastCall?.[1].body ?? "");
  const shown = (pre_prompt: string) => JSON.stringify({ reply: "写好了。", update: { pre_prompt } });
  expect(history.map(({ content }: { content: string }) => content)).toEqual([
    "再短一点",
    shown("甲"),
    "再短一点",
    shown("乙"),
    expect.stringMatching(/现稿为准.*\n再短一点$/),
  ]);
});

test("an author is asked before their words give way to a model's, told which have, and has them back as they were", async () => {
  const payload = { name: "海图", summary: "岛在消失。", post_text: "", pre_text: "模型写的。", opening: "窗外有岛。" };
  const editor = editorWith({ pre_text: "旧", opening_statement: "旧", ai_opening_statements: "船来了。" });
  vi.stubGlobal("fetch", async (_path: string, { body }: { body: string }) => {
    expect(JSON.parse(body).current).toMatchObject({
      name: "雾港",
      opening: "旧",
      greetings: "船来了。",
      pre_text: "旧",
    });
    setConfigField(editor, "pre_text", "旧，还在写");
    return Response.json({ code: 0, data: { field: "all", payload } });
  });
  vi.mocked(ask).mockResolvedValueOnce(false);
  await aiFillAll(editor, "");
  expect(editor.state.config.opening_statement).toBe("旧");
  vi.mocked(ask).mockResolvedValueOnce(true);
  await aiFillAll(editor, "");
  expect(editor.state.assist.notice).toMatch(/原有的作品名称、开场白已被替换.*后来写的前置词没有改动/);
  expect(editor.state.config.opening_statement).toBe("窗外有岛。");
  // Who is writing when the answer comes goes on in their own text.
  expect(editor.state.config.pre_text).toBe("旧，还在写");
  await takeBack(editor);
  expect([editor.state.app.name, editor.state.config.opening_statement]).toEqual(["雾港", "旧"]);
});

test("a work that is written anew keeps its entries' rules, their common name, and what another window has written since", async () => {
  const [driver, girl, ticket] = ["司机", "女孩", "盐票"].map(content => ({ name: "沈岚", content, probability: 40 }));
  const [corrected, tea] = [
    { ...ticket, content: "盐票会化" },
    { name: "咸茶", content: "认得路" },
  ];
  const editor = editorWith({ world_book: [driver, girl, ticket] });
  vi.stubGlobal("fetch", async (_path: string, { body }: { body: string }) => {
    const { world } = JSON.parse(body).current;
    setConfigField(editor, "world_book", [driver, girl, corrected, tea] as never);
    return Response.json({
      code: 0,
      data: { field: "all", payload: { world: [{ ...world[1], content: "七岁" }, world[2]] } },
    });
  });
  vi.mocked(ask).mockResolvedValueOnce(true);
  await aiFillAll(editor, "");
  expect(editor.state.config.world_book).toMatchObject([{ ...girl, content: "七岁" }, corrected, tea]);
  expect(editor.state.config.world_book).toHaveLength(3);
});

test("nobody is asked for a work in which nothing stands but the name that it was given", async () => {
  const payload = { name: "海图", opening: "窗外有岛。" };
  vi.stubGlobal("fetch", async () => Response.json({ code: 0, data: { field: "all", payload } }));
  vi.mocked(ask).mockClear();
  const editor = editorWith();
  setAppField(editor, "name", "未命名作品");
  await aiFillAll(editor, "");
  expect([editor.state.config.opening_statement, vi.mocked(ask).mock.calls]).toEqual(["窗外有岛。", []]);
  expect(editor.state.assist.notice).not.toContain("替换");
});

test("one is asked before later words go back with a model's", () => {
  const editor = editorWith({ opening_statement: "旧" });
  applyFieldSuggestion(editor, "opening", { opening_statement: "新" });
  setConfigField(editor, "pre_text", "别处");
  expect(isWrittenOn(editor)).toBe(false);
  setConfigField(editor, "opening_statement", "新，接着写");
  expect(isWrittenOn(editor)).toBe(true);
  void takeBack(editor);
  expect([editor.state.config.opening_statement, isWrittenOn(editor)]).toEqual(["旧", false]);
});

test("an entry that its author wrote or corrected beside a model's stays as it is when those go back", () => {
  const [own, corrected, later] = [{ name: "盐街" }, { name: "旧盐街" }, { name: "灯塔" }] as const;
  const given = { name: "邮局", content: "…" };
  // With a save its members come into an order of their own, and empty ones beside them.
  const saved = { content: "…", name: "邮局", css: "" };
  const cases = [
    { put: [given], since: [given, later], left: [own, later] },
    { put: [own, given], since: [corrected, saved], left: [corrected] },
  ];
  for (const { put, since, left } of cases) {
    const editor = editorWith({ world_book: [own] });
    replaceWords(editor, { app: {}, config: { world_book: put } }, "");
    setConfigField(editor, "world_book", since);
    expect(isWrittenOn(editor)).toBe(false);
    void takeBack(editor);
    expect(editor.state.config.world_book).toEqual(left);
  }
});

test("a proposal without the field changes nothing, and says so", () => {
  const editor = editorWith({ opening_statement: "旧" });
  const { state } = editor;
  expect(applyFieldSuggestion(editor, "opening", { opening: "别的键" })).toContain("「开场白」");
  expect(applyFieldSuggestion(editor, "suggested", { suggested_questions: "不是列表" })).toContain("「建议提问」");
  expect(applyFieldSuggestion(editor, "world", { world: ["不是条目"] })).toContain("「世界书」");
  expect(editor.state).toBe(state);
});

test("proposed entries fill the world book up to sixty, and push none out", () => {
  const editor = editorWith({ world_book: entries(58) });
  const { lore } = editor.state;
  // They are to be seen, whatever their author has been looking for.
  editor.state.lore = { ...lore, folder: "人物", search: "灯塔" };
  expect(applyFieldSuggestion(editor, "world", { world: entries(62).slice(58) })).toBe("");
  const { world_book } = editor.state.config;
  expect(world_book).toHaveLength(60);
  expect(editor.state.lore).toEqual(lore);
  expect(world_book[59]).toMatchObject({ name: "59", keywords: "潮,汐", category: "默认分类", probability: 100 });
  expect(applyFieldSuggestion(editor, "world", { world: entries(61).slice(60) })).toBe(
    "世界书已有 60 条，请先整理，再用建议添加。",
  );
  expect(editor.state.config.world_book).toBe(world_book);
});

test("an entry that a model writes anew takes the place of the old one, and keeps its rules", () => {
  const [salt, lamp] = [{ name: "盐街", keywords: "盐", content: "旧", probability: 40 }, { name: "灯塔" }];
  const editor = editorWith({ world_book: [salt, lamp] });
  applyFieldSuggestion(editor, "world", {
    world: [
      { name: "盐街", content: "新" },
      { name: "邮局", content: "…" },
    ],
  });
  expect(editor.state.config.world_book).toMatchObject([{ ...salt, content: "新" }, lamp, { name: "邮局" }]);
});

test("of several entries with one name a model corrects the one that it means, and writes over no other", () => {
  const world_book = ["摆渡人闻舟", "水文员林苇"].map(content => ({ name: "人物", content }));
  const [ferryman, clerk] = storyContext(editorWith({ world_book }).state).world.map(({ name }) => name);
  const cases: [written: [name: string | undefined, content: string][], left: string[]][] = [
    [[[clerk, "林苇"]], ["摆渡人闻舟", "林苇"]],
    [
      [
        [clerk, "林苇"],
        [ferryman, "闻舟"],
      ],
      ["闻舟", "林苇"],
    ],
    [
      [
        ["人物", "闻舟"],
        ["人物", "顾晚"],
      ],
      ["闻舟", "水文员林苇", "顾晚"],
    ],
    [[["林苇", "新来的"]], ["摆渡人闻舟", "水文员林苇", "新来的"]],
  ];
  for (const [written, left] of cases) {
    const editor = editorWith({ world_book });
    applyFieldSuggestion(editor, "world", { world: written.map(([name, content]) => ({ name, content })) });
    expect(editor.state.config.world_book.map(({ content }) => content)).toEqual(left);
  }
});

test("a model that is chosen in one work answers in all of them, for as long as it is offered", async () => {
  vi.spyOn(console, "error").mockReturnValue(); // no draft is kept here
  const [tide, reef] = [editorWith(), editorWith()];
  const marks = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (name: string) => marks.get(name) ?? null,
    setItem: (name: string, mark: string) => marks.set(name, mark),
  });
  const asked: unknown[] = [];
  vi.stubGlobal("fetch", async (_path: string, { body }: { body?: string }) => {
    if (body) asked.push(JSON.parse(body).model);
    return Response.json({ code: 0, data: tide.state.saved });
  });
  chooseAssistModel(reef, "pen");
  await reopen(tide);
  for (const models of [[{ model: "pen" }], [], [{ model: "pen" }]] as (typeof tide.state.models)[]) {
    change(tide, { models });
    await talk(tide, "pre_prompt", []);
  }
  expect(asked).toEqual(["pen", undefined, "pen"]);
});
