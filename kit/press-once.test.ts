// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { element, fill, html, type Markup } from "./markup";
import { pressOnce } from "./press-once";

pressOnce();

/** Gives whether each is heeded. One that isn't leaves everything as it is, the focus too. */
const press = (target: Element | null, detail: number, types = ["mousedown", "click"]): boolean[] =>
  types.map(type => !!target?.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail })));

const send = html`<button>发送</button>`;
const rows = (...names: string[]) => html`<ul>${names.map(name => html`<li>${name}<button>删除</button></li>`)}</ul>`;
const turner = (page: number) => html`<button data-steps>下一页</button><span>${page}</span>`;

/** What the two presses of a double click hit, and what the first one has made of the page. */
interface DoubleClick {
  on: Markup;
  first: string;
  second?: string;
  next?: Markup;
}

const heldBack: Record<string, DoubleClick> = {
  "a button that stays": { on: send, first: "button" },
  "a button drawn anew": { on: send, first: "button", next: send },
  "a link": { on: html`<a>下一篇</a>`, first: "a" },
  "a fold": { on: html`<details><summary>更多</summary></details>`, first: "summary" },
  "the next row": { on: rows("甲", "乙"), first: "button", next: rows("乙") },
  "the next row of a list that fills up": { on: rows("甲", "乙"), first: "button", next: rows("乙", "丙") },
  "a field that has opened": { on: send, first: "button", second: "input", next: html`<input>` },
  "what lay below a dialog": { on: send, first: "button", second: "p", next: html`<p>正文</p>` },
  "what lay below a mask": { on: html`<i></i>${send}`, first: "i", second: "button", next: send },
  "a step in the place of a button": { on: send, first: "button", next: turner(1) },
  "a button in the place of a step": { on: turner(1), first: "button", next: send },
};

const meant: Record<string, DoubleClick> = {
  "a step further": { on: turner(1), first: "button", next: turner(2) },
  "a button that the first press missed": { on: html`<p>${send}</p>`, first: "p", second: "button" },
  "a word": { on: html`<p>正文</p>`, first: "p" },
  "a word in a field": { on: html`<input>`, first: "input" },
  "a tick": { on: html`<label><input type="checkbox"></label>`, first: "label", second: "input" },
};

function doubleClick({ on, first, second = first, next }: DoubleClick): boolean[] {
  const area = element(html`<div>${on}</div>`);
  document.body.replaceChildren(area);
  expect(press(area.querySelector(first), 1)).toEqual([true, true]);
  if (next) fill(area, next);
  return press(area.querySelector(second), 2);
}

test.each(Object.keys(heldBack))("the second press of a double click doesn't reach %s", what => {
  expect(doubleClick(heldBack[what] as DoubleClick)).toEqual([false, false]);
});

test.each(Object.keys(meant))("the second press of a double click reaches %s", what => {
  expect(doubleClick(meant[what] as DoubleClick)).toEqual([true, true]);
});

test("a button that rests until the second press ends isn't pressed by that", () => {
  document.body.replaceChildren(element(html`<p>${send}</p>`));
  const button = document.querySelector("button");
  press(document.querySelector("p"), 1);
  press(button, 1);
  // The browser keeps the rest from the page.
  expect(press(button, 2, ["click"])).toEqual([false]);
});

test("what has come in the place of a frame isn't pressed by the double click that has ended that", () => {
  document.body.replaceChildren(element(html`<p>${send}</p>`));
  press(document.querySelector("p"), 1);
  // So it is in the page when somebody presses something in a frame.
  dispatchEvent(new Event("blur"));
  expect(press(document.querySelector("button"), 2)).toEqual([false, false]);
});

test("presses at two places count, and those of a key", () => {
  document.body.replaceChildren(element(rows("甲", "乙")));
  const buttons = document.querySelectorAll("button");
  for (const [at, detail] of [
    [0, 1],
    [1, 1],
    [1, 0],
    [1, 0],
  ] as const)
    expect(press(buttons[at] as Element, detail)).toEqual([true, true]);
});

test("a button that moves away from under the hand is pressed, and not when the hand moves", () => {
  document.body.replaceChildren(element(html`<p>${send}</p>`));
  const button = document.querySelector("button");
  const heard: string[] = [];
  button?.addEventListener("click", () => void heard.push("发送"));
  for (const clientX of [0, 40]) {
    press(button, 1, ["mousedown"]);
    document.querySelector("p")?.dispatchEvent(new MouseEvent("click", { bubbles: true, detail: 1, clientX }));
  }
  expect(heard).toEqual(["发送"]);
});

test("a key that is held presses a button once, and writes on in a text", () => {
  document.body.replaceChildren(element(html`<div>${send}<textarea></textarea></div>`));
  const hold = (selector: string, key: string, ctrlKey = false) =>
    document
      .querySelector(selector)
      ?.dispatchEvent(new KeyboardEvent("keydown", { key, ctrlKey, repeat: true, bubbles: true, cancelable: true }));
  expect([hold("button", "Enter"), hold("textarea", "Enter", true), hold("textarea", "Escape")]).not.toContain(true);
  expect(hold("textarea", "Enter")).toBe(true);
});

test("the keys with which a word is composed do nothing else, but saving goes on", () => {
  document.body.replaceChildren(element(html`<textarea></textarea>`));
  const field = document.querySelector("textarea");
  const heard: string[] = [];
  field?.addEventListener("keydown", ({ key }) => void heard.push(key));
  const press = (init: KeyboardEventInit) =>
    field?.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true, cancelable: true, ...init }));
  for (const key of ["Enter", "Escape", "PageDown"]) expect(press({ key, isComposing: true })).toBe(true);
  press({ key: "Enter", ctrlKey: true, isComposing: true });
  press({ key: "s", ctrlKey: true, isComposing: true });
  press({ key: "Enter" });
  expect(heard).toEqual(["s", "Enter"]);
});
