// @vitest-environment happy-dom
import { MemoryRouter, useLocation } from "react-router";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Scene } from "../../contract/works";
import { createScreen } from "../controls/rendering";
import { LanguageProvider } from "../languages/use-language";
import { WorkContent } from "./work-content";

const chapters = ["河心", "船舷", "绳子"].map(title => ({
  title,
  text: `　　${title}的事。\n\n  风很大，\n  船停着。`,
}));
const novel = { id: "n", kind: "novel" as const, language: "zh-Hans", content: { chapters } };

const Address = () => useLocation().search;

// A page that leaves notes where it was.
beforeEach(() => localStorage.clear());
afterEach(() => {
  vi.useRealTimers();
});

async function open(work: Parameters<typeof WorkContent>[0]["work"], path = "/stories/n", reading = true) {
  const screen = createScreen();
  await screen.draw(
    <MemoryRouter initialEntries={[path]}>
      <LanguageProvider>
        <WorkContent work={work} reading={reading} />
      </LanguageProvider>
      <Address />
    </MemoryRouter>,
  );
  return screen;
}
const heading = () => document.querySelector("article h2");

afterEach(() => document.body.replaceChildren());

test("a turned chapter begins at its heading, stands in the address, and is there the next day", async () => {
  const screen = await open(novel, "/stories/n?from=shelf");
  const scrolled = vi.spyOn(Element.prototype, "scrollIntoView");
  await screen.press("下一章");
  expect(heading()?.textContent).toBe("船舷");
  expect(document.activeElement).toBe(heading());
  expect(scrolled.mock.contexts).toEqual([heading()]);
  expect(screen.text()).toContain("?from=shelf&chapter=2");
  expect([...document.querySelectorAll("article p")].map(({ textContent }) => textContent)).toEqual([
    "船舷的事。",
    "风很大，\n船停着。",
  ]);
  document.body.replaceChildren();
  await open(novel);
  expect(heading()?.textContent).toBe("船舷");
});

test("the arrows turn pages, but not while somebody writes", async () => {
  const screen = await open(novel);
  const press = (key: string, target: EventTarget = document.body) =>
    screen.after(() => target.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true })));
  await press("ArrowRight");
  await press("ArrowRight");
  await press("ArrowRight");
  expect(heading()?.textContent).toBe("绳子");
  await press("ArrowLeft", document.body.appendChild(document.createElement("input")));
  expect(heading()?.textContent).toBe("绳子");
});

test("a preview leaves neither address nor memory behind", async () => {
  const screen = await open(novel, "/workshop", false);
  await screen.press("下一章");
  expect(heading()?.textContent).toBe("船舷");
  expect(screen.text()).not.toContain("chapter=");
  expect(localStorage.getItem("ltxy-reading-v1:n")).toBeNull();
});

const scene = (caption: string, duration: number): Scene => ({
  caption,
  duration,
  image_url: "/a.webp",
  audio_url: "",
  video_url: "",
  camera: "still",
});

test("a show pauses where it is, ends with its last scene, and then begins with the first", async () => {
  vi.useFakeTimers();
  const scenes = [scene("修灯的人来了。", 1), scene("一盏。", 0)];
  const screen = await open({ id: "m", kind: "motion_comic", content: { scenes } });
  const wait = (ms: number) => screen.after(() => vi.advanceTimersByTimeAsync(ms));
  await screen.press("播放");
  // The shortest scene takes two seconds.
  await wait(1200);
  await screen.press("暂停");
  await wait(5000);
  expect(screen.text()).toContain("修灯的人来了。");
  await screen.press("播放");
  await wait(1000);
  expect(screen.text()).toContain("一盏。");
  await wait(4000);
  expect(screen.text()).toContain("暂停");
  await wait(1200);
  expect(screen.text()).toContain("播放");
  await screen.press("播放");
  expect(screen.text()).toContain("修灯的人来了。");
});
