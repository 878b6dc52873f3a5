import { readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { answerBox, type Driven, drive, newProfile, until } from "./harness";

const profile = newProfile();
let driven: Driven | undefined;
afterAll(() => driven?.remove());

test("the window opens without its daily snapshot, and says so; later ones and a restore succeed", async () => {
  await (await drive({ profile })).close();
  const recovery = join(profile, "recovery");
  writeFileSync(recovery, "in the way");
  driven = await drive({ profile });
  const box = await driven.otherPage("今天的恢复点未能保存");
  // The box is readable on a machine without Chinese typefaces.
  const faces = await box.evaluate(async () => [...(await document.fonts.ready)].map(({ status }) => status));
  expect([faces.includes("loaded"), faces.includes("error")]).toEqual([true, false]);
  await answerBox(box, "确定");

  rmSync(recovery);
  const path = join(profile, "mine.ltbackup");
  driven.answers.push(path, path);
  const titles = () => driven?.page.evaluate(async () => (await desktop.load()).db?.books.map(book => book.title));
  const before = await titles();
  const preview = await driven.page.evaluate(async () => {
    await desktop.exportBackup({});
    const { db } = await desktop.load();
    if (db) await desktop.save({ ...db, books: [] });
    return desktop.previewBackup();
  });
  expect(preview?.books).toBe(before?.length);
  expect(await titles()).toEqual([]);
  await driven.page.evaluate(token => desktop.restoreBackup(token), preview?.token ?? "");
  expect(await titles()).toEqual(before);
  await driven.close();

  driven = await drive({ profile });
  await until(() => readdirSync(recovery).some(name => name.startsWith("每日-")));
});

test("whoever has looked at the restore points finds them in the dialog for a backup, and others don't", async () => {
  if (!driven) throw new Error("Nothing runs.");
  const { page, questions } = driven;
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  await press("设置");
  await page.getByRole("tab", { name: "备份与资料" }).click();
  const folders = () => questions.map(question => "folder" in question && question.folder);
  await press("从备份恢复");
  await expect.poll(folders).toEqual([undefined]);
  await press("查看恢复点");
  await press("从备份恢复");
  await expect.poll(folders).toEqual([undefined, false, join(profile, "recovery")]);
});
