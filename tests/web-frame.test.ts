import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, expect, test } from "vitest";
import { say } from "./harness";
import { openWeb, type WebPage } from "./web-page";
import { weigh } from "./weigh";

let web: WebPage;
beforeAll(async () => void (web = await openWeb()));
afterAll(() => web.close());

test("a session that ends by itself is taken up again over the page, and no word is lost", async () => {
  const { page, site, visit } = web;
  await visit("/play/cloud-ledger", "reader@example.com");
  const words = page.getByPlaceholder("输入消息");
  await words.fill("去丹房清点炉子");
  // As when the service has started anew.
  site.site.people.tokens.clear();
  await words.press("Enter");
  await page.getByRole("dialog").getByLabel("邮箱 / 账号").fill("reader@example.com");
  await page.getByLabel("密码", { exact: true }).fill("lantingxiyu");
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await words.inputValue()).toBe("去丹房清点炉子");
  expect(await page.getByText("请重新登录").count()).toBe(0);

  site.models.reply("炉子还温着。");
  await words.press("Enter");
  await page.getByText("炉子还温着").waitFor();

  // The conversation has gone as well.
  await words.fill("把灰倒掉");
  const reader = await site.signIn("reader@example.com");
  const { items } = await reader.get<{ items: { id: string }[] }>("/apps/conversations?app_id=cloud-ledger");
  for (const { id } of items)
    await reader.post("/conversations/delete", { app_id: "cloud-ledger", conversation_id: id });
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await page.locator(".wr-draft").getByRole("button", { name: "新对话" }).click();
  await expect.poll(() => words.isEnabled()).toBe(true);
  expect(await words.inputValue()).toBe("把灰倒掉");
});

test("a page follows whoever signs in beside it, and shows nothing of the reader before", async () => {
  const { page, site, visit, another } = web;
  site.models.reply("灰里埋着半枚丹药。");
  await visit("/play/cloud-ledger", "reader@example.com");
  const words = page.getByPlaceholder("输入消息");
  await words.fill("翻开炉灰");
  await words.press("Enter");
  await page.getByText("灰里埋着半枚丹药").waitFor();
  await words.fill("只给我自己看的话");

  const beside = await another();
  await beside.visit("/", "new@example.com");
  // Beside a story the side bar is folded.
  await page.getByText("初来的人").first().waitFor({ state: "attached" });
  await page.getByText("账房在云上").first().waitFor();
  expect(await page.getByText("灰里埋着半枚丹药").count()).toBe(0);
  expect(await words.inputValue()).toBe("");
});

test("a dialog that was for whoever has signed in or out beside the page doesn't open again by itself", async () => {
  const { page, visit, another } = web;
  await visit("/", null);
  const beside = await another();
  const dialog = page.getByRole("dialog");
  const signIn = page.getByRole("button", { name: "登录 / 注册" });
  const profile = page.getByRole("button", { name: "打开个人资料" });
  await signIn.click();
  await dialog.waitFor();
  await beside.visit("/", "reader@example.com");
  await profile.click();
  await dialog.waitFor();
  await beside.visit("/", null);
  await signIn.waitFor();
  expect(await dialog.count()).toBe(0);
  await beside.visit("/", "new@example.com");
  await profile.waitFor();
  expect(await dialog.count()).toBe(0);
  await beside.page.close();
});

test("a page that couldn't be fetched says so, and comes when it is asked for again", async () => {
  const { another } = web;
  const { page, visit } = await another(true);
  await visit("/auth");
  await page.route(/explore-page/, route => route.abort());
  await page.getByRole("link", { name: "返回探索" }).click();
  await page.getByText("网络连接中断，请恢复连接后重试。").waitFor();
  await page.unroute(/explore-page/);
  await page.getByRole("button", { name: "重试" }).click();
  await page.getByRole("heading", { name: "漫游澜庭汐屿" }).waitFor();
});

