import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import type { Book, Save } from "../contract/library";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import { type Driven, drive, pressInFrame, profileWith, until } from "./harness";
import { siteBook, widgetReply } from "./site-book";

let driven: Driven;
afterEach(() => driven.remove());

async function start(book: Book, saves: Save[]): Promise<Page> {
  const connections = [{ id: "pen", name: "替身", baseUrl: "http://127.0.0.1:9/v1", model: "stand-in" }];
  driven = await drive({ profile: profileWith(smallLibrary({ books: [book], saves, settings: { connections } })) });
  await driven.resize(1440);
  return driven.page;
}

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const row = (page: Page, name: string) => page.locator(".ui-line", { has: page.getByText(name, { exact: true }) });
const focused = (page: Page) => page.evaluate(() => document.activeElement?.textContent?.trim());

/** Whether the middle of an element can be seen and clicked. */
const isInSight = (page: Page, selector: string) =>
  page
    .locator(selector)
    .first()
    .evaluate(one => {
      const { x, y, width, height } = one.getBoundingClientRect();
      return one.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });

test("among many saves the one in hand stays in sight, and the keyboard where it was", async () => {
  const saves = Array.from({ length: 60 }, (_, at) =>
    smallSave(["雾起。", "灯亮了。\n【状态】警觉：是"], {
      id: `save-${at}`,
      name: `第 ${at} 夜`,
      updatedAt: new Date(Date.UTC(2026, 0, 1) - at * 1000).toISOString(),
    }),
  );
  const page = await start(smallBook({ panels: [{ title: "随身物品", items: [] }] }), saves);
  await button(page, "我的存档").click();

  // What has just been made is there to be opened again.
  await row(page, "第 3 夜").getByRole("button", { name: "整理成小说" }).click();
  await button(page, "保存书稿").click();
  await page.getByText("书稿已保存").waitFor();
  await button(page, "关闭小说编辑器").click();
  await until(async () => (await focused(page)) === "打开书稿");
  expect(await isInSight(page, "[data-act=manuscript]")).toBe(true);

  // Searching doesn't move the field, and whoever archives and restores goes on from there.
  const search = page.getByLabel("搜索存档");
  const place = (await search.boundingBox())?.x;
  await search.fill("第 40 夜");
  expect((await search.boundingBox())?.x).toBe(place);
  await row(page, "第 40 夜").getByRole("button", { name: "归档" }).press("Enter");
  await until(async () => (await focused(page)) === "还原");
  await page.keyboard.press("Enter");
  await until(async () => (await focused(page)) === "归档");

  await row(page, "第 40 夜").getByRole("button", { name: "继续" }).press("Enter");
  await page.locator("[data-reader]").waitFor();
  expect(await isInSight(page, ".wr-session[aria-pressed=true]")).toBe(true);
  expect(await isInSight(page, ".wr-now > summary")).toBe(true);
  // Only the story scrolls, never the window around it.
  expect(await page.locator("#stage").evaluate(one => one.scrollHeight - one.clientHeight)).toBe(0);

  // The proposed name can be typed over at once; the branch is read on without the mouse.
  await button(page, "从此分支").last().press("Enter");
  await page.keyboard.type("没有上船的那一夜");
  await page.keyboard.press("Enter");
  await page.locator(".wr-session[aria-pressed=true]", { hasText: "没有上船的那一夜" }).waitFor();
  await until(async () => !!(await focused(page))?.includes("灯亮了。"));

  await page.getByRole("button", { name: "经历与分支" }).click();
  await expect.poll(() => isInSight(page, ".rt-line[aria-current]")).toBe(true);
});

test("an author's form and a reply's widget put their words where the reader goes on", async () => {
  const book = siteBook();
  const page = await start(book, []);
  const widget = (selector: string) => page.frameLocator("iframe").locator(selector);
  await page.locator(".wr-card").getByRole("button", { name: book.title, exact: true }).click();
  await button(page, "自定义分支开局").click();
  await button(page, "打开原作开场").click();
  await widget("[name=name]").fill("沈砚");
  await widget("[name=怕黑]").fill("有一点");
  await pressInFrame(widget("button"));
  await button(page, "确认填入").click();
  await expect.poll(() => page.getByLabel("姓名").inputValue()).toBe("沈砚");
  await page.getByLabel("选择开场").selectOption("码头的清晨");
  await button(page, "进入故事").click();
  await page.getByText("沈砚，闻舟念出你的名字。").waitFor();
  expect(await isInSight(page, ".wr-draft textarea")).toBe(true);
  await driven.screenshot("reader-site-book");

  await page.getByRole("textbox", { name: "自由行动" }).fill("转动罗盘");
  await button(page, "手写结果").click();
  await page.getByLabel("行动结果").fill(widgetReply);
  await button(page, "写入存档").click();
  await page.getByText("指针停了一下。〔灯影一晃〕").waitFor();
  await button(page, "互动组件").click();
  await pressInFrame(widget("button"));
  await button(page, "确认填入").click();
  await until(() => page.evaluate(() => (document.activeElement as HTMLTextAreaElement).value === "往北走"));
  expect(await isInSight(page, ".wr-draft textarea")).toBe(true);
});
