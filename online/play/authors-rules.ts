import { existsSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { Worker as Thread } from "node:worker_threads";
import type { RegexWorker } from "../../story/site-rewrite";

/** Gives a thread for one task of authors' replacement rules, so that a slow one holds up nobody else. */
export type RuleThreads = () => RegexWorker;

const MOST_AT_ONCE = 4;

/** Whoever comes while all threads are at work waits for one. */
export function createRuleThreads(): RuleThreads {
  const waiting: ((file: URL) => void)[] = [];
  let running = 0;
  let file: Promise<URL> | undefined;

  async function startNext(): Promise<void> {
    file ??= threadFile();
    const url = await file;
    while (running < MOST_AT_ONCE && waiting.length > 0) {
      running++;
      waiting.shift()?.(url);
    }
  }

  return () => {
    let thread: Thread | undefined;
    let start = (_file: URL) => {};
    const worker: RegexWorker = {
      onmessage: null,
      onerror: null,
      postMessage(task: unknown) {
        const fail = (error: unknown) => worker.onerror?.call(worker as Worker, error as ErrorEvent);
        start = file => {
          thread = new Thread(file, { workerData: task })
            .on("message", data => worker.onmessage?.call(worker as Worker, { data } as MessageEvent))
            .on("error", fail)
            .on("exit", () => {
              running--;
              void startNext();
            });
        };
        waiting.push(start);
        startNext().catch(fail);
      },
      terminate() {
        const place = waiting.indexOf(start);
        if (place >= 0) waiting.splice(place, 1);
        void thread?.terminate();
      },
    };
    return worker;
  };
}

/** The built service has it beside itself. Node starts no thread from the sources, so these are built first. */
async function threadFile(): Promise<URL> {
  const built = new URL("./rule-thread.js", import.meta.url);
  if (existsSync(built)) return built;
  const { build } = await import("vite");
  const ssr = fileURLToPath(new URL("./rule-thread.ts", import.meta.url));
  const made = await build({ configFile: false, logLevel: "silent", build: { ssr, write: false } });
  const [output] = [made].flat();
  if (!output || !("output" in output)) throw new Error("当前环境无法运行作品的正则替换。");
  return new URL(`data:text/javascript,${encodeURIComponent(output.output[0].code)}`);
}
