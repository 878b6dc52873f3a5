import { randomUUID } from "node:crypto";
import { existsSync, lstatSync, mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { introduceWindows } from "./desktop-entry";
import { type Devtools, type Session, startDevtools } from "./devtools";
import type { Bounds, TargetInfo } from "./protocol";
import { blankDocument } from "./schemes";
import type { FirstWindow, PlatformOptions } from "./types";

/** What would ask the world outside. The last one looks up names of the local network for any page that mentions one. */
const QUIET_FEATURES = [
  "Translate",
  "MediaRouter",
  "OptimizationHints",
  "HttpsUpgrades",
  "NetworkTimeServiceQuerying",
  "WebRtcHideLocalIpsWithMdns",
];
/** On Windows one leaves connections to our listener without a port now and then, and Edge may insist on signing in. */
const TROUBLESOME_FEATURES = ["TcpPortRandomizationWin", "msForceBrowserSignIn"];

/** The browser's own folder inside the data folder. */
export const WEB_FOLDER = "web";

const OLDEST_VERSION = 128;
/** From a cold disk, and looked through by a virus scanner, it starts slowly. */
const START_TIME_MS = 60_000;
/** After so long, windows open without the extension. On a full disk its worker is there and never runs. */
const EXTENSION_TIME_MS = 8000;

/** After a crash of the host its browser needs a moment to end; until then it holds the folder. */
const RELEASE_TIME_MS = 30_000;
/** The browser ends with one of these when another one holds its folder, and the other one keeps one of these files there. */
const IN_USE_CODES: (number | null)[] = [0, 21];
const LOCK_FILES = ["SingletonLock", "lockfile"];

const PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  browser: { enable_spellchecking: false },
  // The colours of the user's desktop may be light, and show before the first page does.
  extensions: { theme: { system_theme: 0 } },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  // Files are saved through the application's own dialog.
  download_bubble: { partial_view_enabled: false },
  // In the menu for selected text, a web search and a link to the words would lead nowhere.
  default_search_provider: { context_menu_access_allowed: false },
  scroll_to_text_fragment_enabled: false,
  intl: { accept_languages: "zh-CN,zh", selected_languages: "zh-CN,zh" },
};

export interface Browser {
  devtools: Devtools;
  /**
   * The extension's worker, which opens, zooms and mutes windows; null where extensions are forbidden. It has a process
   * of its own, so it is loaded when it is first asked for.
   */
  extension(): Promise<Session | null>;
  /** The same for what can't wait long: null also while the worker isn't there. */
  extensionInTime(): Promise<Session | null>;
  /** The end of the address of a window that the browser has opened by itself; empty once it is taken. */
  firstWindow: string;
  /** A second launch with this command and these flags reaches the same browser. */
  command: string;
  flags: string[];
}

export async function launchBrowser(
  options: PlatformOptions,
  proxyPort: number,
  first?: FirstWindow & Bounds,
): Promise<Browser> {
  const profile = join(options.dataFolder, WEB_FOLDER, "Default");
  writePreferences(profile);
  await unlockCopy(join(options.dataFolder, WEB_FOLDER));
  // On Windows some versions crash at a download when they know of one from an earlier start. A browser that is still
  // ending holds the file.
  await rm(join(profile, "History"), { force: true }).catch(() => {});
  const flags = browserFlags(options, proxyPort);
  const firstWindow = first ? randomUUID() : "";
  const firstPage = first && blankPage(firstWindow, first.title);
  const startFlags = [firstPage ? `--app=${firstPage}` : "--no-startup-window"];
  if (firstPage) {
    placeFirstWindow(profile, firstPage, first);
    introduceWindows(options, firstPage);
  }
  startFlags.push("--enable-unsafe-extension-debugging");
  if (options.debugPort) {
    startFlags.push("--remote-debugging-port=0");
    await rm(join(options.dataFolder, WEB_FOLDER, "DevToolsActivePort"), { force: true }); // the number of an earlier start
  }
  const devtools = await startBrowser(options, [...flags, ...startFlags]);
  // Without a display a second launch opens no window, so there is nothing better to do than to wait.
  const patienceMs = EXTENSION_TIME_MS * (options.headless ? 10 : 1);
  let loading: Promise<Session | null> | undefined;
  let patience: Promise<null> | undefined;
  const forget = () => {
    loading = patience = undefined;
  };
  const extension = () => (loading ??= loadExtension(devtools, options, forget));
  return {
    devtools,
    firstWindow,
    command: options.browser,
    flags,
    extension,
    extensionInTime: () => Promise.race([extension(), (patience ??= pause(patienceMs, null, { ref: false }))]),
  };
}

