// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Chat } from "../../contract/chat";
import type { Bond, ModelConnection } from "../../contract/library";
import type { PageContext } from "../../kit/page-context";
import { createWrites } from "../../library/writes";
import { smallLibrary, smallSave } from "../../story/fixtures";
import { bondMessages, invite } from "../../story/world-engine";
import { editMemory, importLater, writeByHand } from "./memory-dialogs";

test("scenes of before and of later come along without being written anew, each once", async () => {
  const save = smallSave(["雾。", "她剥着橘子。", "闻舟把灯递给你。", "他说起弟弟。"]);
  const bond = invite([], save, "wen");
  const db = smallLibrary({ saves: [save], bonds: [bond] });
  const ctx = { db, writes: createWrites(db, async () => {}) } as unknown as PageContext;
  const offered = () => {
    importLater(ctx, bond);
    return [...document.querySelectorAll<HTMLInputElement>("dialog[open] [name=scene]")];
  };
  const take = async (scenes: HTMLInputElement[]) => {
    for (const scene of scenes) scene.checked = true;
    document.querySelector("form")?.requestSubmit();
    await expect.poll(() => document.querySelector("dialog")).toBeNull();
    return bond.memories.map(({ text }: Bond["memories"][number]) => text.split("\n").at(-1));
  };
  const scenes = offered();
  expect(scenes.map(({ value }) => value)).toEqual(["turn-0", "turn-1", "turn-3"]);
  expect(await take(scenes.slice(1))).toEqual(["闻舟把灯递给你。", "她剥着橘子。", "他说起弟弟。"]);
  // The reader has had a reply written anew.
  Object.assign(save.turns[1] ?? {}, { text: "她切着梨。" });
  expect(await take(offered().slice(1))).toEqual(["闻舟把灯递给你。", "她切着梨。", "他说起弟弟。"]);
  const line = {
    id: "line",
    text: "在「码头」再次与闻舟相遇。",
    source: "存档回合",
    turnId: "turn-0",
    excerpt: "雾。",
  };
  bond.memories.push(line);
  expect(offered().map(({ value }) => value)).toEqual(["turn-0"]);
  // Another window has corrected a reply.
  Object.assign(save.turns[0] ?? {}, { text: "雾散了。" });
  document.querySelector("form")?.requestSubmit();
  await expect.poll(() => document.querySelector("dialog [role=alert]")?.textContent).toContain("故事刚刚有改动");
});

test("for somebody who remembers no whole scene a model looks through all of the story", async () => {
  const save = smallSave(["她剥着橘子。", "闻舟把灯递给你。", "你说起那封信。"]);
  const bond = invite([], save, "wen");
  const line = { id: "line", text: "闻舟把灯递给你。", source: "相遇", turnId: "turn-1" };
  bond.memories = [
    line,
    { ...line, id: "out", text: "那封信。", turnId: "turn-2", excluded: true },
    { ...line, id: "trait", text: "不爱吃橘子。", source: "人物线索 · 玩家确认", turnId: "turn-0", excluded: true },
  ];
  const db = smallLibrary({
    saves: [save],
    bonds: [bond],
    settings: { connections: [{ id: "own" } as ModelConnection] },
  });
  const read: unknown[] = [];
  const chat: Chat = async ({ messages }) => {
    read.push(messages.at(-1)?.content);
    return '{"scenes":[]}';
  };
  importLater({ db, api: { chat } } as unknown as PageContext, bond);
  await expect.poll(() => read.join()).toContain("她剥着橘子。");
  // A scene that the user has taken out isn't found again.
  const offered = [...document.querySelectorAll<HTMLInputElement>("dialog:last-of-type [name=scene]")];
  expect(offered.map(({ value }) => value)).toEqual(["turn-0", "turn-1"]);
});

test("of what the user writes by hand or corrects it is known when, since its 明天 passes", async () => {
  const bond = invite([], smallSave(["闻舟把灯递给你。"]), "wen");
  const db = smallLibrary({ bonds: [bond] });
  const ctx = { db, writes: createWrites(db, async () => {}) } as unknown as PageContext;
  for (const text of ["明天拔牙。", "后天拔牙。"]) {
    editMemory(ctx, bond, bond.memories[1]);
    const field = document.querySelector<HTMLTextAreaElement>("dialog:last-of-type [name=text]");
    if (field) field.value = text;
    field?.form?.requestSubmit();
    await expect.poll(() => bond.memories[1]?.text).toBe(text);
    expect(bondMessages(bond, "早")[0]?.content).toMatch(new RegExp(`对方在\\d+年.{5,20}说：${text}`));
    // It was written in an earlier version.
    bond.memories = bond.memories.map(({ at, ...memory }) => memory);
  }
});

test("a draft that was written out by hand is done with, also when its form was closed in between", async () => {
  const bond = { ...invite([], smallSave(["闻舟把灯递给你。"]), "wen"), draft: "带灯" };
  const db = smallLibrary({ bonds: [bond] });
  const save = async () => {};
  const ctx = { db, save, writes: createWrites(db, save) } as unknown as PageContext;
  const field = (name: string) => document.querySelector(`dialog:last-of-type [name=${name}]`) as HTMLTextAreaElement;
  writeByHand(ctx, bond);
  field("question").value = "带灯吗？";
  field("answer").value = "带。";
  field("answer").closest("dialog")?.close();
  writeByHand(ctx, bond);
  field("answer").form?.requestSubmit();
  await expect.poll(() => bond.messages.map(({ text }) => text)).toEqual(["带灯吗？", "带。"]);
  expect(bond.draft).toBe("");
});
