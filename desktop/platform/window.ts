import { randomUUID } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { setTimeout as pause } from "node:timers/promises";
import { openBlankWindow } from "./blank-window";
import type { Channels, PageLink } from "./channels";
import type { Session } from "./devtools";
import type { Browser } from "./launch-browser";
import messageScript from "./message-format.js?raw";
import { createMicrophone } from "./microphone";
import { createNavigation } from "./navigation";
import { keepOnTop } from "./on-top";
import pageScript from "./page.js?raw";
import { PARCEL_PATH } from "./parcels";
import { createPlacement, middleOfScreen, type Placement } from "./placement";
import type { Bounds } from "./protocol";
import type { SchemeListener } from "./schemes";
import type { AppWindow, WindowEvents, WindowOptions } from "./types";

/** It is counted in steps, so that a host that stands still for a while doesn't use it up before it hears the answer. */
const HANGING_TIME_MS = 3000;
const HANGING_STEPS = 6;
const CRASH_PAUSE_MS = 20_000;
/** What a page still stores while it goes would be lost with a crash, and a busy machine takes its time for it. */
const CLOSING_TIME_MS = 8000;
const BACKGROUND = { r: 21, g: 25, b: 28, a: 1 };

interface WindowParts {
  browser: Browser;
  schemes: SchemeListener;
  channels: Channels;
}

/** A window as the rest of this layer knows it. */
export interface OpenWindow extends AppWindow {
  page: Session;
  isOnTop: boolean;
  placement: Placement;
  /** The window's place in the middle of the screen. */
  centre: Promise<Bounds>;
  isMainFrame(frameId: string): boolean;
  takeDownload: WindowOptions["takeDownload"];
  /**
   * The first time at this place, in the middle of the screen when absent. It never gets smaller than a place that was
   * given, not even by a desktop that still sees the size from before (Wayland).
   */
  show(place?: Bounds): Promise<void>;
  setMuted(muted: boolean): Promise<void>;
}

