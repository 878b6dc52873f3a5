import { readFileSync } from "node:fs";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import type { Library, Save, Turn } from "../contract/library";
import { openLibrary } from "../desktop/library/storage";
import { findBrowser } from "../desktop/platform/find-browser.js";
import { picture } from "../stand-in/model-answers";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import { type Driven, drive, profileWith, until } from "./harness";
import { inEachHome } from "./homes";

let driven: Driven;
let service: ModelService;

const turn = (text: string, title: string, changes: Partial<Turn> = {}): Partial<Turn> => ({
  text,
  title,
  action: "",
  ...changes,
});

const picturesOf = (...names: string[]) =>
  names.map(name => ({
    id: name,
    kind: "image" as const,
    type: "image/png",
    url: `data:image/png;base64,${picture(name).toString("base64")}`,
    name,
    illustration: true,
  }));

/** A profile whose library holds this save and the stand-in model. */
async function profileOf(save: Save): Promise<string> {
  service = await startModelService();
  const settings = { connections: [service.connection] };
  return profileWith(smallLibrary({ books: [save.book], saves: [save], settings }));
}

async function openNovel(act = "整理成小说"): Promise<Page> {
  const { page } = driven;
  await page.getByRole("button", { name: "我的存档" }).click();
  await page.getByRole("button", { name: act }).click();
  await page.getByLabel("章节正文").waitFor();
  return page;
}

const chapter = (page: Page, name: string) => page.getByRole("option", { name }).click();
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const text = (page: Page) => page.getByLabel("章节正文").inputValue();

test("a save becomes a book: polished, edited, kept, exported, and gone on with after more play", async () => {
  onTestFinished(async () => {
    await driven?.remove();
    await service?.close();
  });
  const story = smallSave([
    turn("雾起。", "码头", { replyMedia: picturesOf("灯塔", "渡船") }),
    turn("灯亮了。", "灯塔"),
    turn("天亮了。", "归途"),
  ]);
  const profile = await profileOf(story);
  driven = await drive({ profile });
  let page = await openNovel();

  // The second chapter is on its way when the writer stops; the first one's new text waits.
  service.reply(({ prompt }) => (prompt.includes("灯亮了") ? { fault: "hang" } : "雾从海上来，像一封没有署名的信。"));
  await button(page, "AI 整理全书").click();
  await until(() => service.requests.length === 2);
  await button(page, "停止整理").click();
  await page.getByText("已停止整理。").waitFor();
  await until(() => service.requests[1]?.isDropped ?? false);
  expect(await text(page)).toBe("雾起。");
  await button(page, "采用本章").click();
  expect(await text(page)).toBe("雾从海上来，像一封没有署名的信。");
  await page.keyboard.press("Control+z");
  expect(await text(page)).toBe("雾起。");
  await page.keyboard.press("Control+Shift+z");

  await chapter(page, "灯塔");
  await page.getByLabel("章节标题").fill("灯下");
  await page.getByLabel("章节正文").fill("灯下有人。\n他没有回头。\n\n<b>门</b>开了。");
  await chapter(page, "码头");
  await page.getByText("选择本章插图（2）").click();
  await page.getByLabel("收录「渡船」").uncheck();
  await page.getByText("共 3 章 · 本章 1 幅插图").waitFor();
  await page.getByLabel("书名").fill("雾港来信");
  await page.keyboard.press("Control+s");
  await page.getByText("书稿已保存到本机。").waitFor();

  const html = join(profile, "书.html");
  const txt = join(profile, "书.txt");
  driven.answers.push(html, txt, null);
  await button(page, "导出小说").click();
  await page.getByText("小说已导出。").waitFor();
  await page.getByLabel("导出格式").selectOption("txt");
  await button(page, "导出小说").click();
  await until(() => driven.questions.length === 2);
  await page.getByText("小说已导出。").waitFor();
  await button(page, "导出小说").click();
  await page.getByText("已取消导出。").waitFor();
  expect(driven.questions).toMatchObject([{ name: "雾港来信.html" }, { name: "雾港来信.txt" }, {}]);
  expect(readFileSync(txt, "utf8")).toBe(
    "雾港来信\n\n\n第 1 章　码头\n\n雾从海上来，像一封没有署名的信。\n\n\n" +
      "第 2 章　灯下\n\n灯下有人。\n他没有回头。\n\n<b>门</b>开了。\n\n\n第 3 章　归途\n\n天亮了。",
  );
  await readInBrowser(html);
  await driven.close();

  const library = openLibrary(profile);
  const db = library.get() as Library;
  db.saves[0]?.turns.push({ ...story.turns[0], id: "later", title: "海上", text: "船开了。", replyMedia: [] } as Turn);
  library.save(db);
  library.close();
  driven = await drive({ profile });
  page = await openNovel("打开书稿");
  expect(await page.getByLabel("选择章节").getByRole("option").allTextContents()).toEqual([
    "1　码头",
    "2　灯下",
    "3　归途",
    "4　海上",
  ]);
  await page.getByText("共 4 章 · 本章 1 幅插图").waitFor();
});

/** The book stands alone: pictures inside, text as text, nothing that runs. */
async function readInBrowser(file: string): Promise<void> {
  const browser = await chromium.launch({ executablePath: findBrowser() ?? "" });
  const book = await browser.newPage();
  const requests: string[] = [];
  book.on("request", request => requests.push(request.url().slice(0, 5)));
  await book.goto(`file://${file}`);
  await book.getByRole("link", { name: "第 2 章　灯下" }).click();
  expect(await book.locator("#ch-1 p").allInnerTexts()).toEqual(["灯下有人。\n他没有回头。", "<b>门</b>开了。"]);
  const pictures = book.locator("img");
  expect(await pictures.evaluateAll(all => all.map(one => [one.getAttribute("alt"), one.clientWidth > 100]))).toEqual([
    ["灯塔", true],
  ]);
  expect(await book.locator("script").count()).toBe(0);
  expect(new Set(requests)).toEqual(new Set(["file:"]));
  await browser.close();
}

const book = smallBook({ siteConfig: { pre_prompt: "雾港" } });
/** One for every way to a manuscript. */
const saves = ["one", "two"].map(id => smallSave([turn("雾起。", "码头")], { id, name: id, book, replicaIntro: true }));

inEachHome({ books: [book], saves }, home => {
  test("unsaved words are never lost: not by Escape, not by closing the page, not by typing while it saves", async () => {
    for (const [at, open] of home.manuscripts.entries()) {
      const page = await open(book.id, saves[at]?.id ?? "");
      await page.getByLabel("章节正文").fill("雾起。我写下第一句。");
      // Left to itself, the browser closes every dialog after a few presses.
      for (let press = 0; press < 6; press++) await page.keyboard.press("Escape");
      expect(await text(page)).toBe("雾起。我写下第一句。");
      await home.stay(page);

      await page.getByLabel("章节正文").focus();
      await page.keyboard.press("Control+End");
      await page.keyboard.press("Control+s");
      await page.keyboard.type("ab");
      await page.getByText("有未保存的修改").waitFor();
      expect(await text(page)).toBe("雾起。我写下第一句。ab");
      await page.keyboard.press("Control+s");
      await page.getByText("书稿已保存到本机。").waitFor();
      await page.keyboard.press("Escape");
      await page.getByText("共 1 章").waitFor({ state: "hidden" });
    }
  }, 120_000);
});
