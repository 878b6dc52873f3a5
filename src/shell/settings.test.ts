// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { modal } from "../../kit/dialogs";
import type { PageContext, SettingsTab } from "../../kit/page-context";
import { createWrites } from "../../library/writes";
import { smallLibrary } from "../../story/fixtures";
import { settings } from "./settings";

function open(tab: SettingsTab, parts: object = {}) {
  const db = smallLibrary({ settings: { routes: {} } });
  const toast = vi.fn();
  const ctx = { db, info: {}, modal, toast, prefs: vi.fn(), ...parts } as unknown as PageContext;
  settings(ctx, tab);
  const find = (selector: string) => document.querySelector(selector) as HTMLInputElement;
  return { toast, ctx, find };
}

afterEach(() => {
  for (const dialog of [...document.querySelectorAll("dialog")].reverse()) dialog.close();
});

test.each([
  ["models", "[data-part=model]"],
  ["appearance", "[data-setting=fontScale]"],
])("whoever has gone on to the tab %s stays in their field when the cache is cleared", async (tab, selector) => {
  let clear = () => {};
  const api = { dataSpace: async () => ({}), clearCache: () => new Promise<void>(done => (clear = done)) };
  const { toast, find } = open("data", { api });
  find("[data-act=cache]").click();
  find(`#settings-tab-${tab}`).click();
  const field = find(selector);
  field.focus();
  clear();
  await expect.poll(() => toast.mock.calls).toEqual([["可重建缓存已清理"]]);
  expect(document.activeElement).toBe(field);
});

test("connections that are saved slowly are all there, and whoever writes meanwhile goes on", async () => {
  const saves: (() => void)[] = [];
  const save = () => new Promise<void>(done => saves.push(done));
  const db = smallLibrary({ settings: { routes: {} } });
  const { toast, find } = open("models", { db, save, writes: createWrites(db, save) });
  const field = find("[data-media=audio][data-part=model]");
  field.value = "voi";
  for (const name of ["甲", "乙", "丙"]) {
    find("[data-act=add]").click();
    for (const [key, value] of Object.entries({ name, baseUrl: "http://127.0.0.1:9/v1", model: "m" }))
      find(`.s-form [name=${key}]`).value = value;
    find("[data-confirm]").click();
    [...document.querySelectorAll("dialog")].at(-1)?.close();
  }
  for (const at of [0, 1, 2]) {
    await expect.poll(() => saves.length).toBeGreaterThan(at);
    saves[at]?.();
  }
  await expect.poll(() => toast.mock.calls.length).toBe(3);
  expect(db.settings.connections.map(({ name }) => name)).toEqual(["甲", "乙", "丙"]);
  expect([find("[data-media=audio][data-part=model]"), field.value]).toEqual([field, "voi"]);
});

test("what was chosen holds also when it can't be stored yet", async () => {
  const { ctx, find } = open("appearance", { save: () => Promise.reject(new Error("磁盘已满。")) });
  find("[data-setting=muted]").click();
  await expect.poll(() => vi.mocked(ctx.prefs).mock.calls.length).toBe(1);
});
