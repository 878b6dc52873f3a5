import { fileURLToPath } from "node:url";
import { Worker as NodeWorker } from "node:worker_threads";
import { build } from "vite";
import { beforeAll, describe, expect, test } from "vitest";
import type { RegexRule } from "../contract/site-config";
import { smallBook } from "./fixtures";
import { type RegexWorker, rewriteSiteText } from "./site-rewrite";
import { siteDisplay } from "./site-story";

describe("slow replacement rules", () => {
  let code = "";
  let ended: Promise<unknown> = Promise.resolve();

  beforeAll(async () => {
    const entry = fileURLToPath(new URL("./site-regex-worker.ts", import.meta.url));
    const lib = { entry, formats: ["es" as const] };
    const built = await build({ configFile: false, logLevel: "silent", build: { lib, write: false } });
    const [output] = [built].flat();
    if (output && "output" in output) code = output.output[0].code;
  });

  /** The page's worker, in a thread of Node's. */
  function startWorker(): RegexWorker {
    const thread = new NodeWorker(
      new URL(
        `data:text/javascript,${encodeURIComponent(`
          import { parentPort } from "node:worker_threads";
          globalThis.self = { postMessage: data => parentPort.postMessage(data) };
          ${code}
          parentPort.on("message", data => self.onmessage({ data }));`)}`,
      ),
    );
    const worker: RegexWorker = {
      onmessage: null,
      onerror: null,
      postMessage: (message: unknown) => thread.postMessage(message),
      terminate: () => void thread.terminate(),
    };
    thread.on("message", data => worker.onmessage?.call(worker as Worker, { data } as MessageEvent));
    thread.on("error", error => worker.onerror?.call(worker as Worker, error as unknown as ErrorEvent));
    ended = new Promise(resolve => thread.on("exit", resolve));
    return worker;
  }

  const config = (...regex_replaces: RegexRule[]) => ({ regex_replaces });
  const endless = { pattern: "(a+)+b", target: "all" };

  test("are applied in a thread of their own, in the author's order", async () => {
    const rules = config(
      { pattern: "雾.", replacement: "海", display_only: true },
      { pattern: "海", replacement: "洋", display_only: true },
    );
    expect(siteDisplay(smallBook({ siteConfig: rules }), "雾气")).toBe("雾气");
    expect(await rewriteSiteText(rules, "雾气", "display", undefined, startWorker)).toBe("洋");
    await ended;
  });

  test("aren't ended because the machine stands still for a while", async () => {
    const answer = (data: unknown) => worker.onmessage?.call(worker as Worker, { data } as MessageEvent);
    const worker: RegexWorker = {
      onmessage: null,
      onerror: null,
      terminate() {},
      postMessage() {
        answer(null);
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1600);
        setTimeout(answer, 10, "洋");
      },
    };
    expect(await rewriteSiteText(config(endless), "雾", "ai", undefined, () => worker)).toBe("洋");
  });

  test("are ended when they take too long", async () => {
    const rewritten = rewriteSiteText(config(endless), "a".repeat(50), "ai", undefined, startWorker);
    await expect(rewritten).rejects.toThrow("作品的正则替换超时，请检查作者配置。");
    await ended;
  });

  test("are ended when the reader stops", async () => {
    const stop = new AbortController();
    const rewritten = rewriteSiteText(config(endless), "a".repeat(50), "user", stop.signal, startWorker);
    stop.abort(new Error("停"));
    await expect(rewritten).rejects.toThrow("停");
    await ended;
  });

  test("fail with a sentence where no thread can be started", () =>
    expect(rewriteSiteText(config(endless), "a", "ai")).rejects.toThrow("当前环境无法运行作品的正则替换。"));
});
