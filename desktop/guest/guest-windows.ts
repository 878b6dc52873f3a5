import { randomUUID } from "node:crypto";
import type { ReplicaRequest } from "../../contract/bridge";
import { channels } from "../../contract/channels";
import { GUEST_ORIGIN, idOfRoute, isGuestPage, playRouteId } from "../../contract/guest";
import { isRecord } from "../../contract/loose-values";
import type { ChannelRegistry } from "../channels";
import { saveDownload } from "../downloads";
import type { MainWindow } from "../main-window";
import type { AppWindow, Desktop, Platform } from "../platform/types";
import type { BindReaderWindow } from "../reader-window";
import { sha256 } from "../sha256";
import { createLeaveQuestion } from "./leave-question";
import type { StoredMedia } from "./medium-reply";
import { readerPreferences } from "./reader-preferences";
import { createRelay, type Guest } from "./relay";
import { serveSite } from "./site-scheme";

interface GuestWindowParts {
  ipc: ChannelRegistry;
  platform: Platform;
  desktop: Desktop;
  storedMedia: StoredMedia;
  mainWindow(): AppWindow | null;
  bindReaderWindow: BindReaderWindow;
  whenPageStarts: MainWindow["whenPageStarts"];
  whenPageGoes: MainWindow["whenPageGoes"];
  zoom: MainWindow["zoom"];
  whenZoomed: MainWindow["whenZoomed"];
  beforeClosing: MainWindow["beforeClosing"];
  appRoot: string;
  dataFolder: string;
}

type SessionInfo = ReplicaRequest["sessionInfo"];

interface GuestWindow {
  site: OpenSite;
  owner: AppWindow;
  window: AppWindow;
  /** While its reader leaves it: whether it closes. */
  leaving?: Promise<boolean>;
}

/** What answers the pages of one storage, for as long as one of their windows is open. */
interface OpenSite {
  guest: Guest;
  windows: number;
  close(): void;
}

/** The window key of the catalogue, by which the storage of the studio has always been named. */
const STUDIO_KEY = "/studio#";
/** Names the conversation that a play window is opened for. */
const SAVE_QUERY = "desktopSave";

/**
 * Conversational play and the studio: each page in a window of its own. Each world and save has a storage of its own, all
 * studio pages have one: work that was left unsaved in a window is offered in every other one.
 */
