import { expect, test } from "vitest";
import type { Chat } from "../contract/chat";
import { assistFill, assistInChat } from "../service/replica-studio-assist";
import { bot, connection, source, task } from "../src/office/fixtures";
import { executeTask, validateDraft } from "../src/office/office-engine";
import { smallLibrary } from "../story/fixtures";
import { formFor } from "./asked-forms";

const chat: Chat = async ({ messages }) =>
  formFor(messages[0]?.content ?? "", messages.findLast(({ role }) => role === "user")?.content ?? "") ?? "";
const { signal } = new AbortController();

test("a team plans, works and hands in what can be traced back", async () => {
  const sources = [source("巡查日志.md", 'K3+120 "新增"裂缝。\n护脚完好。')];
  const work = task({ mode: "team", master: connection, sources, bots: [bot("research"), bot("review")] });
  await executeTask(work, { chat, save: async () => {}, signal });
  expect(work).toMatchObject({ status: "completed", error: "" });
  expect(validateDraft(work.versions[0]?.text ?? "", sources)[1]).toMatchObject({ name: "来源引用", ok: true });
});

test("an author's work is filled in, whole or one field of it", async () => {
  const ctx = { db: smallLibrary({ settings: { routes: {} } }), api: { chat } } as unknown as Parameters<
    typeof assistFill
  >[0];
  const { payload } = (await assistFill(ctx, { info: "旧邮局" }, signal)) as { payload: object };
  expect(Object.keys(payload).length).toBe(9);
  expect(await assistFill(ctx, { info: "旧邮局", field: "summary" }, signal)).toMatchObject({
    value: expect.stringContaining("退回来的信"),
  });
  const talk = { field: "form", history: [{ role: "user", content: "问名字" }] };
  expect((await assistInChat(ctx, talk, signal)).update).toMatchObject({
    form_html: expect.stringContaining("<form>"),
  });
});
