import { existsSync, mkdtempSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe } from "vitest";
import type { Book, Library, Save } from "../contract/library";
import type { FileQuestion } from "../desktop/platform/types";
import { libraryOf } from "../online/libraries/libraries";
import type { User } from "../online/readers/people";
import { decide } from "../online/worlds/reviews";
import { newWorld } from "../online/worlds/worlds";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { smallLibrary } from "../story/fixtures";
import { answerBox, drive, profileWith, until } from "./harness";
import { openWeb } from "./web-page";

/**
 * Where the pages that play and write worlds live: windows of the application, or an ordinary browser. What holds for them
 * holds in both, so a test of theirs runs in each:
 *
 *     inEachHome({ books: [book] }, home => {
 *       test("…", async () => {
 *         const page = await home.play(book.id);
 *       });
 *     });
 *
 * What only one home has stands in a test of its own, over `drive` or `openWeb`.
 */
export interface Home {
  /** It writes, paints and speaks for whoever reads and writes here. */
  models: ModelService;
  /** Opens a world, in one of its reader's conversations if that is named. */
  play(world: string, save?: string): Promise<Page>;
  /** Opens the desk of a work, or its author's list of all. */
  write(work?: string): Promise<Page>;
  /** The works of the author, the saves of the reader and what belongs to them, as they are stored now. */
  stored(): Promise<Pick<Library, "books" | "drafts" | "saves" | "settings">>;
  /** What an author reads who has published a work. */
  published: string;
  /** Where readers find it. */
  shelf: string;
  /** Gives readers what was published: on the site somebody looks at it before. */
  approve(): Promise<void>;
  /** What a writer reads who has saved a manuscript. */
  manuscriptSaved: string;
  /** The ways to the manuscript of a save. */
  manuscripts: ((world: string, save: string) => Promise<Page>)[];
  /** Presses what gives a file, and keeps it. */
  takeFile(page: Page, press: () => Promise<void>): Promise<{ name: string; text: string }>;
  /** Whether somebody is asked where a file shall go, and may keep none. */
  asksForPlaces: boolean;
  /** Tries to close a page with something unsaved in it, and stays when asked. */
  stay(page: Page): Promise<void>;
  /** Loads a page with something unsaved in it anew, and lets it go when asked. */
  reload(page: Page): Promise<void>;
  /** The reader wishes for strong contrast, wherever that is set. */
  raiseContrast(page: Page): Promise<void>;
  /** Closes a page as its reader does. */
  leave(page: Page): Promise<void>;
  close(): Promise<void>;
}

/** What lies there at the beginning. */
interface Furniture {
  /** Worlds that the author has published. */
  books?: Book[];
  /** The reader's. */
  saves?: Save[];
}

const homes = { "in the application": openApplication, "on the site": openSite };

/** Opens each home once for all these tests. */
export function inEachHome(furniture: Furniture, tests: (home: Home) => void): void {
  for (const [name, open] of Object.entries(homes))
    describe(name, () => {
      const home = {} as Home;
      beforeAll(async () => void Object.assign(home, await open(furniture)));
      afterAll(() => home.close?.());
      tests(home);
    });
}

/** Asks the service as a page of either home does. A refusal is thrown. */
export const ask = <Answer>(page: Page, method: string, path: string, body?: object): Promise<Answer> =>
  page.evaluate(
    async ([method, path, body]) => {
      const { brightmoor_token: token } = localStorage;
      const headers = { "content-type": "application/json", ...(token && { authorization: `Bearer ${token}` }) };
      const answer = await (await fetch(`/api${path}`, { method, headers, body: body && JSON.stringify(body) })).json();
      if (answer.code !== 0) throw new Error(answer.msg);
      return answer.data;
    },
    [method, path, body] as const,
  );

const fromStory =
  (play: Home["play"]): Home["manuscripts"][number] =>
  async (world, save) => {
    const page = await play(world, save);
    await page.getByRole("button", { name: "整理成小说" }).click();
    await page.getByLabel("章节正文").waitFor();
    return page;
  };

