import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { setTimeout as pause } from "node:timers/promises";
import type { Channels, PageLink } from "./channels";
import type { Session } from "./devtools";
import type { Browser } from "./launch";
import messageScript from "./message.js?raw";
import { keepOnTop } from "./on-top";
import pageScript from "./page.js?raw";
import { PARCEL_PATH } from "./parcels";
import type { Bounds } from "./protocol";
import type { SchemeListener } from "./schemes";
import type { AppWindow, WindowEvents, WindowOptions } from "./types";

const OPENING_TIME_MS = 10_000;
const HANGING_TIME_MS = 3000;

export interface WindowParts {
  browser: Browser;
  schemes: SchemeListener;
  channels: Channels;
}

/** A window as the rest of this layer knows it. */
export interface OpenWindow extends AppWindow {
  page: Session;
  /** The first time with these bounds; with the size that the options name when absent. */
  show(bounds?: Bounds): Promise<void>;
  setMuted(muted: boolean): Promise<void>;
  bounds(): Promise<Bounds>;
  setBounds(bounds: Bounds): Promise<void>;
}

let lastId = 0;

export async function openWindow(
  { browser, schemes, channels }: WindowParts,
  options: WindowOptions,
): Promise<OpenWindow> {
  const { devtools } = browser;
  const extension = await browser.extension;
  const { targetId, tabId, title } = await openBlank(browser, extension);
  if (options.onTop) await keepOnTop(title);
  const { windowId } = await devtools.send("Browser.getWindowForTarget", { targetId });
  const page = await devtools.attach(targetId);

  const events = new EventEmitter();
  const emit = <Name extends keyof WindowEvents>(event: Name, ...args: WindowEvents[Name]) =>
    void events.emit(event, ...args);
  const over = new AbortController();
  const documents = new EventEmitter<{ changed: [] }>();
  /** The document of the main frame. */
  let current = { id: "", url: "", isLoaded: false };
  let mainFrame = targetId;
  /** Logical address that the main frame keeps to, without a fragment. */
  let home = "";
  let isNavigating = false;
  let isLeaving = false;
  let wasShown = false;

  const bounds = async () => (await devtools.send("Browser.getWindowBounds", { windowId })).bounds;
  const setBounds = async (wanted: Bounds) => {
    await devtools.send("Browser.setWindowBounds", { windowId, bounds: wanted });
  };

  const closePage = () => void page.send("Page.close").catch(() => {});

  const window: OpenWindow = {
    id: ++lastId,
    get url() {
      return current.url;
    },
    get isClosed() {
      return over.signal.aborted;
    },
    page,
    on: (event, listener) => void events.on(event, listener),
    once: (event, listener) => void events.once(event, listener),
    tell: (channel, payload) => channels.tell(link, channel, payload),
    async load(url) {
      home = url.replace(/#.*/, "");
      const { errorText, loaderId } = await page.send("Page.navigate", { url: schemes.toPage(url, options.partition) });
      if (!schemes.wasReached()) {
        throw new Error("浏览器的代理由管理策略指定，应用页面无法打开。请换用另一个浏览器，或联系管理员。");
      }
      if (errorText) throw new Error(`页面没有打开（${errorText}）。`);
      while (loaderId && !(current.id === loaderId && current.isLoaded)) {
        await once(documents, "changed", { signal: over.signal });
      }
      await page.send("Page.resetNavigationHistory"); // no way back to the blank page
      await page.evaluate("0", { userGesture: true }); // without a gesture the browser never asks before closing
    },
    async show(first = { width: options.width, height: options.height }) {
      if ((await bounds()).windowState === "minimized") await setBounds({ windowState: "normal" });
      if (!wasShown) await place(window, first);
      wasShown = true;
      await page.send("Page.bringToFront");
    },
    focus: () => window.show(),
    minimize: () => setBounds({ windowState: "minimized" }),
    async destroy() {
      if (over.signal.aborted) return;
      isLeaving = true;
      const closed = once(over.signal, "abort");
      closePage();
      // A page that hangs doesn't close; one that has crashed does.
      const timer = setTimeout(() => void page.send("Page.crash").catch(() => {}), HANGING_TIME_MS);
      await closed;
      clearTimeout(timer);
    },
    setFullscreen: on => setBounds({ windowState: on ? "fullscreen" : "normal" }),
    isFullscreen: async () => (await bounds()).windowState === "fullscreen",
    async setZoom(factor) {
      await extension?.evaluate(`chrome.tabs.setZoom(${tabId}, ${Number(factor)})`);
    },
    async setMuted(muted) {
      await extension?.evaluate(`chrome.tabs.update(${tabId}, { muted: ${muted} }).then(() => 0)`);
    },
    bounds,
    setBounds,
  };

  const link: PageLink = {
    window,
    page,
    binding: `host${randomUUID().replaceAll("-", "")}`,
    isMainFrame: frameId => frameId === mainFrame,
    reports: {
      "#fullscreen": active => emit("fullscreen", active === true),
      "#fullscreenKey": async key => window.setFullscreen(key === "F11" && !(await window.isFullscreen())),
      "#resized": () => keepMinimum(window, options),
      "#microphone": kinds => lendMicrophone(kinds),
    },
  };

  const isAllowed = (pageUrl: string, isMain: boolean): boolean => {
    const url = schemes.toLogical(pageUrl);
    if (!url) return false;
    if (isMain && url === home) return true;
    return options.allowNavigation ? options.allowNavigation(url, isMain) : !isMain;
  };

  /** An empty question gives the permission back. */
  async function lendMicrophone(kinds: unknown): Promise<boolean> {
    const isQuestion = Array.isArray(kinds);
    const isGranted = isQuestion && kinds.join() === "audio" && !!(await options.allowMicrophone?.());
    if (isQuestion && !isGranted) return false;
    await devtools.send("Browser.setPermission", {
      permission: { name: "microphone" },
      setting: isGranted ? "granted" : "prompt",
      origin: new URL(schemes.toPage(window.url, options.partition)).origin,
    });
    return isGranted;
  }

  page.onEnded(() => {
    over.abort();
    emit("closed");
  });
  page.on("Inspector.targetCrashed", () => {
    if (isLeaving) closePage();
    else emit("crashed");
  });
  page.on("Page.windowOpen", ({ url }) => emit("popup", schemes.toLogical(url)));

  page.on("Page.frameRequestedNavigation", ({ frameId }) => {
    if (frameId === mainFrame) isNavigating = true;
  });
  page.on("Page.frameStartedNavigating", ({ frameId }) => {
    if (frameId === mainFrame) isNavigating = true;
  });
  page.on("Page.frameStoppedLoading", ({ frameId }) => {
    if (frameId === mainFrame) isNavigating = false;
  });
  page.on("Fetch.requestPaused", ({ requestId, frameId, request }) => {
    const isMain = frameId === mainFrame;
    if (isAllowed(request.url, isMain)) {
      if (isMain) emit("navigating");
      void page.send("Fetch.continueRequest", { requestId }).catch(() => {});
    } else {
      // An aborted navigation leaves the page as it is.
      if (isMain) isNavigating = false;
      void page.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }).catch(() => {});
    }
  });
  page.on("Page.frameNavigated", ({ frame }) => {
    if (frame.parentId) return;
    mainFrame = frame.id;
    const url = frame.url + (frame.urlFragment ?? "");
    current = { id: frame.loaderId, url: schemes.toLogical(url) ?? "", isLoaded: false };
    documents.emit("changed");
    if (isAllowed(frame.url, true)) emit("navigated");
    else if (home) void window.load(home).catch(() => {}); // a blank page makes no request that could be refused
  });
  page.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
    if (frameId === mainFrame) current.url = schemes.toLogical(url) ?? "";
  });
  page.on("Page.lifecycleEvent", ({ name, loaderId }) => {
    if (name !== "load" || loaderId !== current.id) return;
    current.isLoaded = true;
    documents.emit("changed");
  });
  page.on("Page.javascriptDialogOpening", ({ type }) => {
    if (type !== "beforeunload") return;
    // A close and a navigation ask the same question, but only a navigation is announced first.
    const stays = !isNavigating && !isLeaving && !!options.askBeforeClose?.();
    void page.send("Page.handleJavaScriptDialog", { accept: !stays }).catch(() => {});
    if (stays) emit("close");
  });

  await Promise.all([
    page.send("Page.enable"),
    page.send("Page.setLifecycleEventsEnabled", { enabled: true }),
    page.send("Runtime.enable"),
    channels.connect(link),
    page.send("Page.addScriptToEvaluateOnNewDocument", { source: scriptFor(link, options) }),
    page.send("Fetch.enable", { patterns: [{ urlPattern: "*", resourceType: "Document" }] }),
  ]);
  return window;
}

