import { expect, test, vi } from "vitest";
import type { Book, Choice, Draft, Save } from "../../contract/library";
import { recordsOf } from "../../contract/loose-values";
import { readSiteConfig } from "../../contract/site-config";
import { configView } from "../../service/replica-play-data";
import { updateDraft } from "../../service/replica-studio-drafts";
import { smallBook } from "../../story/fixtures";
import { validateWorld } from "../../story/package-world";
import { importWebsiteConfig } from "../../story/site-config-draft";
import { websiteConfig } from "../../story/site-config-export";
import { siteLore } from "../../story/site-story";
import { advance, availableChoices, startSave, storyMessages } from "../../story/world-engine";
import {
  addNext,
  addNode,
  duplicate,
  inStep,
  remix,
  removeAsset,
  removeNode,
  removePerson,
  starterDraft,
} from "./book-edits";
import { applyRulesText, rulesText } from "./choice-conditions";
import { writeField } from "./create";
import { type CreationPage, creationActs } from "./creation-acts";
import { meetNewBook, openEditor, recordStep, restoreCheckpoint, stepBack, touchDraft } from "./draft-editor";
import { closedChoices, flagChanges } from "./playtest";
import { locateError, movedSave, validateDraft } from "./publish-draft";
import { applyProposal, proposal, toldOf } from "./site-config-assistant";
import { changeSiteRow, siteRowNames, updateSiteField } from "./site-config-form";
import { applyRules, differences, readBatch, readLegacy, removeRule } from "./world-rules";

const text = (value: string, type = "text") => ({ type, value, checked: false });

test("thirty steps lead back and forth, and a new one ends the way forth", () => {
  const draft = starterDraft();
  const editor = openEditor(draft);
  for (let step = 1; step <= 31; step++) {
    draft.book.title = `第 ${step} 稿`;
    recordStep(editor);
  }
  while (stepBack(editor, "undo"));
  expect([draft.book.title, editor.redo.length]).toEqual(["第 1 稿", 30]);
  stepBack(editor, "redo");
  expect(draft.book.title).toBe("第 2 稿");
  recordStep(editor);
  expect(stepBack(editor, "redo")).toBe(false);
});

test("a book that another window has put there isn't undone, and its versions are counted once a burst", () => {
  const draft = { ...starterDraft(), replicaStudio: { version: 4 } } as Draft;
  const editor = openEditor(draft, "scene", "boat");
  draft.book.title = "改";
  recordStep(editor);
  touchDraft(editor);
  touchDraft(editor);
  expect(draft.replicaStudio?.version).toBe(5);
  draft.book.version = "1.0.1";
  meetNewBook(editor);
  stepBack(editor, "undo");
  expect(draft.book).toMatchObject({ title: "渡口的旧车票", version: "1.0.1" });
  draft.book = { ...draft.book, title: "工坊里的新稿" };
  expect([meetNewBook(editor), editor.tab, editor.nodeId, stepBack(editor, "undo")]).toEqual([
    true,
    "scene",
    "boat",
    false,
  ]);
  expect(draft.book.title).toBe("工坊里的新稿");
});

test("the steps of a story that had no settings of the studio run in the advanced mode, and in no other", () => {
  const draft = remix(smallBook());
  const editor = openEditor(draft);
  for (let step = 1; step <= 2; step++)
    updateSiteField(draft.book, `${changeSiteRow(draft.book, "add", "workflow")}.prompt`, text("想一想"));
  const stepsIn = (mode: Draft["mode"]) => {
    draft.mode = mode;
    touchDraft(editor);
    return configView(draft.book).workflow_billing.extra_steps;
  };
  expect([stepsIn("advanced"), stepsIn("simple")]).toEqual([1, 0]);
});

test("a restored draft can be had back as it was", () => {
  const draft = starterDraft();
  const editor = openEditor(draft);
  draft.checkpoint = structuredClone(draft.book);
  draft.book.title = "先前";
  recordStep(editor);
  draft.book = { ...structuredClone(draft.book), title: "改过" };
  restoreCheckpoint(editor);
  expect(draft.book.title).toBe("渡口的旧车票");
  stepBack(editor, "undo");
  expect(draft.book.title).toBe("改过");
});

