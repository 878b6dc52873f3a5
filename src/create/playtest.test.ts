// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { ChatRequest } from "../../contract/chat";
import { stepByField } from "../../kit/field-steps";
import type { PageContext } from "../../kit/page-context";
import { pressOnce } from "../../kit/press-once";
import { smallBook } from "../../story/fixtures";
import { starterDraft } from "./book-edits";
import { preview } from "./playtest";

const open = () => preview({ icon: () => "" } as unknown as PageContext, { ...starterDraft(), book: smallBook() });
const button = (act: string) => document.querySelector<HTMLButtonElement>(`[data-act=${act}]`);
const field = (name: string) => document.querySelector(`[name=${name}]`) as HTMLInputElement;
const fill = (name: string, text: string) => {
  field(name).value = text;
};

test("a model is told who the player of a playtest is, and not of a blank for their name", async () => {
  const fields = [{ id: "name", label: "姓名", defaultValue: "林舟" }];
  const book = smallBook({ identityFields: fields, siteConfig: { pre_prompt: "你是{{name}}的向导。" } });
  const chat = vi.fn(async (_request: ChatRequest) => "船来了。");
  const ctx = { api: { chat }, db: { settings: { connections: [] } } } as unknown as PageContext;
  preview(ctx, { ...starterDraft(), book });
  fill("action", "等船");
  button("play-model")?.click();
  await vi.waitFor(() => expect(button("rewind")).toBeTruthy());
  expect(chat.mock.lastCall?.[0].messages[0]?.content).toContain("你是林舟的向导。");
  document.querySelector("dialog")?.close();
});

test("each press takes back one step, and only one that was made", async () => {
  pressOnce();
  stepByField();
  open();
  fill("action", "等船");
  button("play-manual")?.click();
  await vi.waitFor(() => expect(document.querySelector(".dlg-alert")?.textContent).toBe("请填写行动与结果"));
  fill("result", "船来了。");
  button("play-manual")?.click();
  await vi.waitFor(() => expect(button("rewind")).toBeTruthy());
  button("choose")?.click();
  await vi.waitFor(() => expect(button("choose")).toBeNull());
  for (const detail of [1, 2]) {
    expect(button("rewind")).toBeTruthy();
    for (const type of ["mousedown", "click"])
      button("rewind")?.dispatchEvent(new MouseEvent(type, { bubbles: true, detail }));
    await vi.waitFor(() => expect(button("choose")).toBeTruthy());
    fill("action", "上船");
  }
  await vi.waitFor(() => expect(button("rewind")).toBeNull());
  expect(field("result").value).toBe("船来了。");
  // In the place of what was typed since, the action of before can be taken back.
  field("action").focus();
  field("action").dispatchEvent(new KeyboardEvent("keydown", { key: "z", ctrlKey: true, bubbles: true }));
  expect(field("action").value).toBe("上船");
  document.querySelector("dialog")?.close();
});

test("what was written in a playtest goes only when its writer agrees, and is asked about once", async () => {
  open();
  fill("action", "等船");
  fill("result", "船来了。");
  button("play-manual")?.click();
  await vi.waitFor(() => expect(button("rewind")).toBeTruthy());
  const questions = () => [...document.querySelectorAll<HTMLDialogElement>("dialog + dialog")];
  button("restart")?.click();
  await vi.waitFor(() => expect(questions()).toHaveLength(1));
  questions()[0]?.close();
  // As somebody does who tries to close the window again and again.
  for (const _ of [1, 2]) document.querySelector("dialog")?.dispatchEvent(new Event("cancel", { cancelable: true }));
  expect(questions()).toHaveLength(1);
  expect(document.querySelector(".wr-prose")?.textContent).toBe("船来了。");
});
