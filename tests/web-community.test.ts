import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { isKept, openWeb, type WebPage } from "./web-page";

let web: WebPage;
let other: Awaited<ReturnType<WebPage["another"]>>;
beforeAll(async () => {
  web = await openWeb({ height: 640 });
  other = await web.another(true);
});
afterAll(() => web.close());

const HOSTILE = `<img src=x onerror="window.wasHit=1"><script>window.wasHit=1</script>`;
const wasHit = (page: Page) => page.evaluate(() => "wasHit" in window);

const field = (page: Page) => page.getByRole("textbox", { name: "输入消息" });
const room = (page: Page, name: string) => page.locator(".l-room-side").getByRole("button", { name });
const said = (page: Page, text: string) => page.locator(".l-msg").filter({ hasText: text });
/** As when somebody comes back to the window. */
const lookAgain = (page: Page) => page.evaluate(() => dispatchEvent(new Event("focus")));

async function say(page: Page, text: string): Promise<void> {
  await field(page).fill(text);
  await field(page).press("Enter");
}

test("two readers talk in a room, and only what is new is drawn", async () => {
  const [{ page, site }, { page: second }] = [web, other];
  await web.visit("/chat", "reader@example.com");
  await other.visit("/social", "new@example.com");
  await room(page, "写作互助").click();
  const heard: string[] = [];
  await second.exposeFunction("hear", (words: string) => heard.push(words));
  await second.evaluate(() => {
    document.ariaNotify = (window as unknown as { hear(words: string): void }).hear;
  });
  await room(second, "写作互助").click();
  await said(second, "留有人伸手去拿的那样。").waitFor();

  // The second one reads further up, and stays there.
  const list = second.locator(".l-messages");
  await list.evaluate(box => {
    box.scrollTop = 40;
    const seen: string[] = [];
    const observer = new MutationObserver(changes =>
      seen.push(...changes.flatMap(({ addedNodes }) => [...addedNodes].map(node => node.textContent ?? ""))),
    );
    observer.observe(box, { childList: true, subtree: true, attributes: true, characterData: true });
    Object.assign(window, { seen });
  });
  await say(page, HOSTILE);
  await said(page, HOSTILE).locator("time").waitFor();
  expect(await field(page).inputValue()).toBe("");
  await said(second, HOSTILE).waitFor({ state: "attached" });
  await second.waitForRequest(/rooms\/messages/);
  const drawn = await second.evaluate(() => (window as unknown as { seen: string[] }).seen);
  // Somebody in the room may have answered meanwhile.
  expect(drawn.length).toBeLessThanOrEqual(2);
  expect(drawn.filter(text => text.includes(HOSTILE))).toHaveLength(1);
  expect(await list.evaluate(box => box.scrollTop)).toBe(40);
  // Not all that was said before, either.
  expect(heard.length).toBeLessThanOrEqual(2);
  expect(heard.join()).toContain(HOSTILE);
  expect([await wasHit(page), await wasHit(second)]).toEqual([false, false]);

  await say(second, "先把它写成人话");
  await lookAgain(page);
  await said(page, "先把它写成人话").waitFor();
  // Whoever has written sees it, and so does whoever was at the end.
  for (const one of [page, second])
    expect(await said(one, "先把它写成人话").evaluate(row => row.getBoundingClientRect().bottom)).toBeLessThan(640);

  // A picture may make the list longer in the moment in which it has just gone to its end.
  await list.evaluate(box => {
    box.scrollTop -= 20;
  });
  await list.evaluate(box => {
    box.scrollTop = box.scrollHeight;
    box.querySelector<HTMLElement>("li:last-child")?.style.setProperty("min-block-size", "300px");
  });
  await expect.poll(() => list.evaluate(box => box.scrollHeight - box.clientHeight - box.scrollTop)).toBeLessThan(2);

  // What couldn't be sent comes back, and what is typed waits in its room.
  const restore = site.order("POST /rooms/messages", { refuse: [503, "现在太忙了，请稍后再试。"] });
  await say(page, "没有送到的话");
  await page.getByRole("alert").filter({ hasText: "现在太忙了" }).waitFor();
  restore();
  expect(await field(page).inputValue()).toBe("没有送到的话");
  await room(page, "潮汐大厅").click();
  await page.getByText("随便说话").waitFor();
  expect(await field(page).inputValue()).toBe("");
  await page.getByRole("link", { name: "签到" }).click();
  await page.getByRole("heading", { name: "签到" }).first().waitFor();
  await page.goBack();
  await page.getByRole("heading", { name: "潮汐大厅" }).waitFor();
  await room(page, "写作互助").click();
  await expect.poll(() => field(page).inputValue()).toBe("没有送到的话");
  // Whoever types at once goes on behind it.
  await page.keyboard.type("，再说");
  expect(await field(page).inputValue()).toBe("没有送到的话，再说");
  await say(page, `一句${site.site.forcedWords[0]}`);
  await page.getByRole("dialog", { name: "违规警告" }).getByRole("button", { name: "我知道了" }).click();
  await expect.poll(() => field(page).inputValue()).toContain(site.site.forcedWords[0]);
  await field(page).fill("没有送到的话");
  await field(page).dispatchEvent("keydown", { key: "Enter", isComposing: true, bubbles: true });
  expect(await field(page).inputValue()).toBe("没有送到的话");
});

