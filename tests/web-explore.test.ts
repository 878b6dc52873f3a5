import type { Locator } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { withdrawWorld } from "../online/worlds/reviews";
import { newWorld } from "../online/worlds/worlds";
import { openWeb, type WebPage } from "./web-page";

let web: WebPage;
beforeAll(async () => void (web = await openWeb({ width: 1440, height: 900 })));
afterAll(() => web.close());

test("whoever comes back to the worlds stands where they left", async () => {
  const { page, visit, site } = web;
  await visit("/");
  const planets = page.locator(".l-planet");
  const genres = page.getByRole("group", { name: "选择题材" });
  await genres.getByRole("button", { name: "悬疑" }).click();
  // The first world is of this genre too, and tells nothing.
  await planets.filter({ hasText: "星河末班车" }).waitFor({ state: "detached" });
  const chosen = (await planets.nth(2).getAttribute("aria-label")) ?? "";
  await planets.nth(2).click();
  await page.getByRole("link", { name: "进入世界" }).first().click();
  await page.getByRole("heading", { level: 1, name: chosen }).waitFor();

  await page.getByRole("link", { name: "返回探索星域" }).click();
  await page.locator(".l-planet[aria-pressed=true]").waitFor();
  expect(await page.locator(".l-planet[aria-pressed=true]").getAttribute("aria-label")).toBe(chosen);
  expect(await genres.getByRole("button", { name: "悬疑" }).getAttribute("aria-pressed")).toBe("true");

  await genres.getByRole("button", { name: "全部世界" }).click();
  await page.getByRole("button", { name: "下一页" }).click();
  await page.getByText("2 / 2").waitFor();
  const card = page.locator(".l-library .l-world-card").last();
  await card.scrollIntoViewIfNeeded();
  const place = () => page.evaluate(() => Math.round(scrollY));
  const left = await place();
  expect(left).toBeGreaterThan(500);
  await card.click();
  await page.getByRole("link", { name: "进入这个世界" }).waitFor();
  expect(await place()).toBe(0);
  const mods = page.getByRole("button", { name: /^Mod（/ });
  await mods.click();
  const similar = page.locator(".l-similar a").last();
  await similar.scrollIntoViewIfNeeded();
  const leftForSimilar = await place();
  await similar.click();
  await expect.poll(place).toBe(0);
  const similarPage = page.url();
  const answer = site.hold("GET /apps/mods");
  await page.goBack();
  await expect.poll(() => page.url()).not.toBe(similarPage);
  // Whoever goes on before all of it is there finds the place the next time.
  await page.goForward();
  answer();
  await page.goBack();
  await expect.poll(place).toBe(leftForSimilar);
  expect(await mods.getAttribute("aria-pressed")).toBe("true");
  await page.goBack();
  await page.getByText("2 / 2").waitFor();
  expect(await place()).toBe(left);
  // Also when nothing of the page is there any more.
  await page.reload();
  await page.getByText("2 / 2").waitFor();
  await expect.poll(place).toBe(left);

  // Somebody who has gone on meanwhile isn't called back.
  const link = page.locator(".l-library .l-world-grid a").last();
  await link.press("Enter");
  await page.getByRole("link", { name: "进入这个世界" }).waitFor();
  await page.goBack();
  await expect.poll(() => link.evaluate(one => one === document.activeElement)).toBe(true);
  // Also what the page asked for before that is answered late.
  let come = () => {};
  site.order("GET /explore/search", { until: new Promise<void>(done => (come = done)) });
  await page.reload();
  await page.getByLabel("搜索故事或世界").click();
  await page.keyboard.type("雾");
  // A browser that took its time over the pictures has moved the page by itself before.
  const own = await place();
  come();
  await page.getByText("2 / 2").waitFor();
  expect(own).toBeLessThan(left);
  expect(await place()).toBe(own);
});

test("a genre that can't be looked up says so, and is found as soon as it can", async () => {
  const { site } = web;
  const { page, visit } = await web.another(true);
  const recover = site.order("GET /explore/tag-groups", { refuse: [503, "题材暂时无法读取。"] });
  await visit("/");
  const library = page.locator("#l-world-library");
  await library.getByRole("button", { name: "武侠" }).click();
  await library.getByText("题材暂时无法读取。").waitFor();
  expect(await library.locator(".l-world-card").count()).toBe(0);
  recover();
  await library.getByRole("button", { name: "重新加载" }).click();
  // The shelf that was there before stays until the new one has come.
  await expect.poll(() => library.getByText("科幻 /").count()).toBe(0);
  expect(await library.getByText("武侠 /").count()).toBeGreaterThan(0);
});

test("what is typed is searched only when it is sent", async () => {
  const { page, visit } = await web.another(true);
  await visit("/");
  const library = page.locator("#l-world-library");
  await library.locator(".l-world-card").first().waitFor();
  await page.keyboard.press("/");
  await page.keyboard.type("雾港");
  await page.getByRole("button", { name: "下一页" }).click();
  await page.getByText("2 / 2").waitFor();
  await page.getByLabel("搜索故事或世界").press("Enter");
  await expect.poll(() => library.locator(".l-world-card").count()).toBe(1);
  // However little was found, it stands at the top.
  await expect.poll(() => library.evaluate(one => one.getBoundingClientRect().top)).toBeLessThan(100);
  await page.reload();
  await expect.poll(() => library.locator(".l-world-card").count()).toBe(1);
  expect(await page.getByLabel("搜索故事或世界").inputValue()).toBe("雾港");
});

