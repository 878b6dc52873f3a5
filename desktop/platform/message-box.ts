import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import type { Channels } from "./channels";
import type { AppWindow, MessageBox, Schemes, WindowOptions } from "./types";
import type { OpenWindow } from "./window";

const ORIGIN = "message-box://box";
const ANSWER = "message-box:answer";
const WIDTH = 480;
const LARGEST_HEIGHT = 640;

export interface MessageBoxParts {
  schemes: Schemes;
  channels: Channels;
  open(options: WindowOptions): Promise<OpenWindow>;
  appName: string;
  icon?: string;
}

/** Message boxes are windows with a page of their own: the same on every system. */
export function createMessageBoxes({ schemes, channels, open, appName, icon }: MessageBoxParts) {
  const pages = new Map<string, string>();
  const answers = new Map<AppWindow, (index: number) => void>();

  schemes.handle(ORIGIN, async ({ url }) => {
    if (url.pathname === "/icon.png" && icon)
      return { headers: { "Content-Type": "image/png" }, body: await readFile(icon) };
    const page = pages.get(url.pathname);
    return page === undefined
      ? { status: 404 }
      : { headers: { "Content-Type": "text/html; charset=utf-8" }, body: page };
  });
  channels.handle(ANSWER, ({ window }, index) => answers.get(window)?.(Number(index)));

  return async function ask(box: MessageBox): Promise<number> {
    const path = `/${randomUUID()}`;
    pages.set(path, pageOf(box, box.title ?? appName));
    try {
      const window = await open({
        width: WIDTH,
        height: 240,
        title: box.title ?? appName,
        bridge: { bridge: "messageBox", requests: { answer: ANSWER }, events: {} },
      });
      const answer = new Promise<number>(resolve => {
        answers.set(window, resolve);
        window.once("closed", () => resolve(box.cancel));
      });
      await window.load(ORIGIN + path);
      await window.show(await fittingSize(window));
      const index = await answer;
      answers.delete(window);
      await window.destroy();
      return index in box.buttons ? index : box.cancel;
    } finally {
      pages.delete(path);
    }
  };
}

/** The window's frame belongs to its height; how high it is differs between systems. */
async function fittingSize(window: OpenWindow): Promise<{ width: number; height: number }> {
  const height = await window.page.evaluate("document.body.scrollHeight + outerHeight - innerHeight");
  return { width: WIDTH, height: Math.min(Number(height), LARGEST_HEIGHT) };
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
<style>
  :root { color-scheme: dark }
  body { margin: 0; background: #15191c; color: #ece5d6;
    font: 15px/1.7 "Noto Sans SC", "Noto Sans CJK SC", "PingFang SC", "Microsoft YaHei", system-ui, sans-serif }
  main { padding: 24px 28px 4px }
  h1 { margin: 0; font-size: 17px; font-weight: 600; white-space: pre-wrap; overflow-wrap: anywhere }
  p { margin: 8px 0 0; color: #ece5d6b8; white-space: pre-wrap; overflow-wrap: anywhere }
  footer { position: sticky; bottom: 0; display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 10px;
    padding: 20px 28px 24px; background: #15191c }
  button { min-width: 88px; padding: 7px 18px; border: 1px solid #ece5d63d; border-radius: 8px;
    background: none; color: inherit; font: inherit; cursor: pointer }
  button:hover { border-color: #e3b873 }
  button:focus-visible { outline: 2px solid #e3b873; outline-offset: 2px }
</style>
<main><h1>${asText(message)}</h1>${detail && `<p>${asText(detail)}</p>`}</main>
<footer>${list.join("")}</footer>
<script>
  const { answer } = messageBox;
  addEventListener("click", event => event.target.value && answer(event.target.value));
  addEventListener("keydown", event => event.key === "Escape" && answer(${cancel}));
</script>`;
}

const asText = (text: string) => text.replace(/[&<>"]/g, sign => `&#${sign.charCodeAt(0)};`);
