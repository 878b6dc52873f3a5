import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openWeb, type WebPage } from "./web-page";

let web: WebPage;
beforeAll(async () => void (web = await openWeb({ width: 360, height: 640, isPhone: true })));
beforeEach(() => web.visit("/social", "reader@example.com"));
afterAll(() => web.close());

/** Covers the lower part of the window as a keyboard does, which may push up the page to show a field. */
const showKeyboard = (height: number, pushed = 0) =>
  web.page.evaluate(
    ([height = 0, pushed = 0]) => {
      const view = visualViewport as VisualViewport;
      Object.defineProperty(view, "height", { configurable: true, get: () => innerHeight - height });
      Object.defineProperty(view, "offsetTop", { configurable: true, get: () => pushed });
      view.dispatchEvent(new Event("resize"));
    },
    [height, pushed],
  );

/** The gesture on Android: to the browser the same request as the Escape key, but no page hears of a key. */
async function goBack(): Promise<void> {
  const { page } = web;
  await page.evaluate(() => {
    addEventListener("keydown", event => event.stopImmediatePropagation(), { capture: true, once: true });
  });
  await page.keyboard.press("Escape");
}

test("the list of conversations doesn't cover why one couldn't be deleted", async () => {
  const { page, site, visit } = web;
  await visit("/play/mist-harbor");
  site.order("POST /conversations/delete", { refuse: [503, "现在太忙了。"], times: 1 });
  await page.getByRole("button", { name: "☰ 会话" }).tap();
  await page.getByTitle("删除该会话").first().tap();
  await page.getByRole("button", { name: "删除会话" }).tap();
  await page.getByRole("alert").filter({ hasText: "现在太忙了。" }).getByRole("button").tap();
});

test("why something failed is in sight, wherever it was pressed", async () => {
  const { page, site, visit } = web;
  const isSeen = () =>
    page
      .getByRole("alert")
      .last()
      .evaluate(reason => {
        const { left, top, width, height } = reason.getBoundingClientRect();
        return reason.contains(document.elementFromPoint(left + width / 2, top + height / 2));
      });
  await visit("/app/mist-harbor");
  site.order("POST /apps/favorite", { refuse: [503, "现在太忙了。"], times: 1 });
  const favourite = page.getByRole("button", { name: "收藏世界" });
  // The lowest place where it can be pressed.
  await favourite.evaluate(button => button.scrollIntoView({ block: "end" }));
  await favourite.tap();
  await expect.poll(isSeen).toBe(true);

  // Whoever ticks a box isn't writing.
  await page.getByRole("button", { name: "打开导航" }).first().tap();
  await page.getByRole("button", { name: "打开个人资料" }).tap();
  await page.getByRole("button", { name: "偏好设置" }).tap();
  site.order("PUT /user/settings", { refuse: [503, "现在太忙了。"], times: 1 });
  const letters = page.getByLabel("私信功能");
  await letters.evaluate(box => box.scrollIntoView({ block: "end" }));
  await letters.tap();
  await expect.poll(isSeen).toBe(true);
});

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
  expect(await page.getByRole("region", { name: "故事" }).evaluate(story => story === document.activeElement)).toBe(
    true,
  );
  await showKeyboard(0);
  await tools.waitFor();

  // Whoever has keys beside the screen goes on by them.
  site.models.reply(() => new Promise(() => {}));
  await draft.fill("我又喊了一声");
  await draft.press("Enter");
  await page.getByRole("button", { name: "停止" }).press("Enter");
  expect(await hasKeyboard()).toBe(true);
  site.models.reply();
});

test("a page that was pushed up for a dialog's field stays there", async () => {
  const { page, visit } = web;
  await visit("/play/mist-harbor");
  await page.getByRole("button", { name: "设置" }).waitFor();
  await page.evaluate(() => {
    globalThis.scrollTo = () => void document.body.append("回到页首");
  });
  await page.getByRole("button", { name: "设置" }).tap();
  await page.getByRole("heading", { name: "聊天设置" }).waitFor();
  await showKeyboard(290, 200);
  expect(await page.getByText("回到页首").count()).toBe(0);
});

test("the way back leads from a room to the rooms", async () => {
  const { page } = web;
  const rooms = page.getByRole("button", { name: "写作互助" });
  await rooms.tap();
  await page.getByRole("heading", { name: "写作互助" }).waitFor();
  await page.reload();
  await page.getByRole("heading", { name: "写作互助" }).waitFor();
  // It stays open for whoever looks into a post beside it.
  await page.getByRole("button", { name: "论坛" }).tap();
  await page.getByRole("button", { name: "把灯塔写塌的十种办法" }).tap();
  await page.getByRole("button", { name: "返回论坛" }).waitFor();
  await page.getByRole("button", { name: "聊天", exact: false }).first().tap();
  await page.getByRole("heading", { name: "写作互助" }).waitFor();
  await page.goBack();
  await page.goBack();
  await rooms.waitFor();
});

test("the way back closes what lies over the page", async () => {
  const { page } = web;
  await page.getByRole("button", { name: "打开导航" }).tap();
  const drawer = page.getByRole("dialog", { name: "站点导航" });
  await drawer.waitFor();
  await goBack();
  await drawer.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "删除好友 阿澄" }).tap();
  const question = page.getByRole("alertdialog", { name: "确定删除该好友？" });
  await question.waitFor();
  await goBack();
  await question.waitFor({ state: "detached" });
});

test("a finger that strokes over a dialog leaves the page behind it where it is", async () => {
  const { page, visit } = web;
  await visit("/app/mist-harbor");
  await page.getByRole("button", { name: "举报" }).tap();
  await page.getByRole("textbox", { name: "举报原因" }).waitFor();
  const top = await page.evaluate(() => scrollY);
  const finger = await page.context().newCDPSession(page);
  const move = (type: "touchStart" | "touchMove" | "touchEnd", y?: number) =>
    finger.send("Input.dispatchTouchEvent", { type, touchPoints: y === undefined ? [] : [{ x: 180, y }] });
  await move("touchStart", 500);
  for (let y = 480; y > 200; y -= 20) await move("touchMove", y);
  await move("touchEnd");
  // A page that moves does so with one of the next pictures.
  await page.screenshot();
  expect(await page.evaluate(() => scrollY)).toBe(top);
});

test("on a phone that lies on its side nothing to press lies under its camera", async () => {
  const { page } = web;
  await page.setViewportSize({ width: 844, height: 390 });
  const phone = await page.context().newCDPSession(page);
  await phone.send("Emulation.setSafeAreaInsetsOverride", { insets: { left: 59, leftMax: 59 } });
  const link = page.getByRole("link", { name: "签到" });
  await expect.poll(async () => (await link.boundingBox())?.x).toBeGreaterThanOrEqual(59);
});

test("whoever comes back from a work stands at the shelf where they left it", async () => {
  const { page, visit } = web;
  await visit("/stories");
  const work = page.locator(".lip-card").last();
  await work.scrollIntoViewIfNeeded();
  const place = () => page.evaluate(() => Math.round(scrollY));
  const left = await place();
  expect(left).toBeGreaterThan(1000);
  await work.tap();
  await page.locator(".lip-back").waitFor();
  await page.goBack();
  await expect.poll(place).toBe(left);
});
