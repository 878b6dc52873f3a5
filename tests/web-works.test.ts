import { afterAll, beforeAll, expect, test } from "vitest";
import type { CreativeWork, WorkReview } from "../contract/works";
import { openWeb, type WebPage } from "./web-page";

let web: WebPage;
beforeAll(async () => void (web = await openWeb()));
afterAll(() => web.close());

test("a visitor finds a novel, reads on, and is in the same chapter the next day", async () => {
  const { page, visit, another, site } = web;
  const answer = site.hold("GET /ip/catalog");
  await visit("/stories", null);
  // Whoever is quicker than the shelf is heeded, too.
  await page.getByLabel("搜索作品").fill("一甲子");
  await page.keyboard.press("Enter");
  answer();
  await page.getByRole("link", { name: "一甲子" }).click();
  const heading = page.locator("article h2");
  await heading.filter({ hasText: "河心" }).waitFor();
  // The button stands below what can be seen.
  await page.setViewportSize({ width: 1280, height: 360 });
  await page.getByRole("button", { name: "下一章" }).click();
  await heading.filter({ hasText: "船舷" }).waitFor();
  expect(await heading.evaluate(one => one.getBoundingClientRect().top)).toBeGreaterThan(0);
  expect(await heading.evaluate(one => one.getBoundingClientRect().bottom)).toBeLessThan(120);
  await page.evaluate(() => scrollTo(0, 300));
  await page.goBack();
  await page.getByRole("link", { name: "一甲子" }).and(page.locator(":focus")).waitFor();
  expect(await page.getByRole("link", { name: "守灯人的假期" }).count()).toBe(0);

  const nextDay = await another();
  await nextDay.page.setViewportSize({ width: 1280, height: 360 });
  await nextDay.visit("/stories/sixty-years");
  await nextDay.page.locator("article h2", { hasText: "船舷" }).waitFor();
  expect(await nextDay.page.evaluate(() => scrollY)).toBeGreaterThan(200);

  // A work from the foot of the shelf begins at its top.
  await nextDay.visit("/stories");
  await nextDay.page.getByRole("link", { name: "末班车开往沙海" }).click();
  await nextDay.page.locator("article h2").waitFor();
  expect(await nextDay.page.evaluate(() => scrollY)).toBe(0);
});

test("whoever comes back to a comic goes on at the picture where they were", async () => {
  const { page, visit } = web;
  await visit("/comics", null);
  await page.locator(".lip-card").first().click();
  await page.locator(".lip-comic").waitFor();
  await page.evaluate(() => scrollTo(0, 900));
  await page.getByRole("link", { name: "探索" }).first().click();
  await page.locator(".lip-comic").waitFor({ state: "detached" });
  await page.goBack();
  await page.locator(".lip-comic").waitFor();
  expect(await page.evaluate(() => scrollY)).toBe(900);
});

test("a motion comic plays with its subtitles", async () => {
  const { page, visit } = web;
  await visit("/dramas/after-the-ebb");
  const cues = await page.locator("video").evaluate(async (video: HTMLVideoElement) => {
    video.muted = true;
    await video.play();
    const [track] = video.textTracks;
    while (!track?.cues?.length) await new Promise(done => setTimeout(done, 50));
    return track.cues.length;
  });
  expect(cues).toBe(5);
});

test.each([
  ["phone", 390, 844],
  ["tablet", 1024, 768],
])(
  "on a %s, what starts a film is in the first view, and so is the whole picture once it runs",
  async (_, width, height) => {
    const { page, visit } = await web.another();
    await page.setViewportSize({ width, height });
    await visit("/dramas/last-street-lamp", null);
    /** Whether its lower edge is in the window, with nothing over it. */
    const isSeen = (selector: string) =>
      page.locator(selector).evaluate(one => {
        const { left, width, bottom } = one.getBoundingClientRect();
        return one.contains(document.elementFromPoint(left + width / 2, bottom - 2));
      });
    await page.getByRole("button", { name: "播放" }).waitFor();
    expect(await isSeen(".lip-controls")).toBe(true);
    await page.getByRole("button", { name: "播放" }).click();
    await expect.poll(() => isSeen(".lip-screen")).toBe(true);
    const tops = [".lip-screen", ".lip-controls"].map(async one => (await page.locator(one).boundingBox())?.y ?? 0);
    const [picture = 0, controls = 0] = await Promise.all(tops);
    expect(controls).toBeGreaterThan(picture);
  },
);

test("who signs in again over a manuscript or the desk isn't asked to once more", async () => {
  const { page, site, visit } = web;
  const account = page.getByLabel("邮箱 / 账号");
  /** As when the service has started anew. */
  async function signInOver(asked: () => Promise<void>): Promise<void> {
    site.site.people.tokens.clear();
    await asked();
    await account.fill("reader@example.com");
    await page.getByLabel("密码", { exact: true }).fill("lantingxiyu");
    await page.keyboard.press("Enter");
    await account.waitFor({ state: "detached" });
    await expect.poll(() => page.getByText("请重新登录").count()).toBe(0);
    await asked();
  }
  await visit("/workshop", "reader@example.com");
  await page.getByRole("button", { name: "导入小说文件" }).click();
  const buffer = Buffer.from("盐是最后一班船带来的。");
  await page.locator("input[type=file]").setInputFiles({ name: "盐.txt", mimeType: "text/plain", buffer });
  await page.getByRole("checkbox").check();
  await signInOver(() => page.getByRole("button", { name: "创建私有草稿" }).click());
  await page.getByLabel("章节标题").fill("盐");
  await signInOver(() => page.keyboard.press("Control+s"));
  await page.getByText("已保存到云端").waitFor();
});

