import { expect, test, vi } from "vitest";
import type { Save } from "../contract/library";
import type { Conversation, UnfinishedAnswer } from "../contract/play";
import { smallSave } from "../story/fixtures";
import { playWindow } from "./test-play";

function begun() {
  const save = smallSave(["雾", "一"], { replicaIntro: false });
  const window = playWindow({ saves: [save] });
  const keep = (fields: object) =>
    window.post<UnfinishedAnswer>("/conversations/unfinished", { conversation_id: "save", ...fields });
  /** Writes on the line of a page. */
  const write = (name: string, at: number, words: string, more: object = {}) =>
    keep({ line: { name, at, words, sent: [] }, ...more });
  /** What a page gets that opens the conversation. */
  const open = async (name: string) => {
    const { found } = await write(name, 0, "", { isAsking: true });
    return found.map(({ words }) => words);
  };
  return { save, window, keep, write, open };
}
const widget = `/messages/${encodeURIComponent("save|turn-1|answer")}/widget`;

test("every window finds what was begun in a conversation", async () => {
  const { window, keep, write, open } = begun();
  expect(await window.get(widget)).toEqual({ state: null });
  await write("a", 1, "点灯", { isLeft: true });
  await keep({ intro_done: true });
  await window.post(widget, { state: { steps: "1" } });
  expect(await open("b")).toEqual(["点灯"]);
  expect(await window.get(widget)).toEqual({ state: { steps: "1" } });
  const { items } = await window.get<{ items: Conversation[] }>("/apps/conversations");
  expect(items).toMatchObject([{ id: "save", intro_done: true }]);
  await expect(write("b", 1, "雾".repeat(200_001))).rejects.toThrow("内容超过允许的大小。");
  await expect(window.post(widget, { state: { steps: 1 } })).rejects.toThrow("内容超过允许的大小。");
});

const known: [begun: string, changes: Partial<Save>, turns: string[], identity: string][] = [
  ["in conversation", { replicaIntro: false }, ["雾"], "林舟"],
  ["elsewhere, without a name", {}, ["雾"], "林舟"],
  ["long ago", {}, ["雾", "灯"], "旅人"],
];
test.each(known)("what the form says is part of a story that was begun %s", async (_, changes, turns, identity) => {
  const save = smallSave(turns, { identity: "旅人", ...changes });
  const window = playWindow({ saves: [save] });
  await window.post("/conversations/unfinished", {
    conversation_id: "save",
    intro_done: true,
    inputs: { name: "林舟" },
  });
  expect(save.identity).toBe(identity);
});

test("what is typed is its page's alone until that has gone, and then the next one's alone", async () => {
  const { write, open } = begun();
  await write("a", 1, "先等一等");
  expect(await open("b")).toEqual([]);
  await write("b", 1, "敲钟");
  await write("a", 2, "先等一等，灯", { isLeft: true });
  expect(await open("c")).toEqual(["先等一等，灯"]);
  expect(await open("d")).toEqual([]);
  // Its answer was lost.
  expect(await open("c")).toEqual(["先等一等，灯"]);
  await write("c", 1, "先等一等，灯灭了", { over: [{ name: "a", at: 2 }], isLeft: true });
  expect(await open("d")).toEqual(["先等一等，灯灭了"]);
});

test("what a page tells twice, or too late, changes nothing", async () => {
  const { write, open } = begun();
  await write("a", 2, "点灯", { isLeft: true });
  await write("a", 1, "点");
  expect(await open("b")).toEqual(["点灯"]);
  await write("b", 1, "点灯，看海", { over: [{ name: "a", at: 2 }], isLeft: true });
  await write("a", 2, "点灯", { isLeft: true });
  expect(await open("c")).toEqual(["点灯，看海"]);
});

