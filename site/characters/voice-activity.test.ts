import { afterEach, expect, test, vi } from "vitest";
import { createVoiceActivityDetector } from "./voice-activity";

afterEach(() => vi.unstubAllGlobals());

/** A microphone that hears one loudness, from 0 to 1, in each 100 ms, or nothing while the page stands still. */
function microphone(loudness: (number | null)[]) {
  let at = 0;
  let next: (() => void) | undefined;
  const track = { stop: vi.fn(), addEventListener: () => {} };
  const stream = { getTracks: () => [track] };
  const getUserMedia = vi.fn(async () => stream);
  const analyser = {
    getByteTimeDomainData: (bytes: Uint8Array) => bytes.fill(128 + Math.round((loudness[at] ?? 0) * 128)),
  };
  class Audio {
    resume = async () => {};
    close = async () => {};
    createAnalyser = () => analyser;
    createMediaStreamSource = () => ({ connect: () => {} });
  }
  class Silence {
    onended = () => {};
    connect = () => {};
    start = () => {};
    stop = () => {
      next = this.onended;
    };
  }
  vi.stubGlobal("navigator", { mediaDevices: { getUserMedia } });
  vi.stubGlobal("AudioContext", Audio);
  vi.stubGlobal("ConstantSourceNode", Silence);
  vi.stubGlobal("performance", { now: () => at * 100 });
  return {
    track,
    getUserMedia,
    listen() {
      for (; at < loudness.length; at++) if (loudness[at] !== null) next?.();
    },
  };
}

const loud = (frames: number) => Array<number>(frames).fill(0.1);
const quiet = (frames: number) => Array<number>(frames).fill(0.01);
const still = (frames: number) => Array<null>(frames).fill(null);
const cases: [what: string, heard: (number | null)[], events: string[]][] = [
  ["silence", quiet(40), []],
  [
    "a sentence with a breath in it",
    [...quiet(5), ...loud(10), ...quiet(8), ...loud(5), ...quiet(20)],
    ["start", "3500"],
  ],
  [
    "a sentence on a machine that stands still in the middle",
    [...loud(5), ...still(20), ...quiet(5), ...loud(5), ...quiet(20)],
    ["start", "4700"],
  ],
  ["two sentences", [...loud(5), ...quiet(20), ...loud(5), ...quiet(20)], ["start", "1700", "start", "1700"]],
  ["somebody who hasn't finished", loud(50), ["start"]],
];
for (const [what, heard, expected] of cases)
  test(`hears ${what}`, async () => {
    const { listen, track } = microphone(heard);
    const events: string[] = [];
    const detector = createVoiceActivityDetector({
      silenceMs: 1300,
      onSpeechStart: () => events.push("start"),
      onSpeechEnd: ({ durationMs }) => events.push(String(durationMs)),
    });
    await detector.start();
    listen();
    expect(events).toEqual(expected);
    detector.stop();
    expect(track.stop).toHaveBeenCalled();
  });

test("a microphone that is granted too late is closed again", async () => {
  const { track } = microphone([]);
  const detector = createVoiceActivityDetector({});
  const started = detector.start();
  detector.stop();
  await started;
  expect(track.stop).toHaveBeenCalled();
});