test("a manuscript is looked through before it is stored, and an administrator publishes it", async () => {
  const { page, site, visit, another } = web;
  await visit("/stories", "new@example.com");
  await page.getByRole("button", { name: "导入小说文件" }).click();
  // A file that misses its place there doesn't take that of the page.
  const isRefused = await page
    .locator(".dlg-body > p")
    .first()
    .evaluate(beside => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(["盐"], "盐.txt"));
      return !beside.dispatchEvent(new DragEvent("drop", { bubbles: true, cancelable: true, dataTransfer }));
    });
  expect(isRefused).toBe(true);
  const buffer = Buffer.from("# 盐\n\n## 最后一班船\n\n盐是最后一班船带来的。\n\n## 面粉袋\n\n后来船老大病了。");
  await page.locator("input[type=file]").setInputFiles({ name: "盐.md", mimeType: "text/markdown", buffer });
  await page.getByText("盐是最后一班船带来的。").waitFor();
  const author = await site.signIn("new@example.com");
  expect(await author.get("/ip/workshop")).toEqual({ items: [] });
  await page.getByRole("checkbox").check();
  await page.getByRole("button", { name: "创建私有草稿" }).click();
  await page.waitForURL(/\/workshop\?kind=novel&work=/);

  const [work] = (await author.get<{ items: CreativeWork[] }>("/ip/workshop")).items;
  await author.post(`/ip/works/${work?.id}/submit`, { version: 1, rights_confirmed: true });
  const office = await another(true);
  await office.visit("/workshop/reviews", "admin@example.com");
  const opinion = office.page.getByLabel("审核意见");
  const other = office.page.getByRole("button", { name: "青蛙议会" });
  await other.click();
  await office.page.locator("h2[dir=auto][translate=no]", { hasText: "青蛙议会" }).waitFor();
  await opinion.fill("第二章还没有写完。");
  // The answer comes when the next work is open.
  const answer = site.hold("POST /ip/reviews/:id");
  await office.page.getByRole("button", { name: "退回修改" }).click();
  await office.page.getByRole("button", { name: "初来的人" }).click();
  await opinion.fill("收下了。");
  answer();
  await other.waitFor({ state: "detached" });
  expect(await opinion.inputValue()).toBe("收下了。");
  await office.page.getByRole("link", { name: "探索" }).first().click();
  await opinion.waitFor({ state: "detached" });
  await office.page.goBack();
  await expect.poll(() => opinion.inputValue()).toBe("收下了。");
  await office.page.getByText("盐是最后一班船带来的。").waitFor();
  await office.page.getByRole("button", { name: "审核通过" }).dblclick();
  await office.page.getByRole("button", { name: "初来的人" }).waitFor({ state: "detached" });
  await office.page.locator(".lip-queue button:focus").waitFor();

  // Another administrator decides on a work about which this one still writes.
  const keeper = await site.signIn("admin@example.com");
  const { items } = await keeper.get<{ items: WorkReview[] }>("/ip/reviews");
  const taken = office.page.getByRole("button", { name: "借来的山" });
  await taken.click();
  await opinion.click();
  await keeper.post(`/ip/reviews/${items.find(one => one.title === "借来的山")?.revision_id}`, { action: "approve" });
  await office.page.evaluate(() => dispatchEvent(new Event("focus")));
  await taken.waitFor({ state: "detached" });
  await office.page.keyboard.type("山名写错了。");
  expect(await opinion.inputValue()).toBe("山名写错了。");
  await office.page.setViewportSize({ width: 390, height: 700 });
  await office.page.getByRole("button", { name: "退回修改" }).click();
  const refusal = office.page.getByText("借来的山：这项内容已经处理过了。");
  await expect.poll(async () => (await refusal.boundingBox())?.y).toBeGreaterThan(0);
  await visit(`/stories/${work?.id}`, null);
  await page.getByText("盐是最后一班船带来的。").waitFor();
});

test("a selection goes no further than the mouse", async () => {
  const { page, visit } = await web.another();
  await visit("/workshop?kind=novel&work=seventh-letter", "reader@example.com");
  const text = page.getByRole("textbox", { name: "正文写作" });
  await text.fill("灯\n".repeat(200));
  await text.evaluate(field => field.closest(".lpb-page")?.scrollTo(0, 0));
  const { x = 0, y = 0 } = (await text.boundingBox()) ?? {};
  await page.mouse.move(x + 5, y + 10);
  await page.mouse.down();
  await page.mouse.move(x + 5, 740, { steps: 5 });
  // The browser scrolls on while the mouse rests.
  await page.waitForTimeout(500);
  await page.mouse.up();
  const selected = await text.evaluate((field: HTMLTextAreaElement) => field.selectionEnd - field.selectionStart);
  expect(selected).toBeGreaterThan(4);
  expect(selected).toBeLessThan(60);
});