export async function openWindow(parts: WindowParts, options: WindowOptions): Promise<OpenWindow> {
  const { schemes, channels } = parts;
  const { devtools, extension, extensionInTime } = parts.browser;
  const { targetId, title, isSettled } = await openBlankWindow(parts.browser, schemes, options);
  if (options.onTop) await keepOnTop(title);
  const [{ windowId }, page] = await Promise.all([
    devtools.send("Browser.getWindowForTarget", { targetId }),
    devtools.attach(targetId),
  ]);

  const events = new EventEmitter();
  const emit = <Name extends keyof WindowEvents>(event: Name, ...args: WindowEvents[Name]) =>
    void events.emit(event, ...args);
  const closed = new AbortController();
  const navigation = createNavigation({ page, targetId, schemes, options, emit });
  const placement = createPlacement(devtools, windowId);
  const microphone = createMicrophone(devtools, options.allowMicrophone);
  let isClosing = false;
  /** The host or the user has agreed to another document. */
  let isLeaving = false;
  let wasShown = false;
  let least: Bounds = { width: options.minWidth, height: options.minHeight };
  /** Asked now, because a page that is being drawn takes its time to answer. */
  const centre = Promise.resolve(isSettled)
    .then(() => middleOfScreen(page, options))
    .catch(() => middleOfScreen(page, options)); // the blank page was left before it answered
  centre.catch(() => {}); // the window has closed
  let isMuted = false;
  let lastChange = Promise.resolve();
  let lastCrash = 0;
  /** Further attempts to leave, while the user still thinks about the first one, are the same question. */
  let leavingQuestion: Promise<boolean> | undefined;

  const closePage = () => void page.send("Page.close").catch(() => {});

  /** The browser gives windows the same numbers on both of its sides. */
  async function changeTab(change: string): Promise<void> {
    const tab = `chrome.tabs.query({ windowId: ${windowId} }).then(([{ id }]) => ${change}).then(() => 0)`;
    const changed = extension().then(worker => worker?.evaluate(tab));
    changed.catch(() => {}); // perhaps nobody waits for it any more
    // On a busy machine the extension comes late.
    if (await extensionInTime()) await changed;
  }

  /** Each looks at what the one before it has made of the tab, or what was asked for last might not hold. */
  function inTurn(change: () => Promise<void>): Promise<void> {
    const changed = lastChange.then(change);
    lastChange = changed.catch(() => {});
    return changed;
  }

  async function mayLeave(): Promise<boolean> {
    if (!options.askBeforeLeaving) return true;
    leavingQuestion ??= options.askBeforeLeaving().finally(() => {
      leavingQuestion = undefined;
    });
    return leavingQuestion;
  }

  async function leaveFor(go: () => Promise<unknown>): Promise<void> {
    isLeaving = true;
    await go().finally(() => {
      isLeaving = false;
    });
  }

  const window: OpenWindow = {
    id: windowId,
    get url() {
      return navigation.url();
    },
    get isClosed() {
      return closed.signal.aborted;
    },
    page,
    isOnTop: !!options.onTop,
    placement,
    centre,
    isMainFrame: navigation.isMainFrame,
    takeDownload: options.takeDownload,
    on: (event, listener) => void events.on(event, listener),
    once: (event, listener) => void events.once(event, listener),
    tell: (channel, payload) => channels.tell(link, channel, payload),
    load: url => leaveFor(() => navigation.load(url)),
    async show(place) {
      if ((await placement.read()).windowState === "minimized") await placement.set({ windowState: "normal" });
      if (place) least = place;
      if (!wasShown) await placement.settle(place ?? (await centre));
      wasShown = true;
      await page.send("Page.bringToFront");
    },
    focus: () => window.show(),
    async minimize() {
      // The browser refuses it for a window in full screen, which some systems leave only after a moment.
      await window.setFullscreen(false);
      for (let tries = 0; tries < 20 && (await window.isFullscreen()); tries++) await pause(25);
      await placement.set({ windowState: "minimized" });
    },
    maximize: () => placement.set({ windowState: "maximized" }),
    isMaximized: async () => (await placement.read()).windowState === "maximized",
    normalSize: placement.normalSize,
    hasUnsavedWork: async () => !window.isClosed && (await objectsToLeaving(page)) && !isClosing,
    async close() {
      if ((await window.hasUnsavedWork()) && !(await mayLeave())) return false;
      await window.destroy();
      return true;
    },
    async destroy() {
      if (window.isClosed) return;
      isClosing = true;
      closePage();
      // A page that hangs doesn't close; one that has crashed does.
      const timer = setTimeout(() => void page.send("Page.crash").catch(() => {}), CLOSING_TIME_MS);
      await once(closed.signal, "abort");
      clearTimeout(timer);
    },
    async setFullscreen(on) {
      // "normal" would also undo a maximised window.
      if (on !== (await window.isFullscreen())) await placement.set({ windowState: on ? "fullscreen" : "normal" });
    },
    isFullscreen: async () => (await placement.read()).windowState === "fullscreen",
    setZoom: factor =>
      inTurn(async () => {
        const { cssVisualViewport } = await page.send("Page.getLayoutMetrics");
        // The browser keeps a page's zoom from one start to the next, and announces even a call that changes nothing.
        if (Math.abs((cssVisualViewport.zoom ?? 1) - factor) > 0.01)
          await changeTab(`chrome.tabs.setZoom(id, ${factor})`);
      }),
    setMuted: muted =>
      inTurn(async () => {
        if (muted !== isMuted) await changeTab(`chrome.tabs.update(id, { muted: ${muted} })`);
        isMuted = muted;
      }),
  };

  const link: PageLink = {
    window,
    page,
    binding: `host${randomUUID().replaceAll("-", "")}`,
    isMainFrame: navigation.isMainFrame,
    reports: {
      "#fullscreen": active => emit("fullscreen", active === true),
      "#fullscreenKey": async key => window.setFullscreen(key === "F11" && !(await window.isFullscreen())),
      "#focused": () => emit("focused"),
      "#resized": () => keepMinimum(page, placement, least),
      "#microphone": kinds => microphone.answer(kinds, new URL(schemes.toPage(window.url, options.partition)).origin),
    },
  };

  async function askAndLeave(url: string): Promise<void> {
    if (!(await mayLeave())) return;
    if (url) await leaveFor(() => page.send("Page.navigate", { url }));
    else await window.destroy();
  }

  page.onEnded(() => {
    closed.abort();
    emit("closed");
  });
  page.on("Inspector.targetCrashed", () => {
    if (isClosing) return closePage();
    const isRepeated = Date.now() - lastCrash < CRASH_PAUSE_MS;
    lastCrash = Date.now();
    emit("crashed", isRepeated);
  });
  page.on("Page.windowOpen", ({ url }) => emit("popup", schemes.toLogical(url)));
  page.on("Page.javascriptDialogOpening", ({ type }) => {
    if (type !== "beforeunload") return;
    // A close and a navigation ask the same question, but only a navigation is announced first.
    const url = navigation.destination();
    const asksHost = !url && !!options.askBeforeClose?.();
    const stays = !isClosing && !isLeaving && (asksHost || !!options.askBeforeLeaving);
    // The browser's own box shows until this answer, which therefore can't wait for the user.
    page.send("Page.handleJavaScriptDialog", { accept: !stays }).catch(() => {});
    if (!stays) return;
    navigation.stay();
    if (asksHost) emit("close");
    else void askAndLeave(url).catch(() => {}); // the window has closed meanwhile
  });
  // A recording ends with its document.
  for (const event of ["navigated", "closed"] as const) window.on(event, () => microphone.takeBack().catch(() => {}));

  await Promise.all([
    isSettled,
    page.send("Page.enable"),
    // Until its page has painted, the window would be white.
    page.send("Emulation.setDefaultBackgroundColorOverride", { color: BACKGROUND }),
    page.send("Runtime.enable"),
    navigation.start(),
    channels.connect(link),
    page.send("Page.addScriptToEvaluateOnNewDocument", { source: scriptFor(link, options) }),
  ]);
  return window;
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
  const modules = [messageScript, pageScript].map(text =>
    text.replace(/^export /gm, "").replace(/^import [^;]+;/gm, ""),
  );
  return `(() => { ${modules.join("\n")}\ninstallPage(${JSON.stringify(setup)}); })()`;
}

