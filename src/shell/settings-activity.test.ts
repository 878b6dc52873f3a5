import { expect, test } from "vitest";
import type { UsageRecord } from "../../contract/library";
import { usageText } from "./settings-activity";

const call = { time: "", group: "worlds", model: "", ms: 1234, input: 120, output: 40 };
const cases: [record: Partial<UsageRecord>, text: string][] = [
  [{ estimate: 0.00056, currency: "CNY" }, "1.2 秒 · 120 入 / 40 出 · ≈ 0.00056 CNY"],
  [{ estimate: 0, currency: "EUR" }, "1.2 秒 · 120 入 / 40 出 · ≈ 0.00000 EUR"],
  [{ output: null, estimate: null }, "1.2 秒 · 120 入 / — 出"],
  [{ input: null, output: null }, "1.2 秒 · 用量未返回"],
  [{ ms: 49, input: 0, output: 0 }, "0.0 秒 · 0 入 / 0 出"],
];

test.each(cases)("%j", (record, text) => {
  expect(usageText({ ...call, ...record })).toBe(text);
});