test("a page that can't begin says so in the reader's language, and needs nothing else for it", async () => {
  const { another, site } = web;
  const { page, visit } = await another(true);
  await visit("/manifest.webmanifest", "reader@example.com");
  await page.evaluate(() => localStorage.setItem("bm_lang", "de"));
  const begin = async (lost: RegExp, words: string) => {
    await page.route(lost, route => route.abort());
    await page.goto(`${site.address}/forum`);
    await page.getByText(words).waitFor();
    await page.unroute(lost);
  };
  await begin(/static\/index-.*js/, "Die Seite lädt noch.");
  await begin(/static\/de-.*js/, "Die Seite lädt noch.");
  await begin(/auth\/me/, "Das hat nicht geklappt.");
  await page.getByRole("button", { name: "Erneut versuchen" }).click();
  await page.getByRole("heading", { name: "论坛" }).waitFor();

  // Until it is known who reads, the page isn't empty.
  let answer = () => {};
  site.order("GET /auth/me", { until: new Promise<void>(done => (answer = done)) });
  await page.reload();
  await page.locator("#root > .loading").waitFor({ state: "attached" });
  const beginning = page.locator("#boot-splash");
  await beginning.waitFor();
  answer();
  await beginning.waitFor({ state: "hidden" });
});

test("whoever works with the keyboard goes on beside what has gone", async () => {
  const { another } = web;
  const { page, visit } = await another(true);
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  await visit("/", "reader@example.com");
  await page.getByRole("button", { name: "忽略本次签到提醒" }).press("Enter");
  const next = await page.locator(".l-strips :is(a, button)").first().textContent();
  await expect.poll(focused).toBe(next);
  await visit("/stories");
  await page.getByRole("button", { name: "下一页" }).press("Enter");
  await expect.poll(focused).toBe("小说");
  await visit("/workshop?kind=novel&work=seventh-letter");
  await page.locator(".lpb-text").fill("雨停了。");
  await page.getByRole("button", { name: "撤销" }).press("Enter");
  await expect.poll(focused).toBe("重做");
});

test("the button that shows a password doesn't cover it where the page runs from right to left", async () => {
  const { page, visit } = await web.another(true);
  await visit("/auth");
  await page.locator(".l-auth-locale select").selectOption("ar");
  await page.locator("html[dir=rtl]").waitFor();
  const field = await page.locator("[type=password]").boundingBox();
  const button = await page.locator("[type=password] + button").boundingBox();
  expect(button?.x).toBeGreaterThan((field?.x ?? 0) + (field?.width ?? 0) / 2);
  await page.close();
});

test("whoever works in the drawer by keyboard goes on there, and from its dialogs on the page", async () => {
  const { page, visit } = web;
  await page.setViewportSize({ width: 600, height: 800 });
  await visit("/social", "reader@example.com");
  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent);
  const menu = page.getByRole("button", { name: "打开导航" });
  const help = page.getByRole("button", { name: "帮助与反馈" });
  await menu.press("Enter");
  await expect.poll(focused).toBe("关闭导航");
  await page.evaluate(() => {
    const offer = { prompt: async () => {}, userChoice: Promise.resolve() };
    dispatchEvent(Object.assign(new Event("beforeinstallprompt"), offer));
  });
  await page.getByRole("button", { name: "安装到设备" }).press("Enter");
  await expect.poll(focused).toBe("帮助与反馈");
  await help.press("Enter");
  await page.getByRole("dialog", { name: "帮助与反馈" }).waitFor();
  await page.keyboard.press("Escape");
  await expect.poll(focused).toBe("打开导航");

  await menu.press("Enter");
  await page.locator(".sidebar .side-section-label").first().click();
  await page.keyboard.press("Escape");
  await expect.poll(focused).toBe("打开导航");

  // It doesn't cover the page to which a dialog leads.
  await menu.press("Enter");
  await page.getByRole("button", { name: "消息" }).press("Enter");
  await page.getByRole("link", { name: "查看全部" }).press("Enter");
  await page.waitForURL(/\/user$/);
  await page.locator(".sidebar.mobile-open").waitFor({ state: "detached" });
  await page.setViewportSize({ width: 1280, height: 800 });
});