test("two readers talk alone until one has had enough", async () => {
  const [{ page, site }, { page: second }] = [web, other];
  // Whoever writes on in a room meanwhile stays there.
  const talk = site.hold("POST /rooms/direct");
  await page.getByPlaceholder("输入用户 ID 发起私信").fill("new");
  await page.getByRole("button", { name: "发起私信" }).click();
  await field(page).fill("说到一半");
  talk();
  await room(page, "初来的人").waitFor();
  await page.getByRole("button", { name: "发起私信", disabled: false }).waitFor();
  await page.getByRole("heading", { name: "写作互助" }).waitFor();
  await room(page, "初来的人").click();
  await page.getByRole("heading", { name: "初来的人" }).waitFor();
  await say(page, "只说给你听");
  await lookAgain(second);
  await room(second, "林舟").click();
  await said(second, "只说给你听").waitFor();
  await say(second, "听见了");
  await lookAgain(page);
  await said(page, "听见了").waitFor();

  await (await site.signIn("new@example.com")).post("/user/blacklist", { target_id: "reader" });
  await say(page, "还在吗");
  await page.getByRole("alert").filter({ hasText: "对方不接收你的私信。" }).waitFor();
  expect(await field(page).inputValue()).toBe("还在吗");

  // On a phone, a long name leaves everything in its place.
  Object.assign(site.site.people.users.get("new") ?? {}, { name: "Ｗ".repeat(20) });
  await page.setViewportSize({ width: 390, height: 640 });
  await lookAgain(page);
  await page.getByRole("heading", { name: "ＷＷＷ" }).waitFor();
  const button = await page.getByRole("button", { name: "发送" }).boundingBox();
  expect((button?.x ?? 390) + (button?.width ?? 0)).toBeLessThan(390);
  await page.setViewportSize({ width: 1280, height: 640 });
});

