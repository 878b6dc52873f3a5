import { randomUUID } from "node:crypto";
import { channels } from "../../contract/channels";
import { GUEST_ORIGIN } from "../../contract/guest";
import { fieldsOf } from "../../contract/loose-values";
import { saveDownload } from "../downloads";
import type { MainWindow } from "../main-window";
import type { AppWindow, Desktop, Platform } from "../platform/types";
import { type GuestAddress, guestAddress, isSite, isSitePage, readInput, SAVE_QUERY } from "./guest-address";
import { createLeaveQuestion } from "./leave-question";
import { readerPreferences } from "./reader-preferences";
import { createRelay, type Guest } from "./relay";
import { type SiteParts, serveSite } from "./site-scheme";

interface GuestWindowParts extends Omit<MainWindow, "open">, Omit<SiteParts, "relay" | "settingsOf"> {
  platform: Platform;
  desktop: Desktop;
}

interface GuestWindow {
  site: OpenSite;
  /** The window that it was opened from, and closes with. */
  owner: AppWindow;
  window: AppWindow;
  /** While its reader leaves it: whether it closes. */
  leaving?: Promise<boolean>;
}

/** What answers the pages of one storage, for as long as one of their windows is open. */
interface OpenSite {
  partition: string;
  guest: Guest;
  close(): void;
}

/** Conversational play and the studio: their pages ask the main window's page. */
export function registerReplica(parts: GuestWindowParts): void {
  const { ipc, mainWindow } = parts;
  const relay = createRelay((channel, payload) => mainWindow()?.tell(channel, payload));
  const { guests, open } = createGuestWindows({ ...parts, relay, settingsOf: readerPreferences(parts.dataFolder) });

  ipc.handle("replica:reply", (_request, reply) => relay.complete(reply));
  ipc.handle("replica:tell", (_request, news) => {
    const { windowId, told } = fieldsOf(news);
    for (const { site, window } of guests) if (site.guest.id === windowId) window.tell("replica:told", told);
  });
  ipc.handle("replica:open", ({ window }, input) => open(...readInput(input), window));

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

  async function renew(windows: GuestWindow[]): Promise<void> {
    for (const { window } of windows)
      if (await window.hasUnsavedWork()) window.tell("replica:library-changed");
      else if (!window.isClosed) await window.load(window.url).catch(() => {});
    // A window that loads comes to the front, and would hide what the main one tells.
    if (windows.length > 0) await mainWindow()?.show();
  }
}

