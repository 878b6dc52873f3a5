import { type RegexRule, rewriteText, tryRule } from "./site-regex";

/** Work for the thread: all rules on a text, or a single one that its author is trying. */
export type RegexTask = { text: string } & ({ rules: RegexRule[] } | { rule: RegexRule });

self.onmessage = ({ data }: MessageEvent<RegexTask>) =>
  self.postMessage("rule" in data ? tryRule(data.text, data.rule) : rewriteText(data.text, data.rules));
