import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Channels } from "./channels";
import { isInSight, middleOfScreen } from "./placement";
import type { Bounds } from "./protocol";
import type { AppWindow, MessageBox, Schemes, WindowOptions } from "./types";
import type { OpenWindow } from "./window";

const ORIGIN = "message-box://box";
const ANSWER = "message-box:answer";
const WIDTH = 480;
const LARGEST_HEIGHT = 640;

interface MessageBoxParts {
  schemes: Schemes;
  channels: Channels;
  open(options: WindowOptions): Promise<OpenWindow>;
  windows: ReadonlySet<OpenWindow>;
  appName: string;
  icon?: string;
  fontFolder?: string;
}

const fileTypes: Record<string, string> = { css: "text/css", ttf: "font/ttf", woff2: "font/woff2" };

/** Message boxes are windows with a page of their own: the same on every system. */
export function createMessageBoxes({ schemes, channels, open, windows, appName, icon, fontFolder }: MessageBoxParts) {
  const pages = new Map<string, string>();
  const answers = new Map<AppWindow, (index: number) => void>();

  schemes.handle(ORIGIN, async ({ url }) => {
    if (url.pathname === "/icon.png" && icon)
      return { headers: { "Content-Type": "image/png" }, body: await readFile(icon) };
    const [, font, ending = ""] = /^\/fonts\/([\w-]+\.(css|ttf|woff2))$/.exec(url.pathname) ?? [];
    if (fontFolder && font)
      return { headers: { "Content-Type": fileTypes[ending] ?? "" }, body: await readFile(join(fontFolder, font)) };
    const page = pages.get(url.pathname);
    return page === undefined
      ? { status: 404 }
      : { headers: { "Content-Type": "text/html; charset=utf-8" }, body: page };
  });
  channels.handle(ANSWER, ({ window }, index) => answers.get(window)?.(Number(index)));

  async function ask(box: MessageBox): Promise<number> {
    const path = `/${randomUUID()}`;
    pages.set(path, pageOf(box, box.title ?? appName));
    const [first] = windows;
    const owner = [...windows].find(window => window === box.over) ?? first;
    try {
      const window = await open({
        home: ORIGIN,
        width: WIDTH,
        height: 240,
        // Else it would lie behind one that is. It costs a program's start, so only then.
        onTop: [...windows].some(window => window.isOnTop),
        title: box.title ?? appName,
        bridge: { bridge: "messageBox", requests: { answer: ANSWER }, events: {} },
      });
      const answer = new Promise<number>(resolve => {
        answers.set(window, resolve);
        window.once("closed", () => resolve(box.cancel));
        if (box.signal?.aborted) resolve(box.cancel);
        box.signal?.addEventListener("abort", () => resolve(box.cancel), { once: true });
      });
      await window
        .load(ORIGIN + path)
        .then(() => showFitting(window, owner))
        .catch(problem => {
          // The user may close the box while it is still appearing.
          if (!window.isClosed) throw problem;
        });
      const index = await answer;
      answers.delete(window);
      await window.destroy();
      return index in box.buttons ? index : box.cancel;
    } finally {
      pages.delete(path);
    }
  }

  return {
    ask,
    /** Under a window to which somebody turns, a question would never be answered, and who asks it wait for ever. */
    stayBefore(window: AppWindow): void {
      if (answers.has(window)) return;
      for (const box of windows) if (answers.has(box)) box.page.send("Page.bringToFront").catch(() => {}); // it has closed
    },
  };
}

/**
 * As large as its text and what the system puts around it, be it a frame or a shadow; over the middle of its owner, or of
 * the screen where that isn't in sight.
 */
async function showFitting(window: OpenWindow, owner?: OpenWindow): Promise<void> {
  const measures = `document.fonts.ready.then(() => [
    outerWidth - innerWidth, outerHeight - innerHeight, document.querySelector("main").offsetHeight
  ])`;
  const [besides = 0, above = 0, text = 0] = (await window.page.evaluate(measures)) as number[];
  const size = { width: WIDTH + besides, height: Math.min(text + above, LARGEST_HEIGHT) };
  const around = await owner?.placement.read().catch(() => undefined); // it has closed
  const place = around && around.windowState !== "minimized" ? middleOf(around, size) : undefined;
  const isSeen = place && (await isInSight(window.page, place));
  await window.show(isSeen ? place : await middleOfScreen(window.page, size));
}

function middleOf(
  { left = 0, top = 0, width = 0, height = 0 }: Bounds,
  size: { width: number; height: number },
): Bounds {
  return {
    ...size,
    left: Math.round(left + (width - size.width) / 2),
    top: Math.round(top + (height - size.height) / 3),
  };
}

function pageOf({ message, detail = "", buttons, cancel }: MessageBox, title: string): string {
  const list = buttons.map(
    (label, index) => `<button value="${index}"${index === cancel ? " autofocus" : ""}>${asText(label)}</button>`,
  );
  return `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<title>${asText(title)}</title>
<link rel="icon" href="/icon.png">
<link rel="stylesheet" href="/fonts/fonts.css">
<style>
  :root { color-scheme: dark }
  /* A bar at the bottom would call for one at the side, and that one for the first. */
  body { display: grid; align-content: center; min-height: 100vh; margin: 0; overflow-x: hidden; background: #15191c; color: #ece5d6;
    font: 15px/1.7 "UI Tool Marks", "Noto Sans SC Variable", "Noto Sans SC", "Noto Sans CJK SC", "PingFang SC", "Microsoft YaHei", system-ui, sans-serif }
  main { box-sizing: border-box; width: ${WIDTH}px; max-width: 100vw; padding: 24px 28px }
  h1 { margin: 0; font: 600 18px/1.6 "UI Book Marks", "Noto Serif SC Variable", "Noto Serif SC", "Songti SC", "SimSun", serif;
    white-space: pre-wrap; overflow-wrap: anywhere }
  p { margin: 8px 0 0; color: #ece5d6b8; white-space: pre-wrap; overflow-wrap: anywhere }
  footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 10px; margin-top: 24px }
  button { min-width: 88px; padding: 7px 18px; border: 1px solid #ece5d63d; border-radius: 3px;
    background: none; color: inherit; font: inherit; cursor: pointer }
  button:hover { border-color: #ece5d6 }
  button:focus-visible { outline: 2px solid #97c5c7; outline-offset: 2px }
</style>
<main role="alertdialog" aria-labelledby="question" aria-describedby="detail">
  <h1 id="question">${asText(message)}</h1>
  ${detail && `<p id="detail">${asText(detail)}</p>`}
  <footer>${list.join("")}</footer>
</main>
<script>
  const { answer } = messageBox;
  addEventListener("click", event => event.target.value && answer(event.target.value));
  addEventListener("keydown", event => event.key === "Escape" && answer(${cancel}));
</script>`;
}

const asText = (text: string) => text.replace(/[&<>"]/g, sign => `&#${sign.charCodeAt(0)};`);
