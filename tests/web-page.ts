import { type BrowserContext, chromium, type Page } from "playwright-core";
import { expect } from "vitest";
import { findBrowser } from "../desktop/platform/find-browser.js";
import { type RunningSite, startSite } from "../online/start";
import { PATIENCE_MS } from "./patience";

export interface WebPage {
  page: Page;
  /** The service, which takes orders, and whose models say what a test wants. */
  site: RunningSite;
  /**
   * Opens a page. With an account it is that reader's from then on; with null, a guest's. Announcements don't open by
   * themselves, or they would come between any two steps.
   */
  visit(path: string, account?: string | null): Promise<void>;
  /** A second window of the same browser, or with `apart` that of somebody else, whose browser may speak another language. */
  another(apart?: boolean, locale?: string): Promise<Pick<WebPage, "page" | "visit">>;
  /** A browser of its own, which keeps everything in this folder. */
  withProfile(folder: string): Promise<Pick<WebPage, "page" | "visit">>;
  close(): Promise<void>;
}

interface Wishes {
  width?: number;
  height?: number;
  paceMs?: number;
  /** A sound file that the microphone hears, from its beginning each time it is opened. */
  hears?: string;
  /** With moving stars, our typefaces and all that the browser does beside the page. It takes twice the time. */
  isWhole?: boolean;
  /** It is touched, and a page has the width that it asks for. */
  isPhone?: boolean;
}

/** Settles when the browser has stored these words for a page, in whichever of its databases, or no longer has them. */
export const isKept = (page: Page, words: string, isThere = true): Promise<void> =>
  expect
    .poll(() =>
      page.evaluate(async words => {
        const answerTo = <Answer>(request: IDBRequest<Answer>) =>
          new Promise<Answer>((done, fail) => {
            request.onsuccess = () => done(request.result);
            request.onerror = () => fail(request.error);
          });
        for (const { name = "" } of await indexedDB.databases()) {
          const database = await answerTo(indexedDB.open(name));
          const stores = [...database.objectStoreNames];
          const records = await Promise.all(
            stores.map(store => answerTo(database.transaction(store).objectStore(store).getAll())),
          );
          database.close();
          if (JSON.stringify(records).includes(words)) return true;
        }
        return false;
      }, words),
    )
    .toBe(isThere);

/** The built pages of the browser edition in a real browser, answered by the real service. */
export async function openWeb({
  width = 1280,
  height = 800,
  paceMs = 0,
  hears,
  isWhole,
  isPhone = false,
}: Wishes = {}): Promise<WebPage> {
  const site = await startSite({ paceMs });
  const launching = {
    executablePath: findBrowser() ?? undefined,
    // Where no language is set, it would call every file with a Chinese name "download".
    env: { ...process.env, LC_ALL: "C.UTF-8" },
    args: [
      ...(isWhole ? [] : ["--disable-remote-fonts", "--js-flags=--single-threaded"]),
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
      ...(hears
        ? [
            "--use-fake-device-for-media-stream",
            "--use-fake-ui-for-media-stream",
            `--use-file-for-fake-audio-capture=${hears}`,
          ]
        : []),
    ],
  };
  const browser = await chromium.launch(launching);
  const looks = {
    reducedMotion: isWhole ? "no-preference" : "reduce",
    colorScheme: "dark",
    viewport: { width, height },
    isMobile: isPhone,
    hasTouch: isPhone,
    locale: "zh-CN",
  } as const;

  async function open(context: BrowserContext): Promise<Pick<WebPage, "page" | "visit">> {
    context.setDefaultTimeout(PATIENCE_MS);
    await context.addInitScript(() => {
      // A new day may begin while the page is open.
      for (const time of [Date.now(), Date.now() + 86_400_000])
        localStorage.setItem(`bm_ann_dismiss_${new Date(time).toISOString().slice(0, 10)}`, "1");
    });
    const page = await context.newPage();
    return {
      page,
      async visit(path, account) {
        if (account !== undefined) {
          const token = account && (await site.signIn(account)).token;
          // Any file of the site's own, so that its storage can be written before a page reads it.
          await page.goto(`${site.address}/manifest.webmanifest`);
          await page.evaluate(token => {
            if (token) localStorage.setItem("brightmoor_token", token);
            else localStorage.removeItem("brightmoor_token");
          }, token);
        }
        await page.goto(site.address + path);
      },
    };
  }

  const context = await browser.newContext(looks);
  return {
    ...(await open(context)),
    site,
    another: async (apart, locale = looks.locale) =>
      open(apart ? await browser.newContext({ ...looks, locale }) : context),
    withProfile: async folder => open(await chromium.launchPersistentContext(folder, { ...launching, ...looks })),
    async close() {
      await browser.close();
      await site.close();
    },
  };
}
