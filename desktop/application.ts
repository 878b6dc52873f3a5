import { existsSync } from "node:fs";
import { extname, resolve } from "node:path";
import { channels } from "../contract/channels";
import { serveApplication } from "./app-scheme";
import { checkedChannels, HOME } from "./channels";
import { registerCompanion } from "./companion";
import { readTextFile } from "./files";
import { registerModels } from "./models";
import { registerOffice } from "./office";
import type { AppWindow, Credentials, Desktop, Platform } from "./platform/types";
import { createReaderWindows } from "./reader-window";
import { registerReplica } from "./replica";
import { readCatalog } from "./site-catalog";
import { openLibrary } from "./storage";
import { registerWidgets } from "./widgets";
import { registerWindowRequests } from "./window-requests";

export interface ApplicationParts {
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
  /** Settles when the last window has closed and the library is shut. */
  ended: Promise<void>;
}

/** Opens the library and the main window. Everything that a page can ask for is there before the page loads. */
export async function startApplication(parts: ApplicationParts): Promise<Application> {
  const { appRoot, dataFolder, version, platform, desktop, credentials } = parts;
  const library = openLibrary(dataFolder);
  const catalog = readCatalog(appRoot);

  const state = { isReady: false, isAsking: false, hasAgreed: false };
  let main: AppWindow | null = null;
  const mainWindow = () => main;
  const ipc = checkedChannels(platform, mainWindow);

  platform.schemes.handle("ltxy://app", serveApplication(appRoot, dataFolder));
  const companion = registerCompanion({ ipc, platform, mainWindow: () => (state.hasAgreed ? null : main) });
  registerReplica({ ipc });
  const widgets = registerWidgets({ schemes: platform.schemes, ipc });
  registerWindowRequests({ ipc, library, platform, desktop, mainWindow, dataFolder, version, catalog });
  registerModels({ ipc, library, credentials, desktop });
  registerOffice({ ipc });
  const bindReaderWindow = createReaderWindows(platform);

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
    allowMicrophone: () => askForMicrophone(platform),
  });
  main = window;
  bindReaderWindow(window, url => url === HOME);

  ipc.handle("app:ready", () => {
    state.isReady = true;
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
  window.on("close", () => {
    if (state.isAsking) return;
    state.isAsking = true;
    window.tell("app:beforeClose");
  });
  window.on("navigating", () => {
    // The next document starts anew: until it is ready it can neither be asked nor receive files.
    state.isReady = false;
    state.isAsking = false;
    widgets.clear();
    companion.close();
  });

  async function deliverBooks(): Promise<void> {
    while (state.isReady && books.length > 0) {
      const path = books.shift() ?? "";
      try {
        window.tell("world:incoming", await readTextFile(path));
      } catch (error) {
        void platform.ask({
          message: "无法打开世界书",
          detail: String((error as Error).message),
          buttons: ["确定"],
          cancel: 0,
        });
      }
    }
  }

  const ended = new Promise<void>(done => {
    const end = () => {
      companion.close();
      library.close();
      done();
    };
    window.once("closed", end);
  });

  await window.load(HOME);
  await window.show();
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
  };
}

async function askForMicrophone(platform: Platform): Promise<boolean> {
  const answer = await platform.ask({
    message: "允许本次语音输入使用麦克风？",
    detail: "识别服务由当前设备提供。",
    buttons: ["取消", "允许本次使用"],
    cancel: 0,
  });
  return answer === 1;
}
