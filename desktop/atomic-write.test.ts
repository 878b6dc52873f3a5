import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { atomicWrite } from "./atomic-write";

const folder = mkdtempSync(join(tmpdir(), "ltxy-"));
afterAll(() => rmSync(folder, { recursive: true }));

test("an atomic write takes the longest legal name and leaves nothing behind when it fails", () => {
  const target = join(folder, `${"雾".repeat(83)}.txt`);
  atomicWrite(target, "旧");
  atomicWrite(target, "新");
  expect(readFileSync(target, "utf8")).toBe("新");
  const occupied = join(folder, "occupied");
  mkdirSync(occupied);
  writeFileSync(join(occupied, "x"), "");
  expect(() => atomicWrite(occupied, "新")).toThrow();
  expect(readdirSync(folder).filter(name => name.endsWith(".tmp"))).toEqual([]);
});
