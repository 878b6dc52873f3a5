// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { ChatRequest } from "../contract/chat";
import type { Library, ReplyMedia, Save, Settings, Turn } from "../contract/library";
import type { NovelChapter, OpenedNovel } from "../contract/novel";
import { createWrites } from "../library/writes";
import { smallBook, smallSave } from "../story/fixtures";
import { novelRequest, savedNovelRequest } from "./save-novel";

const PNG = "data:image/png;base64,iVBORw0KGgo=";
const picture = (id: string, changes: Partial<ReplyMedia> = {}): ReplyMedia => ({
  id,
  kind: "image",
  type: "image/png",
  url: PNG,
  name: "",
  illustration: true,
  ...changes,
});

function desk(...saves: Save[]) {
  const db = { saves, settings: { connections: [] } as Partial<Settings> } as Library;
  const save = vi.fn(async () => {});
  const chat = vi.fn(async ({ messages }: ChatRequest) => `润色：${JSON.parse(messages[1]?.content ?? "").当前片段}`);
  const saveText = vi.fn(async (_file: { name: string; text: string }): Promise<string | null> => "/书稿");
  const ctx = { db, writes: createWrites(db, save), api: { chat, saveText } } as unknown as Parameters<
    typeof novelRequest
  >[0];
  const ask = (data: object, signal?: AbortSignal) => novelRequest(ctx, saves[0], data, signal);
  const open = () => ask({ action: "open" }) as Promise<OpenedNovel>;
  return { db, ctx, save, chat, saveText, ask, open };
}

const edits = ({ revision, title, chapters }: OpenedNovel) => ({
  revision,
  title,
  chapters: chapters.map(({ id, turnIds, title, text }): NovelChapter => ({ id, turnIds, title, text })),
});

test("what was edited stays as it is when the story goes on, and outlives its save", async () => {
  const story = smallSave(["雾起。"]);
  const { ctx, db, ask, open } = desk(story);
  const first = edits(await open());
  first.chapters[0] = { ...(first.chapters[0] as NovelChapter), title: " 初雾 ", text: "改过的正文" };
  expect(await ask({ action: "save", ...first, title: "雾港" })).toEqual({ revision: 1 });

  story.turns.push(...smallSave(["", "船来了。"]).turns.slice(1));
  const later = await open();
  expect(later.chapters.map(({ title, text }) => [title, text])).toEqual([
    ["初雾", "改过的正文"],
    ["码头", "等待\n\n船来了。"],
  ]);
  await expect(ask({ action: "save", ...first, revision: 1 })).rejects.toThrow("存档已有新章节");

  db.saves.length = 0;
  await expect(ask({ action: "open" })).rejects.toThrow("请选择汐屿轮回中的正式作品存档。");
  const kept = (await savedNovelRequest(ctx, story.id, { action: "open" })) as OpenedNovel;
  expect(kept).toMatchObject({ title: "雾港", source: "第一次", revision: 1, chapters: [{ text: "改过的正文" }] });
});

test("an open editor goes on when its story is deleted, and a later one has what it saved", async () => {
  const story = smallSave(["雾起。"]);
  const { ctx, ask, open } = desk(story);
  const novel = edits(await open());
  story.replicaDeleted = true;
  await expect(open()).rejects.toThrow("请选择汐屿轮回中的正式作品存档。");
  expect(await ask({ action: "save", ...novel, title: "甲" })).toEqual({ revision: 1 });

  story.turns.push(...smallSave(["", "船来了。"]).turns.slice(1));
  const kept = edits((await savedNovelRequest(ctx, story.id, { action: "open" })) as OpenedNovel);
  expect(kept).toEqual({ ...novel, title: "甲", revision: 1 });
  expect(await savedNovelRequest(ctx, story.id, { action: "save", ...kept })).toEqual({ revision: 2 });
});

test("of two editors on one novel the later one keeps its text to itself", async () => {
  const { db, ask, open } = desk(smallSave(["雾起。"]));
  const novel = edits(await open());
  const both = await Promise.allSettled([
    ask({ action: "save", ...novel, title: "甲" }),
    ask({ action: "save", ...novel, title: "乙" }),
  ]);
  expect(both).toMatchObject([
    { value: { revision: 1 } },
    { reason: { message: "另一窗口已保存新版本，请复制本次修改并重新打开小说。" } },
  ]);
  await expect(ask({ action: "save", ...novel })).rejects.toThrow("文稿已在另一窗口更新");
  expect(db.settings.novelManuscripts).toMatchObject([{ title: "甲" }]);
});

test("a novel that the library can't store is not kept in memory either", async () => {
  const { db, save, ask, open } = desk(smallSave(["雾起。"]));
  const novel = edits(await open());
  save.mockRejectedValueOnce(new Error("磁盘已满。"));
  await expect(ask({ action: "save", ...novel })).rejects.toThrow("磁盘已满。");
  expect(db.settings.novelManuscripts).toBeUndefined();
  expect(await ask({ action: "save", ...novel })).toEqual({ revision: 1 });
});

const refused: [changes: object, message: string][] = [
  [{ title: " " }, "请填写不超过 200 字的书名。"],
  [{ title: "雾".repeat(201) }, "请填写不超过 200 字的书名。"],
  [{ chapters: [{ id: "turn-0", turnIds: ["turn-1"], title: "一", text: "" }] }, "章节来源已更新，请重新打开文稿。"],
  [{ chapters: [{}, {}] }, "章节来源已更新，请重新打开文稿。"],
  [{ chapters: [{ id: "turn-0", turnIds: ["turn-0"], title: " ", text: "" }] }, "请填写章节标题和有效正文。"],
  [{ excluded: "全部" }, "插图选择无效。"],
  [{ action: "export", format: "docx" }, "不支持的小说格式。"],
  [{ action: "burn" }, "未知小说操作。"],
];
test.each(refused)("a wrong request is refused (%#)", async (changes, message) => {
  const { ask, open } = desk(smallSave(["雾起。"]));
  await expect(ask({ action: "save", ...edits(await open()), ...changes })).rejects.toThrow(message);
});

