import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openWeb, type WebPage } from "./web-page";

let web: WebPage;
beforeAll(async () => void (web = await openWeb({ width: 360, height: 640, isPhone: true })));
beforeEach(() => web.visit("/social", "reader@example.com"));
afterAll(() => web.close());

/** Covers the lower part of the window as a keyboard does. */
const showKeyboard = (height: number) =>
  web.page.evaluate(height => {
    const view = visualViewport as VisualViewport;
    Object.defineProperty(view, "height", { configurable: true, get: () => innerHeight - height });
    view.dispatchEvent(new Event("resize"));
  }, height);

test("the keyboard covers no reply", async () => {
  const { page, site, visit } = web;
  await visit("/play/mist-harbor");
  const draft = page.getByPlaceholder("输入消息");
  const hasKeyboard = () => draft.evaluate(field => field === document.activeElement);
  const tools = page.getByRole("button", { name: "回到底部" });
  await page.getByRole("button", { name: "去水文站确认低潮" }).tap();
  await page.locator(".chat-body").getByText("去水文站确认低潮").first().waitFor();
  expect(await hasKeyboard()).toBe(false);

  site.models.reply("灯塔上有人应了一声。");
  await draft.tap();
  await showKeyboard(290);
  await tools.waitFor({ state: "hidden" });
  await draft.fill("我朝灯塔喊了一声");
  await page.getByRole("button", { name: "发送" }).tap();
  await page.getByText("灯塔上有人应了一声").waitFor();
  expect(await hasKeyboard()).toBe(false);
  await showKeyboard(0);
  await tools.waitFor();
});
