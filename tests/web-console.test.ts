import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ReviewEntry } from "../contract/administration";
import { openWeb, type WebPage } from "./web-page";

const KEEPER = "admin@example.com";
const READER = "reader@example.com";

let web: WebPage;
beforeAll(async () => {
  web = await openWeb();
  // The moving sky would take its time from the page.
  await web.page.emulateMedia({ reducedMotion: "reduce" });
});
afterAll(() => web.close());

const card = (page: Page, id: string) => page.locator(`#${id}`);
const isTold = (page: Page, words: string | RegExp) => page.locator(".ad-notices").getByText(words).waitFor();

test("without the right to it, nobody's page asks for anything of the console", async () => {
  const { page, visit, site } = web;
  const requests = site.record();
  await visit("/admin", READER);
  await page.getByText("无权限（管理员账号 admin@example.com）").waitFor();
  expect(await page.locator(".ad-card").count()).toBe(0);
  expect(requests.filter(({ path }) => path.startsWith("/admin/"))).toEqual([]);
});

test("a week can be chosen by keys, of which only the last date is asked for", async () => {
  const { page, visit, site } = web;
  await visit("/admin", KEEPER);
  const week = page.getByTitle("选择要编辑的周（周一日期）");
  await expect.poll(() => week.inputValue()).not.toBe("");
  const requests = site.record();
  const asked = () => requests.filter(({ path }) => path === "/admin/weekly").map(({ query }) => query.week);
  await week.focus();
  for (let step = 0; step < 3; step++) await page.keyboard.press("ArrowUp");
  const chosen = await week.inputValue();
  await page.keyboard.press("Enter");
  await expect.poll(asked).toEqual([chosen]);

  // Whoever then presses the button beside it means that one alone.
  const note = page.getByLabel("推荐语");
  await expect.poll(() => note.isEnabled()).toBe(true);
  await note.fill("还没想好");
  await week.press("ArrowUp");
  await page.getByRole("button", { name: "回到本周" }).click();
  await page.getByRole("button", { name: "切换", exact: true }).click();
  await page.getByText("（本周）").waitFor();
  expect(await page.getByRole("alertdialog").count()).toBe(0);
});

test("nothing that is being written is lost to a reload, another card or another page", async () => {
  const { page, visit, site } = web;
  await visit("/admin", KEEPER);
  const words = page.getByLabel("强制违规提示词", { exact: true });
  const price = page.getByLabel("MiniMax M2.1 单价");
  const title = page.getByRole("textbox", { name: "大厅主标题" });
  const note = page.getByLabel("推荐语");
  await words.fill("雾号代敲");
  await price.fill("7.5");
  await title.fill("夜里也开着的门");
  await note.fill("还没想好");
  await page.getByTitle("移除").first().click();
  const areKept = async () => {
    const fields = await Promise.all([words, price, title, note].map(field => field.inputValue()));
    expect(fields).toEqual(["雾号代敲", "7.5", "夜里也开着的门", "还没想好"]);
    await page.getByText("空位 6").waitFor();
  };
  // The last that comes of all that a search loads anew.
  const reports = card(page, "reports").locator(".ad-group");
  await reports.first().waitFor();
  const requests = site.record();
  await page.getByPlaceholder("搜索作品名 / 简介 / 作者").fill("龙");
  await expect.poll(() => requests.some(({ path }) => path === "/admin/reports")).toBe(true);
  await card(page, "feedback").getByLabel("状态").selectOption("已关闭");
  await card(page, "feedback").getByText("0 待处理").waitFor();
  await areKept();

  // A failed answer leaves the words in the question.
  await card(page, "feedback").getByLabel("状态").selectOption("待处理");
  await card(page, "feedback").getByRole("button", { name: "回复" }).first().click();
  site.order("POST /admin/feedback", { refuse: [503, "稍后再试。"], times: 1 });
  await page.getByLabel("回复内容").last().fill("可以，水库也有潮。");
  await page.getByRole("button", { name: "确定" }).click();
  await page.getByText("稍后再试。").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("link", { name: "探索" }).first().click();
  await page.getByPlaceholder("搜索故事与世界").waitFor();
  await page.goBack();
  await areKept();
  await page.reload();
  await card(page, "feedback").getByRole("button", { name: "回复" }).first().click();
  await expect.poll(() => page.getByLabel("回复内容").last().inputValue()).toBe("可以，水库也有潮。");
  await page.keyboard.press("Escape");

  // The button that asked for a page that didn't come asks for it again.
  const users = card(page, "users");
  const next = users.getByRole("button", { name: "下一页" });
  site.order("GET /admin/users", { refuse: [503, "稍后再试。"], times: 1 });
  await next.click();
  await isTold(page, "稍后再试。");
  await next.click();
  await users.getByText("第 2 / 3 页").waitFor();
  expect(await page.getByText("稍后再试。").count()).toBe(0);

  await card(page, "bench").getByRole("button", { name: "重新加载" }).click();
  await page.getByRole("button", { name: "舍弃修改" }).click();
  await expect.poll(() => title.inputValue()).toBe("择一扇门，进入另一个世界");

  // Whoever signs in again isn't told any more that they must.
  site.site.people.tokens.clear();
  await users.getByRole("button", { name: "上一页" }).click();
  await isTold(page, "登录已失效，请重新登录。");
  await page.getByLabel("邮箱 / 账号").fill(KEEPER);
  await page.getByLabel("密码", { exact: true }).fill("lantingxiyu");
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await page.getByText("登录已失效，请重新登录。").count()).toBe(0);
});

