import { serveApplication } from "./app-scheme";
import { homeUrl } from "./channels";
import { registerCompanion } from "./companion";
import { registerReplica } from "./guest/guest-windows";
import { type StoredMedia, serveStoredMedia } from "./guest/medium-reply";
import { deliverBooks } from "./incoming-books";
import { createRecovery, type Recovery, registerBackups } from "./library/backups";
import { saveDailySnapshot, updateLibrary, watchDays } from "./library/library-start";
import { offerRecovery, openOrSetAside } from "./library/lost-library";
import { registerReleases } from "./library/release";
import { keepOthers, watchPlace } from "./library/replaced-library";
import { type Catalog, type MediaPlaces, readCatalog } from "./library/site-catalog";
import type { LibraryStore } from "./library/storage";
import { createMainWindow, type MainWindow } from "./main-window";
import { registerModels } from "./models";
import { registerOffice } from "./office/office";
import { watchDialogs } from "./open-dialogs";
import type { AppWindow, Credentials, Desktop, MessageBox, Platform } from "./platform/types";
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

/** What the areas of the host work with. Each takes what it needs. */
export interface Host extends ApplicationParts, Omit<MainWindow, "open"> {
  library: LibraryStore;
  storedMedia: StoredMedia;
  catalog: Catalog;
  catalogRevision: string;
  places: MediaPlaces;
  recovery: Recovery;
  /** Settles when the main window is on the screen and the library can be read. */
  appear(): Promise<void>;
}

/** Everything that a page can ask for. */
const areas: ((host: Host) => void)[] = [
  registerWindowRequests,
  registerBackups,
  registerReleases,
  registerModels,
  registerWidgets,
  registerCompanion,
  registerReplica,
  ({ platform, ...host }) => registerOffice({ ...host, ask: platform.ask }),
];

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

/** Opens the library and the main window. */
export async function startApplication(parts: ApplicationParts): Promise<Application> {
  const { appRoot, dataFolder, platform } = parts;
  const main = createMainWindow(platform);
  const { desktop, mayClose } = watchDialogs(parts.desktop, platform);
  main.beforeClosing(mayClose);
  const tell = (message: string, detail: string) => {
    const box = { message, detail, buttons: ["确定"], cancel: 0 };
    main.opened.then(isOpen => (isOpen ? platform.ask(box) : 0)).catch(console.error);
  };

  const opened = await openOrSetAside(dataFolder);
  const { library } = opened;
  const places = { appRoot, dataFolder };
  const catalog = readCatalog(appRoot);
  const catalogRevision = catalog.revision;
  const storedMedia = serveStoredMedia(library.text);
  const shared = { ...parts, desktop, library, storedMedia, catalog, places, recovery: createRecovery(places) };
  let setWindow = (_window: AppWindow) => {};
  /** Once it is in sight: shown after a question it would hide that. */
  const mainWindow = new Promise<AppWindow>(done => {
    setWindow = done;
  });
  const ask = async (box: MessageBox) => {
    const window = await mainWindow;
    const closed = new AbortController();
    window.once("closed", () => closed.abort());
    const answer = window.isClosed ? 0 : await platform.ask({ ...box, signal: closed.signal });
    // Nobody has answered, and the next start asks again.
    return window.isClosed ? 0 : answer;
  };
  const updated = offerRecovery({ ...opened, dataFolder, catalogRevision, ask, tell }).then(() =>
    updateLibrary({ ...shared, tell }),
  );
  let leavePlace = async () => {};
  const afterwards = async () => {
    await updated;
    leavePlace = watchPlace({ ...shared, tell });
    await keepOthers({ dataFolder, tell });
    const isWhole = main.opened.then(isOpen => isOpen && opened.lookThrough());
    await Promise.all([isWhole, saveDailySnapshot({ ...shared, tell }, () => isWhole)]);
  };
  afterwards().catch(console.warn);

  let shown: Promise<void> | undefined;
  /** A large library takes a while, and the page can say so only when it is seen. */
  const appear = async () => {
    await (shown ??= window.show().then(() => setWindow(window)));
    await updated;
  };
  platform.schemes.handle("ltxy://app", serveApplication(appRoot, dataFolder, storedMedia));
  const host: Host = { ...shared, ...main, catalogRevision, appear };
  for (const register of areas) register(host);
  const incoming = deliverBooks(main, tell);

  const window = await main.open();
  window.once("closed", () => setWindow(window));
  window.once("closed", watchDays({ ...shared, tell }, main.isQuiet, opened.lookThrough));
  const end = async () => {
    // A backup that is being written is finished first.
    await updated.catch(() => {});
    await leavePlace().catch(console.warn);
    await library.idle();
    library.close();
  };
  const ended = new Promise<void>(done => {
    // Without a window nobody could end a process that goes on.
    window.once("closed", () => void end().catch(console.error).finally(done));
  });
  try {
    await window.load(homeUrl);
    await appear();
  } catch (problem) {
    // The user may close the window while it is still appearing.
    if (!window.isClosed) throw problem;
  }
  return {
    window,
    ended,
    incoming,
    async focus() {
      await window.show();
      await platform.comeForward();
    },
    isClosing: () => main.mainWindow() === null || window.isClosed,
  };
}