interface BlankWindow {
  targetId: string;
  /** For the extension. */
  tabId: number;
  /** Until a page is loaded; no other window has it. */
  title: string;
}

/** A minimised, blank window without tabs and address bar. */
async function openBlank({ devtools, command, flags }: Browser, extension: Session | null): Promise<BlankWindow> {
  const mark = randomUUID();
  const found = devtools.findTarget(({ type, url }) => type === "page" && url.endsWith(mark), OPENING_TIME_MS);
  if (!extension) {
    const page = `data:text/html,<body bgcolor=%2315191c>#${mark}`;
    spawn(command, [...flags, `--app=${page}`], { stdio: "ignore" });
    return { targetId: await found, tabId: 0, title: mark };
  }
  const window = `{ type: "popup", state: "minimized", url: "about:blank#${mark}" }`;
  const tabId = extension.evaluate(`chrome.windows.create(${window}).then(made => made.tabs[0].id)`);
  return { targetId: await found, tabId: Number(await tabId), title: mark };
}

function scriptFor({ binding }: PageLink, { title, bridge, fullscreenKeys, askBeforeClose }: WindowOptions): string {
  const setup = {
    binding,
    parcelPath: PARCEL_PATH,
    title: title ?? "",
    bridge: bridge ?? null,
    fullscreenKeys: !!fullscreenKeys,
    asksBeforeClose: !!askBeforeClose,
  };
  const modules = [messageScript, pageScript].map(text => text.replace(/^export /gm, "").replace(/^import .*$/gm, ""));
  return `(() => { ${modules.join("\n")}\ninstallPage(${JSON.stringify(setup)}); })()`;
}

/** Bounds set while the window is still being restored are lost. */
async function place(window: OpenWindow, wanted: Bounds): Promise<void> {
  for (let tries = 0; tries < 20; tries++) {
    await window.setBounds(wanted);
    const { width, height } = await window.bounds();
    if (width === wanted.width && height === wanted.height) return;
    await pause(25);
  }
}

async function keepMinimum(window: OpenWindow, { minWidth = 0, minHeight = 0 }: WindowOptions): Promise<void> {
  const { width = 0, height = 0, windowState } = await window.bounds();
  if (windowState !== "normal" || (width >= minWidth && height >= minHeight)) return;
  await window.setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
}
