// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";
import { ask, askText } from "./ask";

beforeEach(() => {
  document.documentElement.lang = "ar";
  document.body.innerHTML = `<main id="l-main" lang="zh-Hans"></main>`;
});

const dialog = () => document.querySelector("dialog") as HTMLDialogElement;

test("a question runs as the lines of the page that asks it, whatever the frame speaks", async () => {
  const answer = ask("确定删除该好友？", "删除");
  expect(dialog().dir).toBe("ltr");
  dialog().close();
  expect(await answer).toBe(false);
});

test("what was written in answer to a question is there again when that was closed", async () => {
  const line = { text: "" };
  const closed = askText("举报原因", line);
  const field = dialog().querySelector("input") as HTMLInputElement;
  field.value = "写了一半";
  field.dispatchEvent(new Event("input", { bubbles: true }));
  dialog().close();
  expect(await closed).toBe(null);
  void askText("举报原因", line);
  expect(dialog().querySelector("input")?.value).toBe("写了一半");
});