test("readers answer each other's posts, and a guest is led to the sign-in", async () => {
  const [{ page, site }, { page: second }] = [web, other];
  await web.visit("/forum");
  await page.getByRole("button", { name: "发帖" }).click();
  // The list waits until the form is closed, and is that of the marked section then.
  const elsewhere = page.getByRole("button", { name: "把灯塔写塌的十种办法" });
  await page.getByLabel("板块").selectOption("征文");
  await page.getByRole("button", { name: /^征文/, pressed: true }).waitFor();
  await elsewhere.waitFor();
  await page.getByRole("button", { name: "发帖" }).click();
  await elsewhere.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "全部" }).click();
  await page.getByRole("button", { name: "发帖" }).click();
  await page.getByRole("textbox", { name: "标题" }).fill(`${HOSTILE}的题目`);
  await page.getByRole("textbox", { name: "内容" }).fill(`第一行\n${HOSTILE}`);
  // Whoever reads in another section meanwhile leaves the post in its own.
  const board = () => page.getByLabel("板块").locator("option:checked").textContent();
  const chosen = await board();
  await page.getByRole("button", { name: /^征文/ }).click();
  expect(await board()).toBe(chosen);
  await page.getByRole("button", { name: "全部" }).click();
  // The second press finds the list where the form was.
  await page.getByRole("button", { name: "发布", exact: true }).dblclick();
  await page.getByRole("heading", { name: "评论（0）" }).waitFor();
  const focused = (page: Page) => () => page.evaluate(() => document.activeElement?.textContent);
  await page.goBack();
  await expect.poll(focused(page)).toBe("发帖");
  await page.getByRole("button", { name: "的题目" }).click();

  await second.getByRole("button", { name: "🏮 论坛" }).click();
  // A post that isn't finished stays open above the list, and is in nobody's way there.
  await second.getByRole("button", { name: "发帖" }).click();
  await second.locator("input:focus").fill("半个标题");
  await second.getByRole("button", { name: "的题目" }).click();
  // It is read out in the list's place, and so is what comes of a comment.
  await expect.poll(focused(second)).toBe(`${HOSTILE}的题目`);
  await second.evaluate(() => {
    document.ariaNotify = words => {
      document.body.dataset.heard = words;
    };
  });
  await second.getByRole("textbox", { name: "发表评论" }).fill("第二行呢？");
  await second.getByRole("button", { name: "发表", exact: true }).click();
  await second.getByRole("heading", { name: "评论（1）" }).waitFor();
  await second.locator("[data-heard=评论已发表]").waitFor();
  await second.getByRole("button", { name: "举报" }).click();
  await second.getByRole("dialog").getByRole("textbox").fill("广告");
  const restore = site.order("POST /reports", { refuse: [503, "现在太忙了。"] });
  await second.keyboard.press("Enter");
  await second.getByRole("alert").filter({ hasText: "现在太忙了。" }).waitFor();
  restore();
  await second.getByRole("button", { name: "举报" }).click();
  await expect.poll(() => second.getByRole("dialog").getByRole("textbox").inputValue()).toBe("广告");
  await second.keyboard.press("Enter");
  await second.getByText("举报已提交，平台将在 24 小时内处理").waitFor();
  expect(site.site.reports[0]).toMatchObject({ target_type: "forum", reason: "广告", by: "new" });
  expect(await second.getByRole("button", { name: /删除帖子|编辑/ }).count()).toBe(0);
  // The keyboard goes on where it was, after the question and in the list.
  await expect.poll(focused(second)).toBe("举报");
  await second.goBack();
  await expect.poll(focused(second)).toContain("的题目");

  await lookAgain(page);
  await page.getByText("第二行呢？").waitFor();
  await page.getByRole("button", { name: "编辑" }).click();
  await page.getByRole("textbox", { name: "内容" }).fill("第一行\n第二行");
  // What is being corrected waits while its author looks elsewhere.
  await page.getByRole("button", { name: "返回论坛" }).click();
  await page.getByRole("button", { name: "的题目" }).click();
  await page.getByRole("button", { name: "编辑" }).click();
  await expect.poll(() => page.getByRole("textbox", { name: "内容" }).inputValue()).toBe("第一行\n第二行");
  // While it is being saved, they may come back and write on.
  const save = site.hold("POST /forum/posts/edit");
  await page.getByRole("button", { name: "保存修改" }).click();
  await page.getByRole("button", { name: "返回论坛" }).click();
  await page.getByRole("button", { name: "的题目" }).click();
  await page.getByRole("button", { name: "编辑" }).click();
  await page.getByRole("textbox", { name: "内容" }).fill("第一行\n第二行\n第三行");
  const renewed = page.waitForRequest(/forum\/posts\?/);
  save();
  await renewed;
  await page.getByRole("button", { name: "保存修改" }).click();
  await page.getByText("已保存修改").waitFor();
  expect([await wasHit(page), await wasHit(second)]).toEqual([false, false]);
  await page.goBack();
  await page.getByRole("button", { name: "的题目" }).click();
  await page.getByRole("button", { name: "删除帖子" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
  await page.getByRole("heading", { name: "论坛" }).waitFor();
  await expect.poll(() => page.getByRole("button", { name: "的题目" }).count()).toBe(0);
  await expect.poll(focused(page)).toContain("把灯塔写塌的十种办法");

  // Somebody else finds it gone, and the list leads there no more.
  await second.getByRole("button", { name: "的题目" }).click();
  await second.getByRole("alert").filter({ hasText: "它可能已被删除" }).waitFor();
  await second.getByRole("button", { name: "返回论坛" }).click();
  await expect.poll(() => second.getByRole("button", { name: "的题目" }).count()).toBe(0);

  // The address of a post shows it to whoever is sent it.
  await web.visit("/social?post=post-2", null);
  await page.getByRole("heading", { name: "把灯塔写塌的十种办法" }).waitFor();
  const tab = async () => (await page.title()).split(" · ")[0];
  await expect.poll(tab).toBe("把灯塔写塌的十种办法");
  await page.getByRole("button", { name: "💬 聊天" }).click();
  await expect.poll(tab).toBe("社交");
  await page.getByRole("link", { name: "签到" }).click();
  await page.getByRole("heading", { name: "签到" }).first().waitFor();
  await page.goBack();
  await expect.poll(tab).toBe("社交");
  await web.visit("/forum");
  await expect.poll(tab).toBe("社区");
  await page.getByRole("button", { name: "把灯塔写塌的十种办法" }).click();
  await page.getByRole("link", { name: "登录后可评论" }).click();
  await page.locator("input:focus").waitFor();
  await page.keyboard.type("new@example.com");
  await page.getByRole("textbox", { name: /密码/ }).fill("lantingxiyu");
  await page.keyboard.press("Enter");
  await page.getByRole("textbox", { name: "发表评论" }).waitFor();
  await page.getByRole("button", { name: "返回论坛" }).click();
  await page.getByRole("heading", { name: "论坛" }).waitFor();
});

