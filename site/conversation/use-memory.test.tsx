// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import type { MemoryEdit } from "../../contract/play";
import { createScreen, later } from "../controls/rendering";
import { useMemory } from "./use-memory";

afterEach(() => vi.unstubAllGlobals());

function Memory({ onLeave = () => {} }) {
  const { memory, change, saving, reading, failure, leave } = useMemory("1", () => "已保存");
  return (
    <>
      <output>{memory && `${memory.summary}${memory.summary_on}${failure}`}</output>
      <button type="button" onClick={() => change({ summary_on: 0 })}>
        关
      </button>
      <button type="button" onClick={() => change({ summary: "信拆了。" })}>
        写
      </button>
      <button type="button" onClick={() => change({ summary: "信来了。" })}>
        退
      </button>
      <button type="button" onClick={() => change({ summary: "长".repeat(8001) })}>
        长
      </button>
      <button type="button" onClick={() => void saving.run()}>
        存
      </button>
      <button type="button" onClick={() => void reading.run()}>
        读
      </button>
      <button type="button" onClick={() => void leave(onLeave)}>
        走
      </button>
    </>
  );
}

test("what the reader has changed in a memory goes on with the story, and gives way only when they say so", async () => {
  let memory = { summary: "信来了。", world: "", summary_on: 1, world_on: 1, revision: 1 };
  vi.stubGlobal("fetch", async (_path: string, { body }: RequestInit = {}) => {
    if (!body) return Response.json({ code: 0, data: { memory } });
    const { expected_revision, conversation_id, ...edit } = JSON.parse(body as string) as MemoryEdit;
    if (expected_revision !== memory.revision) return Response.json({ code: 409, msg: "请重新读取。" });
    memory = { ...memory, ...edit, revision: memory.revision + 1 };
    return Response.json({ code: 0, data: { memory } });
  });
  const tellMore = (summary: string) => {
    memory = { ...memory, summary, revision: memory.revision + 1 };
  };
  const screen = createScreen();
  const shown = () => document.querySelector("output")?.textContent;
  await screen.draw(<Memory />);
  await vi.waitFor(() => expect(shown()).toBe("信来了。1"));

  // What is as it was gives way to what is noted next.
  await screen.press("写");
  await screen.press("退");
  tellMore("信来了。风停了。");
  await screen.after(() => dispatchEvent(new Event("focus")));
  expect(shown()).toBe("信来了。风停了。1");
  tellMore("信来了。");
  await screen.after(() => dispatchEvent(new Event("focus")));

  await screen.press("关");
  tellMore("信来了。天亮了。");
  await screen.press("存");
  expect(shown()).toBe("信来了。0请重新读取。");
  await screen.press("读");
  expect(shown()).toBe("信来了。天亮了。0");

  await screen.press("写");
  tellMore("信来了。天亮了。下雨了。");
  await screen.press("读");
  await screen.press("存");
  expect([shown(), memory.summary]).toEqual(["信拆了。下雨了。0", "信拆了。下雨了。"]);

  await screen.press("写");
  tellMore("别处写的。");
  await screen.press("读");
  await screen.after(() => document.querySelector<HTMLElement>("dialog [data-close]")?.click());
  expect(shown()).toBe("信拆了。0");
  await screen.press("读");
  await screen.after(() => document.querySelector<HTMLElement>("dialog [data-confirm]")?.click());
  expect(shown()).toBe("别处写的。0");

  await screen.press("长");
  await screen.press("存");
  expect(shown()).toMatch(/^长{8001}0记忆最多保存 8000 字/);
  expect(memory.summary).toBe("别处写的。");
});

test("whoever leaves a memory while it is being saved is asked about it only if that fails", async () => {
  const memory = { summary: "信来了。", world: "", summary_on: 1, world_on: 1, revision: 1 };
  const saves = [later<object>(), later<object>()];
  let saved = 0;
  vi.stubGlobal("fetch", async (_path: string, { body }: RequestInit = {}) =>
    Response.json(body ? await saves[saved++]?.promise : { code: 0, data: { memory } }),
  );
  const screen = createScreen();
  const onLeave = vi.fn();
  await screen.draw(<Memory onLeave={onLeave} />);
  await vi.waitFor(() => expect(document.querySelector("output")?.textContent).toBe("信来了。1"));
  const isAsked = () => document.querySelector("dialog[open]") !== null;
  for (const name of ["写", "存", "走"]) await screen.press(name);
  expect([isAsked(), onLeave.mock.calls.length]).toEqual([false, 0]);
  await screen.after(() => saves[0]?.come({ code: 409, msg: "请重新读取。" }));
  expect(isAsked()).toBe(true);
  await screen.after(() => document.querySelector<HTMLElement>("dialog [data-close]")?.click());
  for (const name of ["存", "走"]) await screen.press(name);
  await screen.after(() => saves[1]?.come({ code: 0, data: { memory: { ...memory, summary: "信拆了。" } } }));
  expect([isAsked(), onLeave.mock.calls.length]).toEqual([false, 1]);
});

test("why a memory couldn't be read again is no longer told once it is saved", async () => {
  const memory = { summary: "信来了。", world: "", summary_on: 1, world_on: 1, revision: 1 };
  let isDown = false;
  vi.stubGlobal("fetch", async () =>
    Response.json(isDown ? { code: 503, msg: "请稍后再试。" } : { code: 0, data: { memory } }),
  );
  const screen = createScreen();
  const shown = () => document.querySelector("output")?.textContent;
  await screen.draw(<Memory />);
  await vi.waitFor(() => expect(shown()).toBe("信来了。1"));
  isDown = true;
  await screen.press("读");
  expect(shown()).toBe("信来了。1请稍后再试。");
  isDown = false;
  await screen.press("存");
  expect(shown()).toBe("信来了。1");
});