export function registerGuestWindows(parts: GuestWindowParts): void {
  const { ipc, platform, mainWindow } = parts;
  const tell = (channel: string, payload: unknown) => mainWindow()?.tell(channel, payload);
  const relay = createRelay(tell);
  const question = createLeaveQuestion(platform);
  const mayLeave = (leaving: GuestWindow[]) => question.mayLeave(leaving.map(({ window }) => window));
  const preferences = readerPreferences(parts.dataFolder);
  const siteParts = { ...parts, relay, preferences };
  /** By window key. A window that is still opening counts, so that nobody opens a second one meanwhile. */
  const windows = new Map<string, Promise<GuestWindow>>();
  const guests = new Set<GuestWindow>();
  /** By partition. */
  const sites = new Map<string, OpenSite>();

  async function open(route: string, given: SessionInfo, owner: AppWindow): Promise<void> {
    const url = new URL(route, GUEST_ORIGIN);
    if (!isSitePage(url)) throw new Error("无法打开这个作品页面。");
    const sessionInfo = factsOf(url, given);
    const key = `${url.pathname}${url.search}#${sessionInfo.saveId ?? ""}`;
    const known = showingWork(url) ?? windows.get(key);
    if (known) {
      if (!(await bringForward(await known, url))) await open(route, given, owner);
      return;
    }
    const opening = openWindow(url, key, sessionInfo, owner);
    windows.set(key, opening);
    try {
      await opening;
    } catch (error) {
      if (windows.get(key) === opening) windows.delete(key);
      throw error;
    }
  }

  /** An author goes from work to work within one window. */
  const showingWork = (url: URL): GuestWindow | undefined =>
    isStudioWork(url) ? [...guests].find(({ window }) => pathOf(window) === url.pathname) : undefined;

  /** False when its reader has just closed it. */
  async function bringForward(guest: GuestWindow, url: URL): Promise<boolean> {
    const { window } = guest;
    question.stay([guest, ...ownedBy(window)].map(one => one.window));
    if ((await guest.leaving) || window.isClosed) return false;
    await window.show();
    const hasMovedOn = isStudioWork(url) && pathOf(window) !== url.pathname;
    if (hasMovedOn && (await mayLeave([guest]))) await window.load(url.href);
    // An open window isn't loaded anew: a reply may be on its way there. Its page goes to the conversation by itself.
    const save = url.searchParams.get(SAVE_QUERY);
    if (save) window.tell("replica:save", save);
    await window.focus();
    return true;
  }

  /** An origin has one handler, so the windows of one storage ask as one guest. */
  function enterSite(partition: string, sessionInfo: SessionInfo): OpenSite {
    const known = sites.get(partition);
    if (known) {
      known.windows++;
      return known;
    }
    const guest: Guest = { id: randomUUID(), sessionInfo, media: new Set() };
    const remove = platform.schemes.handle(GUEST_ORIGIN, serveSite(siteParts, guest), partition);
    const site: OpenSite = {
      guest,
      windows: 1,
      close() {
        if (--site.windows > 0) return;
        sites.delete(partition);
        relay.abandon(guest);
        remove();
        tell("replica:closed", guest.id);
      },
    };
    sites.set(partition, site);
    return site;
  }

  async function openWindow(url: URL, key: string, sessionInfo: SessionInfo, owner: AppWindow): Promise<GuestWindow> {
    const isPlay = url.pathname.startsWith("/play/");
    const partition = `persist:ltxy-replica-${sha256(isPlay ? key : STUDIO_KEY).slice(0, 24)}`;
    const [{ width, height }, isMaximized] = await Promise.all([owner.normalSize(), owner.isMaximized()]);
    const window = await platform.open({
      home: url.href,
      partition,
      width: Math.max(890, width),
      height: Math.max(650, height),
      minWidth: 640,
      minHeight: 490,
      title: "澜庭汐屿",
      bridge: isPlay ? channels.reader : channels.studio,
      fullscreenKeys: isPlay,
      askBeforeClose: () => true,
      askBeforeLeaving: () => mayLeave([guest, ...ownedBy(guest.window)]),
      takeDownload: file => saveDownload(parts, file),
      allowNavigation(address, isMain) {
        const target = new URL(address);
        if (!isMain) return isSite(target) && target.pathname.startsWith("/__frames/");
        // The page has been asked already.
        if (isSite(target) && target.pathname === "/__return") returnToOwner(guest).catch(() => {});
        if (!isPlay || !isSitePage(target) || target.pathname.startsWith("/play/")) return isSitePage(target);
        // The studio belongs into a window of its own: here every request would speak for the world that is played.
        open(address, {}, owner).catch(() => {});
        return false;
      },
    });
    const site = enterSite(partition, sessionInfo);
    const guest: GuestWindow = { site, owner, window };
    guests.add(guest);
    if (isPlay) parts.bindReaderWindow(window, address => address.startsWith(`${GUEST_ORIGIN}/play/`));
    window.on("close", () => void closeWithOwned(guest).catch(console.error));
    window.on("navigated", () => enlarge(guest));
    // The page starts again with what it has kept.
    window.on("crashed", isRepeated => void (isRepeated ? window.destroy() : window.load(window.url)).catch(() => {}));
    window.on("popup", address => {
      // The page sees only that no window has appeared.
      if (address) open(address, sessionInfo, window).catch(() => {});
    });
    window.once("closed", () => {
      guests.delete(guest);
      windows.delete(key);
      site.close();
      for (const owned of ownedBy(window)) void owned.window.destroy();
    });
    /** In sight, and as large as it stays, as soon as it is the page's, which draws itself meanwhile. */
    const appear = async () => {
      await window.show();
      if (isMaximized) await window.maximize();
    };
    try {
      const isShown = new Promise<void>((resolve, reject) =>
        window.once("navigated", () => void appear().then(resolve, reject)),
      );
      await Promise.all([isShown, window.load(url.href)]);
    } catch (error) {
      if (!window.isClosed) {
        await window.destroy();
        throw error;
      }
    }
    if (owner.isClosed) await window.destroy();
    return guest;
  }

  /** To the size of the main window's page. */
  const enlarge = ({ window }: GuestWindow) => void window.setZoom(parts.zoom()).catch(() => {}); // it has closed

  const ownedBy = (owner: AppWindow): GuestWindow[] =>
    [...guests].filter(guest => guest.owner === owner).flatMap(guest => [guest, ...ownedBy(guest.window)]);

  function closeWithOwned(guest: GuestWindow): Promise<boolean> {
    const leave = async () => {
      const isAgreed = await mayLeave([guest, ...ownedBy(guest.window)]);
      if (isAgreed) await guest.window.destroy();
      return isAgreed;
    };
    return (guest.leaving ??= leave().finally(() => delete guest.leaving));
  }

  /** The page leads back to where it was opened, wherever that window stands. */
  async function returnToOwner(guest: GuestWindow): Promise<void> {
    const { owner, window } = guest;
    const leave = async () => {
      // Under Wayland a window raises another only while it has the focus.
      await owner.show().catch(() => {});
      await window.destroy();
      return true;
    };
    await (guest.leaving = leave());
  }

  ipc.handle("replica:reply", (_request, reply) => relay.complete(reply));
  ipc.handle("replica:tell", (_request, news) => {
    const { windowId, told } = isRecord(news) ? news : {};
    for (const { site, window } of guests) if (site.guest.id === windowId) window.tell("replica:told", told);
  });
  ipc.handle("replica:open", ({ window }, input) => {
    const { route, sessionInfo } = readInput(input);
    return open(route, sessionInfo, window);
  });

  // Nobody answers until a page is ready. What the guest windows of an earlier one show may be out of date then.
  let outdated: GuestWindow[] = [];
  relay.suspend();
  parts.whenPageGoes(() => {
    relay.suspend();
    outdated = [...guests];
  });
  parts.whenPageStarts(() => {
    relay.resume();
    void renew(outdated);
    outdated = [];
  });
  parts.beforeClosing(() => mayLeave([...guests]));
  parts.whenZoomed(() => guests.forEach(enlarge));

  async function renew(windows: GuestWindow[]): Promise<void> {
    for (const { window } of windows)
      if (await window.hasUnsavedWork()) window.tell("replica:library-changed");
      else if (!window.isClosed) await window.load(window.url).catch(() => {});
    // A window that loads comes to the front, and would hide what the main one tells.
    if (windows.length > 0) await mainWindow()?.show();
  }
}