/** Holds the windows that are open, one for each page, and what answers them. */
function createGuestWindows(parts: GuestWindowParts & SiteParts) {
  const { platform, relay, zoom } = parts;
  const question = createLeaveQuestion(platform);
  const guests = new Set<GuestWindow>();
  /** By the key of their address. One that is still opening counts, so that nobody opens a second one meanwhile. */
  const windows = new Map<string, Promise<GuestWindow>>();

  async function open(route: string, given: Guest["sessionInfo"], owner: AppWindow): Promise<void> {
    const address = guestAddress(route, given);
    const known = showingWork(address.url) ?? windows.get(address.key);
    if (known) {
      if (!(await bringForward(await known, address.url))) await open(route, given, owner);
      return;
    }
    const opening = openWindow(address, owner);
    windows.set(address.key, opening);
    try {
      await opening;
    } catch (error) {
      if (windows.get(address.key) === opening) windows.delete(address.key);
      throw error;
    }
  }

  /** An author goes from work to work within one window. */
  const showingWork = (url: URL): GuestWindow | undefined =>
    isStudioWork(url) ? [...guests].find(({ window }) => pathOf(window) === url.pathname) : undefined;

  /** False when its reader has just closed it. */
  async function bringForward(guest: GuestWindow, url: URL): Promise<boolean> {
    const { window } = guest;
    question.stay(familyOf(window));
    if ((await guest.leaving) || window.isClosed) return false;
    await window.show();
    const hasMovedOn = isStudioWork(url) && pathOf(window) !== url.pathname;
    if (hasMovedOn && (await question.mayLeave([window]))) await window.load(url.href);
    // An open window isn't loaded anew: a reply may be on its way there. Its page goes to the conversation by itself.
    const save = url.searchParams.get(SAVE_QUERY);
    if (save) window.tell("replica:save", save);
    await window.focus();
    return true;
  }

  async function openWindow(address: GuestAddress, owner: AppWindow): Promise<GuestWindow> {
    const { url, isPlay, sessionInfo, key, partition } = address;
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
      askBeforeLeaving: () => question.mayLeave(familyOf(window)),
      takeDownload: file => saveDownload(parts, file),
      allowNavigation(goal, isMain) {
        const target = new URL(goal);
        if (!isMain) return isSite(target) && target.pathname.startsWith("/__frames/");
        // The page has been asked already.
        if (isSite(target) && target.pathname === "/__return") returnToOwner(guest).catch(() => {});
        if (!isPlay || !isSitePage(target) || target.pathname.startsWith("/play/")) return isSitePage(target);
        // The studio belongs into a window of its own: here every request would speak for the world that is played.
        open(goal, {}, owner).catch(() => {});
        return false;
      },
    });
    const site = enterSite(address);
    const guest: GuestWindow = { site, owner, window };
    guests.add(guest);
    if (isPlay) parts.bindReaderWindow(window, shown => shown.startsWith(`${GUEST_ORIGIN}/play/`));
    window.on("close", () => void closeWithOwned(guest).catch(console.error));
    window.on("navigated", () => enlarge(guest));
    // The page starts again with what it has kept.
    window.on("crashed", isRepeated => void (isRepeated ? window.destroy() : window.load(window.url)).catch(() => {}));
    window.on("popup", goal => {
      // The page sees only that no window has appeared.
      if (goal) open(goal, sessionInfo, window).catch(() => {});
    });
    window.once("closed", () => {
      guests.delete(guest);
      windows.delete(key);
      if (![...guests].some(one => one.site === site)) site.close();
      for (const owned of familyOf(window)) void owned.destroy();
    });
    await showPage(window, url, isMaximized);
    if (owner.isClosed) await window.destroy();
    return guest;
  }

  /** An origin has one handler, so the windows of one storage ask as one guest. */
  function enterSite({ partition, sessionInfo }: GuestAddress): OpenSite {
    const known = [...guests].find(({ site }) => site.partition === partition);
    if (known) return known.site;
    const guest: Guest = { id: randomUUID(), sessionInfo, media: new Set() };
    const remove = platform.schemes.handle(GUEST_ORIGIN, serveSite(parts, guest), partition);
    return {
      partition,
      guest,
      close() {
        relay.abandon(guest);
        remove();
      },
    };
  }

  /** To the size of the main window's page. */
  const enlarge = ({ window }: GuestWindow) => void window.setZoom(zoom()).catch(() => {}); // it has closed

  /** The window and those that were opened from it. */
  const familyOf = (window: AppWindow): AppWindow[] => [
    window,
    ...[...guests].filter(({ owner }) => owner === window).flatMap(owned => familyOf(owned.window)),
  ];

  function closeWithOwned(guest: GuestWindow): Promise<boolean> {
    const { window } = guest;
    const leave = async () => {
      const isAgreed = await question.mayLeave(familyOf(window));
      if (isAgreed) await window.destroy();
      return isAgreed;
    };
    return (guest.leaving ??= leave().finally(() => delete guest.leaving));
  }

  parts.beforeClosing(async () => {
    const isAgreed = await question.mayLeave([...guests].map(({ window }) => window));
    // It may have a question of its own, which nobody would see behind the window that was asked about.
    if (isAgreed && guests.size > 0) await parts.mainWindow()?.show();
    return isAgreed;
  });
  parts.whenZoomed(() => guests.forEach(enlarge));
  return { guests, open };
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

/** In sight, and as large as it stays, as soon as it is the page's, which draws itself meanwhile. */
async function showPage(window: AppWindow, url: URL, isMaximized: boolean): Promise<void> {
  const appear = async () => {
    await window.show();
    if (isMaximized) await window.maximize();
  };
  const isShown = new Promise<void>((resolve, reject) =>
    window.once("navigated", () => void appear().then(resolve, reject)),
  );
  try {
    await Promise.all([isShown, window.load(url.href)]);
  } catch (error) {
    if (window.isClosed) return;
    await window.destroy();
    throw error;
  }
}

const pathOf = ({ url }: AppWindow): string => new URL(url || GUEST_ORIGIN).pathname;

const isStudioWork = (url: URL): boolean => url.pathname.startsWith("/studio/");
