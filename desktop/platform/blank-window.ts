import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { type Browser, blankPage } from "./launch-browser";
import type { TargetInfo } from "./protocol";
import type { SchemeListener } from "./schemes";
import type { WindowOptions } from "./types";

const OPENING_TIME_MS = 60_000;

interface BlankWindow {
  targetId: string;
  /** Part of its title until a page has loaded, unlike any other's. */
  title: string;
  /** Settles when the window can be led to a page. */
  isSettled?: Promise<unknown>;
}

/** A blank window without tabs and address bar: the one that the browser has opened by itself, or a new one. */
export async function openBlankWindow(
  browser: Browser,
  schemes: Pick<SchemeListener, "blankPage">,
  { width, height, onTop, ...options }: WindowOptions,
): Promise<BlankWindow> {
  const { devtools, command, flags, firstWindow } = browser;
  const name = firstWindow || randomUUID();
  const find = (isReady = (_info: TargetInfo) => true) =>
    devtools.findTarget(info => info.type === "page" && info.url.endsWith(name) && isReady(info), OPENING_TIME_MS);
  if (firstWindow) {
    browser.firstWindow = "";
    // Left before it has loaded, and with that got a title, the blank page would replace the one that comes.
    const isSettled = find(({ title }) => title !== "");
    isSettled.catch(() => {}); // whoever waits for it learns of it
    return { targetId: await find(), title: name, isSettled };
  }
  const worker = await browser.extensionInTime();
  if (!worker) {
    // One that has ended would start anew, out of our reach, and hold the folder.
    await devtools.send("Browser.getVersion");
    spawn(command, [...flags, `--app=${blankPage(name)}`], { stdio: "ignore" });
    return { targetId: await find(), title: name };
  }
  // The window manager finds a window by its title alone.
  const title = onTop ? name : (options.title ?? "");
  const shape = JSON.stringify({ type: "popup", width, height, url: schemes.blankPage(options, name, title) });
  // Before the first one is in front the browser knows none that was. Over one that was pushed aside it opens none: there
  // it has to choose the place itself.
  const create = `chrome.windows.getLastFocused().catch(() => null).then(last => chrome.windows.create({
    ...${shape},
    ...(last && {
      left: Math.round(last.left + (last.width - ${width}) / 2),
      top: Math.round(last.top + (last.height - ${height}) / 2),
    }),
  })).catch(() => chrome.windows.create(${shape})).then(() => 0)`;
  const isSettled = find(({ title }) => title !== "");
  isSettled.catch(() => {});
  const [targetId] = await Promise.all([find(), worker.evaluate(create)]);
  return { targetId, title: name, isSettled };
}
