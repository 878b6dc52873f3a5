import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { rename } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, expect, test, vi } from "vitest";
import { atomicWrite } from "./atomic-write";
import { replaceFile } from "./office/write-file";

vi.mock("node:fs/promises", async load => {
  const real = await load<typeof import("node:fs/promises")>();
  return { ...real, rename: vi.fn(real.rename) };
});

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

test("a file that another program has written while it held it open isn't replaced", async () => {
  const target = join(folder, "held");
  writeFileSync(target, "旧");
  const { platform } = process;
  Object.defineProperty(process, "platform", { value: "win32" });
  vi.mocked(rename).mockImplementationOnce(async () => {
    writeFileSync(target, "别人的");
    throw Object.assign(new Error(), { code: "EPERM" });
  });
  const check = async () => expect(readFileSync(target, "utf8")).toBe("旧");
  await expect(replaceFile(target, Buffer.from("新"), { check })).rejects.toThrow();
  Object.defineProperty(process, "platform", { value: platform });
  expect(readFileSync(target, "utf8")).toBe("别人的");
});
