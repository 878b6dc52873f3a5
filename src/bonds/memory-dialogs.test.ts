// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Library } from "../../contract/library";
import type { PageContext } from "../../kit/page-context";
import { smallLibrary, smallSave } from "../../story/fixtures";
import { importLater } from "./memory-dialogs";

test("whoever was met by name only later is remembered from the scenes before that too", () => {
  const save = smallSave(["雾。", "她剥着橘子。", "“我叫阿榕。”"]);
  const ctx = { db: smallLibrary({ saves: [save] }) } as PageContext;
  importLater(ctx, { id: "rong", saveId: save.id, origin: { turnId: save.turns[2]?.id } } as Library["bonds"][number]);
  const scenes = [...document.querySelectorAll("dialog[open] option")] as HTMLOptionElement[];
  expect(scenes.map(({ value }) => value)).toEqual([save.turns[0]?.id, save.turns[1]?.id]);
  document.querySelector("dialog")?.close();
});

test("words that were left about a scene belong to it also once the story has gone on", () => {
  const save = smallSave(["相遇。", "一起看灯。"], { id: "harbour" });
  const db: Library = smallLibrary({ saves: [save] });
  const ctx = { db, save: async () => {} } as unknown as PageContext;
  const bond = { id: "wen", saveId: save.id, origin: { turnId: save.turns[0]?.id } } as Library["bonds"][number];
  const open = () => {
    importLater(ctx, bond);
    const dialog = document.querySelector("dialog[open]") as HTMLDialogElement;
    return { dialog, quote: dialog.querySelector("blockquote")?.textContent?.trim() };
  };
  const { dialog, quote } = open();
  expect(quote).toBe("一起看灯。");
  (dialog.querySelector("textarea") as HTMLTextAreaElement).value = "他替我挡了风。";
  dialog.close();
  save.turns.push(...smallSave(["独自走开。"]).turns.map(turn => ({ ...turn, id: "later" })));
  const again = open();
  expect(again.dialog.querySelector("textarea")?.value).toBe("他替我挡了风。");
  expect(again.quote).toBe("一起看灯。");
});
