import { expect, test, vi } from "vitest";
import { readSiteConfig } from "../contract/site-config";
import {
  boundedReplace,
  type RewriteTarget,
  rewriteQuickly,
  rewriteText,
  ruleRegex,
  rulesFor,
  tryRule,
} from "./site-regex";

const replacements: [pattern: string, text: string, replacement: string, result: string][] = [
  ["(a)(b)", "ab", "$2$1", "ba"],
  ["(a)(b)", "ab", "$3 $10 $0 $02 $03 $$", "$3 a0 $0 b $03 $"],
  ["b", "abc", "[$`|$&|$']", "a[a|b|c]c"],
  ["a", "a", "$<name>", "$<name>"],
  ["(?<name>a)|(?<other>b)", "ab", "<$<name>$<unknown>$<toString>>", "<a><>"],
  ["x*", "雾a", "-", "-雾-a-"],
];
for (const [pattern, text, replacement, result] of replacements)
  test(`${pattern} with ${replacement}`, () =>
    expect(boundedReplace(text, ruleRegex({ pattern }), replacement)).toBe(result));

test("only four flags take effect", () => expect(ruleRegex({ pattern: "a", flags: "gimsuyi" }).flags).toBe("gimsu"));

test("a rule serves its target while it is switched on and within its limits", () => {
  const config = readSiteConfig({
    regex_replaces: [
      { pattern: "default" },
      { pattern: "user", target: "user" },
      { pattern: "all", target: "all", enabled: 0 },
      { pattern: "shown", target: "user", display_only: 1 },
      { pattern: "off", target: "all", enabled: false },
      { pattern: "a".repeat(1001) },
      { pattern: "long", replacement: "a".repeat(4001) },
      "none",
    ],
  });
  const patterns = (target: RewriteTarget) => rulesFor(config, target).map(rule => rule.pattern);
  expect([patterns("ai"), patterns("user"), patterns("display")]).toEqual([
    ["default", "all"],
    ["user", "all"],
    ["shown"],
  ]);
});

test("an author sees what a rule finds, and what it makes of the text", () => {
  const rule = { pattern: "(潮)(汐)?", replacement: "[$1$2]" };
  expect(tryRule("潮起，潮汐", rule)).toEqual({ matches: 2, groups: ["潮", null], text: "[潮]起，[潮汐]" });
  expect(tryRule("雾", rule)).toEqual({ matches: 0, groups: [], text: "雾" });
});

test("slow patterns are left out at first, and broken ones always", () => {
  // On a busy machine even the quick ones may take too long.
  const clock = vi.spyOn(performance, "now").mockReturnValue(0);
  const quick = [{ pattern: "你好", replacement: "您好" }, { pattern: "【状态】\\s*" }];
  expect(rewriteQuickly("【状态】 你好", quick)).toEqual({ text: "您好", complete: true });
  const rules = [{ pattern: "(" }, { pattern: "a.b", replacement: "c" }, ...quick];
  expect(rewriteQuickly("a-b你好", rules)).toEqual({ text: "a-b您好", complete: false });
  clock.mockRestore();
  expect(rewriteText("a-b你好", rules)).toBe("c您好");
});

test("all rules together insert at most a million characters", () => {
  const grow = { pattern: "a", replacement: "a".repeat(1000) };
  const text = rewriteText("ab", [grow, grow, { pattern: "b", replacement: "海" }]);
  expect(text).toBe(`${grow.replacement}海`);
});

test("no permitted book holds up the page", () => {
  const text = "雾\n".repeat(50_000);
  const books = [
    Array(2000).fill({ pattern: "\n", replacement: "\n", flags: "i" }),
    Array(2000).fill({ pattern: `${"雾\n".repeat(499)}雾雾`, flags: "i" }),
    [{ pattern: "(^|[|｜])(\\s*)(名字|性别|年龄)\\s*[:：]", flags: "m" }],
  ];
  for (const rules of books) {
    const start = process.cpuUsage();
    expect(rewriteQuickly(text, rules).complete).toBe(false);
    expect(process.cpuUsage(start).user / 1000).toBeLessThan(500);
  }
});
