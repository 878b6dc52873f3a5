import assert from "node:assert/strict";
import { test } from "vitest";
import { icon } from "./icons";

test("an icon is one square drawing in the colour of its text", () => {
  const text = icon("x", 18).toString();
  const attributes = [...(/^<svg ([^>]*)>/.exec(text)?.[1] ?? "").matchAll(/([\w-]+)="([^"]*)"/gi)];
  assert.deepEqual(
    attributes.map(([, name, value]) => [name, value]),
    [
      ["width", "18"],
      ["height", "18"],
      ["viewBox", "0 0 24 24"],
      ["fill", "none"],
      ["stroke", "currentColor"],
      ["stroke-width", "1.55"],
      ["stroke-linecap", "round"],
      ["stroke-linejoin", "round"],
      ["aria-hidden", "true"],
    ],
  );
});

const cases: [asked: ReturnType<typeof icon>, same: ReturnType<typeof icon> | ""][] = [
  [icon("edit"), icon("create", 20)],
  [icon("compass", 23), icon("worlds", 23)],
  [icon("x", 0), icon("x", 20)],
  [icon("x", Number.NaN), icon("x", 20)],
  [icon("Search"), ""],
  [icon("constructor"), ""],
];
for (const [at, [asked, same]] of cases.entries())
  test(`names and sizes, case ${at + 1}`, () => assert.equal(String(asked), String(same)));

test("a name with a drawing of its own keeps it", () => {
  assert.notEqual(String(icon("users")), String(icon("user")));
  assert.match(String(icon("worlds")), /fill="currentColor"/);
});
