// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { tellOfCutPaste } from "./pasted-text";

test("whoever pastes more than a field takes is told, and nobody else", () => {
  const told: string[] = [];
  tellOfCutPaste(sentence => told.push(sentence));
  document.body.innerHTML = `<textarea maxlength="6">四个字了</textarea><textarea>四个字了</textarea><input maxlength="6">`;
  const [short, open] = document.querySelectorAll("textarea");
  const paste = (field: Element | null | undefined, text: string) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", text);
    field?.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
  };
  short?.setSelectionRange(4, 4);
  paste(short, "两字");
  paste(open, "很长很长很长");
  short?.setSelectionRange(0, 4);
  paste(short, "四\r\n个字了");
  paste(document.querySelector("input"), "一行六个字。\r\n");
  expect(told).toEqual([]);
  short?.setSelectionRange(4, 4);
  paste(short, "三个字");
  expect(told).toEqual(["这里最多 6 字，粘贴内容超出的部分没有放进来。"]);
});