test("messages that are read in the frame are read on the page behind it too", async () => {
  const { another } = web;
  const { page, visit } = await another(true);
  await visit("/user?tab=notifs", "reader@example.com");
  await page.locator(".l-unread").first().waitFor();
  await page.getByRole("button", { name: "消息", exact: true, description: /^3 / }).click();
  await page.getByRole("button", { name: "全部已读" }).click();
  await expect.poll(() => page.locator(".l-unread").count()).toBe(0);
});

test("the frame says of no list that it is empty before it has read it", async () => {
  const { another, site } = web;
  const { page, visit } = await another(true);
  const lists = { 公告: "GET /system/announcements", 消息: "GET /user/notifications" };
  const recover = Object.values(lists).map(line => site.order(line, { refuse: [503, "暂时无法读取。"] }));
  await visit("/forum", "reader@example.com");
  for (const [place, name] of Object.keys(lists).entries()) {
    await page.getByRole("button", { name, exact: true }).click();
    const dialog = page.getByRole("dialog", { name });
    await dialog.getByText("暂时无法读取。").waitFor();
    recover[place]?.();
    await dialog.getByRole("button", { name: "重试" }).click();
    await dialog.getByRole("article").first().waitFor();
    await page.keyboard.press("Escape");
  }
});

test("what is written to the site's keepers is never said to have arrived when it hasn't", async () => {
  const { another, site } = web;
  const { page, visit } = await another(true);
  await visit("/forum", "reader@example.com");
  const open = () => page.getByRole("button", { name: "帮助与反馈" }).first().click();
  const words = page.getByLabel("问题说明");
  const send = page.getByRole("dialog").locator("[type=submit]");
  await open();
  await words.fill("灯塔的灯不亮。");
  await send.click();
  await page.getByRole("heading", { name: "反馈已收到" }).waitFor();

  await words.fill("船也没有来。");
  const refuse = site.hold("POST /feedback", [503, "现在太忙了。"]);
  await send.click();
  await page.keyboard.press("Escape");
  await open();
  await words.fill("码头空着。");
  refuse();
  await page.getByRole("alert").filter({ hasText: "现在太忙了。" }).waitFor();
  expect(await words.inputValue()).toBe("船也没有来。\n码头空着。");
  expect(await page.getByRole("heading", { name: "反馈已收到" }).count()).toBe(0);

  // Whoever looks whether there is an answer doesn't take the old list for the newest.
  await page.getByRole("button", { name: "我的反馈" }).click();
  await page.getByText("灯塔的灯不亮。").waitFor();
  site.order("GET /feedback", { refuse: [503, "现在太忙了。"], times: 1 });
  await page.getByRole("button", { name: "刷新" }).click();
  await page.getByRole("alert").waitFor();
  expect(await page.getByText("灯塔的灯不亮。").count()).toBe(1);
});

test("a dialog that can't be fetched says so, and leaves the page as it is", async () => {
  const { another } = web;
  const { page, visit } = await another(true);
  await visit("/forum");
  await page.route(/auth-dialog/, route => route.abort());
  await page.getByRole("button", { name: "登录 / 注册" }).click();
  const dialog = page.getByRole("dialog", { name: "网络连接中断，请恢复连接后重试。" });
  await dialog.getByRole("button", { name: "关闭" }).click();
  await page.getByRole("heading", { name: "论坛" }).waitFor();
});

