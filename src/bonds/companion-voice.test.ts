// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { openMicrophone } from "./companion-voice";

afterEach(() => vi.unstubAllGlobals());

test("whoever ends it before the microphone is allowed needn't answer, isn't heard when they do, and is asked once", async () => {
  const track = { stop: vi.fn() };
  const stream = { getTracks: () => [track] };
  let allow = (_stream: unknown) => {};
  const getUserMedia = vi.fn(() => new Promise(done => (allow = done)));
  vi.stubGlobal("navigator", { mediaDevices: { getUserMedia } });
  async function openAndEnd(): Promise<void> {
    const end = new AbortController();
    const opening = openMicrophone(end.signal);
    end.abort();
    await expect(opening).rejects.toBe(end.signal.reason);
  }
  await openAndEnd();
  const opening = openMicrophone(new AbortController().signal);
  expect(getUserMedia).toHaveBeenCalledTimes(1);
  allow(stream);
  expect(await opening).toBe(stream);
  expect(track.stop).not.toHaveBeenCalled();
  await openAndEnd();
  allow(stream);
  await vi.waitFor(() => expect(track.stop).toHaveBeenCalled());
});
