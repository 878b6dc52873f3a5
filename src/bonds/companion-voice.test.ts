// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { openMicrophone } from "./companion-voice";

afterEach(() => vi.unstubAllGlobals());

test("whoever ends it before the microphone is allowed needn't answer, and isn't heard when they do", async () => {
  const track = { stop: vi.fn() };
  let allow = (_stream: unknown) => {};
  const getUserMedia = () => new Promise(done => (allow = done));
  vi.stubGlobal("navigator", { mediaDevices: { getUserMedia } });
  const end = new AbortController();
  const opening = openMicrophone(end.signal);
  end.abort();
  await expect(opening).rejects.toBe(end.signal.reason);
  allow({ getTracks: () => [track] });
  await vi.waitFor(() => expect(track.stop).toHaveBeenCalled());
});
