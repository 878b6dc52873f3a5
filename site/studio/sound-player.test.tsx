// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createScreen } from "../controls/rendering";
import { SoundPlayer } from "./sound-player";

test("a sound that is paused before it has begun can still be played, and one that is broken can't", async () => {
  vi.spyOn(HTMLMediaElement.prototype, "play").mockRejectedValue(new DOMException("", "AbortError"));
  const screen = createScreen();
  await screen.draw(<SoundPlayer address="/tide.mp3" />);
  await screen.press("");
  expect(screen.text()).toBe("0:00 / 0:00");
  await screen.after(() => document.querySelector("audio")?.dispatchEvent(new Event("error")));
  expect(screen.text()).toBe("这段音频无法播放，请重新上传。");
});
