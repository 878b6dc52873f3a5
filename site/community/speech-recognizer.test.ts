import { afterEach, expect, test, vi } from "vitest";
import { createSpeechRecognizer } from "./speech-recognizer";

afterEach(() => vi.unstubAllGlobals());

test("tells what is new, what is sure and what isn't apart", () => {
  expect(createSpeechRecognizer({ onFinal: () => {} })).toBeUndefined();
  const made: Record<string, unknown>[] = [];
  vi.stubGlobal(
    "webkitSpeechRecognition",
    class {
      constructor() {
        made.push(this as never);
      }
    },
  );
  const heard: string[] = [];
  createSpeechRecognizer({
    onFinal: text => heard.push(`final ${text}`),
    onInterim: text => heard.push(`interim ${text}`),
    onEnd: () => heard.push("end"),
  });
  const [recognition] = made as [{ lang: string; onresult(event: object): void; onend(): void }];
  const results = [
    [true, "早就说过"],
    [true, "今晚"],
    [true, "有船"],
    [false, "吗"],
  ].map(([isFinal, transcript]) => ({ isFinal, 0: { transcript } }));
  recognition.onresult({ resultIndex: 1, results });
  recognition.onresult({ resultIndex: 3, results });
  recognition.onend();
  expect([recognition.lang, ...heard]).toEqual(["zh-CN", "final 今晚有船", "interim 吗", "interim 吗", "end"]);
});
