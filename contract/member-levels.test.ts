import assert from "node:assert/strict";
import { test } from "vitest";
import { levelExpBefore, levelOfExp } from "./member-levels";

const beginnings: [level: number, exp: number][] = [
  [1, 0],
  [2, 100],
  [11, 1000],
  [21, 3000],
  [31, 7000],
  [41, 15_000],
  [45, 21_400],
  [62, 69_400],
  [100, 971_800],
];
for (const [level, exp] of beginnings)
  test(`level ${level} begins with ${exp} points of experience`, () => {
    assert.equal(levelExpBefore(level), exp);
    assert.equal(levelOfExp(exp), level);
    if (exp > 0) assert.equal(levelOfExp(exp - 1), level - 1);
  });

test("nobody is below the first level or above the last", () => {
  assert.equal(levelOfExp(undefined), 1);
  assert.equal(levelOfExp("none"), 1);
  assert.equal(levelOfExp(5_000_000), 100);
});
