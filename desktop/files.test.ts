import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { selectSave } from "./files";
import type { Desktop } from "./platform/types";

const folder = mkdtempSync(join(tmpdir(), "files-"));
afterAll(() => rmSync(folder, { recursive: true }));

const cases: [typed: string, saved: string][] = [
  ["备份 12.30", "备份 12.30.ltbackup"],
  ["备份.LTBACKUP", "备份.LTBACKUP"],
  ["旧备份", "旧备份"],
];
test.each(cases)("what is saved as %s lies there as %s", async (typed, saved) => {
  writeFileSync(join(folder, "旧备份.ltbackup"), "");
  const desktop = { askForPath: async () => join(folder, typed) } as Partial<Desktop> as Desktop;
  expect(await selectSave(desktop, "", ["ltbackup"])).toBe(join(folder, saved));
});