test("a reader in another browser finds what the keeper has decided, and so does a second keeper", async () => {
  const { another, site } = web;
  const { page, visit } = await another(true);
  await visit("/admin", KEEPER);
  const weekly = card(page, "weekly");
  await weekly.getByTitle("移除").first().click();
  await weekly.getByPlaceholder("搜索作品名称 / 简介").fill("天下第二");
  await weekly.getByRole("button", { name: "天下第二 ▶" }).click();
  for (let place = 5; place > 0; place--) await weekly.getByRole("button", { name: "天下第二 前移" }).click();
  await weekly.getByRole("button", { name: "保存本周推荐" }).click();
  await isTold(page, /每周推荐已保存：本期 .* 6 部/);

  const bench = card(page, "bench");
  await bench.getByLabel("sidebar").fill("#23405a");
  await bench.getByRole("button", { name: "保存并同步" }).click();
  await isTold(page, "已保存并同步到 0 台服务器，全站已生效");

  const notice = card(page, "notice");
  await notice.getByRole("button", { name: "发布" }).click();
  await isTold(page, "请填写公告标题。");
  await notice.getByLabel("标题").fill("灯塔今晚检修");
  await notice.getByRole("button", { name: "发布" }).click();
  await isTold(page, "公告已发布");

  const price = page.getByLabel("DeepSeek 对话 单价");
  const model = card(page, "models").getByRole("row", { name: "DeepSeek 对话" });
  await price.fill("");
  await model.getByRole("button", { name: "保存" }).click();
  await isTold(page, "请填写单价");
  await price.fill("33");
  await model.getByRole("button", { name: "保存" }).click();
  await isTold(page, "模型已更新");

  const users = card(page, "users");
  await users.getByPlaceholder("搜索用户名 / 邮箱").fill(READER);
  await users.getByText("共 1 人").waitFor();
  await users.getByRole("checkbox", { name: "林舟" }).check();
  await users.getByRole("button", { name: "发放积分" }).dblclick();
  const { points } = (await site.signIn(READER)).user ?? { points: 0 };
  await page.getByRole("button", { name: "发放", exact: true }).dblclick();
  await isTold(page, "已向 1 名用户发放 +1000 积分");

  const reader = await another(true);
  await reader.page.emulateMedia({ reducedMotion: "reduce" });
  await reader.visit("/", READER);
  expect(await reader.page.locator(".l-weekly h3").first().textContent()).toBe("天下第二");
  await reader.page.getByRole("link", { name: "灯塔今晚检修" }).waitFor();
  await reader.page
    .getByText((points + 1000).toLocaleString("en"))
    .first()
    .waitFor();
  const ground = () => document.documentElement.style.getPropertyValue("--sidebar");
  await expect.poll(() => reader.page.evaluate(ground)).toBe("#23405a");
  Object.assign(site.site.models.find(one => one.model === "speech-2.8-turbo") ?? {}, { price: 9 });
  await reader.visit("/xiyu?character=ferryman");
  await reader.page.getByTitle("展开/收起模型设置").click();
  await reader.page.getByRole("option", { name: "· 33 积分" }).waitFor({ state: "attached" });
  await reader.page.getByText("· 9 积分/计费字符").waitFor();
  await reader.page.getByRole("option", { name: "同步语音 T2A · 极速 turbo · 9积分" }).waitFor({ state: "attached" });
  await reader.page.close();

  // Whoever still sees a work waiting that somebody else has approved meanwhile doesn't take it from its readers.
  const work = card(page, "review").getByRole("listitem").first();
  const name = (await work.locator("b").textContent()) ?? "";
  // Its author hands in another edition while the first one is being read.
  const inspect = async () => {
    const come = site.hold("GET /admin/review/app");
    await work.getByRole("button", { name: "查看" }).click();
    // It doesn't come over what somebody has gone on to meanwhile.
    await page.getByRole("dialog").getByText("加载中…").waitFor();
    come();
    await page.getByRole("dialog").getByText("基本信息").waitFor();
    await page.getByRole("button", { name: "✕" }).click();
  };
  await inspect();
  const [handedIn] = site.site.revisions.filter(one => one.world.book.title === name);
  Object.assign(handedIn ?? {}, { id: "second-edition" });
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await expect
    .poll(async () => {
      await work.getByRole("button", { name: "通过", exact: true }).click();
      return page.getByText("作品已有新版本，请重新查看后再操作。").count();
    })
    .toBe(1);
  await inspect();
  await work.getByRole("button", { name: "驳回" }).click();
  await page.getByLabel("请输入驳回理由：").last().fill("再改一改");
  const other = await site.signIn(KEEPER);
  const { apps } = await other.get<{ apps: ReviewEntry[] }>(`/admin/review?keywords=${encodeURIComponent(name)}`);
  await other.post("/admin/review", { revision_id: apps[0]?.review_revision_id, action: "approve" });
  await page.getByRole("button", { name: "确定" }).click();
  await page.getByText("这项内容已经处理过了。").waitFor();
  expect(await page.getByLabel("请输入驳回理由：").last().inputValue()).toBe("再改一改");
  await page.keyboard.press("Escape");
  await expect.poll(() => work.locator("b").textContent()).not.toBe(name);

  await users.getByRole("button", { name: "封号" }).click();
  await page.getByRole("button", { name: "封禁 · 3 天" }).click();
  await isTold(page, "已对「林舟」封禁 3 天");
  await users.getByText("已封禁").waitFor();
});