test("what is removed is named nowhere any more, and the book stays one that can be published", () => {
  const { book } = starterDraft();
  expect(validateWorld(book).errors).toEqual([]);
  const next = addNext(book, addNode(book));
  book.openingMode = "select";
  book.openings = [{ nodeId: "opening", label: "渡口" }];
  Object.assign(book, { assets: [{ id: "fog", name: "雾", type: "image/png", data: "" }], sceneArt: "fog" });
  (book.nodes[1] as Book["nodes"][number]).media = ["fog"];
  removeAsset(book, "fog");
  removePerson(book, "keeper");
  removeNode(book, "opening");
  expect(JSON.stringify(book)).not.toMatch(/"fog"|"keeper"|"opening":"opening"|"nodeId":"opening"/);
  expect([book.openingMode, book.opening]).toEqual(["fixed", "boat"]);
  for (const id of ["boat", "shore", next.id]) removeNode(book, id);
  expect(removeNode(book, book.nodes[0]?.id ?? "")).toBe(false);
});

test("what the studio's settings say as the book does goes along when another scene opens it, or a picture goes", () => {
  const { book } = starterDraft();
  Object.assign(book, { assets: [{ id: "fog", name: "雾", type: "image/png", data: "雾图" }], sceneArt: "fog" });
  expect(websiteConfig({ book, mode: "simple" }).config.bg_image).toBe("雾图");
  book.siteConfig = { opening_statement: book.nodes[0]?.text, bg_image: "雾图" };
  writeField(book, "book.opening", text("shore"));
  expect(book.siteConfig).toEqual({ opening_statement: book.nodes[2]?.text, bg_image: "雾图" });
  inStep(book, () => removeNode(book, "shore"));
  inStep(book, () => removeAsset(book, "fog"));
  expect(book.siteConfig).toEqual({ opening_statement: book.nodes[0]?.text, bg_image: "" });
  book.assets = [{ id: "sea", name: "海", type: "image/png", data: "海图" }];
  writeField(book, "book.sceneArt", text("sea"));
  // Or it would be missing from a file for another studio.
  expect(websiteConfig({ book, mode: "simple" }).config.bg_image).toBe("海图");
});

test("a remix and a copy name what they come from", () => {
  expect(() => remix(smallBook({ allowRemix: false }))).toThrow("此作品未开放普通作品改编。");
  const draft = remix(smallBook({ version: "2.3" }));
  expect([draft.book.version, draft.book.source?.version, draft.id === draft.book.id]).toEqual(["1.0.0", "2.3", true]);
  expect(duplicate(draft).book).toMatchObject({ title: `${draft.book.title} · 副本`, source: { id: draft.id } });
});

test("fields write to what they name, also when it has moved, and to nothing that has gone", () => {
  const { book } = starterDraft();
  book.siteConfig = { opening_statement: "" };
  book.nodes.reverse();
  writeField(book, "node.opening.text", text("雾起。"));
  expect(book.siteConfig.opening_statement).toBe("雾起。");
  writeField(book, "book.tags", text("雾， 港、,ضباب، بحر"));
  writeField(book, "choice.opening.1.label", text("离开"));
  expect([book.tags, book.nodes.at(-1)?.choices[1]?.label]).toEqual([["雾", "港", "ضباب", "بحر"], "离开"]);
  expect(writeField(book, "person.gone.name", text("甲"))).toBe(false);
  Object.assign(book.nodes[0] as object, { id: "ch1.end.2", choices: [{ label: "", to: "boat" }] });
  writeField(book, "node.ch1.end.2.title", text("尾声"));
  writeField(book, "choice.ch1.end.2.0.label", text("回头"));
  expect(book.nodes[0]).toMatchObject({ title: "尾声", choices: [{ label: "回头" }] });
});

test("an answer that is no JSON is told from one that holds nothing that was asked for", () => {
  expect(() => proposal("好的，以下是方案", "all")).toThrow("模型没有按约定的格式回答，请再试一次。");
  expect(() => proposal('{"name":"雾"}', "summary")).toThrow("候选未包含所选字段，请修改要求后重试。");
});

