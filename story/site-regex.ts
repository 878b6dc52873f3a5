import type { RegexRule, WorkConfig } from "../contract/site-config";

/** An author's replacement rule that is switched on and within its limits. */
export interface AppliedRule {
  pattern: string;
  replacement?: string;
  /** Only i, m, s and u take effect. */
  flags?: string;
}

/** The player's action, the model's answer, or only what is shown. */
export type RewriteTarget = "user" | "ai" | "display";

/** What all rules of one rewrite together may still use up. */
interface RewriteBudget {
  /** Characters that replacements may insert. */
  characters: number;
  /** By `performance.now()`; absent where the whole thread can be ended. */
  deadline?: number;
}

const fullBudget = (): RewriteBudget => ({ characters: 1_000_000 });

/** The site's own templates use these two in nearly every book. */
const cataloguePatterns = ["【状态】\\s*", "(^|[|｜])(\\s*)(名字|性别|年龄)\\s*[:：]"];

export function rulesFor(config: WorkConfig | null | undefined, target: RewriteTarget): AppliedRule[] {
  const rules: AppliedRule[] = [];
  for (const row of config?.regex_replaces ?? []) {
    const { pattern, replacement = "", flags = "" } = row;
    const applies = row.display_only
      ? target === "display"
      : target !== "display" && (row.target === "all" || (row.target || "ai") === target);
    if (!applies || row.enabled === false || !pattern) continue;
    if (!isTooLong(row)) rules.push({ pattern, replacement, flags });
  }
  return rules;
}

export const LONGEST_PATTERN = 1000;
export const LONGEST_REPLACEMENT = 4000;

/** Such a rule is never applied. */
export const isTooLong = ({ pattern = "", replacement = "" }: RegexRule): boolean =>
  pattern.length > LONGEST_PATTERN || replacement.length > LONGEST_REPLACEMENT;

/** Applies every rule, however slow its pattern is. A rule that fails leaves the text to the next one. */
export function rewriteText(text: string, rules: AppliedRule[]): string {
  const budget = fullBudget();
  return rules.reduce((current, rule) => applyRule(current, rule, budget), text);
}

/**
 * Applies the rules that can't hold up the page. The result is incomplete when others remain: those with slow
 * patterns, and whatever a book with too many rules couldn't finish in time.
 */
export function rewriteQuickly(text: string, rules: AppliedRule[]): { text: string; complete: boolean } {
  const deadline = performance.now() + 50;
  const budget = { ...fullBudget(), deadline };
  let complete = true;
  for (const rule of rules) {
    if (isQuick(rule) && performance.now() < deadline) text = applyRule(text, rule, budget);
    else complete = false;
  }
  return { text, complete: rules.length === 0 || (complete && performance.now() < deadline) };
}

/** What one rule makes of a text, for its author to see. */
export interface RuleTrial {
  matches: number;
  /** Of the first match; null for a group that took no part. */
  groups: (string | null)[];
  text: string;
}

export function tryRule(text: string, { pattern, replacement = "" }: AppliedRule): RuleTrial {
  const regex = ruleRegex({ pattern });
  const [first, ...others] = text.matchAll(regex);
  const groups = first ? Array.from(first, group => group ?? null).slice(1) : [];
  const trial = { matches: first ? 1 + others.length : 0, groups };
  try {
    return { ...trial, text: boundedReplace(text, regex, replacement) };
  } catch {
    return { ...trial, text: "（替换文本中的占位符导致错误，请检查 $1 等写法）" };
  }
}

/** Work for a thread: all rules on a text, or a single one that its author is trying. */
export type RegexTask = { text: string } & ({ rules: AppliedRule[] } | { rule: AppliedRule });

/** What stands behind a thread: it says null when it begins, and then the answer. */
export function answerTask(task: RegexTask, tell: (message: string | RuleTrial | null) => void): void {
  tell(null);
  tell("rule" in task ? tryRule(task.text, task.rule) : rewriteText(task.text, task.rules));
}

function applyRule(text: string, rule: AppliedRule, budget: RewriteBudget): string {
  try {
    return boundedReplace(text, ruleRegex(rule), rule.replacement ?? "", budget);
  } catch {
    return text;
  }
}

export function ruleRegex({ pattern, flags = "" }: AppliedRule): RegExp {
  return new RegExp(pattern, `g${[..."imsu"].filter(flag => flags.includes(flag)).join("")}`);
}

/** A text without special characters, or a catalogue pattern. With line anchors the latter would be quadratic. */
const isQuick = ({ pattern, flags = "" }: AppliedRule): boolean =>
  !/[.*+?^${}()|[\]\\]/.test(pattern) || (cataloguePatterns.includes(pattern) && !flags.includes("m"));

/** Replaces every match, or fails when the replacements would insert more than the budget allows. */
export function boundedReplace(text: string, pattern: RegExp, replacement: string, budget = fullBudget()): string {
  const parts = readReplacement(replacement);
  const pieces: string[] = [];
  let end = 0;
  let inserted = 0;
  for (const match of text.matchAll(pattern)) {
    if (match.index > end) pieces.push(text.slice(end, match.index));
    for (const part of parts) {
      const piece = typeof part === "string" ? part : part(match);
      inserted += piece.length;
      if (inserted > budget.characters) throw new Error("替换结果过长");
      pieces.push(piece);
    }
    end = match.index + match[0].length;
    if (budget.deadline && performance.now() > budget.deadline) throw new Error("作品的正则替换超时，请检查作者配置。");
  }
  budget.characters -= inserted;
  return pieces.join("") + text.slice(end);
}

type ReplacementPart = string | ((match: RegExpExecArray) => string);

/** Plain texts, and functions for the tokens that stand for something of the match. */
function readReplacement(replacement: string): ReplacementPart[] {
  const parts: ReplacementPart[] = [];
  let end = 0;
  for (const token of replacement.matchAll(/\$(?:([$&`'])|(\d)(\d?)|<([^>]*)>)/g)) {
    const [written, sign, digit = "", secondDigit = "", name] = token;
    parts.push(replacement.slice(end, token.index));
    end = token.index + written.length;
    if (sign === "$") parts.push("$");
    else if (sign === "&") parts.push(match => match[0]);
    else if (sign === "`") parts.push(match => match.input.slice(0, match.index));
    else if (sign === "'") parts.push(match => match.input.slice(match.index + match[0].length));
    else if (name !== undefined)
      parts.push(({ groups }) => (groups ? (Object.hasOwn(groups, name) && groups[name]) || "" : written));
    else
      parts.push(match => {
        const [both, one] = [Number(digit + secondDigit), Number(digit)];
        if (both > 0 && both < match.length) return match[both] ?? "";
        return one > 0 && one < match.length ? (match[one] ?? "") + secondDigit : written;
      });
  }
  parts.push(replacement.slice(end));
  return parts.filter(part => part !== "");
}