/**
 * The browser opens it where it remembers it. Flags would give their size to every later window too, which shows before it
 * is set right, and which some desktops then leave in a corner.
 */
function placeFirstWindow(profile: string, page: string, { width, height, left = 0, top = 0 }: FirstWindow & Bounds) {
  const file = join(profile, "Preferences");
  try {
    const preferences = JSON.parse(readFileSync(file, "utf8"));
    const place = { left, top, right: left + width, bottom: top + height, maximized: false };
    preferences.browser.app_window_placement = { [`_${new URL(page).pathname}`]: place };
    writeWhole(file, preferences);
  } catch {
    // Then it is moved there once the browser has started.
  }
}

/**
 * A blank page for a command line, which every program of this machine can read: it must not name our own pages. What
 * stands at the end of its address finds it among the others.
 */
export const blankPage = (name: string, title = ""): string =>
  `data:text/html;charset=utf-8,${encodeURIComponent(blankDocument(title))}#${name}`;

async function startBrowser(options: PlatformOptions, flags: string[]): Promise<Devtools> {
  const { browser, headless, dataFolder } = options;
  const locks = LOCK_FILES.map(name => join(dataFolder, WEB_FOLDER, name));
  const end = performance.now() + RELEASE_TIME_MS;
  for (let tries = 1; ; tries++) {
    const devtools = startDevtools(browser, flags);
    let isLate = false;
    const timer = setTimeout(() => {
      isLate = true;
      devtools.kill();
    }, START_TIME_MS);
    // When it fails, so does the next.
    devtools.send("Target.setDiscoverTargets", { discover: true }).catch(() => {});
    const version = await devtools.send("Browser.getVersion").catch(() => null);
    clearTimeout(timer);
    if (version) {
      const number = Number(version.product.match(/\/(\d+)/)?.[1]);
      if (number >= OLDEST_VERSION) return devtools;
      devtools.kill();
      throw new Error(`浏览器版本过旧（${number}），请更新到 ${OLDEST_VERSION} 或更新的版本：${browser}`);
    }
    // The other one may have ended just now, so there is a second try in any case.
    const wasInUse = IN_USE_CODES.includes(await devtools.exited) && (tries === 1 || locks.some(isThere));
    if (isLate) throw new Error("浏览器一分钟后还没有打开，电脑可能正忙。请过一会儿再启动。");
    if (!wasInUse) throw new Error(startProblem(browser, headless));
    if (performance.now() > end) throw new Error("上一次打开的浏览器还没有结束，请稍后再试。");
    // Each try may open a window in the one that holds the folder.
    await pause(100 + 100 * tries);
  }
}

/** Holds the number that the browser's folder has on its disk, which a copy of the folder doesn't share. */
const NUMBER_FILE = "folder-number";

/**
 * While it runs, and after it was killed, the browser's lock names its computer. Whoever has copied the library to another
 * one would be asked there, in a window that is no part of the application, whether the first is still at work. A folder
 * that two computers reach keeps its lock.
 */