test("only pictures placed as illustrations come in, and they outlive the save's", async () => {
  const replyMedia = [
    picture("a", { name: "灯塔" }),
    picture("a", { name: "同名" }),
    picture("b"),
    picture("loose", { illustration: undefined }),
    picture("web", { url: "https://example.com/a.png" }),
    picture("page", { type: "image/svg+xml", url: "data:image/svg+xml;base64,PHN2Zz4=" }),
  ];
  const story = smallSave([{ text: "雾起。", replyMedia }]);
  const { db, ask, open } = desk(story);
  const novel = await open();
  expect(novel.chapters[0]).toMatchObject({
    imageCount: 2,
    illustrations: [
      { turnId: "turn-0", id: "a", name: "灯塔", included: true },
      { turnId: "turn-0", id: "b", name: "章节插图", included: true },
    ],
  });
  const excluded = [
    { turnId: "turn-0", id: "b" },
    { turnId: "turn-0", id: "unknown" },
  ];
  await ask({ action: "save", ...edits(novel), excluded });
  expect(db.settings.novelManuscripts).toMatchObject([{ excluded: [{ id: "b" }], art: { files: [{ url: PNG }] } }]);

  Object.assign(story.turns[0] as Turn, { replyMedia: [] });
  expect((await open()).chapters[0]).toMatchObject({
    imageCount: 1,
    illustrations: [{ id: "a" }, { included: false }],
  });
  expect(await ask({ action: "image", turnId: "turn-0", id: "b" })).toEqual({ url: PNG });
  await expect(ask({ action: "image", turnId: "turn-0", id: "web" })).rejects.toThrow("这幅插图已从当前存档撤下。");
});

const polishing = { action: "polish", revision: 0, job: "job-1", id: "turn-0", title: "初雾", text: "雾起。" };

test("a chapter is polished piece by piece, each going on from the one before", async () => {
  const { db, chat, ask } = desk(smallSave(["雾起。"]));
  chat.mockResolvedValueOnce(`&emsp;${"前".repeat(2000)} `);
  const text = `${"雾".repeat(6000)}\n灯`;
  expect(await ask({ ...polishing, text, preceding: "从前" })).toEqual({ text: `${"前".repeat(2000)}\n\n润色：灯` });
  const sent = chat.mock.calls.map(([{ messages }]) => JSON.parse(messages[1]?.content ?? ""));
  expect(sent).toMatchObject([
    { 作品: "雾港", 来源: expect.stringContaining("「我」和叙述里的「你」是同一个人"), 本章: "初雾", 衔接前文: "从前" },
    { 衔接前文: "前".repeat(1300), 当前片段: "灯" },
  ]);
  expect(db.settings.novelManuscripts).toBeUndefined();
});

test("polishing stops at once, by request or by the caller's signal, and can begin anew", async () => {
  const { chat, ask } = desk(smallSave(["雾起。"]));
  const hang = ({ signal }: ChatRequest) =>
    new Promise<string>((_, failed) => signal?.addEventListener("abort", () => failed(new Error("操作已停止。"))));
  chat.mockImplementationOnce(hang).mockImplementationOnce(hang);
  const first = ask(polishing);
  await expect(ask(polishing)).rejects.toThrow("此章节正在整理。");
  await ask({ action: "stop", job: "job-1" });
  await expect(first).rejects.toThrow("操作已停止。");

  const caller = new AbortController();
  const second = ask(polishing, caller.signal);
  caller.abort();
  await expect(second).rejects.toThrow("操作已停止。");
  await expect(ask(polishing, caller.signal)).rejects.toThrow("整理已停止。");
  expect(await ask(polishing)).toEqual({ text: "润色：雾起。" });

  chat.mockResolvedValueOnce(" ");
  await expect(ask(polishing)).rejects.toThrow("模型没有返回正文，原稿已保留。");
  chat.mockImplementationOnce(async ({ onCut }) => {
    onCut?.("limit");
    return "雾";
  });
  await expect(ask(polishing)).rejects.toThrow("模型没有把这一章写完，原稿已保留。");
});

test("a novel as plain text", async () => {
  const { saveText, ask, open } = desk(smallSave(["雾起。", { title: "灯塔", action: "", text: "灯亮了。" }]));
  const novel = { ...edits(await open()), title: "雾港: 上/下..." };
  expect(await ask({ action: "export", ...novel, format: "txt" })).toEqual({ saved: true });
  expect(saveText.mock.lastCall).toEqual([
    {
      name: "雾港_ 上_下.txt",
      text: "雾港: 上/下...\n\n\n第 1 章　码头\n\n雾起。\n\n\n第 2 章　灯塔\n\n灯亮了。",
      extensions: ["txt"],
    },
  ]);
  saveText.mockResolvedValueOnce(null);
  expect(await ask({ action: "export", ...novel, title: "...", format: "txt" })).toEqual({ saved: false });
  expect(saveText.mock.lastCall?.[0].name).toBe("小说.txt");
});

test("a character's card has no novel", async () => {
  const card = smallSave(["你好。"], { book: smallBook({ catalogKind: "character" }) });
  await expect(desk(card).open()).rejects.toThrow("请选择汐屿轮回中的正式作品存档。");
});