async function openApplication({ books = [], saves = [] }: Furniture): Promise<Home> {
  const models = await startModelService();
  const { connection } = models;
  const settings = {
    connections: [connection],
    mediaModels: { image: { connectionId: connection.id, model: "painter" } },
  };
  const driven = await drive({ profile: profileWith(smallLibrary({ books, saves, settings })) });
  const play: Home["play"] = async (bookId, saveId) => {
    await driven.page.evaluate(world => desktop.openReplica(world), { kind: "play" as const, bookId, saveId });
    return driven.guestPage(`/play/${bookId}`);
  };
  return {
    models,
    play,
    async write(editorId) {
      await driven.page.evaluate(work => desktop.openReplica(work), { kind: "studio" as const, editorId });
      return driven.guestPage(editorId ? `/studio/${editorId}` : "/studio");
    },
    stored: () => driven.page.evaluate(async () => (await desktop.load()).db as Library),
    published: "已发布至汐屿轮回 ✓",
    shelf: "汐屿轮回",
    async approve() {},
    manuscriptSaved: "书稿已保存到本机。",
    manuscripts: [
      async (_world, save) => {
        const { page } = driven;
        await page.getByRole("button", { name: "我的存档" }).click();
        // Where a manuscript is kept, it stands below the saves.
        await page.locator(`:is([data-act=novel], [data-act=manuscript])[data-id="${save}"]`).last().click();
        await page.getByLabel("章节正文").waitFor();
        return page;
      },
      fromStory(play),
    ],
    asksForPlaces: true,
    async takeFile(_page, press) {
      const asked = driven.questions.length;
      const choice = until(() => driven.questions.length > asked).then(() => {
        const { name = "" } = driven.questions[asked] as FileQuestion;
        return join(mkdtempSync(join(driven.profile, "file-")), name);
      });
      driven.answers.push(choice);
      await press();
      const path = await choice;
      await until(() => existsSync(path));
      return { name: basename(path), text: readFileSync(path, "utf8") };
    },
    async stay(page) {
      if (page === driven.page) {
        await page.close({ runBeforeUnload: true });
        await page.getByText("关闭前舍弃尚未保存的小说修改？").waitFor();
        return page.getByRole("button", { name: "继续编辑" }).click();
      }
      const count = driven.platform.windows().length;
      await page.close({ runBeforeUnload: true });
      await answerBox(await driven.otherPage("未保存的内容"), "留下");
      await until(() => driven.platform.windows().length === count);
    },
    async reload(page) {
      const reloading = page.reload();
      await answerBox(await driven.otherPage("未保存的内容"), "离开");
      await reloading;
    },
    async raiseContrast() {
      await driven.page.click("#open-settings");
      await driven.page.click("#settings-tab-appearance");
      await driven.page.click("[data-setting=highContrast]");
      await driven.page.keyboard.press("Escape");
    },
    async leave(page) {
      await page.evaluate(() => location.assign("/__return"));
      await until(() => page.isClosed());
    },
    async close() {
      await driven.remove();
      await models.close();
    },
  };
}

/** Ids of two people, of whom the author has written nothing else. */
const READER = "reader";
const AUTHOR = "new";
/** A tab that shows it stays open, with the storage of who has signed in there. */
const ANY_FILE = "/manifest.webmanifest";

async function openSite({ books = [], saves = [] }: Furniture): Promise<Home> {
  const web = await openWeb();
  const { site, models, address } = web.site;
  // By itself it goes by the site's own worlds.
  models.reply();
  const [reader, author] = [READER, AUTHOR].map(id => site.people.users.get(id)) as [User, User];
  for (const book of books) site.worlds.set(book.id, newWorld(structuredClone(book), author.id, site.startedAt));
  const shelf = libraryOf(site, reader, "shelf");
  shelf.db.saves = structuredClone(saves);

  const { page: reading } = web;
  await web.visit(ANY_FILE, reader.email);
  let writing: Promise<Page> | undefined;
  const beginWriting = async () => {
    const { page, visit } = await web.another(true);
    await visit(ANY_FILE, author.email);
    return page;
  };
  const open = async (browser: Page, path: string) => {
    const page = await browser.context().newPage();
    // Whoever opens it waits for what they want to see.
    await page.goto(address + path, { waitUntil: "commit" });
    return page;
  };
  const play: Home["play"] = async (world, save) => {
    const latest = [`bm_play_conv_${world}`, save] as const;
    if (save) await reading.evaluate(([key, save = ""]) => localStorage.setItem(key, save), latest);
    return open(reading, `/play/${world}`);
  };
  return {
    models,
    play,
    manuscriptSaved: "书稿已保存。",
    manuscripts: [fromStory(play)],
    write: async work => open(await (writing ??= beginWriting()), work ? `/studio/${work}` : "/studio"),
    async stored() {
      const { books, drafts } = libraryOf(site, author, "works").db;
      const { saves, settings } = shelf.db;
      return { books, drafts, saves, settings };
    },
    published: "已提交审核，通过后出现在探索。",
    shelf: "探索",
    async approve() {
      for (const { id, author_id, status } of site.revisions)
        if (author_id === author.id && status === "pending") decide(site, id, { isApproved: true, note: "" });
    },
    asksForPlaces: false,
    async takeFile(page, press) {
      const [file] = await Promise.all([page.waitForEvent("download"), press()]);
      return { name: file.suggestedFilename(), text: readFileSync(await file.path(), "utf8") };
    },
    async stay(page) {
      const asked = page.waitForEvent("dialog");
      await page.close({ runBeforeUnload: true });
      await (await asked).dismiss();
    },
    async reload(page) {
      page.once("dialog", question => question.accept());
      await page.reload();
    },
    raiseContrast: page => page.emulateMedia({ contrast: "more" }),
    leave: page => page.close(),
    close: web.close,
  };
}
