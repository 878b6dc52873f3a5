// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { addBehind, showText, stepByField, writeInto } from "./field-steps";

stepByField();

let field: HTMLTextAreaElement;
beforeEach(() => {
  field = document.createElement("textarea");
  document.body.replaceChildren(field);
  field.focus();
});

const tell = (type: string, init: InputEventInit = {}) =>
  field.dispatchEvent(new InputEvent(type, { bubbles: true, cancelable: true, inputType: "insertText", ...init }));

/** What stands there once a key has been pressed or a word composed. */
function type(text: string, isComposing = false): void {
  tell("beforeinput", { isComposing });
  field.value = text;
  field.setSelectionRange(text.length, text.length);
  tell("input", { isComposing, data: text.slice(-1) });
}

function press(key: string, shiftKey = false): string {
  field.dispatchEvent(new KeyboardEvent("keydown", { key, shiftKey, ctrlKey: true, bubbles: true, cancelable: true }));
  return field.value;
}

test("a composed word is one step, whatever its letters were", () => {
  type("潮");
  for (const word of ["你好", "世界"]) {
    const before = field.value;
    for (const letters of ["n", "ni", word]) type(before + letters, true);
    field.dispatchEvent(new CompositionEvent("compositionend", { bubbles: true }));
  }
  expect([press("z"), press("z"), press("z"), press("Z", true), press("y")]).toEqual([
    "潮你好",
    "潮",
    "",
    "潮",
    "潮你好",
  ]);
});

test("a text goes back whole when what was typed in its place begins as it did", () => {
  for (const text of ["雾港", "雾", "雾里"]) type(text);
  expect([press("z"), press("Z", true)]).toEqual(["雾港", "雾里"]);
});

test("what was dragged to another place of its text goes back there at once", () => {
  type("潮起灯亮");
  field.value = "灯亮";
  tell("input", { inputType: "deleteByDrag" });
  field.value = "灯亮潮起";
  tell("input", { inputType: "insertFromDrop" });
  expect([press("z"), press("Z", true)]).toEqual(["潮起灯亮", "灯亮潮起"]);
});

test("the browser's menu goes the same way, and not to the field that was written in last", () => {
  const other = document.createElement("input");
  document.body.append(other);
  type("潮");
  other.focus();
  const inputType = "historyUndo";
  expect([tell("beforeinput", { inputType }), field.value]).toEqual([false, "潮"]);
  field.focus();
  type("潮起");
  expect(tell("beforeinput", { inputType })).toBe(true);
  field.value = "起";
  tell("input", { inputType });
  expect(field.value).toBe("潮");
});

test("what the page has put into a field is taken back only where it says so", () => {
  type("潮");
  writeInto(field, "潮起。");
  addBehind(field, "船来了。");
  expect(press("z")).toBe("潮船来了。");
  showText(field, "潮");
  expect([press("z"), press("z")]).toEqual(["潮船来了。", "船来了。"]);
  field.value = "另一窗口的字";
  expect(press("z")).toBe("另一窗口的字");
  type("");
  field.dataset.textOf = "another";
  expect(press("z")).toBe("");
});

test("the page hears of each step, and of a change when its writer leaves, but not that they have gone meanwhile", () => {
  const heard: string[] = [];
  type("潮");
  for (const name of ["input", "change", "focusout", "focusin"])
    document.addEventListener(name, () => heard.push(name), true);
  // A browser tells of what was typed before it takes the focus away.
  vi.spyOn(field, "blur").mockImplementationOnce(() => {
    tell("change");
    HTMLElement.prototype.blur.call(field);
  });
  press("z");
  expect(heard).toEqual(["input"]);
  field.blur();
  expect(heard).toEqual(["input", "change", "focusout"]);
});

test.each([
  ["a look elsewhere", () => field.blur()],
  ["a press into the text", () => field.dispatchEvent(new Event("pointerdown", { bubbles: true }))],
  ["the way to its end", () => void field.dispatchEvent(new KeyboardEvent("keydown", { key: "End", bubbles: true }))],
  ["the key that saves", () => void press("s")],
  ["a key that the page takes, such as to send", () => void press("Enter")],
])("what is typed after %s is taken back alone", (_what, happens) => {
  field.addEventListener("keydown", event => event.key === "Enter" && event.preventDefault());
  for (const text of ["潮", "潮起"]) type(text);
  happens();
  field.focus();
  type("潮起了");
  expect([press("z"), press("z")]).toEqual(["潮起", ""]);
});

test("a text that can only be read stays", () => {
  type("潮");
  field.readOnly = true;
  expect(press("z")).toBe("潮");
});
