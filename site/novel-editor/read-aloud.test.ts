import { afterEach, expect, test, vi } from "vitest";
import { createReader, speechPieces } from "./read-aloud";

const texts: [text: string, pieces: string[]][] = [
  ["雾起。灯灭了！\n\n「谁？」他问……", ["雾起。", "灯灭了！", "「谁？", "」他问……"]],
  ["。a.", ["。", "a."]],
  ["他高 1.8 米。", ["他高 1.8 米。"]],
  ["\n\n", []],
  ["वह आया। चला गया।", ["वह आया।", " चला गया।"]],
  [`${"The fog hides ".repeat(13)}us.`, [`${"The fog hides ".repeat(12)}The fog `, "hides us."]],
];
test.each(texts)("%j is read as %j", (text, pieces) => expect(speechPieces(text)).toEqual(pieces));

test("a long sentence is read in parts", () =>
  expect(speechPieces("雾".repeat(400)).map(piece => piece.length)).toEqual([180, 180, 40]));

afterEach(() => vi.unstubAllGlobals());

/** A voice that ends or fails when told to. */
function voice() {
  class Utterance extends EventTarget {
    lang = "";
    constructor(readonly text: string) {
      super();
    }
    end = () => this.dispatchEvent(new Event("end"));
    fail = (error: string) => this.dispatchEvent(Object.assign(new Event("error"), { error }));
  }
  const said: Utterance[] = [];
  vi.stubGlobal("document", { documentElement: { lang: "", matches: () => false } });
  vi.stubGlobal("speechSynthesis", {
    getVoices: () => [],
    speak: (one: Utterance) => said.push(one),
    // As WebKit does on Linux, even if that has ended.
    cancel: () => said.at(-1)?.end(),
  });
  vi.stubGlobal("SpeechSynthesisUtterance", Utterance);
  return said;
}

test("sentence follows sentence until the end, and none after a stop or a failure", () => {
  const said = voice();
  const onStop = vi.fn();
  const onFailure = vi.fn();
  const reader = createReader({ onStop, onFailure });
  expect(reader.read("*一*。二。")).toBe(true);
  said.at(-1)?.end();
  expect(said.map(one => one.text)).toEqual(["一。", "二。"]);
  said.at(-1)?.end();
  expect([reader.isReading(), onStop.mock.calls.length]).toEqual([false, 1]);

  for (const text of ["Fog.", "雾", "早安ヾ(≧▽≦*)o", "霧が深い。", "Туман.", "ضباب.", "안개."]) reader.read(text);
  expect(said.splice(2).map(({ lang }) => lang)).toEqual(["en-US", "zh-CN", "zh-CN", "ja", "ru", "ar", "ko"]);
  onStop.mockClear();
  reader.read("三。四。");
  reader.stop();
  said.at(-1)?.fail("interrupted");
  said.at(-1)?.end();
  reader.read("四。");
  said.at(-1)?.fail("canceled"); // everything was muted
  expect([reader.isReading(), onFailure.mock.calls.length]).toEqual([false, 0]);
  reader.read("五。六。");
  said.at(-1)?.fail("synthesis-failed");
  expect(said.slice(2).map(one => one.text)).toEqual(["三。", "四。", "五。"]);
  expect([reader.isReading(), onFailure.mock.calls.length]).toEqual([false, 1]);
});