test("settings of the studio keep their types, the opening and the identity form in step", () => {
  const { book } = starterDraft();
  const opening = book.nodes[0] as Book["nodes"][number];
  updateSiteField(book, "memory_limit", text("12", "number"));
  updateSiteField(book, "completion_params.temperature", text("0.8", "number"));
  updateSiteField(book, "suggested_questions", text("等船\n\n 回家 "));
  opening.text = "";
  updateSiteField(book, "opening_statement", text("雾起。"));
  expect(book).toMatchObject({
    suggestedActions: ["等船", "回家"],
    siteConfig: { memory_limit: 12, completion_params: { temperature: 0.8 } },
  });
  expect(opening.text).toBe("雾起。");
  updateSiteField(book, "memory_limit", text("", "number"));
  expect(book.siteConfig).not.toHaveProperty("memory_limit");
  const field = changeSiteRow(book, "add", "pre_chat_form") ?? "";
  updateSiteField(book, `${field}.key`, text("name"));
  updateSiteField(book, `${field}.label`, text("姓名"));
  expect(book.identityFields).toMatchObject([{ sourceKey: "name", label: "姓名" }]);
  changeSiteRow(book, "remove", field);
  expect(book.identityFields).toEqual([]);
  const [first = "", second = ""] = ["起草", "润色"].map(name => {
    const step = changeSiteRow(book, "add", "workflow");
    updateSiteField(book, `${step}.name`, text(name));
    return step;
  });
  const steps = () => recordsOf(book.siteConfig?.workflow).map(step => step.name);
  // The last one has nowhere further to go.
  for (const [action, step, order] of [
    ["up", first, ["起草", "润色"]],
    ["down", first, ["润色", "起草"]],
    ["down", first, ["润色", "起草"]],
    ["down", second, ["起草", "润色"]],
  ] as const) {
    expect(changeSiteRow(book, action, step)).toBe(step);
    expect(steps()).toEqual(order);
  }
});

test("a hand-written story keeps its narrator when its prompt, opening and suggestions are typed", () => {
  const { book } = starterDraft();
  book.narration = { mode: "choice", memoryBudget: 20 };
  updateSiteField(book, "pre_prompt", text("冷静的旁白。"));
  updateSiteField(book, "opening_statement", text("雾起。"));
  updateSiteField(book, "suggested_questions", text("等船\n回家"));
  applyProposal(book, { pre_prompt: "更冷静的旁白。" });
  expect(book).toMatchObject({
    narration: { mode: "choice", memoryBudget: 20, style: "更冷静的旁白。" },
    nodes: [{ text: "雾起。" }, {}, {}],
    suggestedActions: ["等船", "回家"],
  });
  expect(book.siteConfig).toBeUndefined();
});

test("words of a story that an author corrects among the studio's settings stay in no other place", () => {
  const { book } = starterDraft();
  updateSiteField(book, "pre_prompt", text("旧的旁白。"));
  updateSiteField(book, "opening_statement", text("旧的开场。"));
  // From now on the story has settings.
  updateSiteField(book, "pre_text", text("雾里"));
  updateSiteField(book, "pre_prompt", text("次旧的旁白。"));
  updateSiteField(book, "opening_statement", text("新的开场。"));
  applyProposal(book, { pre_prompt: "又旧的旁白。" });
  applyRules(book, { narration: { ...book.narration, style: "新的旁白。" } });
  const save = startSave(book, "一", "旅人");
  const told = JSON.stringify([save, storyMessages(save, "看")]);
  expect(told).toMatch(/新的开场。.*新的旁白。/);
  expect(told).not.toContain("旧的");
});

const inStudio = (draft: Draft, change: object) =>
  Object.assign(draft, updateDraft({ db: { books: [], saves: [], drafts: [draft] } as never }, draft, { ...change }));

const inEditor = ({ book }: Draft, { cover }: { cover: string }) => writeField(book, "book.cover", text(cover));

