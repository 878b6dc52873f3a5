import { channels } from "../contract/channels";
import { type ChannelRegistry, checkedIpc, homeUrl } from "./channels";
import { askForMicrophone } from "./microphone-question";
import type { AppWindow, Platform } from "./platform/types";
import { type BindReaderWindow, createReaderWindows } from "./reader-window";

/** The window that holds the library. Its page comes and goes: it reloads after a restore. */
export interface MainWindow {
  /** Channels that only its own page can call. */
  ipc: ChannelRegistry;
  /** None before it opens, and none once the user has chosen to exit. */
  mainWindow(): AppWindow | null;
  /** Whether its page has started and can be told something. */
  isReady(): boolean;
  /** Whether nobody writes, and nothing is on its way: whatever the windows do goes through its page. */
  isQuiet(): boolean;
  /** Each time a page has started. */
  whenPageStarts(listener: () => void): void;
  /** Each time its page goes, to make place for the next one or for good. */
  whenPageGoes(listener: () => void): void;
  /** How much larger the reader wants everything, as a factor. */
  zoom(): number;
  setZoom(factor: number): Promise<void>;
  /** Each time that changes. */
  whenZoomed(listener: () => void): void;
  /** Asked before the window closes; false keeps it open. */
  beforeClosing(question: () => Promise<boolean>): void;
  /** Lets a window's page control its own full screen. */
  bindReaderWindow: BindReaderWindow;
  /** True once the library is on the screen, false when the window has closed before. */
  opened: Promise<boolean>;
  /** Gives a hidden window without a page. */
  open(): Promise<AppWindow>;
}

export const MAIN_WINDOW = { title: "澜庭汐屿", width: 1440, height: 940 };
/** What is being written is saved more often. */
const QUIET_MS = 60_000;

export function createMainWindow(platform: Platform): MainWindow {
  const state = { rendererReady: false, isAsking: false, hasAgreed: false, zoom: 1 };
  const startListeners: (() => void)[] = [];
  const goingListeners: (() => void)[] = [];
  const zoomListeners: (() => void)[] = [];
  const questions: (() => Promise<boolean>)[] = [];
  let main: AppWindow | null = null;
  let setOpened = (_isOpen: boolean) => {};
  const opened = new Promise<boolean>(resolve => {
    setOpened = resolve;
  });
  const bindReaderWindow = createReaderWindows(platform);
  const ipc = checkedIpc(platform, () => main);

  ipc.handle("app:ready", () => {
    state.rendererReady = true;
    setOpened(true);
    for (const listener of startListeners) listener();
  });
  ipc.handle("app:finishClose", async ({ window }, choice) => {
    state.isAsking = false;
    if (choice === "background") await window.minimize();
    if (choice !== "exit") return;
    state.hasAgreed = true;
    // The answer must reach the page before the page is gone.
    setImmediate(() => void closeAll(window));
  });

  function pageGoes(): void {
    // The next one starts anew: until it is ready it can neither be asked nor receive files.
    state.rendererReady = false;
    state.isAsking = false;
    for (const listener of goingListeners) listener();
  }

  /** The page starts again with the library as it was saved. */
  async function reopen(window: AppWindow, isRepeated: boolean): Promise<void> {
    const box = {
      message: "页面再次意外停止",
      detail: "已保存的资料都在。可以重新打开页面，或者先退出。",
      buttons: ["退出", "重新打开"],
      cancel: 1,
    };
    if (isRepeated && (await platform.ask(box)) === 0) await closeAll(window);
    else if (!window.isClosed) await window.load(homeUrl);
  }

  /** The others first: what they still want of the library, its page answers. */
  async function closeAll(window: AppWindow): Promise<void> {
    const others = platform.windows().filter(other => other !== window);
    await Promise.all(others.map(other => other.destroy()));
    await window.destroy();
  }

  async function askToClose(window: AppWindow): Promise<void> {
    if (state.isAsking) return;
    state.isAsking = true;
    if (await isAgreed()) window.tell("app:beforeClose");
    else state.isAsking = false;
  }

  /** Where a question couldn't be shown, the next attempt to close asks again. */
  async function isAgreed(): Promise<boolean> {
    try {
      for (const mayClose of questions) if (!(await mayClose())) return false;
      return true;
    } catch (error) {
      console.error(error);
      return false;
    }
  }

  return {
    ipc,
    opened,
    mainWindow: () => (state.hasAgreed ? null : main),
    isReady: () => state.rendererReady,
    isQuiet: () => ipc.quietMs() >= QUIET_MS,
    whenPageStarts: listener => void startListeners.push(listener),
    zoom: () => state.zoom,
    async setZoom(factor) {
      state.zoom = factor;
      for (const listener of zoomListeners) listener();
      await main?.setZoom(factor);
    },
    whenZoomed: listener => void zoomListeners.push(listener),
    beforeClosing: question => void questions.push(question),
    bindReaderWindow,
    whenPageGoes: listener => void goingListeners.push(listener),
    async open() {
      const window = await platform.open({
        ...MAIN_WINDOW,
        home: homeUrl,
        minWidth: 780,
        minHeight: 560,
        bridge: channels.main,
        fullscreenKeys: true,
        // A page that hasn't started, or has crashed, can't be asked.
        askBeforeClose: () => state.rendererReady && !state.hasAgreed,
        allowNavigation: (url, isMain) => !isMain || url === homeUrl,
        allowMicrophone: async () => window.url === homeUrl && askForMicrophone(platform),
      });
      main = window;
      bindReaderWindow(window, url => url === homeUrl);
      window.on("close", () => void askToClose(window));
      window.on("navigating", pageGoes);
      window.on("crashed", isRepeated => {
        pageGoes();
        void reopen(window, isRepeated).catch(console.error);
      });
      window.on("closed", () => {
        setOpened(false);
        pageGoes();
      });
      return window;
    },
  };
}