test("an answer that comes late calls nobody away from the post that they read, or from the list", async () => {
  const { page, site } = web;
  await web.visit("/checkin", "admin@example.com");
  await web.visit("/forum");
  const popular = page.getByRole("button", { name: "热门", pressed: true });
  await page.getByRole("button", { name: "热门" }).click();
  await page.getByRole("button", { name: "发帖" }).click();
  await page.getByRole("textbox", { name: "标题" }).fill("慢慢来的帖子");
  await page.getByRole("textbox", { name: "内容" }).fill("正文");
  const publish = site.hold("POST /forum/posts");
  await page.getByRole("button", { name: "发布", exact: true }).click();
  await page.getByRole("button", { name: "把灯塔写塌的十种办法" }).click();
  await page.getByRole("heading", { name: "把灯塔写塌的十种办法" }).waitFor();
  const published = page.waitForResponse(response => response.request().method() === "POST");
  publish();
  await published;
  // The way back from there leads to the list as it was left, also from another page.
  await page.getByRole("link", { name: "签到" }).click();
  await page.getByRole("heading", { name: "签到" }).first().waitFor();
  await page.goBack();
  await page.getByRole("heading", { name: "把灯塔写塌的十种办法" }).waitFor();
  await page.goBack();
  await popular.waitFor();

  const own = page.getByRole("button", { name: "慢慢来的帖子" });
  await own.click();
  const remove = site.hold("POST /forum/posts/:id/delete");
  await page.getByRole("button", { name: "删除帖子" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
  await page.getByRole("button", { name: "返回论坛" }).click();
  await popular.waitFor();
  remove();
  await own.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "最新" }).click();
  await page.getByRole("button", { name: "最新", pressed: true }).waitFor();

  // A post that somebody else has deleted first is in the list no more either.
  const gone = page.getByRole("button", { name: "把灯塔写塌的十种办法" });
  await gone.click();
  await page.getByRole("button", { name: "删除帖子" }).click();
  await (await site.signIn("admin@example.com")).post("/forum/posts/post-2/delete");
  await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
  await page.getByRole("alert").filter({ hasText: "它可能已被删除" }).waitFor();
  await page.getByRole("button", { name: "返回论坛" }).click();
  await gone.waitFor({ state: "detached" });
});

test("a profile stays when one of its lists fails, and shows at once who follows", async () => {
  const { page, site } = web;
  await web.visit("/user/hedu", "reader@example.com");
  const fans = page.getByText("粉丝");
  const before = await fans.textContent();
  await page.getByRole("button", { name: "+ 关注" }).click();
  await page.getByRole("button", { name: "已关注" }).waitFor();
  expect(await fans.textContent()).not.toBe(before);
  // Also whom they have unfollowed in the settings over the page.
  await page.getByRole("button", { name: "打开个人资料" }).click();
  await page.getByRole("button", { name: "我的关注" }).click();
  await page.locator(".l-person", { hasText: "何渡" }).getByRole("button", { name: "取消关注" }).click();
  await page.locator(".l-person", { hasText: "何渡" }).waitFor({ state: "detached" });
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "+ 关注" }).waitFor();
  const restore = site.order("GET /user/public/likes", { refuse: [503, "现在太忙了。"] });
  await page.getByRole("button", { name: "点赞" }).click();
  await page.getByRole("alert").filter({ hasText: "现在太忙了。" }).waitFor();
  restore();
  await page.getByRole("button", { name: "重试" }).click();
  await page.getByRole("link", { name: "落日渡轮" }).waitFor();
  await page.getByRole("heading", { name: "何渡" }).waitFor();
  await page.getByRole("link", { name: "签到" }).click();
  await page.getByRole("heading", { name: "签到" }).first().waitFor();
  await page.goBack();
  await page.getByRole("button", { name: "点赞", pressed: true }).waitFor();
});

