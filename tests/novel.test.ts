import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Turn } from "../contract/library";
import { findBrowser } from "../desktop/platform/find-browser.js";
import { picture } from "../stand-in/model-answers";
import { smallBook, smallSave } from "../story/fixtures";
import { say, until } from "./harness";
import { inEachHome } from "./homes";
import { isKept } from "./web-page";

/** Any that a reader of an exported book may have. */
let browser: Browser;
beforeAll(async () => void (browser = await chromium.launch({ executablePath: findBrowser() ?? "" })));
afterAll(() => browser.close());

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

const chapter = (page: Page, name: string) => page.getByRole("option", { name }).click();
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const text = (page: Page) => page.getByLabel("章节正文").inputValue();

const book = smallBook({ siteConfig: { pre_prompt: "雾港" } });
/** Its model tells what comes after the beginning. */
const voyage = {
  ...book,
  id: "voyage",
  nodes: [{ id: "quay", title: "海上", text: "雾起。", encounters: [], choices: [] }],
};
/** One for every way to a manuscript. */
const saves = ["one", "two"].map(id => smallSave([turn("雾起。", "码头")], { id, name: id, book, replicaIntro: true }));
const voyages = ["three", "four"].map(id =>
  smallSave(
    [
      turn("雾起。", "码头", { replyMedia: picturesOf("灯塔", "渡船") }),
      turn("灯亮了。", "灯塔"),
      turn("天亮了。", "归途"),
    ],
    { id, name: id, book: voyage, replicaIntro: true },
  ),
);

/** Its next turns belong into the chapter that it has. */
const begun = smallSave([turn("雾起。", "海上")], { id: "five", name: "five", book: voyage, replicaIntro: true });

