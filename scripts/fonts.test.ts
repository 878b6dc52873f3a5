import assert from "node:assert/strict";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, test } from "vitest";
import { everyPage } from "../kit/read-typefaces";
import { buildFonts } from "./fonts.mjs";

const folder = mkdtempSync(join(tmpdir(), "fonts-"));
let sheet = "";

beforeAll(async () => {
  await buildFonts(folder);
  sheet = readFileSync(join(folder, "fonts", "fonts.css"), "utf8");
});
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
  ["UI Quotes", "‘’“”…"],
  ["UI Book Quotes", "‘’“”"],
] as const)
  test(`${family} covers its language`, () => {
    const signs = [...text].filter(sign => filesFor(family, sign).length === 0);
    assert.deepEqual(signs, []);
  });

for (const page of ["index.html", "site/guest/index.html"])
  test(`${page} fetches ahead what it reads ahead, and reads nothing else`, () => {
    const html = readFileSync(join(import.meta.dirname, "..", page), "utf8");
    const read = Object.entries(everyPage).flatMap(([font, text]) =>
      [...font.matchAll(/"([^"]+)"/g)].flatMap(([, family = ""]) => [...text].flatMap(sign => filesFor(family, sign))),
    );
    assert.ok(read.length > 0);
    // The marks have a file for each weight.
    assert.deepEqual(
      read.filter(file => !html.includes(`/${file}"`) && !/-marks-[567]00\./.test(file)),
      [],
    );
  });

/** The files that the browser may need for a sign. */
function filesFor(family: string, sign: string): string[] {
  const code = sign.codePointAt(0) ?? 0;
  return [...sheet.matchAll(/font-family:"([^"]+)"[^}]*url\(([^)]+)\)[^}]*unicode-range:([^}]+)\}/g)]
    .filter(([, name, , range = ""]) => name === family && range.split(",").some(part => holds(part, code)))
    .map(([, , file = ""]) => file);
}

function holds(part: string, code: number): boolean {
  const [first = 0, last = first] = part
    .replace("U+", "")
    .split("-")
    .map(value => Number.parseInt(value, 16));
  return code >= first && code <= last;
}
