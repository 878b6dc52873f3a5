import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { smallBook, smallLibrary } from "../src/story/fixtures";
import { type Driven, drive, profileWith, until } from "./harness";
import { type ModelService, startModelService } from "./model-service";

let service: ModelService;
let driven: Driven;
let page: Page;

const cover = readFileSync(new URL("../assets/jacket-tide.webp", import.meta.url));
const book = smallBook({ siteConfig: { pre_prompt: "海图画到哪里，岛就消失到哪里。玩家是新来的执笔员。" } });

beforeAll(async () => {
  service = await startModelService();
  const library = smallLibrary({ books: [book], settings: { connections: [service.connection] } });
  driven = await drive({ profile: profileWith(library) });
  await open();
});
afterAll(async () => {
  await driven?.remove();
  await service?.close();
});

async function open(): Promise<void> {
  await driven.page.evaluate(editorId => desktop.openReplica({ kind: "studio", editorId }), book.id);
  page = await driven.guestPage("/studio/");
  await page.waitForSelector("#summary");
}
const button = (name: string) => page.getByRole("button", { name, exact: true });

test("an author gives a work a cover, tries it, and publishes it", async () => {
  const file = { name: "海.webp", mimeType: "image/webp", buffer: cover };
  await page.locator(".st-cover input[type=file]").setInputFiles(file);
  await page.getByText("封面已上传").waitFor();
  await page.fill("#summary", "海图会吃岛");
  await button("保存").click();
  await page.getByText("已保存 ✓").waitFor();
  // The library holds it now, and only its path crosses.
  expect(await page.locator(".st-cover img").getAttribute("src")).toMatch(/^\/assets\/stored\//);

  service.reply("她数了数窗户。");
  await page.getByLabel("测试消息").fill("问问岛上还住着谁");
  await page.keyboard.press("Enter");
  await page.getByText("✓ 生成完成").waitFor();
  expect(await page.locator(".st-answer").innerText()).toBe("她数了数窗户。");

  await page.locator(".st-head").getByRole("button", { name: "发布", exact: true }).click();
  await page.locator("dialog").getByRole("button", { name: "发布", exact: true }).click();
  await page.getByText("已发布至汐屿轮回 ✓").waitFor();
  await button("保存").click();
  await page.getByText("published").waitFor();
});

test("the draft preview plays what was written last, apart from the published work", async () => {
  await page.fill("#summary", "再改一笔");
  await page.locator(".st-head").getByRole("button", { name: "草稿预览" }).click();
  await page.waitForURL(/\/play\/.*preview=draft/);
  await page.locator("#l-draft:enabled").waitFor();
  await page.goBack();
  await page.waitForSelector("#summary");
  expect(await page.inputValue("#summary")).toBe("再改一笔");
});

test("a window that closes keeps what wasn't saved", async () => {
  await page.fill("#summary", "没来得及保存的一句");
  await page.waitForTimeout(500);
  await page.close({ runBeforeUnload: false });
  await until(() => page.isClosed());
  await open();
  expect(await page.inputValue("#summary")).toBe("再改一笔");
  await button("恢复本机草稿").click();
  await button("恢复").click();
  expect(await page.inputValue("#summary")).toBe("没来得及保存的一句");
});

test("a configuration is carried away with its pictures", async () => {
  const [file] = await Promise.all([page.waitForEvent("download"), button("导出配置").click()]);
  expect(file.suggestedFilename()).toBe(`${book.title}-config.json`);
  const { cover, config } = JSON.parse(readFileSync(await file.path(), "utf8"));
  expect(cover).toMatch(/^data:image\/webp;base64,/);
  expect(config.pre_prompt).toBe(book.siteConfig?.pre_prompt);
});
