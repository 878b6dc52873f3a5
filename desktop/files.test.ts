import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { selectSave, writeWholeFile } from "./files";
import type { Desktop, FileQuestion } from "./platform/types";

const folder = mkdtempSync(join(tmpdir(), "files-"));
afterAll(() => rmSync(folder, { recursive: true }));

const cases: [typed: string, saved: string][] = [
  ["备份 12.30", "备份 12.30.ltbackup"],
  ["备份.LTBACKUP", "备份.LTBACKUP"],
];
test.each(cases)("what is saved as %s lies there as %s", async (typed, saved) => {
  const desktop = { askForPath: async () => join(folder, typed) } as Partial<Desktop> as Desktop;
  expect(await selectSave(desktop, "", ["ltbackup"])).toBe(join(folder, saved));
});

const long = "雾".repeat(250);
test.each([
  [`${long}-聊天记录.txt`, ["txt"]],
  [`卷一.${long}`, []],
])("a file that is to be called %s can be written", async (title, types) => {
  const askForPath = async ({ name = "" }: FileQuestion) => join(folder, name);
  const path = await selectSave({ askForPath }, title, types);
  await writeWholeFile(path ?? "", "雾");
  expect(path).toMatch(types.length ? /雾\.txt$/ : /雾$/);
});

test("a file whose name was typed without its extension is replaced only once the dialog has asked", async () => {
  writeFileSync(join(folder, "旧备份.ltbackup"), "");
  const askForPath = vi
    .fn<Desktop["askForPath"]>()
    .mockResolvedValueOnce(join(folder, "旧备份"))
    .mockResolvedValueOnce(null);
  expect(await selectSave({ askForPath }, "", ["ltbackup"])).toBeNull();
  expect(askForPath).toHaveBeenLastCalledWith(expect.objectContaining({ folder, name: "旧备份.ltbackup" }));
});
