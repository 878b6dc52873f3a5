// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { PageContext } from "../../kit/page-context";
import { createWrites } from "../../library/writes";
import { smallLibrary, smallSave } from "../../story/fixtures";
import { invite } from "../../story/world-engine";
import { renameSave } from "./saves-tab";

test("companions from a save bear the name that it is given later", async () => {
  const save = smallSave([{ encounters: ["wen"] }], { name: "第一次" });
  const db = smallLibrary({ saves: [save] });
  invite(db.bonds, save, "wen");
  const ctx = { db, writes: createWrites(db, async () => {}) } as unknown as PageContext;
  const shown = vi.fn();
  renameSave(ctx, save, shown);
  const name = document.querySelector<HTMLInputElement>("dialog [name=name]");
  if (name) name.value = "雨夜之后";
  document.querySelector<HTMLElement>("dialog [type=submit]")?.click();
  await vi.waitFor(() => expect(shown).toHaveBeenCalled());
  expect([save.name, db.bonds[0]?.saveName]).toEqual(["雨夜之后", "雨夜之后"]);
});
