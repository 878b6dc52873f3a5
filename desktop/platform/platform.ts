import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { createChannels } from "./channels";
import { windowName } from "./desktop-entry";
import { receiveDownloads } from "./downloads";
import { pickFile } from "./file-picker";
import { type Browser, launchBrowser, WEB_FOLDER } from "./launch-browser";
import { createMessageBoxes } from "./message-box";
import { bringToFront } from "./on-top";
import { createParcels } from "./parcels";
import type { Bounds } from "./protocol";
import { createSchemes } from "./schemes";
import type { FirstWindow, Platform, PlatformOptions, WindowOptions } from "./types";
import { type OpenWindow, openWindow } from "./window";

/** Killed before its end, the browser would lose what pages have stored last. Nobody waits: its windows are gone. */
const CLOSING_TIME_MS = 30_000;

export function createPlatform(options: PlatformOptions): Platform {
  const { dataFolder, appName, icon, fontFolder } = options;
  const parcels = createParcels();
  const schemes = createSchemes(readSecret(dataFolder), parcels);
  const channels = createChannels(schemes, parcels);
  const windows = new Set<OpenWindow>();
  const placeFile = join(dataFolder, WEB_FOLDER, "first-window.json");
  const ended: (() => void)[] = [];
  let started: Promise<Browser> | undefined;
  let opening = 0;
  let isMuted = false;

  async function open(windowOptions: WindowOptions): Promise<OpenWindow> {
    if (!started) throw new Error("浏览器还没有启动。");
    const browser = await started;
    opening++;
    try {
      const isFirst = browser.firstWindow !== "";
      const window = await openWindow({ browser, schemes, channels }, windowOptions);
      if (isFirst) placeFirst(window).catch(() => {}); // it has closed
      windows.add(window);
      window.on("focused", () => boxes.stayBefore(window));
      window.once("closed", () => windows.delete(window));
      if (isMuted) await window.setMuted(true);
      return window;
    } finally {
      opening--;
    }
  }

  /** Centres the first window, which is in sight already. The next start puts it there at once. */
  async function placeFirst({ centre, placement }: OpenWindow): Promise<void> {
    const place = await centre;
    await placement.settle(place);
    writeFileSync(placeFile, JSON.stringify(place));
  }

  async function launch(first?: FirstWindow): Promise<Browser> {
    const browser = await launchBrowser(
      options,
      await schemes.listen(),
      first && { ...first, ...readPlace(placeFile) },
    );
    const { devtools } = browser;
    await receiveDownloads(
      devtools,
      join(dataFolder, WEB_FOLDER, "downloads"),
      frameId => [...windows].find(window => window.isMainFrame(frameId))?.takeDownload,
    );
    devtools.onEnded(() => {
      for (const listener of ended) listener();
    });
    // Opened from a menu of the browser or from the dock.
    devtools.on("Target.targetCreated", ({ targetInfo: { type, url, targetId } }) => {
      if (type !== "page" || opening || browser.firstWindow || url.startsWith("devtools:")) return;
      devtools.send("Target.closeTarget", { targetId }).catch(() => {});
    });
    return browser;
  }

  const boxes = createMessageBoxes({ schemes, channels, open, windows, appName, icon, fontFolder });

  return {
    schemes,
    async start(first) {
      started = launch(first);
      await started;
    },
    async stop() {
      const browser = await started?.catch(() => null);
      if (browser) {
        const { devtools } = browser;
        const timer = setTimeout(devtools.kill, CLOSING_TIME_MS);
        await devtools.send("Browser.close").catch(() => {});
        await devtools.exited;
        clearTimeout(timer);
      }
      schemes.close();
    },
    onEnded: listener => void ended.push(listener),
    handle: channels.handle,
    open,
    windows: () => [...windows],
    async comeForward() {
      const { pid } = (await started)?.devtools ?? {};
      if (pid) await bringToFront(pid);
    },
    async setMuted(muted) {
      isMuted = muted;
      await Promise.all([...windows].map(window => window.setMuted(muted)));
    },
    cacheSize: () => sizeOf(join(dataFolder, WEB_FOLDER, "Default", "Cache")),
    async clearCache() {
      const [window] = windows;
      await window?.page.send("Network.clearBrowserCache");
    },
    async pickFile(extensions) {
      const [window] = windows;
      return window ? pickFile(window.page, extensions) : null;
    },
    ask: boxes.ask,
    windowName: process.env.WAYLAND_DISPLAY && windowName(options),
  };
}

function readPlace(file: string): Bounds {
  try {
    const { left, top, width, height } = JSON.parse(readFileSync(file, "utf8"));
    return [left, top, width, height].every(Number.isInteger) ? { left, top, width, height } : {};
  } catch {
    return {};
  }
}

/** The pages' addresses follow from it: with another secret they would lose what they have stored. */
function readSecret(dataFolder: string): string {
  const path = join(dataFolder, "address-key");
  const stored = existsSync(path) ? readFileSync(path, "utf8") : "";
  if (/^[0-9a-f]{64}$/.test(stored)) return stored;
  const secret = randomBytes(32).toString("hex");
  mkdirSync(dataFolder, { recursive: true });
  writeFileSync(path, secret, { mode: 0o600 });
  return secret;
}

async function sizeOf(folder: string): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const sizes = entries.map(entry => {
    const path = join(folder, entry.name);
    return entry.isDirectory()
      ? sizeOf(path)
      : stat(path).then(
          ({ size }) => size,
          () => 0,
        );
  });
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}
