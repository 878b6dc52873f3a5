import { runInNewContext } from "node:vm";
import { rewriteText, tryRule } from "../src/story/site-regex";
import type { RegexTask } from "../src/story/site-regex-worker";

/** Everybody waits as long. Ordinary rules need a thousandth of it, but the first one on a busy machine far more. */
const LONGEST_MS = 1000;

/** Runs authors' replacement rules where pages have a thread for them. One that is too slow is ended. */
export class RuleWorker {
  onmessage?: (answer: { data: unknown }) => void;
  onerror?: () => void;

  postMessage(task: RegexTask): void {
    const run = () => ("rule" in task ? tryRule(task.text, task.rule) : rewriteText(task.text, task.rules));
    try {
      this.onmessage?.({ data: runInNewContext("run()", { run }, { timeout: LONGEST_MS }) });
    } catch {
      this.onerror?.();
    }
  }

  terminate(): void {}
}