test("signing out leads home, and the next reader signs in there", async () => {
  const { site, another } = web;
  const { page, visit } = await another(true);
  // As in Safari.
  await page.addInitScript(() => Reflect.deleteProperty(window, "requestIdleCallback"));
  await visit("/studio", "reader@example.com");
  const title = page.getByLabel("作品名", { exact: true });
  await page.getByText("写第一场相遇").click();
  await title.fill("还没写完的开头");
  await page.getByRole("button", { name: "打开个人资料" }).click();
  await page.getByRole("button", { name: "登出" }).click();
  await page.getByRole("button", { name: "登录 / 注册" }).click();
  expect(page.url()).toBe(`${site.address}/`);
  await page.getByLabel("邮箱 / 账号").fill("new@example.com");
  await page.getByLabel("密码", { exact: true }).fill("lantingxiyu");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "打开个人资料" }).getByText("初来的人").waitFor();
  await visit("/studio");
  await page.getByText("写第一场相遇").click();
  await expect.poll(() => title.inputValue()).toBe("");
});

test("announcements that a reader knows don't open by themselves again, and a new one does", async () => {
  const { page, site, visit } = web;
  await visit("/", "");
  const dialog = page.getByRole("dialog", { name: "公告" });
  // Each press asks for the announcements anew.
  const ask = () => page.getByRole("button", { name: "无图模式" }).dispatchEvent("click");
  await page.evaluate(() => localStorage.clear());
  await ask();
  await dialog.getByRole("button", { name: "知道了" }).click();
  await ask();
  await pause(2000);
  expect(await dialog.count()).toBe(0);
  site.site.announcements.unshift({ id: "new", title: "灯又亮了", content: "今晚开船。", is_important: false });
  await ask();
  await dialog.getByText("灯又亮了").waitFor();
  await dialog.getByRole("button", { name: "知道了" }).click();
  // Whoever looks for them finds the newest.
  site.site.announcements.unshift({ id: "newer", title: "船已开", content: "明早回来。", is_important: false });
  await page.getByRole("button", { name: "公告" }).click();
  await dialog.getByText("船已开").waitFor();
  await dialog.getByRole("button", { name: "关闭" }).click();
});

test("pages and dialogs that have been left leave nothing behind", async () => {
  const { another } = web;
  const { page, visit } = await another(true);
  await visit("/forum", "reader@example.com");
  const posts = page.locator(".l-posts button");
  const read = async (from: number, to: number) => {
    for (let place = from; place < to; place++) {
      await posts.nth(place).click();
      await page.getByPlaceholder("发表评论…").fill("写了一半");
      await page.getByRole("button", { name: "帮助与反馈" }).first().click();
      await page.getByRole("dialog").waitFor();
      await page.keyboard.press("Escape");
      await page.goBack();
      await posts.first().waitFor();
    }
    return weigh(page);
  };
  const [before, after] = [await read(0, 3), await read(3, 9)];
  expect(after.nodes).toBeLessThan(1.1 * before.nodes);
  expect(after.listeners).toBeLessThan(1.1 * before.listeners);
});

test("who does without pictures has none behind and in a story either, and in no other tab", async () => {
  const { site } = web;
  const { page, visit } = await web.another(true);
  const world = site.site.worlds.get("umbrella-shop");
  if (!world) throw new Error("There is no such world.");
  const { book } = world;
  const pictures = { bg_image: book.cover, cg_images: [{ name: "炉", image: book.cover, keywords: "炉子" }] };
  world.book = { ...book, siteConfig: { ...book.siteConfig, ...pictures } };
  site.models.reply("炉子还温着。");
  await visit("/play/umbrella-shop", "new@example.com");
  await say(page, "去丹房");
  const shown = page.locator("[data-pictured], .chat-body img:visible");
  await expect.poll(() => shown.count()).toBe(2);
  const tab = await page.context().newPage();
  await tab.goto(`${site.address}/forum`);
  await page.getByRole("button", { name: "无图模式" }).click();
  await expect.poll(() => shown.count()).toBe(0);
  await tab.getByRole("button", { name: "无图模式", pressed: true }).waitFor();
  await page.context().close();
});
