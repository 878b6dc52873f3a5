import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, expect, test } from "vitest";
import { atomicWrite } from "./atomic-write";

const folder = mkdtempSync(join(tmpdir(), "ltxy-"));
afterAll(() => rmSync(folder, { recursive: true }));

test("an atomic write takes the longest legal name and leaves nothing behind when it fails", async () => {
  const target = join(folder, `${"雾".repeat(83)}.txt`);
  await atomicWrite(target, "旧");
  await atomicWrite(target, "新");
  expect(readFileSync(target, "utf8")).toBe("新");
  const occupied = join(folder, "occupied");
  mkdirSync(occupied);
  writeFileSync(join(occupied, "x"), "");
  await expect(atomicWrite(occupied, "新")).rejects.toThrow();
  expect(readdirSync(folder).filter(name => name.endsWith(".tmp"))).toEqual([]);
});

test("a file that another program has open for a moment is replaced after that", async () => {
  const target = join(folder, "open");
  const other = new DatabaseSync(target);
  other.exec("PRAGMA user_version = 1");
  setTimeout(() => other.close(), 300);
  await atomicWrite(target, "新");
  expect(readFileSync(target, "utf8")).toBe("新");
});
