import { expect, test } from "vitest";
import { costText, freeQuota } from "./free-quota";

const left = { per_app: 5, used_app: 2, daily_total: 10, used_total: 9 };
const cases: [info: Record<string, unknown> | undefined, cost: string][] = [
  [left, "主回复今日剩余免费 1 次"],
  [{ ...left, per_app: 4.5, used_total: 0 }, "主回复今日剩余免费 2 次"],
  [{ ...left, used_app: 7, used_total: 0 }, "文字按所选模型用量计费"],
  [{ ...left, used_total: undefined }, "游玩页查看免费额度与计费说明"],
  [{ ...left, used_total: null }, "游玩页查看免费额度与计费说明"],
  [{ ...left, used_total: "many" }, "游玩页查看免费额度与计费说明"],
  [undefined, "游玩页查看免费额度与计费说明"],
];
test.each(cases)("%j costs: %s", (info, cost) => {
  expect(costText(freeQuota(info, undefined), "zh-Hans")).toBe(cost);
});

test("only steps beside the reply cost extra", () => {
  const workflowOf = (enabled: boolean, extra_steps: number) =>
    freeQuota(left, { workflow_billing: { enabled, extra_steps, covered_by_free_reply: false } }).workflow;
  expect([workflowOf(true, 2), workflowOf(true, 0), workflowOf(false, 2)]).toEqual([true, false, false]);
});
