import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { WorldPackage } from "../contract/studio";
import { openWeb, type WebPage } from "./web-page";

let web: WebPage;
beforeAll(async () => void (web = await openWeb()));
afterAll(() => web.close());

/** What would run if any page took an author's words for its own. */
const script = (place: string) =>
  `<img src="/none.png" onerror="caught='${place}'"><script>caught='${place}'</script><svg onload="caught='${place}'">`;

/** What stands in a page as code, though the page's policy may keep it from running. */
const caught = (page: Page) =>
  page.evaluate(() =>
    Array.from(document.querySelectorAll("*"), one =>
      one.localName === "script" ? one.textContent : one.getAttributeNames().filter(name => name.startsWith("on")),
    )
      .flat()
      .filter(Boolean),
  );

test("a world goes from its author's desk to other readers, and none of its words becomes a script there", async () => {
  const { page: desk, site, visit, another } = web;
  await visit("/studio", "reader@example.com");
  await desk.getByRole("button", { name: /^简易创作/ }).click();
  await desk.fill("#work-name", `潮汐簿${script("name")}`.slice(0, 50));
  await desk.fill("#summary", `一卷记一个月的潮。${script("summary")}`);
  await desk.fill(
    "#description",
    `<div class="card"><h2>潮汐簿</h2><a href="https://a.com">潮表</a>${script("description")}</div>`,
  );
  await desk.fill("#pre_prompt", "只写潮水、手和纸，不解释，不替玩家作决定，每次推进一小步。");
  await desk.getByRole("button", { name: "保存", exact: true }).click();
  await desk.getByText("已保存 ✓").waitFor();
  const author = await site.signIn("reader@example.com");
  const id = new URL(desk.url()).pathname.split("/").at(-1);
  await author.put(`/my/apps/${id}`, { config: { opening_statement: `第一页是空的。${script("opening")}` } });
  await desk.reload();
  const admin = await site.signIn("admin@example.com");
  const handIn = async (review: { action: "approve" | "reject"; note: string }) => {
    await desk.getByRole("button", { name: "发布", exact: true }).first().click();
    // Only the application has a shelf on the author's own machine, and pages of these names.
    expect(await desk.locator("body").innerText()).not.toMatch(/发布到本机|vozi|汐屿轮回/);
    await desk.locator("dialog").getByRole("button", { name: "发布", exact: true }).click();
    await desk.getByText("已提交审核").waitFor();
    const { items } = await admin.get<{ items: { revision_id: string; title: string }[] }>("/ip/interactive-reviews");
    const handedIn = items.find(one => one.title.startsWith("潮汐簿"));
    await admin.post(`/ip/interactive-reviews/${handedIn?.revision_id}`, review);
    await desk.evaluate(() => dispatchEvent(new Event("focus")));
  };
  const note = desk.getByText("潮从哪里来？");
  await handIn({ action: "reject", note: `潮从哪里来？${script("note")}` });
  await note.waitFor();
  await desk.fill("#pre_prompt", "潮从东边来。只写潮水、手和纸，不解释，每次推进一小步。");
  await desk.getByRole("button", { name: "保存", exact: true }).click();
  await desk.getByText("已保存 ✓").waitFor();
  expect(await note.isVisible()).toBe(true);
  await handIn({ action: "approve", note: "" });
  await desk.getByText("published", { exact: true }).waitFor();
  expect([await note.count(), await caught(desk)]).toEqual([0, []]);

  const { page, visit: go } = await another(true);
  await go("/", "new@example.com");
  await page.getByPlaceholder("搜索故事与世界").fill("潮汐簿");
  await page.keyboard.press("Enter");
  await page.locator(".l-world-card", { hasText: "一卷记一个月的潮" }).click();
  await page.getByPlaceholder("友善评论，理性交流").fill(`像真的潮水。${script("comment")}`);
  await page.getByRole("button", { name: "发表", exact: true }).click();
  await page.getByText("像真的潮水").first().waitFor();
  expect(await caught(page)).toEqual([]);

  site.models.reply(`潮涨到第三行。${script("reply")}`);
  await page.getByText("进入这个世界").first().click();
  await page.getByRole("button", { name: "暂不设置" }).click();
  await page.getByText("第一页是空的").first().waitFor();
  await page.getByPlaceholder("输入消息").fill("翻开第二页");
  await page.keyboard.press("Enter");
  await page.getByText("潮涨到第三行").waitFor();
  await page.getByRole("button", { name: "作品详情" }).click();
  // As on the world's own page.
  await page.getByRole("heading", { name: "潮汐簿", exact: true }).waitFor();
  await page.getByRole("button", { name: "潮表" }).click();
  await page.getByText("已复制链接地址").waitFor();
  await page.getByRole("heading", { name: "潮汐簿", exact: true }).click();
  await page.getByText("已复制链接地址").waitFor({ state: "detached" });
  expect(await caught(page)).toEqual([]);

  await desk.goto(`${site.address}/app/${id}`);
  await desk.getByText("像真的潮水").first().waitFor();
  expect(await caught(desk)).toEqual([]);
});

test("a tab that is closed from another one asks before a keyword goes that waits to be confirmed", async () => {
  const { page, visit } = await web.another(true);
  await visit("/studio", "reader@example.com");
  await page.getByRole("button", { name: /^简易创作/ }).click();
  await page.getByRole("button", { name: "世界书设置" }).click();
  await page.getByRole("button", { name: "＋ 新增" }).click();
  await page.getByRole("button", { name: "保存", exact: true }).click();
  await page.getByText("已保存 ✓").waitFor();
  await page.getByLabel("触发关键词").pressSequentially("墨");
  const session = await page.context().newCDPSession(page);
  await session.send("Emulation.setFocusEmulationEnabled", { enabled: false });
  await page.context().newPage();
  await expect.poll(() => page.evaluate(() => document.hasFocus())).toBe(false);
  const asked = page.waitForEvent("dialog");
  await page.close({ runBeforeUnload: true });
  await (await asked).dismiss();
  expect(await page.getByRole("button", { name: "移除 墨" }).count()).toBe(1);
});

test("a world goes home to the bookshelf with its cover and its author", async () => {
  const author = await web.site.signIn("reader@example.com");
  const { text } = await author.get<WorldPackage>("/my/apps/yesterday-radio/world-package");
  expect(text).toContain('"cover": "data:image/webp');
  expect(text).toContain('"author": "林舟"');
});
