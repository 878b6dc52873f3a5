import { expect, test } from "vitest";
import { interpolate } from "./placeholders";

const answers = new Map([["姓名", "阿澄"]]);
const cases: [template: unknown, text: string][] = [
  ["{{ 姓名 }}和{{姓名}}", "阿澄和阿澄"],
  ["{{身份}}、{姓名}、{{}}", "{{身份}}、{姓名}、{{}}"],
  [undefined, ""],
];
for (const [template, text] of cases) test(`${template}`, () => expect(interpolate(template, answers)).toBe(text));

test("a long answer that is named too often stays a placeholder", () => {
  const long = new Map([["a", "雾".repeat(400_000)]]);
  expect(interpolate("{{a}}{{a}}{{a}}", long)).toBe(`${"雾".repeat(800_000)}{{a}}`);
});