test.each([
  ["the studio", inStudio],
  ["the local editor", inEditor],
])("a cover lies behind a story also when it is another one since %s", (_name, write) => {
  const [old, cover] = ["data:image/png;base64,ZmZm", "data:image/png;base64,Zm9v"];
  const story = starterDraft();
  story.book.cover = old;
  updateSiteField(story.book, "pre_text", text("雾里"));
  expect(configView(story.book).bg_image).toBe(old);
  write(story, { cover });
  expect(configView(story.book).bg_image).toBe(cover);
});

test("an opening is offered under its scene's new title, and under a name of its own as before", () => {
  const { book } = starterDraft();
  book.openings = ["旧渡口", "上船"].map((label, at) => ({ nodeId: book.nodes[at]?.id ?? "", label }));
  for (const { id } of book.nodes) writeField(book, `node.${id}.title`, text("新渡口"));
  expect(book.openings.map(({ label }) => label)).toEqual(["新渡口", "上船"]);
});

test("a story that begins with a greeting begins with the corrected one", () => {
  const draft = importWebsiteConfig('{"config":{"ai_opening_statements":"旧的问候。\\n又一句。"}}');
  inStudio(draft, { config: { ai_opening_statements: "次旧的问候。" } });
  const { book } = draft;
  expect(startSave(book, "一", "旅人").turns[0]?.text).toBe("次旧的问候。");
  updateSiteField(book, "ai_opening_statements", text("新的问候。\n又一句。"));
  for (const written of ["雾", ""]) updateSiteField(book, "opening_statement", text(written));
  expect(startSave(book, "一", "旅人").turns[0]?.text).toBe("新的问候。");
});

test("an entry whose keywords are taken out isn't called up by those that an older file has for it", () => {
  const { book } = starterDraft();
  book.siteConfig = { world_book: [{ name: "灯塔", keys: ["白礁"], content: "七支蜡烛。" }] };
  const found = () => siteLore(readSiteConfig(book.siteConfig ?? {}), "去白礁", []).length;
  expect(found()).toBe(1);
  const [[id = ""] = []] = siteRowNames(book);
  updateSiteField(book, `${id}.keywords`, text(""));
  expect(found()).toBe(0);
});

test("conditions of every older form are edited as values", () => {
  const choice: Choice = { label: "登船", to: "boat", requires: ["票"], effects: { 票: false } };
  const rules = rulesText(choice);
  expect([rules.requires, rules.set].map(one => JSON.parse(one))).toEqual([{ 票: true }, { 票: false }]);
  expect(() => applyRulesText(choice, { ...rules, add: '{"信任":"1"}' })).toThrow("增减值应为数字。");
  applyRulesText(choice, { ...rules, add: '{"信任":1}' });
  expect(choice).toMatchObject({ requires: { 票: true }, effects: { set: { 票: false }, add: { 信任: 1 } } });
  applyRulesText(choice, { requires: "", set: "", add: "" });
  expect(choice).toEqual({ label: "登船", to: "boat" });
});

test("rules are applied as a whole or not at all, and nothing points at a removed entry", () => {
  const { book } = starterDraft();
  expect(() => applyRules(book, { openingMode: "select", openings: [] })).toThrow();
  const long = { id: "entry-long", name: "潮汐", text: "雾".repeat(40_001) };
  expect(() => applyRules(book, { worldEntries: [long] })).toThrow(
    "「潮汐」的已知信息最多 40000 字，现在有 40001 字。",
  );
  expect(book.openingMode).toBeUndefined();
  const entries = readBatch('[{"id":"a","name":"北堤","text":"堤。"},{"name":"白礁","text":"礁。","refs":["a"]}]');
  applyRules(book, { worldEntries: entries });
  removeRule(book, "rules-remove-entry", "a");
  expect(book.worldEntries).toMatchObject([{ name: "白礁", refs: [] }]);
  expect(() => readBatch("{}")).toThrow("请输入条目数组。");
  expect(
    readLegacy('{"entries":[{"name":1,"content":"旧"}],"messages":[{"role":"user","content":"话"}]}').entries,
  ).toMatchObject([
    { name: "1", text: "旧" },
    { name: "历史对话 · user", visibility: "private" },
  ]);
  expect(differences(starterDraft().book, { ...starterDraft().book, id: "x", title: "新", nodes: [] })).toContain(
    "剧情 · 3 → 0",
  );
});

