import assert from "node:assert/strict";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, test } from "vitest";
import { buildFonts } from "./fonts.mjs";

const folder = mkdtempSync(join(tmpdir(), "fonts-"));
let sheet = "";

beforeAll(async () => {
  await buildFonts(folder);
  sheet = readFileSync(join(folder, "fonts", "fonts.css"), "utf8");
}, 120_000);
afterAll(() => rmSync(folder, { recursive: true }));

test("every slice that the sheet names is there, under a name that can be served", () => {
  const files = [...sheet.matchAll(/url\(([^)]+)\)/g)].map(match => match[1] ?? "");
  assert.ok(files.length > 80);
  assert.deepEqual(
    files.filter(file => !/^[\w-]+\.(?:woff2|ttf)$/.test(file) || !existsSync(join(folder, "fonts", file))),
    [],
  );
});

for (const [family, text] of [
  ["Noto Serif SC Variable", "雾港来信，「礁」……"],
  ["Noto Sans SC Variable", "设置 Ctrl K"],
  ["LXGW WenKai", "写下你想尝试的行动"],
  ["Noto Naskh Arabic Variable", "قصة"],
  ["Noto Nastaliq Urdu Variable", "کہانی"],
  ["Noto Sans Devanagari Variable", "कहानी"],
  ["Noto Serif JP Variable", "物語を読む"],
  ["UI Signs", "🤖💾🎲⚙✏↻⑂☰✕Ⅲ"],
  ["UI Dot", "·"],
  ["UI Book Marks", "。」，！”"],
  ["UI Tool Marks", "（：），"],
  ["UI Hand Marks", "。」，！”"],
  ["UI Quotes", "‘’“”"],
  ["UI Book Quotes", "‘’“”"],
] as const)
  test(`${family} covers its language`, () => {
    const ranges = [...sheet.matchAll(/font-family:"([^"]+)"[^}]*unicode-range:([^}]+)\}/g)]
      .filter(match => match[1] === family)
      .flatMap(match => (match[2] ?? "").split(","))
      .map(range =>
        range
          .replace("U+", "")
          .split("-")
          .map(code => Number.parseInt(code, 16)),
      );
    const isCovered = (code: number) => ranges.some(([first = 0, last = first]) => code >= first && code <= last);
    assert.deepEqual(
      [...text].filter(sign => !isCovered(sign.codePointAt(0) ?? 0)),
      [],
    );
  });