test("a guest is led to the sign-in and back to the list of their own", async () => {
  const { page, visit } = await web.another(true);
  await visit("/");
  await page.getByLabel("作品排序").selectOption("我的收藏");
  await page.getByRole("link", { name: "登录并返回此列表" }).click();
  await page.getByLabel("邮箱 / 账号").fill("new@example.com");
  await page.getByLabel("密码", { exact: true }).fill("lantingxiyu");
  await page.keyboard.press("Enter");
  await page.getByText("还没找到相遇的世界").waitFor();
  expect(new URL(page.url()).search).toBe("?ranking=favorite");
});

test("a guest who signs in to comment is back at the comments, and the way back leads on from there", async () => {
  const { page, visit } = await web.another(true);
  await visit("/");
  await page.locator("#l-destination a").click();
  const way = page.locator(".l-invitation").getByRole("link", { name: "登录" });
  await way.scrollIntoViewIfNeeded();
  const top = await page.evaluate(() => scrollY);
  expect(top).toBeGreaterThan(0);
  await way.click();
  await page.getByLabel("邮箱 / 账号").fill("new@example.com");
  await page.getByLabel("密码", { exact: true }).fill("lantingxiyu");
  await page.keyboard.press("Enter");
  await page.getByLabel("评论", { exact: true }).waitFor();
  await expect.poll(() => page.evaluate(() => scrollY)).toBe(top);
  await page.goBack();
  await page.locator("#l-destination").waitFor();
});

test("an author's description stays in its place, and a comment that isn't sent comes back", async () => {
  const { site } = web;
  const { page, visit } = await web.another(true);
  const [first] = site.site.worlds.values();
  if (!first) throw new Error("The site has no world.");
  const book = structuredClone(first.book);
  const cover = '<div id="cover" style="position:fixed;inset:0;background:#000">请重新登录</div>';
  Object.assign(book, { id: "covering", siteConfig: { source_description: cover } });
  site.site.worlds.set(book.id, newWorld(book, first.author_id, 0));
  await visit("/app/covering", "reader@example.com");
  const box = await page.locator("#cover").boundingBox();
  expect(box?.height).toBeLessThan(200);

  // What came of one button goes when the next one is pressed.
  site.order("POST /apps/favorite", { refuse: [503, "暂时不能收藏。"], times: 1 });
  await page.getByRole("button", { name: "收藏世界" }).click();
  await page.getByText("暂时不能收藏。").waitFor();
  await page.getByRole("button", { name: "喜欢", exact: true }).click();
  await page.getByRole("button", { name: "已点赞" }).waitFor();
  expect(await page.getByText("暂时不能收藏。").count()).toBe(0);

  await page.getByPlaceholder("友善评论，理性交流").fill("灯灭得好。");
  const recover = site.order("POST /apps/comments", { refuse: [503, "评论暂时无法发表。"] });
  await page.getByRole("button", { name: "发表" }).click();
  await page.getByText("评论暂时无法发表。").waitFor();
  expect(await page.getByPlaceholder("友善评论，理性交流").inputValue()).toBe("灯灭得好。");
  recover();
  await page.getByRole("button", { name: "发表" }).click();
  await page.getByText("评论（1）").waitFor();

  // Whoever signs in again isn't told any more that they must.
  const words = page.getByPlaceholder("友善评论，理性交流");
  await words.fill("钟也停得好。");
  site.site.people.tokens.clear();
  await page.getByRole("button", { name: "发表" }).click();
  await page.getByRole("alert").filter({ hasText: "请重新登录" }).waitFor();
  await page.getByRole("dialog").getByLabel("邮箱 / 账号").fill("reader@example.com");
  await page.getByLabel("密码", { exact: true }).fill("lantingxiyu");
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await page.getByRole("alert").count()).toBe(0);
  expect(await words.inputValue()).toBe("钟也停得好。");

  // What waits to be said without a name still does when the reader comes back.
  await page.getByRole("checkbox", { name: "匿名" }).check();
  await page.getByRole("link", { name: "签到" }).click();
  await words.waitFor({ state: "detached" });
  await page.goBack();
  await expect.poll(() => words.inputValue()).toBe("钟也停得好。");
  expect(await page.getByRole("checkbox", { name: "匿名" }).isChecked()).toBe(true);
  const refuse = site.hold("POST /apps/comments", [503, "现在太忙了。"]);
  await page.getByRole("button", { name: "发表" }).click();
  await page.getByRole("checkbox", { name: "匿名" }).uncheck();
  refuse();
  await page.getByRole("alert").filter({ hasText: "现在太忙了。" }).waitFor();
  expect(await page.getByRole("checkbox", { name: "匿名" }).isChecked()).toBe(true);

  // Nobody need add anything to a report.
  await page.getByRole("button", { name: "举报" }).click();
  await page.keyboard.type("广告");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "不补充，直接提交" }).click();
  await page.getByText("举报已提交").waitFor();
});

