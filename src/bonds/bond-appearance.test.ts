// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import type { Bond } from "../../contract/library";
import { FIGURE_GONE } from "../../contract/model-address";
import type { PageContext } from "../../kit/page-context";
import { endOrders, meshDialog, portraitDialog } from "./bond-appearance";

afterEach(() => document.querySelector("dialog")?.close());

const settings = {
  connections: [{ id: "easel" }],
  mediaModels: { image: { connectionId: "easel", model: "painter" } },
};

/** Both jobs would be paid for. */
const answers: [what: string, failure: string, isOffered: boolean][] = [
  ["whose job the service has forgotten", FIGURE_GONE, true],
  ["whose service can't say how it stands", "Meshy 请求失败（HTTP 500）。请检查密钥、额度和网络。", false],
];
test.each(answers)("of a figure %s another can be ordered: %s %s", async (_what, failure, isOffered) => {
  const character = { id: "wen", name: "闻舟" };
  const bond = { id: "b", character, meshTask: { task: "1", status: "PENDING", progress: 0 } } as unknown as Bond;
  const bondMesh = async () => {
    throw new Error(`Error invoking remote method 'model:bondMesh': Error: ${failure}`);
  };
  meshDialog({ db: { bonds: [bond], settings: {} }, api: { bondMesh } } as unknown as PageContext, bond);
  await vi.waitFor(() => expect(document.querySelector("dialog [role=status]")?.textContent).toBe(failure));
  expect(document.querySelector<HTMLButtonElement>("[data-step=create]")?.disabled).toBe(!isOffered);
});

test("whoever closes the dialog during an order and opens it again reads there how it went", async () => {
  const bond = { id: "b", character: { id: "wen", name: "闻舟" } } as unknown as Bond;
  let refuse = (_reason: Error) => {};
  const bondMesh = () => new Promise((_done, failed) => (refuse = failed));
  const ctx = {
    db: { bonds: [bond], settings: {} },
    api: { bondMesh },
    save: async () => {},
  } as unknown as PageContext;
  const order = () => document.querySelector<HTMLButtonElement>("[data-step=create]");
  meshDialog(ctx, bond);
  order()?.click();
  document.querySelector("dialog")?.close();
  meshDialog(ctx, bond);
  expect(order()?.disabled).toBe(true);
  refuse(new Error("请先保存 Meshy API 密钥。"));
  await vi.waitFor(() =>
    expect(document.querySelector("[role=status]")?.textContent).toBe("请先保存 Meshy API 密钥。"),
  );
  expect(order()?.disabled).toBe(false);
});

test("whoever closes the dialog during a painting is told that it has ended with that", () => {
  const bond = { id: "b", character: { id: "wen", name: "闻舟" } } as unknown as Bond;
  const paint = vi.fn((_request: { signal: AbortSignal }) => new Promise(() => {}));
  const toast = vi.fn();
  const ctx = { db: { bonds: [bond], settings }, api: { generateMessageMedia: paint }, toast };
  for (const isPainting of [false, true]) {
    portraitDialog(ctx as unknown as PageContext, bond, () => {});
    if (isPainting) document.querySelector<HTMLElement>("[data-draw]")?.click();
    document.querySelector("dialog")?.close();
    expect(toast).toHaveBeenCalledTimes(Number(isPainting));
  }
  expect(paint.mock.lastCall?.[0].signal.aborted).toBe(true);
});

test("what is written about a look once its portrait is painted is taken with that", async () => {
  const bond = { id: "b", character: { id: "wen", name: "闻舟" } } as unknown as Bond;
  const db = { bonds: [bond], settings };
  const api = { generateMessageMedia: async () => ({ dataUrl: "data:image/png;base64,AA==" }) };
  const writes = { change: async (target: Bond, patch: Partial<Bond>) => void Object.assign(target, patch) };
  portraitDialog({ db, api, writes, save: async () => {} } as unknown as PageContext, bond, () => {});
  const find = <Kind extends HTMLElement>(selector: string) => document.querySelector<Kind>(selector) as Kind;
  find("[data-draw]").click();
  await vi.waitFor(() => expect(find<HTMLButtonElement>("[type=submit]").disabled).toBe(false));
  find<HTMLTextAreaElement>("[name=look]").value += "，戴铜戒指";
  find("[type=submit]").click();
  await vi.waitFor(() => expect(bond.appearance).toBe("闻舟，戴铜戒指"));
});

test("a figure that was ordered stays when the state of the one before comes late", async () => {
  const done = { task: "1", status: "SUCCEEDED", progress: 100 };
  const bond = { id: "b", character: { id: "wen", name: "闻舟" }, meshTask: done } as unknown as Bond;
  let answer = (_state: object) => {};
  const api = { bondMesh: () => new Promise<object>(told => (answer = told)) };
  const change = vi.fn();
  meshDialog({ db: { bonds: [bond], settings: {} }, api, writes: { change } } as unknown as PageContext, bond);
  document.querySelector<HTMLElement>("[data-step=status]")?.click();
  bond.meshTask = { task: "2", status: "PENDING", progress: 0 };
  answer(done);
  await vi.waitFor(() => expect(document.querySelector("dialog [role=status]")?.textContent).toBe("正在排队 · 0%"));
  expect(change).not.toHaveBeenCalled();
});

test("a window that closes waits for a figure that is being ordered", async () => {
  const bond = { id: "b", character: { id: "wen", name: "闻舟" } } as unknown as Bond;
  const ordered = { task: "1", status: "PENDING", progress: 0 };
  let answer = (_state: object) => {};
  const api = { bondMesh: () => new Promise<object>(told => (answer = told)) };
  const writes = { change: async (target: object, patch: object) => Object.assign(target, patch) };
  const ctx = { db: { bonds: [bond], settings: {} }, api, writes } as unknown as PageContext;
  meshDialog(ctx, bond);
  document.querySelector<HTMLElement>("[data-step=create]")?.click();
  const found = endOrders(ctx).then(() => bond.meshTask);
  answer(ordered);
  expect(await found).toEqual(ordered);
});

test("whoever orders a portrait by keyboard goes on at its button", async () => {
  const bond = { id: "b", character: { id: "wen", name: "闻舟" } } as unknown as Bond;
  const api = { generateMessageMedia: async () => ({ dataUrl: "data:image/png;base64,AA==" }) };
  portraitDialog({ db: { bonds: [bond], settings }, api } as unknown as PageContext, bond, () => {});
  const draw = document.querySelector<HTMLButtonElement>("[data-draw]");
  draw?.focus();
  draw?.click();
  // As browsers do with a button that can't be pressed any more.
  draw?.blur();
  await vi.waitFor(() => expect(draw?.disabled).toBe(false));
  expect(document.activeElement).toBe(draw);
});