/** Asks as the browser does before a page goes, without leaving it. One that can't answer may hold something. */
async function objectsToLeaving(page: Session): Promise<boolean> {
  const answer = page.evaluate(`(() => {
    const question = document.createEvent("BeforeUnloadEvent");
    question.initEvent("beforeunload", false, true);
    dispatchEvent(question);
    return question.defaultPrevented || !!question.returnValue;
  })()`);
  const isCrashed = () => false;
  const hangs = async () => {
    for (let step = 0; step < HANGING_STEPS; step++)
      await pause(HANGING_TIME_MS / HANGING_STEPS, undefined, { ref: false });
    return true;
  };
  return !!(await Promise.race([answer.catch(isCrashed), hangs()]));
}

/** The browser enforces no smallest size, so the window springs back, but never beyond a small or enlarged screen. */
async function keepMinimum(page: Session, placement: Placement, least: Bounds): Promise<void> {
  const { width = 0, height = 0, windowState } = await placement.read();
  const { width: minWidth = 0, height: minHeight = 0 } = least;
  if (windowState !== "normal" || (width >= minWidth && height >= minHeight)) return;
  const fitting = await middleOfScreen(page, { width: minWidth, height: minHeight });
  const { width: leastWidth = 0, height: leastHeight = 0 } = fitting;
  if (width >= leastWidth && height >= leastHeight) return;
  await placement.set({ width: Math.max(width, leastWidth), height: Math.max(height, leastHeight) });
}
