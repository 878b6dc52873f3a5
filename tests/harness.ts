import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { type Browser, chromium, type Locator, type Page } from "playwright-core";
import type { Library } from "../contract/library";
import { type Application, startApplication } from "../desktop/application";
import { openLibrary } from "../desktop/library/storage";
import { MAIN_WINDOW } from "../desktop/main-window";
import { findBrowser } from "../desktop/platform/find-browser.js";
import { createPlatform } from "../desktop/platform/platform";
import type { Credentials, Desktop, FileQuestion, Platform } from "../desktop/platform/types";
import { PATIENCE_MS } from "./patience";

const root = fileURLToPath(new URL("..", import.meta.url));
const appRoot = join(root, "dist");

export interface Driven {
  application: Application;
  platform: Platform;
  /** The main window's page. */
  page: Page;
  profile: string;
  /** Paths that the next file dialogs give, in order; null cancels. Without one, a dialog is cancelled. */
  answers: (string | string[] | null | Promise<string>)[];
  /** What the dialogs and the file manager were asked. */
  questions: (FileQuestion | { kind: "folder-opened" | "file-revealed"; path: string })[];
  /** Keeps a picture under tests/screenshots/, for people to look at. */
  screenshot(name: string): Promise<void>;
  resize(width: number, height?: number): Promise<void>;
  /** Another page of the application, such as a message box, by a part of its title or text. */
  otherPage(text: string): Promise<Page>;
  /** The page of a guest window, by a part of its address. */
  guestPage(address: string): Promise<Page>;
  /** Closes the application as a user does and waits until the library is shut. The profile stays. */
  close(): Promise<void>;
  /** Ends everything at once and removes the profile. */
  remove(): Promise<void>;
}

export interface DriveOptions {
  /** A profile that an earlier start has left; a fresh one when absent. */
  profile?: string;
  /** Paths of world books, as on the command line. */
  args?: string[];
}

/** Starts the built application on a throw-away profile, headless, with its dialogs answered by script. */
export async function drive({ profile = newProfile(), args = [] }: DriveOptions = {}): Promise<Driven> {
  const answers: Driven["answers"] = [];
  const questions: Driven["questions"] = [];
  const { platform, application } = await startHeadless(profile, scriptedDesktop(answers, questions));
  application.incoming(args, process.cwd());
  const browser = await attach(profile);
  const page = await findPage(browser, one => one.url().endsWith("/index.html"));
  await page.waitForSelector(".rail-link");
  return {
    application,
    platform,
    page,
    profile,
    answers,
    questions,
    async screenshot(name) {
      const folder = join(root, "tests", "screenshots");
      mkdirSync(folder, { recursive: true });
      await page.evaluate(() => document.fonts.ready.then(() => {}));
      await page.screenshot({ path: join(folder, `${name}.png`) });
    },
    async resize(width, height = 900) {
      await page.setViewportSize({ width, height });
    },
    otherPage: text => findPage(browser, async one => one !== page && (await one.innerText("body")).includes(text)),
    guestPage: address => findPage(browser, one => one !== page && one.url().includes(address)),
    async close() {
      await page.close({ runBeforeUnload: true });
      await application.ended;
      await platform.stop();
    },
    async remove() {
      await platform.stop();
      await application.ended;
      await removeProfile(profile);
    },
  };
}

/** The built application by itself, as `npm start` would start it. */
export async function startHeadless(
  profile: string,
  desktop = scriptedDesktop([], []),
): Promise<Pick<Driven, "platform" | "application">> {
  const platform = createPlatform({
    browser: findBrowser() ?? "",
    dataFolder: profile,
    headless: true,
    debugPort: true,
    extensionFolder: join(appRoot, "desktop", "extension"),
    appName: "澜庭汐屿",
    fontFolder: join(appRoot, "assets", "fonts"),
  });
  const { version } = JSON.parse(readFileSync(join(appRoot, "package.json"), "utf8"));
  const parts = {
    appRoot,
    dataFolder: profile,
    version,
    platform,
    desktop,
    credentials: plainCredentials,
  };
  const [, application] = await Promise.all([platform.start(MAIN_WINDOW), startApplication(parts)]);
  return { platform, application };
}

