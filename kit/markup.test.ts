// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { element, fill, html, runActs } from "./markup";

test("a double click begins one thing once, and quick presses of one button all count", async () => {
  const done: string[] = [];
  const area = element(
    html`<p><button data-act="send"></button><button data-act="stop"></button><button data-act="undo"></button></p>`,
  );
  const press = async (name: string, detail: number) => {
    area.querySelector(`[data-act=${name}]`)?.dispatchEvent(new MouseEvent("click", { bubbles: true, detail }));
    await Promise.resolve();
  };
  let finish = () => {};
  runActs({ toast() {} } as never, area, {
    send: () => {
      done.push("send");
      return new Promise<void>(sent => (finish = sent));
    },
    stop: () => done.push("stop"),
    undo: () => done.push("undo"),
  });
  await press("send", 1);
  await press("send", 2);
  await press("stop", 2);
  expect(done).toEqual(["send"]);
  await press("stop", 1);
  finish();
  for (const count of [1, 2, 3]) await press("undo", count);
  expect(done).toEqual(["send", "stop", "undo", "undo", "undo"]);
});

test("a double click takes one row away, and not the next one that has come in its place", async () => {
  const names = ["潮位.csv", "海图.csv"];
  const area = element(html`<p></p>`);
  const draw = () =>
    fill(
      area,
      html`${names.map((name, at) => html`<button data-act="remove" data-id="${at}" title="${name}">×</button>`)}`,
    );
  draw();
  runActs({ toast() {} } as never, area, {
    remove(at) {
      names.splice(Number(at), 1);
      draw();
    },
  });
  for (const detail of [1, 2]) {
    area.firstElementChild?.dispatchEvent(new MouseEvent("click", { bubbles: true, detail }));
    await Promise.resolve();
  }
  expect(names).toEqual(["海图.csv"]);
});
