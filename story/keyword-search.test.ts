import { expect, test } from "vitest";
import { keywordSearch } from "./keyword-search";

const cases: [text: string, keyword: string, found: boolean][] = [
  ["海上的雾", "雾", true],
  ["海上的雾", "雾港", false],
  [`${"雾".repeat(400)}港`, `${"雾".repeat(300)}港`, true],
  [`${"雾".repeat(400)}港`, `${"雾".repeat(300)}海`, false],
];
for (const [text, keyword, found] of cases)
  test(`${keyword.slice(-2)} (${keyword.length}) is ${found ? "found" : "missing"}`, () =>
    expect(keywordSearch()(text, keyword)).toBe(found));

test("no keyword is slow by itself", () => {
  const occurs = keywordSearch();
  const start = process.cpuUsage();
  for (const half of [200, 6000]) {
    const keyword = `${"a".repeat(half)}b${"a".repeat(half)}`;
    for (let i = 0; i < 1000; i++) occurs("a".repeat(100_000), keyword);
  }
  // Others may keep this machine busy.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(3000);
});