inEachHome({ books: [book, voyage], saves: [...saves, ...voyages, begun] }, home => {
  test("a save becomes a book: polished, edited, kept, exported, and gone on with after more play", async () => {
    const { models } = home;
    for (const [at, open] of home.manuscripts.entries()) {
      const save = voyages[at]?.id ?? "";
      let page = await open(voyage.id, save);

      // The second chapter is on its way when the writer stops; the first one's new text waits.
      const asked = models.requests.length;
      models.reply(({ prompt }) =>
        prompt.includes("灯亮了") ? { fault: "hang" } : "雾从海上来，像一封没有署名的信。",
      );
      await button(page, "AI 整理全书").click();
      await until(() => models.requests.length === asked + 2);
      await button(page, "停止整理").click();
      await page.getByText("已停止整理。").waitFor();
      await until(() => models.requests[asked + 1]?.isDropped ?? false);
      expect(await text(page)).toBe("雾起。");
      await button(page, "采用本章").click();
      await expect.poll(() => text(page)).toBe("雾从海上来，像一封没有署名的信。");
      await page.keyboard.press("Control+z");
      expect(await text(page)).toBe("雾起。");
      await page.keyboard.press("Control+Shift+z");

      // Each field and each chapter has steps of its own, where the browser would put back into one what was deleted in another.
      await page.getByLabel("书名").fill("雾");
      await chapter(page, "灯塔");
      await page.getByLabel("章节正文").fill("");
      await page.getByLabel("章节标题").fill("");
      await chapter(page, "码头");
      await page.getByLabel("章节标题").press("Control+z");
      expect(await page.getByLabel("章节标题").inputValue()).toBe("码头");
      await page.getByLabel("书名").press("Control+z");
      expect(await page.getByLabel("书名").inputValue()).toBe("雾港");
      await page.getByLabel("章节正文").press("Control+z");
      expect(await text(page)).toBe("雾起。");
      await page.keyboard.press("Control+Shift+z");
      expect(await text(page)).toBe("雾从海上来，像一封没有署名的信。");
      await page.getByLabel("选择章节").getByRole("option").nth(1).click();
      await page.getByLabel("章节标题").fill("灯下");
      await page.getByLabel("章节正文").fill("灯下有人。\n他没有回头。\n\n<b>门</b>开了。");
      await chapter(page, "码头");
      await page.getByText("选择本章插图（2）").click();
      await page.getByLabel("收录「渡船」").uncheck();
      await page.getByText("共 3 章 · 本章 1 幅插图").waitFor();
      await page.getByLabel("书名").fill("雾港来信");
      await page.keyboard.press("Control+s");
      await page.getByText(home.manuscriptSaved).waitFor();
      expect((await home.stored()).settings.novelManuscripts).toHaveLength(at + 1);

      const exportBook = () => home.takeFile(page, () => button(page, "导出小说").click());
      const pages = await exportBook();
      expect(pages.name).toBe("雾港来信.html");
      await readInBrowser(pages.text);
      await page.getByText("小说已导出。").waitFor();
      await page.getByLabel("导出格式").selectOption("txt");
      expect(await exportBook()).toEqual({
        name: "雾港来信.txt",
        text:
          "雾港来信\n\n\n第 1 章　码头\n\n雾从海上来，像一封没有署名的信。\n\n\n" +
          "第 2 章　灯下\n\n灯下有人。\n他没有回头。\n\n<b>门</b>开了。\n\n\n第 3 章　归途\n\n天亮了。",
      });
      await page.getByText("小说已导出。").waitFor();
      if (home.asksForPlaces) {
        await button(page, "导出小说").click();
        await page.getByText("已取消导出。").waitFor();
      }
      await page.keyboard.press("Escape");
      await page.getByText("共 3 章").waitFor({ state: "hidden" });

      const story = await home.play(voyage.id, save);
      models.reply("船开了。");
      await say(story, "上船");
      await story.locator(".msg:not(.unfinished) .bubble", { hasText: "船开了。" }).waitFor();
      if (story !== page) await home.leave(story);
      page = await open(voyage.id, save);
      expect(await page.getByLabel("选择章节").getByRole("option").allTextContents()).toEqual([
        "1　码头",
        "2　灯下",
        "3　归途",
        "4　海上",
      ]);
      await page.getByText("共 4 章 · 本章 1 幅插图").waitFor();
      await page.keyboard.press("Escape");
    }
  });

  test("what was written in the place of a chapter comes again after it was taken back", async () => {
    const open = home.manuscripts.at(-1) as (typeof home.manuscripts)[number];
    const page = await open(book.id, saves[1]?.id ?? "");
    const { keyboard } = page;
    const backAndForth = async () => {
      await keyboard.press("Control+z");
      const before = await text(page);
      await keyboard.press("Control+Shift+z");
      return [before, await text(page)];
    };
    await page.getByLabel("章节正文").press("Control+End");
    await keyboard.type("船来了。");
    await keyboard.press("Enter");
    await backAndForth();
    await keyboard.press("Control+a");
    await keyboard.insertText("一。\n\n二。");
    // After a text that ended with an empty line, the browser itself would leave nothing.
    const written = ["雾起。船来了。\n", "一。\n\n二。"];
    expect(await backAndForth()).toEqual(written);
    // The browser's menu.
    const browser = await page.context().newCDPSession(page);
    for (const [at, command] of ["undo", "redo"].entries()) {
      await browser.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] });
      expect(await text(page)).toBe(written[at]);
    }
    await keyboard.press("Escape");
    await button(page, "舍弃修改").click();
  });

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
      await page.getByText(home.manuscriptSaved).waitFor();
      await page.keyboard.press("Escape");
      await page.getByText("共 1 章").waitFor({ state: "hidden" });
    }
  });

  test("a novel takes in what its story tells in another window while it is being edited", async () => {
    const open = home.manuscripts.at(-1) as (typeof home.manuscripts)[number];
    const page = await open(voyage.id, begun.id);
    const play = (...turns: object[]) =>
      page.evaluate(
        async turns => {
          const { brightmoor_token: token } = localStorage;
          const headers = { "content-type": "application/json", ...(token && { authorization: `Bearer ${token}` }) };
          for (const turn of turns)
            await (
              await fetch("/api/apps/chat-messages", { method: "POST", headers, body: JSON.stringify(turn) })
            ).text();
        },
        turns.map(turn => ({ app_id: voyage.id, conversation_id: begun.id, ...turn })),
      );
    const save = async () => {
      await page.keyboard.press("Control+s");
      await page.getByText(home.manuscriptSaved).waitFor();
    };
    const nth = (at: number) => page.getByLabel("选择章节").getByRole("option").nth(at).click();
    await page.getByLabel("章节正文").fill("雾起。我写下第一句。");
    home.models.reply("船来了。");
    await play(...["一", "二", "三", "四"].map(query => ({ query })));
    await save();
    const told = ["一", "二", "三"].map(action => `\n\n${action}\n\n船来了。`);
    expect(await text(page)).toBe(`雾起。我写下第一句。${told.join("")}`);
    await nth(1);
    expect(await text(page)).toBe("四\n\n船来了。");
    await page.keyboard.press("Escape");

    await play({ query: "五" });
    await button(page, "整理成小说").click();
    await page.getByLabel("章节正文").fill("我写下的。");
    const { turns = [] } = (await home.stored()).saves.find(one => one.id === begun.id) ?? {};
    home.models.reply("船又来了。");
    await play({ regenerate: true, message_id: `${begun.id}|${turns.at(-1)?.id}|answer` }, { query: "六" });
    await save();
    expect(await text(page)).toBe("我写下的。");
    await nth(2);
    expect(await text(page)).toBe("五\n\n船又来了。\n\n六\n\n船又来了。");
    await page.keyboard.press("Escape");
  });

  test("what wasn't saved of a novel stands there again when its window has ended, unless it was given up", async () => {
    const open = home.manuscripts.at(-1) as (typeof home.manuscripts)[number];
    const page = await open(voyage.id, begun.id);
    const before = await text(page);
    await page.getByLabel("章节正文").fill("我写到一半。");
    await isKept(page, "我写到一半。");
    await home.reload(page);
    await button(page, "整理成小说").click();
    await page.getByText("有未保存的修改").waitFor();
    expect(await text(page)).toBe("我写到一半。");

    await page.keyboard.press("Escape");
    await button(page, "舍弃修改").click();
    await button(page, "整理成小说").click();
    await page.getByText("可直接编辑").waitFor();
    expect(await text(page)).toBe(before);
    await page.keyboard.press("Escape");

    // Where only the story leads to its manuscript, that is lost with it.
    const row = page.locator(".l-sessions li", { has: page.locator("[aria-pressed=true]") });
    await row.hover();
    await row.getByTitle("删除该会话").click();
    const question = await page.getByRole("alertdialog").locator("p").innerText();
    expect(question.includes("书稿")).toBe(home.manuscripts.length === 1);
    await button(page, "取消").click();
  });
});

/** The book stands alone: pictures inside, text as text, nothing that runs. */
async function readInBrowser(text: string): Promise<void> {
  const book = await browser.newPage();
  const requests: string[] = [];
  book.on("request", request => requests.push(request.url()));
  await book.setContent(text);
  await book.getByRole("link", { name: "第 2 章　灯下" }).click();
  await expect
    .poll(() => book.locator("#ch-1 p").allInnerTexts())
    .toEqual(["灯下有人。\n他没有回头。", "<b>门</b>开了。"]);
  const pictures = book.locator("img");
  expect(await pictures.evaluateAll(all => all.map(one => [one.getAttribute("alt"), one.clientWidth > 100]))).toEqual([
    ["灯塔", true],
  ]);
  expect(await book.locator("script").count()).toBe(0);
  expect(requests).toEqual([]);
  await book.close();
}