const isSite = (url: URL): boolean =>
  `${url.protocol}//${url.host}` === GUEST_ORIGIN && url.username === "" && url.password === "";

const isSitePage = (url: URL): boolean => isSite(url) && isGuestPage(url.pathname);

const pathOf = ({ url }: AppWindow): string => new URL(url || GUEST_ORIGIN).pathname;

const isStudioWork = (url: URL): boolean => url.pathname.startsWith("/studio/");

/** What travels with every request of the window. */
function factsOf(url: URL, given: SessionInfo): SessionInfo {
  const [, routeId] = /^\/play\/([^/]+)/.exec(url.pathname) ?? [];
  if (!routeId) return {};
  const bookId = routeId === given.routeId && given.bookId ? given.bookId : idOfRoute(routeId);
  return { ...given, bookId, routeId, preview: !!url.searchParams.get("preview") };
}

function readInput(input: unknown): { route: string; sessionInfo: SessionInfo } {
  const { kind, editorId, bookId, saveId } = isRecord(input) ? input : {};
  if (kind === "studio") {
    if (editorId === undefined) return { route: "/studio", sessionInfo: {} };
    if (!isPathSafe(editorId, 1024)) throw new Error("创作作品标识无效。");
    return { route: `/studio/${editorId}`, sessionInfo: {} };
  }
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what an id must not hold
  const isBook = typeof bookId === "string" && /^[^\u0000-\u001f]{1,180}$/.test(bookId) && bookId.trim() !== "";
  if (kind !== "play" || !isBook) throw new Error("作品标识无效。");
  const routeId = playRouteId(bookId);
  const path = `/play/${routeId}`;
  if (typeof saveId !== "string" || !/^[\w.-]{1,180}$/.test(saveId))
    return { route: path, sessionInfo: { bookId, routeId } };
  return { route: `${path}?${SAVE_QUERY}=${encodeURIComponent(saveId)}`, sessionInfo: { bookId, routeId, saveId } };
}

const isPathSafe = (id: unknown, most: number): id is string =>
  typeof id === "string" && id.length <= most && /^[\w.-]+$/.test(id) && id !== "." && id !== "..";
