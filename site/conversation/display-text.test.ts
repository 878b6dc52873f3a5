import { expect, test, vi } from "vitest";
import type { RegexWorker } from "../../story/site-rewrite";
import { createDisplayTexts, matchCgImages } from "./display-text";

const rule = (pattern: string, replacement = "") => ({ pattern, replacement, display_only: true });

test("plain rules are applied at once, and slow ones once for each text", async () => {
  let calls = 0;
  const startWorker = (): RegexWorker => {
    const worker: RegexWorker = {
      onmessage: null,
      onerror: null,
      postMessage({ text }: { text: string }) {
        calls++;
        worker.onmessage?.call(worker as Worker, { data: `${text}。` } as MessageEvent);
      },
      terminate() {},
    };
    return worker;
  };
  expect(createDisplayTexts([rule("雾"), { pattern: "灯" }], startWorker).find("雾里的灯")).toBe("里的灯");

  const texts = createDisplayTexts([rule("雾"), rule("灯+")], startWorker);
  expect([texts.find("雾灯"), texts.quickly("雾灯")]).toEqual([null, "灯"]);
  expect(await Promise.all([texts.complete("雾灯"), texts.complete("雾灯")])).toEqual(["雾灯。", "雾灯。"]);
  expect([texts.find("雾灯"), calls]).toEqual(["雾灯。", 1]);
});

test("the thread of a story that has been left ends", async () => {
  vi.useFakeTimers();
  let threads = 0;
  class Thread implements RegexWorker {
    onmessage: RegexWorker["onmessage"] = null;
    onerror = null;
    constructor() {
      threads++;
    }
    postMessage({ text }: { text: string }) {
      this.onmessage?.call(this as unknown as Worker, { data: text } as MessageEvent);
    }
    terminate() {
      threads--;
    }
  }
  vi.stubGlobal("Worker", Thread);
  const texts = createDisplayTexts([rule("灯+")]);
  await texts.complete("雾");
  await texts.complete("灯");
  expect(threads).toBe(1);
  vi.runAllTimers();
  expect(threads).toBe(0);
  await texts.complete("船");
  expect(threads).toBe(1);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a reply calls up pictures by its words", () => {
  const images = [
    { image: "a", keywords: "雾，灯 船", match_mode: "and" },
    { image: "b", keywords: "雾、钟" },
    { image: "c", keywords: "雾", region: "bg" },
    { image: "d", keywords: ["灯"], region: "bg" },
    { image: "", keywords: "雾" },
    { image: "e", keywords: " ，" },
  ];
  expect(matchCgImages(images, "雾里有灯")).toEqual({ chat: ["b"], bg: "d" });
  expect(matchCgImages(images, "船在雾里，灯亮着").chat).toEqual(["a", "b"]);
});
