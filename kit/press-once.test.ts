// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { modal } from "./dialogs";
import { element, fill, html, runActs } from "./markup";
import { pressOnce } from "./press-once";

pressOnce();
beforeEach(() => document.body.replaceChildren());

/** False when it would leave everything as it is, the focus too. */
const press = async (selector: string, detail: number) => {
  const send = (type: string) =>
    document.querySelector(selector)?.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail }));
  const isHeeded = [send("mousedown"), send("click")].some(Boolean);
  await Promise.resolve();
  return isHeeded;
};

function show(markup = html``, acts: Parameters<typeof runActs>[2] = {}): HTMLElement {
  const area = element(html`<div>${markup}</div>`);
  document.body.append(area);
  runActs({ toast() {} } as never, area, acts);
  return area;
}

test("the second press of a double click reaches only what the first one has pressed", async () => {
  const pressed: string[] = [];
  show(html`<button>发布</button><a>下一篇</a><p>正文</p><input>`).addEventListener("click", ({ target }) =>
    pressed.push((target as Element).textContent),
  );
  await press("button", 1);
  await press("button", 2);
  expect(await press("a", 3)).toBe(false);
  expect(await press("input", 4)).toBe(false);
  await press("p", 5);
  await press("a", 1);
  await press("a", 2);
  await press("p", 1);
  await press("button", 2);
  expect(pressed).toEqual(["发布", "发布", "下一篇", "下一篇", "正文", "发布"]);
  expect([await press("input", 1), await press("input", 2)]).toEqual([true, true]);
});

test("a double click begins one thing once, and quick presses of one button all count", async () => {
  const done: string[] = [];
  let finish = () => {};
  const buttons = html`<button data-act="send"></button><button data-act="stop"></button><button data-act="undo"></button>`;
  const area = show(buttons, {
    send: () => {
      done.push("send");
      return new Promise<void>(sent => (finish = sent));
    },
    stop: () => done.push("stop"),
    undo() {
      done.push("undo");
      fill(area, buttons);
    },
  });
  await press("[data-act=send]", 1);
  await press("[data-act=send]", 2);
  await press("[data-act=stop]", 2);
  expect(done).toEqual(["send"]);
  await press("[data-act=stop]", 1);
  finish();
  for (const count of [1, 2, 3]) await press("[data-act=undo]", count);
  expect(done).toEqual(["send", "stop", "undo", "undo", "undo"]);
});

test("a double click takes one row away, and not the next one that has come in its place", async () => {
  const names = ["潮位.csv", "海图.csv"];
  const rows = () =>
    html`${names.map((name, at) => html`<button data-act="remove" data-id="${at}" title="${name}">×</button>`)}`;
  const area = show(rows(), {
    remove(at) {
      names.splice(Number(at), 1);
      fill(area, rows());
    },
  });
  for (const detail of [1, 2]) await press("button", detail);
  expect(names).toEqual(["海图.csv"]);

  // Some pages take the row out itself, and some the last one, whose words then stand in the row before.
  const lists: [gone: string, ids: string[]][] = [
    ["li", ["", "", ""]],
    ["li:last-child", ["0", "1", "2"]],
  ];
  for (const [gone, ids] of lists) {
    const list = show(html`<ul>${ids.map(id => html`<li><button data-id="${id}">删除</button></li>`)}</ul>`);
    list.addEventListener("click", () => list.querySelector(gone)?.remove());
    for (const detail of [1, 2]) await press("li button", detail);
    expect(list.querySelectorAll("li").length).toBe(2);
    list.remove();
  }
});

test("a double click answers nothing that has just been asked, and nothing twice", async () => {
  const onConfirm = vi.fn(() => false);
  show(html`<button data-act="remove">删除</button>`, {
    remove: () => void modal({ title: "删除存档？", confirmLabel: "删除", onConfirm }),
  });
  await press("[data-act=remove]", 1);
  await press("[data-confirm]", 2);
  expect(onConfirm).not.toHaveBeenCalled();
  await press("[data-confirm]", 1);
  await new Promise(resolve => setTimeout(resolve));
  await press("[data-confirm]", 2);
  expect(onConfirm).toHaveBeenCalledTimes(1);
});