test("what was written comes back when its page is gone, to whoever has written it, until it has arrived", async () => {
  const [one, two] = [await web.another(), await web.another()];
  const written = (page: Page) => expect.poll(() => field(page).inputValue());
  const talk = async ({ page, visit }: typeof one, account?: string) => {
    await visit("/chat", account);
    await room(page, "写作互助").click();
  };
  await talk(one, "admin@example.com");
  await talk(two);
  await field(one.page).fill("还没说完的话");
  await field(two.page).fill("另一句");
  await isKept(two.page, "另一句");
  await two.page.close({ runBeforeUnload: true });
  await one.page.reload();
  await room(one.page, "写作互助").click();
  await written(one.page).toBe("还没说完的话");

  // Whoever signs out has them again when they are back, and nobody else has.
  await one.page.getByRole("button", { name: "打开个人资料" }).click();
  await one.page.getByRole("button", { name: "登出" }).click();
  await talk(one, "new@example.com");
  await said(one.page, "留有人伸手去拿的那样。").waitFor();
  await written(one.page).toBe("");
  await talk(one, "admin@example.com");
  await written(one.page).toBe("还没说完的话");

  // The page ends before it is known whether the words have arrived.
  const answer = web.site.hold("POST /rooms/messages", [503, "现在太忙了。"]);
  await field(one.page).press("Enter");
  await written(one.page).toBe("");
  await one.page.reload();
  answer();
  await room(one.page, "写作互助").click();
  await written(one.page).toBe("还没说完的话");

  // Or before it is known that they have. Sent once more, they still stand there once.
  const told = web.site.hold("POST /rooms/messages");
  const stored = () =>
    web.site.site.rooms.flatMap(({ messages }) => messages).filter(({ content }) => content === "还没说完的话").length;
  await field(one.page).press("Enter");
  await expect.poll(stored).toBe(1);
  await one.page.reload();
  told();
  await room(one.page, "写作互助").click();
  await written(one.page).toBe("还没说完的话");

  // What the other page has left comes when there is room for it.
  await field(one.page).press("Enter");
  await said(one.page, "还没说完的话").locator("time").waitFor();
  await isKept(one.page, "还没说完的话", false);
  expect(stored()).toBe(1);
  await one.page.reload();
  await room(one.page, "写作互助").click();
  await written(one.page).toBe("另一句");
  await field(one.page).fill("");
  await isKept(one.page, "另一句", false);
  await one.page.close({ runBeforeUnload: true });
  await expect.poll(() => one.page.isClosed()).toBe(true);
});

test("half a post is back in the tab where it was written when its author signs in again, and in no other", async () => {
  const reading = await web.another(true);
  await reading.visit("/forum?post=post-4", "reader@example.com");
  const { page } = reading;
  const writing = await page.context().newPage();
  await writing.goto(`${web.site.address}/forum`);
  await writing.getByRole("button", { name: "发帖" }).click();
  const title = writing.getByRole("textbox", { name: "标题" });
  await title.fill("半个标题");
  const elsewhere = await page.context().newPage();
  await elsewhere.goto(`${web.site.address}/manifest.webmanifest`);
  const token = await elsewhere.evaluate(() => localStorage.getItem("brightmoor_token") ?? "");
  await elsewhere.evaluate(() => localStorage.removeItem("brightmoor_token"));
  await title.waitFor({ state: "detached" });
  const signIn = page.getByRole("link", { name: "登录后可评论" });
  await signIn.waitFor();
  // It lies behind others, and is a little slower.
  await writing.route("**/api/auth/me", async route => {
    await signIn.waitFor({ state: "detached" });
    await route.continue();
  });
  await elsewhere.evaluate(token => localStorage.setItem("brightmoor_token", token), token);
  await expect.poll(() => title.inputValue()).toBe("半个标题");
  await page.context().close();
});
