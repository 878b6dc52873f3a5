import { afterAll, beforeAll, expect, test } from "vitest";
import { openWeb, type WebPage } from "./web-page";

let web: WebPage;
beforeAll(async () => void (web = await openWeb()));
afterAll(() => web.close());

test("a reader plays a world in an ordinary browser, and finds it again in another", async () => {
  const { page, site, visit, another } = web;
  site.models.reply("炉子还温着，灰里埋着半枚丹药。");
  await visit("/play/cloud-ledger", "reader@example.com");
  const words = page.getByPlaceholder("输入消息");
  await words.fill("去丹房清点炉子");
  await words.press("Enter");
  await page.getByText("灰里埋着半枚丹药").waitFor();

  const other = await another(true);
  await other.visit("/play/cloud-ledger", "reader@example.com");
  await other.page.getByText("灰里埋着半枚丹药").waitFor();

  const stranger = await another(true);
  await stranger.visit("/play/cloud-ledger", "new@example.com");
  await stranger.page.getByText("账房在云上").first().waitFor();
  expect(await stranger.page.getByText("灰里埋着半枚丹药").count()).toBe(0);
});
