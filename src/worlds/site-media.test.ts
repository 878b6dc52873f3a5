// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Asset, Book } from "../../contract/library";
import { element } from "../../kit/markup";
import { smallBook } from "../../story/fixtures";
import { playMotionCover, sceneArtwork } from "./site-media";

const asset = (id: string, type: string, data: string): Asset => ({ id, name: id, type, data });
const assets = [
  asset("wide", "image/webp", "assets/wide.webp"),
  asset("narrow", "image/webp", "assets/narrow.webp"),
  asset("same", "image/webp", "assets/wide.webp"),
  asset("web", "image/png", "https://example.com/a.png"),
  asset("film", "video/mp4", "assets/film.mp4"),
];

const scenes: [scene: Partial<Book>, picture: string | null, narrow: string | null][] = [
  [{ sceneArt: "wide", sceneArtMobile: "narrow" }, "assets/wide.webp", "assets/narrow.webp"],
  [{ sceneArt: "wide", sceneArtMobile: "same" }, "assets/wide.webp", null],
  [{ sceneArtMobile: "narrow" }, "assets/narrow.webp", null],
  [{ sceneArt: "film" }, null, null],
  [{ sceneArt: "web" }, null, null],
  [{}, null, null],
];
test.each(scenes)("scene art of %j", (scene, picture, narrow) => {
  const markup = sceneArtwork(smallBook({ assets, ...scene }));
  const art = markup.toString() ? element(markup) : null;
  expect(art?.querySelector("img")?.getAttribute("src") ?? null).toBe(picture);
  expect(art?.querySelector("source")?.getAttribute("srcset") ?? null).toBe(narrow);
});

test("a motion cover is released when its dialog closes, and says when it can't be played", () => {
  expect(() => playMotionCover(smallBook({ assets, motionCover: "wide" }))).toThrow("此作品没有动态封面。");
  HTMLMediaElement.prototype.play = () => Promise.reject(new Error("not allowed"));
  playMotionCover(smallBook({ assets, motionCover: "film" }));
  const video = document.querySelector("video") as HTMLVideoElement;
  expect(video.getAttribute("src")).toBe("assets/film.mp4");
  document.querySelector("dialog")?.close();
  expect(video.hasAttribute("src")).toBe(false);
  playMotionCover(smallBook({ assets, motionCover: "film" }));
  document.querySelector("video")?.dispatchEvent(new Event("error"));
  expect(document.querySelector(".dlg-body")?.textContent).toBe("动态封面无法播放。");
});
