// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { holdDoubleClicks } from "./double-click";

test("the second press of a double click reaches only what the first one has pressed", () => {
  holdDoubleClicks();
  document.body.innerHTML = "<button>发布</button><a>下一篇</a><p>正文</p>";
  const pressed: string[] = [];
  document.body.addEventListener("click", ({ target }) => pressed.push((target as Element).textContent));
  /** False when it would leave everything as it is, the focus too. */
  const press = (name: string, detail: number) => {
    const send = (type: string) =>
      document.querySelector(name)?.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail }));
    return [send("mousedown"), send("click")].some(Boolean);
  };
  press("button", 1);
  press("button", 2);
  expect(press("a", 3)).toBe(false);
  press("p", 4);
  press("a", 1);
  press("a", 2);
  press("p", 1);
  press("button", 2);
  expect(pressed).toEqual(["发布", "发布", "下一篇", "下一篇", "正文", "发布"]);
});