test("an answer in a code fence is read, and what wasn't asked for is left", () => {
  const raw =
    '```json\n{"update":{"name":"雾港","world":[{"name":"堤","content":"旧堤","keywords":["堤","岸"]},{"name":""}]}}\n```';
  const found = proposal(raw, "all");
  expect(found.world).toMatchObject([{ name: "堤", keywords: "堤，岸", probability: 100 }]);
  expect(() => proposal(raw, "summary")).toThrow("候选未包含所选字段，请修改要求后重试。");
  const { book } = starterDraft();
  applyProposal(book, { ...found, opening: "雾起。" });
  expect(book).toMatchObject({
    title: "雾港",
    nodes: [{ text: "雾起。" }, {}, {}],
    siteConfig: { opening_statement: "雾起。" },
  });
});

test("the assistant reads a story's own entries along with the studio's, and corrects each where it stands", () => {
  const draft = starterDraft();
  const { book } = draft;
  book.worldEntries = [{ id: "salt", name: "盐街", text: "旧" }];
  const { world } = proposal('{"world":[{"name":"盐街","content":"四十一户。"}]}', "world");
  applyProposal(book, { world });
  expect([book.worldEntries[0]?.text, book.siteConfig]).toEqual(["四十一户。", undefined]);
  const note = { id: "note", name: "灯塔", text: "只给自己看", visibility: "private" as const };
  book.worldEntries.push(note);
  const [lamp] = proposal('{"world":[{"name":"灯塔","content":"七支蜡烛。"}]}', "world").world ?? [];
  for (const content of ["六支蜡烛。", "七支蜡烛。"]) applyProposal(book, { world: [{ ...lamp, content }] });
  expect(toldOf(draft).world).toMatchObject([{ content: "四十一户。" }, { name: "灯塔", content: "七支蜡烛。" }]);
  expect(note.text).toBe("只给自己看");
  // One is the story's, the other the studio's.
  book.worldEntries.push({ id: "lamp", name: "灯塔", text: "没有人。" });
  const [, own, lit] = toldOf(draft).world as { name: string; content: string }[];
  const anew = [lit, own].map(row => ({ ...row, content: `${row?.content}新` }));
  applyProposal(book, { world: anew });
  expect(book).toMatchObject({
    worldEntries: [{ text: "四十一户。" }, { text: "只给自己看" }, { text: "没有人。新" }],
    siteConfig: { world_book: [{ name: "灯塔", content: "七支蜡烛。新" }] },
  });
});

test("a question that is changed or taken out among the rules is so also in the studio's form", () => {
  const { book } = starterDraft();
  const [port, lamp, oil] = [
    { id: "port", label: "来处" },
    { id: "lamp", sourceKey: "灯", label: "灯" },
    { id: "oil", sourceKey: "灯", label: "灯油" },
  ] as const;
  book.identityFields = [port, lamp, oil];
  book.siteConfig = {
    pre_chat_form: [
      { key: "port", label: "来处", type: "input", placeholder: "从哪里来" },
      { key: "灯", label: "灯" },
      { key: "灯", label: "灯油" },
    ],
  };
  applyRules(book, { identityFields: [{ ...port, label: "出身", options: ["北堤", "白礁"] }, lamp, oil] });
  removeRule(book, "rules-remove-identity", "lamp");
  expect(configView(book).pre_chat_form).toEqual([
    { key: "port", label: "出身", type: "select", placeholder: "从哪里来", options: ["北堤", "白礁"] },
    { key: "灯", label: "灯油" },
  ]);
});