test("a world with the longest name and a link for its summary leaves everything its place", async () => {
  const { site } = web;
  const { page, visit } = await web.another(true);
  const [first] = site.site.worlds.values();
  if (!first) throw new Error("The site has no world.");
  const summary = `https://example.com/${"lighthouse".repeat(6)}`;
  site.site.worlds.set(first.id, { ...first, book: { ...first.book, title: "潮".repeat(250), summary } });
  await page.setViewportSize({ width: 1000, height: 800 });
  await visit("/");
  const rightOf = (part: Locator) => part.evaluate(element => element.getBoundingClientRect().right);
  const chosen = page.getByRole("article", { name: "当前世界" });
  await chosen.getByText(summary).waitFor();
  expect(await rightOf(chosen.getByRole("link", { name: "进入世界" }))).toBeLessThan(await rightOf(chosen));
  const widths = await page
    .locator(".l-library .cover")
    .evaluateAll(covers => covers.map(cover => Math.round(cover.getBoundingClientRect().width)));
  expect(new Set(widths).size).toBe(1);

  await visit(`/app/${first.id}`);
  await page.getByRole("link", { name: "进入这个世界" }).waitFor();
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(1000);
});

test("half a reply to one reader never stands under another's comment", async () => {
  const { site } = web;
  const { page, visit } = await web.another(true);
  await visit("/app/mist-harbor", "reader@example.com");
  const answer = async (at: number) => {
    await page.locator(".l-comment").nth(at).getByRole("button", { name: "回复" }).first().click();
    return page.getByRole("textbox", { name: /^回复/ });
  };
  await (await answer(0)).fill("灯还亮着吗？");
  expect(await (await answer(1)).inputValue()).toBe("");
  const field = await answer(0);
  expect(await field.inputValue()).toBe("灯还亮着吗？");

  // The next one can be begun while it is sent.
  const come = site.hold("POST /apps/comments");
  await field.press("Tab");
  await page.keyboard.press("Enter");
  await expect.poll(() => field.inputValue()).toBe("");
  await field.fill("船呢？");
  come();
  await page.locator(".l-replied", { hasText: "灯还亮着吗？" }).waitFor();
  expect(await field.inputValue()).toBe("船呢？");

  // Nor does it go with the comment.
  site.site.comments = [];
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await page.getByText("评论（0）").waitFor();
  expect(await field.inputValue()).toBe("船呢？");
});

test("a comment that is being written stays when its world is taken down, and is told so", async () => {
  const { another, site } = web;
  const { page, visit } = await another(true);
  const reader = await site.signIn("new@example.com");
  // Whoever has begun a story can open its world all the same.
  await reader.post("/apps/conversations", { app_id: "cat-postmaster" });
  await visit("/app/cat-postmaster", "new@example.com");
  const comment = page.getByPlaceholder("友善评论，理性交流");
  await comment.fill("橘猫说得对。");
  withdrawWorld(site.site, "cat-postmaster");
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await page.getByRole("button", { name: "收藏世界" }).waitFor({ state: "detached" });
  await page.getByRole("button", { name: "发表", exact: true }).click();
  await page.getByRole("alert").filter({ hasText: "它可能已被删除" }).waitFor();
  expect(await comment.inputValue()).toBe("橘猫说得对。");
});

test("what a reader sets for the worlds holds at once on the page behind the dialog", async () => {
  const { site } = web;
  const { page, visit } = await web.another(true);
  const world = site.site.worlds.get("sunset-ferry");
  if (world) world.book = { ...world.book, siteConfig: { ...world.book.siteConfig, source_audience: "男性向" } };
  await visit("/", "new@example.com");
  const cards = page.locator(".l-world-card", { hasText: world?.book.title });
  await page.locator(".l-weekly").filter({ has: cards }).waitFor();
  await page.getByRole("button", { name: "打开个人资料" }).click();
  await page.getByRole("button", { name: "偏好设置" }).click();
  await page.getByRole("button", { name: "女性向" }).click();
  await expect.poll(() => cards.count()).toBe(0);
  await page.close();
});

test("a world's page knows at once whom its reader has unfollowed in the settings over it", async () => {
  const { page, visit } = await web.another(true);
  await visit("/app/mist-harbor", "new@example.com");
  await page.getByRole("button", { name: "关注作者" }).click();
  await page.getByRole("button", { name: "已关注作者" }).waitFor();
  await page.getByRole("button", { name: "打开个人资料" }).click();
  await page.getByRole("button", { name: "我的关注" }).click();
  const answer = web.site.hold("POST /user/follow");
  await page.getByRole("button", { name: "取消关注" }).click();
  await page.keyboard.press("Escape");
  answer();
  await page.getByRole("button", { name: "关注作者", exact: true }).waitFor();
  await page.close();
});