/** Says something in a conversation. While that is still opening, Enter sends nothing. */
export async function say(page: Page, words: string): Promise<void> {
  await page.fill("#l-draft:enabled", words);
  await page.locator(".wr-draft [type=submit]:enabled").waitFor();
  await page.press("#l-draft", "Enter");
}

/** The browser's last helpers may still write while their folder goes. */
export const removeProfile = (folder: string): Promise<void> =>
  until(() => {
    rmSync(folder, { recursive: true, force: true });
    return true;
  });

/** A throw-away profile with this library in it. */
export function profileWith(library: Library): string {
  const profile = newProfile();
  const store = openLibrary(profile);
  store.save(library);
  store.close();
  return profile;
}

export const newProfile = (): string => mkdtempSync(join(tmpdir(), "ltxy-profile-"));

/** Where the browser of an unpackaged build can be attached to. */
export async function debuggingAddress(profile: string): Promise<string> {
  const portFile = join(profile, "web", "DevToolsActivePort");
  // The browser makes the file before it writes into it.
  await until(() => existsSync(portFile) && readFileSync(portFile, "utf8").includes("\n"));
  return `http://127.0.0.1:${readFileSync(portFile, "utf8").split("\n")[0]}`;
}

async function attach(profile: string): Promise<Browser> {
  const browser = await chromium.connectOverCDP(await debuggingAddress(profile));
  const [context] = browser.contexts();
  // Without a listener Playwright agrees to every closing question by itself.
  context?.on("dialog", () => {});
  context?.setDefaultTimeout(PATIENCE_MS);
  for (const page of context?.pages() ?? []) await page.emulateMedia({ colorScheme: null });
  return browser;
}

/** Presses a button of a message box, which may be gone before the press has ended. */
export async function answerBox(box: Page, button: string): Promise<void> {
  try {
    await box.getByRole("button", { name: button }).click();
  } catch (error) {
    if (!box.isClosed()) throw error;
  }
}

/** Presses a button within a frame. Until the browser has drawn that, presses there go to the page around it. */
export async function pressInFrame(button: Locator): Promise<void> {
  await button.evaluate((it: HTMLElement) => {
    it.onmousemove = () => {
      it.onmousemove = null;
    };
  });
  await until(async () => {
    await button.hover();
    return button.evaluate((it: HTMLElement) => !it.onmousemove);
  });
  await button.click();
}

async function findPage(browser: Browser, matches: (page: Page) => boolean | Promise<boolean>): Promise<Page> {
  let found: Page | undefined;
  await until(async () => {
    for (const page of browser.contexts().flatMap(context => context.pages()))
      if (await Promise.resolve(matches(page)).catch(() => false)) found = page;
    return !!found;
  });
  return found as Page;
}

export async function until(isTrue: () => boolean | Promise<boolean>): Promise<void> {
  const end = Date.now() + PATIENCE_MS;
  let cause: unknown;
  // A page that is just being loaded can't answer.
  const look = async () => isTrue();
  while (!(await look().catch(error => void (cause = error)))) {
    if (Date.now() > end) throw new Error(`Waited in vain: ${isTrue}`, { cause });
    await new Promise(done => setTimeout(done, 25));
  }
}

function scriptedDesktop(answers: Driven["answers"], questions: Driven["questions"]): Desktop {
  return {
    async askForPath(question) {
      questions.push(question);
      return [(await answers.shift()) ?? null].flat()[0] ?? null;
    },
    async askForPaths(question) {
      questions.push({ ...question, kind: "open" });
      return [(await answers.shift()) ?? []].flat();
    },
    async openFolder(path) {
      questions.push({ kind: "folder-opened", path });
      return "";
    },
    async revealFile(path) {
      questions.push({ kind: "file-revealed", path });
    },
  };
}

/** Machines without a desktop have no keyring; what matters here is that keys come and go through one. */
const plainCredentials: Credentials = {
  encrypt: async text => Buffer.from(Buffer.from(text, "utf8").map(byte => byte ^ 0x5a)),
  decrypt: async bytes => Buffer.from(bytes.map(byte => byte ^ 0x5a)).toString("utf8"),
};