async function unlockCopy(folder: string): Promise<void> {
  const file = join(folder, NUMBER_FILE);
  const number = `${statSync(folder, { bigint: true }).ino}`;
  try {
    const known = existsSync(file) ? readFileSync(file, "utf8") : "";
    if (known && known !== number) await rm(join(folder, "SingletonLock"), { force: true });
    if (known !== number) writeFileSync(file, number);
  } catch (error) {
    // The browser itself asks.
    console.warn(error);
  }
}

/** Also for a link that leads nowhere, as this one does. */
const isThere = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

function startProblem(browser: string, headless?: boolean): string {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  const hasDisplay = headless || process.platform !== "linux" || DISPLAY || WAYLAND_DISPLAY;
  return hasDisplay ? `浏览器未能启动，请确认它可以单独打开：${browser}` : "没有可用的显示器，窗口无法打开。";
}

function writePreferences(profile: string): void {
  const file = join(profile, "Preferences");
  if (existsSync(file)) return;
  mkdirSync(profile, { recursive: true });
  writeWhole(file, PREFERENCES);
}

/** A full disk takes half a file, and the browser would drop all of its settings with it. */
function writeWhole(file: string, preferences: unknown): void {
  writeFileSync(`${file}.new`, JSON.stringify(preferences));
  renameSync(`${file}.new`, file);
}

function browserFlags({ dataFolder, headless, extraFlags = [] }: PlatformOptions, proxyPort: number): string[] {
  return [
    `--user-data-dir=${join(dataFolder, WEB_FOLDER)}`,
    // Everything goes to our listener, and nothing past it.
    `--proxy-server=http://127.0.0.1:${proxyPort}`,
    "--proxy-bypass-list=<-loopback>",
    "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1",
    "--webrtc-ip-handling-policy=disable_non_proxied_udp",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-sync",
    "--disable-domain-reliability",
    "--disable-breakpad",
    "--no-pings",
    `--disable-features=${[...QUIET_FEATURES, ...TROUBLESOME_FEATURES].join()}`,
    // The browser itself asks for no keyring.
    "--password-store=basic",
    "--use-mock-keychain",
    // Hidden windows keep working at full speed.
    "--disable-background-timer-throttling",
    "--disable-renderer-backgrounding",
    "--disable-backgrounding-occluded-windows",
    // Without it each page reads its whole scripts a second time while it starts, to find out who called whom.
    "--js-flags=--no-enable-lazy-source-positions",
    "--class=lanting-xiyu",
    // On Windows it may start itself anew, with fewer rights or without a compatibility layer, and lose the control pipe.
    "--do-not-de-elevate",
    "--edge-skip-compat-layer-relaunch",
    "--no-first-run",
    "--no-default-browser-check",
    "--disable-search-engine-choice-screen",
    "--hide-crash-restore-bubble",
    "--force-dark-mode",
    "--lang=zh-CN",
    "--enable-speech-dispatcher",
    "--deny-permission-prompts",
    "--enable-unsafe-swiftshader",
    ...(headless ? ["--headless=new", "--screen-info={1920x1200}"] : []),
    // Without it a bar in the first window warns of "--host-resolver-rules".
    "--test-type",
    // The browser refuses to start as root with its sandbox on.
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    ...extraFlags,
  ];
}

/** Where memory is short the system may end the worker's process. No window would open any more without another one. */
async function loadExtension(
  devtools: Devtools,
  { extensionFolder }: PlatformOptions,
  onCrash: () => void,
): Promise<Session | null> {
  try {
    const { id } = await devtools.send("Extensions.loadUnpacked", { path: extensionFolder });
    const isWorker = ({ type, url }: TargetInfo) => type === "service_worker" && url.includes(id);
    const worker = await devtools.attach(await devtools.findTarget(isWorker));
    worker.on("Inspector.targetCrashed", onCrash);
    while (!(await worker.evaluate('typeof chrome === "object" && !!chrome.windows'))) await pause(10);
    return worker;
  } catch {
    // Forbidden by a company's policy: windows open by second launches instead.
    return null;
  }
}
