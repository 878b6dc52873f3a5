// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { modal } from "../../kit/dialogs";
import type { PageContext } from "../../kit/page-context";
import { smallLibrary } from "../../story/fixtures";
import { settings } from "./settings";

test("whoever has gone on to another tab writes on there when the cache is cleared", async () => {
  let clear = () => {};
  const api = { dataSpace: async () => ({}), clearCache: () => new Promise<void>(done => (clear = done)) };
  const toast = vi.fn();
  const db = smallLibrary({ settings: { routes: {} } });
  const dialog = settings({ db, api, info: {}, modal, toast } as unknown as PageContext, "data");
  const find = (selector: string) => dialog.querySelector(selector) as HTMLInputElement;
  find("[data-act=cache]").click();
  find("#settings-tab-models").click();
  const field = find("[data-part=model]");
  clear();
  await expect.poll(() => toast.mock.calls).toEqual([["可重建缓存已清理"]]);
  expect(find("[data-part=model]")).toBe(field);
});