test("a playtest tells what changed and what is closed", () => {
  const { book } = starterDraft();
  const [opening, boat] = book.nodes as [Book["nodes"][number], Book["nodes"][number]];
  opening.choices.push({ label: "独自划船", to: "boat", requires: { oars: true } });
  Object.assign(boat, { ending: false, choices: [{ label: "返回", to: "opening", requires: ["ticket"] }] });
  const save = startSave(book, "试", "旅人", "opening");
  expect(closedChoices(save)).toEqual(["独自划船 · oars 需要 true，当前 null"]);
  advance(save, availableChoices(save)[0] as Choice);
  expect([flagChanges(save), closedChoices(save)]).toEqual(["ticket：null → true", []]);
});

test("a playthrough moves to another version only when nothing that it has seen is missing there", () => {
  const { book } = starterDraft();
  const save = startSave(book, "一", "旅人", "opening");
  const next = { ...structuredClone(book), version: "1.0.1" };
  expect(movedSave(save, next)).toMatchObject({ version: "1.0.1", name: "一 · v1.0.1", parent: { saveId: save.id } });
  expect(() => movedSave(save, { ...next, characters: [] })).toThrow("新版本缺少已访问节点或角色");
  expect(() => movedSave({ ...save, replicaDeleted: true }, next)).toThrow("存档已移除。");
  // Whom the reader met beside the author's cast is no version's.
  save.localCharacters = [{ id: "narrative:船工", name: "船工" }];
  save.turns[0]?.encounters.push("narrative:船工");
  expect(movedSave(save, next).localCharacters).toEqual(save.localCharacters);
  // Its scenes go on to call somebody by the name that an author has changed.
  const [before] = book.characters;
  Object.assign(next.characters[0] ?? {}, { name: "闻帆", aliases: ["阿帆"] });
  expect(movedSave(save, next).book.characters[0]?.aliases).toEqual(["阿帆", before?.name]);
  expect((save as Save).version).toBe("1.0.0");
});

const complaints: [error: string, tab: string][] = [
  ["节点「登船」需要标题和正文。", "scene"],
  ["世界条目引用了缺失的条目。", "structure"],
  ["创作配置 workflow 包含无效条目。", "site-workflow"],
  ["作品场景图或动态封面引用无效。", "media"],
  ["角色缺少有效姓名。", "people"],
  ["请填写版本号。", "publish"],
  ["封面需要使用嵌入作品的图片。", "details"],
];
test.each(complaints)("%s is put right under %s", (error, tab) => {
  const editor = openEditor(starterDraft());
  editor.report = { errors: [error], warnings: [] };
  locateError(editor, 0);
  expect(editor.tab).toBe(tab);
});

test("an author who opens a draft while a file is chosen stays in it", async () => {
  const page = {
    ctx: { db: { drafts: [] }, writes: { insert: vi.fn() }, toast: vi.fn() },
    enter: vi.fn(),
    changed: vi.fn(),
  };
  const openText = async () => {
    Object.assign(page, { editor: openEditor(starterDraft()) });
    return { text: '{"name":"来自文件","config":{}}' };
  };
  Object.assign(page.ctx, { api: { openText } });
  await creationActs["site-import"]?.(page as unknown as CreationPage, "");
  expect(page.ctx.writes.insert.mock.calls).toMatchObject([[[], { book: { title: "来自文件" } }]]);
  expect(page.enter).not.toHaveBeenCalled();
});

test("a check tells of what stands there once it is done", async () => {
  const draft = { ...starterDraft(), updatedAt: "" };
  const editor = openEditor(draft);
  const checking = validateDraft(editor);
  draft.book.version = "";
  touchDraft(editor);
  await checking;
  expect(editor.report?.errors).toHaveLength(1);
});

test("a check says by how much a scene or a list is too long, and not only that something is wrong with it", async () => {
  const draft = starterDraft();
  Object.assign(draft.book.nodes[0] ?? {}, { title: "北堤", text: "雾".repeat(100_001) });
  draft.book.siteConfig = { banned_words: Array(251).fill("灯") };
  const editor = openEditor(draft);
  await validateDraft(editor);
  const found = ["「北堤」的正文最多 100000 字，现在有 100001 字。", "屏蔽词最多 250 条，现在有 251 条。"];
  expect(editor.report?.warnings).toEqual(expect.arrayContaining(found));
});
