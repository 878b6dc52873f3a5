import { existsSync } from "node:fs";
import { extname, resolve } from "node:path";
import { channels } from "../contract/channels";
import { serveApplication } from "./app-scheme";
import { createRecovery, registerBackups } from "./backups";
import { checkedChannels, HOME } from "./channels";
import { registerCompanion } from "./companion";
import { readTextFile } from "./files";
import { registerReplica } from "./guest/replica";
import { saveDailySnapshot, updateLibrary } from "./library-start";
import { askForMicrophone } from "./microphone-question";
import { registerModels } from "./models";
import { registerOffice } from "./office/office";
import type { AppWindow, Credentials, Desktop, Platform } from "./platform/types";
import { createReaderWindows } from "./reader-window";
import { registerReleases } from "./release";
import { readCatalog } from "./site-catalog";
import { openLibrary } from "./storage";
import { registerWidgets } from "./widgets";
import { registerWindowRequests } from "./window-requests";

interface ApplicationParts {
  /** Holds index.html, src/, assets/ and package.json. */
  appRoot: string;
  dataFolder: string;
  version: string;
  platform: Platform;
  desktop: Desktop;
  credentials: Credentials;
}

export interface Application {
  window: AppWindow;
  /** Takes the world books among the arguments, and brings them to the page once it is ready. */
  incoming(args: string[], folder: string): void;
  /** Brings the main window to the front. */
  focus(): Promise<void>;
  /** True once the main window may go: nothing that arrives now would be seen. */
  isClosing(): boolean;
  /** Settles when the last window has closed and the library is shut. */
  ended: Promise<void>;
}

/** Opens the library and the main window. Everything that a page can ask for is there before the page loads. */
export async function startApplication(parts: ApplicationParts): Promise<Application> {
  const { appRoot, dataFolder, version, platform, desktop, credentials } = parts;
  const library = openLibrary(dataFolder);
  const catalog = readCatalog(appRoot);
  const places = { appRoot, dataFolder };
  const recovery = createRecovery(places);
  let setOpened = (_isOpen: boolean) => {};
  /** True once the library is on the screen, false when the window has closed before. */
  const opened = new Promise<boolean>(resolve => {
    setOpened = resolve;
  });
  const tell = (message: string, detail: string) => {
    const box = { message, detail, buttons: ["确定"], cancel: 0 };
    opened.then(isOpen => (isOpen ? platform.ask(box) : 0)).catch(console.error);
  };
  const start = { library, catalog, version, places, recovery, tell };
  const updated = updateLibrary(start);

  const state = { isReady: false, isAsking: false, hasAgreed: false };
  let main: AppWindow | null = null;
  const mainWindow = () => main;
  const ipc = checkedChannels(platform, mainWindow);

  platform.schemes.handle("ltxy://app", serveApplication(appRoot, dataFolder));
  const companion = registerCompanion({ ipc, platform, mainWindow: () => (state.hasAgreed ? null : main) });
  const bindReaderWindow = createReaderWindows(platform);
  const guests = registerReplica({
    ipc,
    platform,
    desktop,
    library,
    mainWindow,
    bindReaderWindow,
    appRoot,
    dataFolder,
  });
  const widgets = registerWidgets({ schemes: platform.schemes, ipc });
  let shown: Promise<void> | undefined;
  /** A large library takes a while, and the page can say so only when it is seen. */
  const appear = async () => {
    await (shown ??= main?.show());
    await updated;
  };
  registerWindowRequests({ ipc, library, platform, desktop, mainWindow, appear, dataFolder, version, catalog });
  registerBackups({ ipc, library, desktop, places, recovery, catalogRevision: catalog.revision });
  registerReleases({ ipc, library, desktop, recovery, version });
  registerModels({ ipc, library, credentials, desktop });
  registerOffice({ ipc, desktop, ask: platform.ask, dataFolder });
  updated.then(
    () => saveDailySnapshot(start, opened),
    () => {},
  );

  const books: string[] = [];
  const window = await platform.open({
    width: 1440,
    height: 940,
    minWidth: 780,
    minHeight: 560,
    title: "澜庭汐屿",
    bridge: channels.main,
    fullscreenKeys: true,
    // A page that hasn't started, or has crashed, can't be asked.
    askBeforeClose: () => state.isReady && !state.hasAgreed,
    allowNavigation: (url, isMain) => !isMain || url === HOME,
    allowMicrophone: async () => window.url === HOME && askForMicrophone(platform, "识别服务由当前设备提供。"),
  });
  main = window;
  bindReaderWindow(window, url => url === HOME);

  ipc.handle("app:ready", () => {
    state.isReady = true;
    setOpened(true);
    void guests.resume();
    return deliverBooks();
  });
  ipc.handle("app:finishClose", async (_request, choice) => {
    state.isAsking = false;
    if (choice === "background") await window.minimize();
    if (choice !== "exit") return;
    state.hasAgreed = true;
    // The answer must reach the page before the page is gone.
    setImmediate(() => void window.destroy());
  });
  window.on("close", async () => {
    if (state.isAsking) return;
    state.isAsking = true;
    // The other windows close with this one.
    if (await guests.mayClose()) window.tell("app:beforeClose");
    else state.isAsking = false;
  });
  window.on("navigating", () => {
    // The next document starts anew: until it is ready it can neither be asked nor receive files.
    state.isReady = false;
    state.isAsking = false;
    widgets.clear();
    companion.close();
    guests.suspend();
  });

  let delivery = Promise.resolve();
  const deliverBooks = () => (delivery = delivery.then(tellOfBooks));

  async function tellOfBooks(): Promise<void> {
    while (state.isReady && books.length > 0) {
      try {
        const file = await readTextFile(books[0] ?? "");
        // The page has gone meanwhile: the next one gets the book.
        if (!state.isReady) return;
        window.tell("world:incoming", file);
      } catch (error) {
        tell("无法打开世界书", (error as Error).message);
      }
      books.shift();
    }
  }

  const ended = new Promise<void>(done => {
    const end = async () => {
      setOpened(false);
      companion.close();
      // A backup that is being written is finished first.
      await updated.catch(() => {});
      await library.idle();
      library.close();
      done();
    };
    window.once("closed", () => void end());
  });

  try {
    await window.load(HOME);
    await appear();
  } catch (problem) {
    // The user may close the window while it is still appearing.
    if (!window.isClosed) throw problem;
  }
  return {
    window,
    ended,
    incoming(args, folder) {
      const paths = args.filter(arg => extname(arg).toLowerCase() === ".ltworld").map(arg => resolve(folder, arg));
      books.push(...paths.filter(path => existsSync(path)));
      void deliverBooks();
    },
    async focus() {
      await window.show();
      await window.focus();
    },
    isClosing: () => state.hasAgreed || window.isClosed,
  };
}
