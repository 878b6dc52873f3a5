import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import type { Browser } from "./launch-browser";

const OPENING_TIME_MS = 10_000;

export interface BlankWindow {
  targetId: string;
  /** The title until a page is loaded; no other window has it. */
  title: string;
  /** Both do nothing where extensions are forbidden. */
  setZoom(factor: number): Promise<void>;
  setMuted(muted: boolean): Promise<void>;
}

/** A minimised, blank window without tabs and address bar. */
export async function openBlankWindow({ devtools, extension, command, flags }: Browser): Promise<BlankWindow> {
  const title = randomUUID();
  const worker = await extension;
  const found = devtools.findTarget(({ type, url }) => type === "page" && url.endsWith(title), OPENING_TIME_MS);
  if (!worker) {
    const page = `data:text/html,<body bgcolor=%2315191c>#${title}`;
    spawn(command, [...flags, `--app=${page}`], { stdio: "ignore" });
    const nothing = async () => {};
    return { targetId: await found, title, setZoom: nothing, setMuted: nothing };
  }
  const shape = JSON.stringify({ type: "popup", state: "minimized", url: `about:blank#${title}` });
  const tab = worker.evaluate(`chrome.windows.create(${shape}).then(window => window.tabs[0].id)`);
  const [targetId, tabId] = await Promise.all([found, tab]);
  return {
    targetId,
    title,
    async setZoom(factor) {
      // It lasts from one start to the next, and the browser announces even a call that changes nothing.
      const isNew = await worker.evaluate(
        `chrome.tabs.getZoom(${tabId}).then(zoom => Math.abs(zoom - ${factor}) > 0.01)`,
      );
      if (isNew) await worker.evaluate(`chrome.tabs.setZoom(${tabId}, ${factor})`);
    },
    async setMuted(muted) {
      await worker.evaluate(`chrome.tabs.update(${tabId}, { muted: ${muted} }).then(() => 0)`);
    },
  };
}
