import type { WorkConfig } from "../contract/site-config";
import {
  type AppliedRule,
  type RegexTask,
  type RewriteTarget,
  type RuleTrial,
  rewriteQuickly,
  rulesFor,
} from "./site-regex";

const slowRuleLimitMs = 1500;
/**
 * It is counted in steps, so that a machine that stands still for a while doesn't use it up. In a hidden tab each takes a
 * second, and from the fifth on perhaps a minute, so there are few.
 */
const stepMs = 500;

/** What a rewrite needs of the thread that runs its slow patterns. */
export type RegexWorker = Pick<Worker, "onmessage" | "onerror" | "postMessage" | "terminate">;

/** A text after all the author's rules for its target. Slow patterns run in a thread of their own that can be ended. */
export async function rewriteSiteText(
  config: WorkConfig | null,
  text: string,
  target: RewriteTarget,
  signal?: AbortSignal,
  startWorker?: () => RegexWorker,
): Promise<string> {
  const rules = rulesFor(config, target);
  const quick = rewriteQuickly(text, rules);
  if (quick.complete) return quick.text;
  return inThread<string>({ text, rules }, signal, startWorker);
}

/** What a rule that is being written makes of a text. It may be as slow as any. */
export const tryRuleSafely = (text: string, rule: AppliedRule, signal: AbortSignal): Promise<RuleTrial> =>
  inThread({ text, rule }, signal);

async function inThread<Answer>(
  task: RegexTask,
  signal?: AbortSignal,
  startWorker: () => RegexWorker = startRegexWorker,
): Promise<Answer> {
  signal?.throwIfAborted();
  const worker = startWorker();
  let stop = () => {};
  let limit: ReturnType<typeof setTimeout> | undefined;
  try {
    return await new Promise((resolve, reject) => {
      stop = () => reject(signal?.reason);
      signal?.addEventListener("abort", stop);
      let leftMs = slowRuleLimitMs;
      const wait = () => {
        if (leftMs <= 0) return reject(new Error("作品的正则替换超时，请检查作者配置。"));
        leftMs -= stepMs;
        limit = setTimeout(wait, stepMs);
      };
      worker.onmessage = ({ data }) => {
        // On a busy machine a thread may take longer to start than any rule.
        if (data === null) wait();
        else resolve(data);
      };
      worker.onerror = () => reject(new Error("作品正则替换未能完成。"));
      worker.postMessage(task);
    });
  } finally {
    clearTimeout(limit);
    signal?.removeEventListener("abort", stop);
    worker.terminate();
  }
}

function startRegexWorker(): RegexWorker {
  try {
    return new Worker(new URL("./site-regex-worker.ts", import.meta.url), { type: "module" });
  } catch (cause) {
    throw new Error("当前环境无法运行作品的正则替换。", { cause });
  }
}