test("what somebody writes on who had wanted to leave stays, though others have taken up their words", async () => {
  const { write, open } = begun();
  await write("a", 1, "点灯", { isLeft: true });
  expect(await open("b")).toEqual(["点灯"]);
  await write("b", 1, "点灯", { over: [{ name: "a", at: 1 }] });
  await write("a", 2, "点灯，看海");
  await write("b", 2, "点灯！", { over: [{ name: "a", at: 1 }] });
  await write("a", 2, "点灯，看海", { isLeft: true });
  await write("b", 3, "点灯！！", { over: [{ name: "a", at: 1 }] });
  expect(await open("c")).toEqual(["点灯，看海"]);
});

test("nothing is stored for a page that only opens a conversation", async () => {
  const { window, open } = begun();
  window.failSaves("磁盘空间不足。");
  expect(await open("a")).toEqual([]);
});

test("a page that has come back learns whether others have its words by now", async () => {
  const { write, open } = begun();
  const comeBack = async () => (await write("a", 1, "点灯")).isTaken;
  await write("a", 1, "点灯", { isLeft: true });
  expect(await comeBack()).toBe(false);
  await open("b");
  await write("b", 1, "点灯", { over: [{ name: "a", at: 1 }] });
  expect(await comeBack()).toBe(true);
});

test("what couldn't be stored is stored when its page tells it again", async () => {
  const { window, write, open } = begun();
  window.failSaves("磁盘空间不足。");
  await expect(write("a", 1, "点灯")).rejects.toThrow("磁盘空间不足。");
  window.failSaves();
  await write("a", 1, "点灯", { isLeft: true });
  expect(await open("b")).toEqual(["点灯"]);
});

test("the words of a page that was killed are free after a while, and those of an earlier version at once", async () => {
  const { save, write, open } = begun();
  save.replicaInput = "敲钟";
  expect(await open("a")).toEqual(["敲钟"]);
  await write("a", 1, "敲钟", { over: [{ name: "敲钟", at: 0 }] });
  expect(await open("b")).toEqual([]);
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 2 * 3_600_000);
  expect(await open("b")).toEqual(["敲钟"]);
  vi.restoreAllMocks();
});

test("a page that has been open since an earlier version keeps its words, and they come with the next", async () => {
  const { save, keep, write, open } = begun();
  save.replicaInput = "敲钟";
  await expect(keep({ page: "a", draft: "敲钟，看海", before: "敲钟", at: 1 })).rejects.toThrow("页面已更新");
  await write("b", 1, "敲钟，看海", { over: [{ name: "敲钟", at: 0 }], isLeft: true });
  expect(await open("c")).toEqual(["敲钟，看海"]);
});

test("what was being sent is found again only if no turn has come of it", async () => {
  const { window, keep, open } = begun();
  window.connect();
  const sent = ["一", "二"].map(request => ({ request, words: `点灯${request}` }));
  await keep({ line: { name: "a", at: 1, words: "点灯一\n点灯二\n看海", sent }, isLeft: true });
  await window.play({ conversation_id: "save", query: "点灯一", request_id: "一" });
  expect(await open("b")).toEqual(["点灯二\n看海"]);
});

test("none of it goes into branches, archives and codes", async () => {
  const { save, window, write } = begun();
  await write("a", 1, "点灯", { intro_done: true });
  await window.post(widget, { state: { steps: "1" } });
  save.widgetStates = { ...save.widgetStates, "turn-1:0": { steps: "2" } };
  await window.post("/apps/branch", { message_id: "save|turn-1|answer" });
  const archive = await window.post<{ id: string }>("/archives", { conversation_id: "save" });
  const request = { format: "archive", archive_id: archive.id, request_id: "a" };
  await window.post("/conversations/import", request);
  const { code } = await window.post<{ code: string }>("/conversations/export", { conversation_id: "save" });
  await window.post("/conversations/import", { code });
  const copies = window.db.saves.filter(one => one !== save);
  expect(copies).toHaveLength(3);
  for (const copy of copies)
    for (const name of ["replicaLines", "replicaIntroPassed"]) expect(copy).not.toHaveProperty(name);
  // The reader's own widgets go on in a branch.
  const widgets = copies.map(({ widgetStates }: Save) => widgetStates && Object.keys(widgetStates));
  expect(widgets).toEqual([["turn-1:0"], ["turn-1:0"], undefined]);
});
