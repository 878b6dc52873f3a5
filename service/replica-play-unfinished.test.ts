import { expect, test, vi } from "vitest";
import type { Save } from "../contract/library";
import type { Conversation, MessagesAnswer } from "../contract/play";
import { smallSave } from "../story/fixtures";
import { playWindow } from "./test-play";

function begun() {
  const save = smallSave(["雾", "一"], { replicaIntro: false });
  const window = playWindow({ saves: [save] });
  const keep = (fields: object) => window.post("/conversations/unfinished", { conversation_id: "save", ...fields });
  const read = (page = "") => window.get<MessagesAnswer>("/conversations/messages", { conversation_id: "save", page });
  return { save, window, keep, read };
}
const widget = `/messages/${encodeURIComponent("save|turn-1|answer")}/widget`;

test("every window finds what was begun in a conversation", async () => {
  const { window, keep, read } = begun();
  expect(await window.get(widget)).toEqual({ state: null });
  await keep({ draft: "点灯" });
  await keep({ intro_done: true });
  await window.post(widget, { state: { steps: "1" } });
  expect((await read()).draft).toBe("点灯");
  expect(await window.get(widget)).toEqual({ state: { steps: "1" } });
  const { items } = await window.get<{ items: Conversation[] }>("/apps/conversations");
  expect(items).toMatchObject([{ id: "save", intro_done: true }]);
  await keep({ draft: "" });
  expect((await read()).draft).toBe("");
  await expect(keep({ draft: "雾".repeat(200_001) })).rejects.toThrow("内容超过允许的大小。");
  await expect(window.post(widget, { state: { steps: 1 } })).rejects.toThrow("内容超过允许的大小。");
});

test("two pages write in one conversation, and neither gets, overwrites or sends the other one's words", async () => {
  const { save, window, keep, read } = begun();
  window.connect();
  const write = (page: string, before: string, draft: string, line?: "left") => keep({ page, before, draft, line });
  await write("a", "", "先等一等");
  expect(await keep({ page: "b", line: "taken" })).toEqual({ draft: "" });
  await write("b", "", "敲钟");
  expect(await write("a", "先等一等", "先等一等，灯")).toEqual({ draft: "先等一等，灯" });
  expect((await read("b")).draft).toBe("敲钟");
  expect(save.replicaInput).toBe("先等一等，灯\n敲钟");

  await window.play({ conversation_id: "save", query: "敲钟", page: "b" });
  expect(save.replicaInput).toBe("先等一等，灯");
});

test("what a page has left belongs to the next one that takes it up, and to no other", async () => {
  const { keep, read } = begun();
  await keep({ page: "a", before: "", draft: "点灯", line: "left" });
  for (const page of ["a", "b"]) expect((await read(page)).draft).toBe("点灯");
  expect(await keep({ page: "b", line: "taken" })).toEqual({ draft: "点灯" });
  expect((await read("a")).draft).toBe("");
  // It left them a second time, having heard nothing of the other one.
  await keep({ page: "a", before: "点灯", draft: "点灯", line: "left" });
  await keep({ page: "b", before: "点灯", draft: "点灯，看海", line: "left" });
  expect((await read("a")).draft).toBe("点灯，看海");
});

test("what a page tells twice, as when it is loaded anew, doesn't come back once another one has taken it up", async () => {
  const { keep, read } = begun();
  await keep({ page: "a", before: "", draft: "点灯", at: 1, line: "late" });
  await keep({ page: "b", line: "taken" });
  await keep({ page: "b", before: "点灯", draft: "点灯，看海", at: 2 });
  await keep({ page: "a", before: "", draft: "点灯", at: 1, line: "left" });
  expect((await read()).draft).toBe("点灯，看海");
});

test("what couldn't be stored is stored when its page tells it again, and others keep what is theirs", async () => {
  const { save, window, keep } = begun();
  await keep({ page: "b", before: "", draft: "敲钟", at: 1 });
  const words = { page: "a", before: "", draft: "点灯", at: 1 };
  window.failSaves("磁盘空间不足。");
  await expect(keep(words)).rejects.toThrow("磁盘空间不足。");
  window.failSaves();
  expect(await keep({ page: "a", line: "taken" })).toEqual({ draft: "" });
  await keep({ ...words, line: "left" });
  expect(save.replicaInput).toBe("敲钟\n点灯");
});

test("after a crash a line stands there once, whichever state of it the browser had noted", async () => {
  const { save, keep } = begun();
  const note = { page: "a", before: "点", at: 1, line: "late" };
  save.replicaInput = "敲钟\n点灯，看";
  expect(await keep({ ...note, draft: "点灯" })).toEqual({ draft: "敲钟\n点灯，看" });
  save.replicaInput = "点灯";
  expect(await keep({ ...note, draft: "点灯，看海", at: 2 })).toEqual({ draft: "点灯，看海" });
});

test("the words of a page that was killed are free after a while", async () => {
  const { keep, read } = begun();
  await keep({ page: "a", before: "", draft: "点灯" });
  expect((await read("b")).draft).toBe("");
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 11_000);
  expect((await read("b")).draft).toBe("点灯");
  vi.restoreAllMocks();
});

test("a turn takes out of it what was sent, and nothing else", async () => {
  const { window, keep, read } = begun();
  window.connect();
  const send = (query: string) => window.play({ conversation_id: "save", query });
  await keep({ draft: " 点灯 " });
  await send("敲钟");
  expect((await read()).draft).toBe(" 点灯 ");
  await send("点灯");
  expect((await read()).draft).toBe("");
});

test("none of it goes into branches, archives and codes", async () => {
  const { save, window, keep } = begun();
  await keep({ draft: "点灯", intro_done: true });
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
    for (const name of ["replicaInput", "replicaIntroPassed"]) expect(copy).not.toHaveProperty(name);
  // The reader's own widgets go on in a branch.
  const widgets = copies.map(({ widgetStates }: Save) => widgetStates && Object.keys(widgetStates));
  expect(widgets).toEqual([["turn-1:0"], ["turn-1:0"], undefined]);
});
