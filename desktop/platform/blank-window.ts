import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import type { Browser } from "./launch-browser";

const OPENING_TIME_MS = 10_000;

export interface BlankWindow {
  targetId: string;
  /** The title until a page is loaded; no other window has it. */
  title: string;
  /** Calls a function of chrome.tabs for this window; does nothing where extensions are forbidden. */
  callTabs(name: "setZoom" | "update", argument: unknown): Promise<void>;
}

/** A minimised, blank window without tabs and address bar. */
export async function openBlankWindow({ devtools, extension, command, flags }: Browser): Promise<BlankWindow> {
  const title = randomUUID();
  const worker = await extension;
  const found = devtools.findTarget(({ type, url }) => type === "page" && url.endsWith(title), OPENING_TIME_MS);
  if (!worker) {
    const page = `data:text/html,<body bgcolor=%2315191c>#${title}`;
    spawn(command, [...flags, `--app=${page}`], { stdio: "ignore" });
    return { targetId: await found, title, callTabs: async () => {} };
  }
  const shape = JSON.stringify({ type: "popup", state: "minimized", url: `about:blank#${title}` });
  const tab = worker.evaluate(`chrome.windows.create(${shape}).then(window => window.tabs[0].id)`);
  const [targetId, tabId] = await Promise.all([found, tab]);
  return {
    targetId,
    title,
    async callTabs(name, argument) {
      await worker.evaluate(`chrome.tabs.${name}(${tabId}, ${JSON.stringify(argument)}).then(() => 0)`);
    },
  };
}
