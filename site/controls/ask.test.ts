// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { askText } from "./ask";

const dialog = () => document.querySelector("dialog") as HTMLDialogElement;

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
