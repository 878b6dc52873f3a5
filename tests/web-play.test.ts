import { readFileSync } from "node:fs";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { MessagesAnswer } from "../contract/play";
import { findWorld, newWorld } from "../online/worlds/worlds";
import { sound } from "../stand-in/model-answers";
import { smallBook } from "../story/fixtures";
import { newProfile, removeProfile, say } from "./harness";
import { ask } from "./homes";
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
  await words.fill("把丹药包好");
  const requests = site.record();
  await page.goto("about:blank");
  await expect.poll(() => requests.some(({ body }) => body.isLeft)).toBe(true);

  const other = await another(true);
  await other.visit("/play/cloud-ledger", "reader@example.com");
  await other.page.getByText("灰里埋着半枚丹药").waitFor();
  await expect.poll(() => other.page.getByPlaceholder("输入消息").inputValue()).toBe("把丹药包好");

  const stranger = await another(true);
  await stranger.visit("/play/cloud-ledger", "new@example.com");
  await stranger.page.getByText("账房在云上").first().waitFor();
  expect(await stranger.page.getByText("灰里埋着半枚丹药").count()).toBe(0);
});

test("what somebody was writing who signs out in another tab waits for them in another browser", async () => {
  const { another } = web;
  const [one, elsewhere] = [await another(true), await another(true)];
  await one.visit("/play/mist-harbor", "reader@example.com");
  await one.page.getByPlaceholder("输入消息").fill("点灯");
  const left = one.page.waitForResponse(answer => !!answer.request().postData()?.includes("isLeft"));
  const tab = await one.page.context().newPage();
  await tab.goto(`${web.site.address}/manifest.webmanifest`);
  await tab.evaluate(() => localStorage.removeItem("brightmoor_token"));
  await left;
  await elsewhere.visit("/play/mist-harbor", "reader@example.com");
  await expect.poll(() => elsewhere.page.getByPlaceholder("输入消息").inputValue()).toBe("点灯");
  await Promise.all([one, elsewhere].map(({ page }) => page.context().close()));
});

test("a story that couldn't be reached is there with what was being written as soon as the connection is back", async () => {
  const { page, visit } = await web.another(true);
  await visit("/play/umbrella-shop", "reader@example.com");
  const words = page.getByPlaceholder("输入消息");
  await words.fill("点灯");
  await page.context().setOffline(true);
  await words.press("!");
  await page.getByRole("link", { name: "探索" }).first().click();
  await words.waitFor({ state: "detached" });
  await page.goBack();
  await page.getByRole("alert").filter({ hasText: "网络连接中断" }).waitFor();
  await page.context().setOffline(false);
  await expect.poll(() => words.inputValue()).toBe("点灯!");
  await page.context().close();
});

test("a world that its author renames has its new name above the story once the reader is back", async () => {
  const { page, site, visit } = web;
  await visit("/play/misprints", "reader@example.com");
  await page.getByRole("heading", { level: 2 }).first().waitFor();
  const world = findWorld(site.site, "misprints");
  site.site.worlds.set(world.id, { ...world, book: { ...world.book, title: "勘误表" } });
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await page.getByRole("heading", { name: "勘误表" }).first().waitFor();
});

test("what somebody was writing stands there again at once when their browser was killed", async () => {
  const profile = newProfile();
  const open = async () => {
    const { page, visit } = await web.withProfile(profile);
    // So soon after it began, the browser has forgotten who was there.
    await visit("/play/third-summer", "reader@example.com");
    await page.getByRole("button", { name: "发送" }).waitFor();
    return page;
  };
  const page = await open();
  await page.getByPlaceholder("输入消息").fill("敲钟");
  const gone = page.context().waitForEvent("close");
  const browser = await page.context().newCDPSession(page);
  browser.send("Browser.crash").catch(() => {});
  await gone;
  const next = await open();
  await expect.poll(() => next.getByPlaceholder("输入消息").inputValue()).toBe("敲钟");
  await next.context().close();
  await removeProfile(profile);
});

test("a guest sees how a world begins, and goes on there after signing in", async () => {
  const { another } = web;
  const { page, visit } = await another(true);
  await visit("/play/cloud-ledger");
  await page.getByText("账房在云上").first().waitFor();
  await page.getByRole("link", { name: "去丹房清点炉子" }).click();
  await page.getByLabel("邮箱 / 账号").fill("new@example.com");
  await page.getByLabel("密码", { exact: true }).fill("lantingxiyu");
  await page.getByRole("button", { name: "登录", exact: true }).last().click();
  await page.waitForURL(/\/play\/cloud-ledger/);
  const words = page.getByPlaceholder("输入消息");
  await expect.poll(() => words.inputValue()).toBe("去丹房清点炉子");
  // From then on they are the reader's own.
  await words.fill("先去丹房");
  await page.reload();
  await expect.poll(() => words.inputValue()).toBe("先去丹房");
  await words.pressSequentially("，再看炉子");
  expect(await words.inputValue()).toBe("先去丹房，再看炉子");
});

test("a world's music begins by itself only for readers who want that", async () => {
  const { page, site, visit } = web;
  const siteConfig = { bgm_url: `data:audio/wav;base64,${sound("潮").toString("base64")}`, bgm_autoplay: true };
  const { worlds, startedAt } = site.site;
  worlds.set("song", newWorld(smallBook({ id: "song", siteConfig }), "new", startedAt));
  for (const auto_bgm of [false, true]) {
    await visit("/play/song", "reader@example.com");
    await ask(page, "PUT", "/user/settings", { prefs: { auto_bgm } });
    await page.reload();
    await page.getByPlaceholder("输入消息").click();
    expect(await page.locator("audio").evaluate((music: HTMLAudioElement) => music.paused)).toBe(!auto_bgm);
  }
});

test("a reply comes to its end although the connection breaks on the way", async () => {
  const { page, site, visit } = web;
  site.models.reply(slowly("灯灭了三次，", "第四次", "没有人去点。"));
  site.order("POST /apps/chat-messages", { breakAfter: 2, times: 1 });
  await visit("/play/mist-harbor", "reader@example.com");
  const words = page.getByPlaceholder("输入消息");
  await words.fill("守着灯");
  await words.press("Enter");
  await page.getByText("第四次没有人去点").waitFor();
  await page.getByRole("button", { name: "发送" }).waitFor();
  expect(await words.inputValue()).toBe("");
  expect(await page.getByText("网络连接中断").count()).toBe(0);
});

test("whoever acts behind another window is told so, and keeps their words", async () => {
  const { page, site, visit, another } = web;
  const beside = await another();
  await visit("/play/mist-harbor", "reader@example.com");
  await beside.visit("/play/mist-harbor");
  const acts = [
    [beside.page, "往北堤走"],
    [page, "往栈道走"],
  ] as const;
  for (const [window, words] of acts) {
    const kept = window.waitForResponse(/conversations.unfinished/);
    await window.getByPlaceholder("输入消息").fill(words);
    await kept;
  }
  site.models.reply("灯暗了。");
  await page.getByPlaceholder("输入消息").press("Enter");
  await page.getByText("灯暗了").waitFor();
  await beside.page.getByPlaceholder("输入消息").press("Enter");
  await beside.page.getByRole("alert").waitFor();
  await beside.page.waitForLoadState("networkidle");
  expect(await beside.page.getByPlaceholder("输入消息").inputValue()).toBe("往北堤走");
  await beside.page.close();
});

test("a button pressed twice works once", async () => {
  const { page, site, visit } = web;
  site.models.reply("炉子还温着。");
  await visit("/play/cloud-ledger", "reader@example.com");
  const words = page.getByPlaceholder("输入消息");
  await words.fill("看看炉子");
  await words.press("Enter");
  await page.getByText("炉子还温着").last().waitFor();
  const sent = site.record();
  const posted = (path: string) => sent.filter(one => one.method === "POST" && one.path === path).length;
  await page.getByRole("button", { name: "⑂ 分支" }).last().dblclick();
  await page.getByText("分支").first().waitFor();
  await expect.poll(() => posted("/apps/branch")).toBe(1);
  const begin = page.getByRole("button", { name: "新对话" });
  /** A press before that wouldn't count, nor would a second request be on its way. */
  const hasBegun = async (times: number) => {
    await expect.poll(() => posted("/apps/conversations")).toBe(times);
    await expect.poll(() => begin.getAttribute("aria-busy")).toBe(null);
  };
  await begin.dblclick();
  await hasBegun(1);
  expect([posted("/apps/branch"), posted("/apps/conversations")]).toEqual([1, 1]);

  // So does one whose key is held.
  await begin.focus();
  for (let times = 0; times < 3; times++) {
    await page.keyboard.down("Enter");
    await hasBegun(2);
  }
  await page.keyboard.up("Enter");
  expect(posted("/apps/conversations")).toBe(2);
});

test("words that aren't saved outlast the way to another page of the site", async () => {
  const { page, site, visit } = web;
  site.models.reply("炉子还热着。");
  await visit("/app/cloud-ledger", "reader@example.com");
  await page.locator("a[href='/play/cloud-ledger']").first().click();
  const words = page.getByPlaceholder("输入消息");
  await words.fill("摸摸炉子");
  await words.press("Enter");
  await page.getByText("炉子还热着").last().waitFor();
  await page.getByRole("button", { name: "✏ 编辑" }).last().click();
  const field = page.getByLabel("修改回复");
  await field.fill("炉子早就凉了。");
  const openStyle = async () => {
    await page.getByRole("button", { name: "⚙ 设置" }).click();
    await page.getByRole("button", { name: "自定义配置" }).click();
    return page.getByLabel("个人 CSS");
  };
  await (await openStyle()).fill(".bubble { color: red }");
  await page.keyboard.press("Escape");
  await page.getByRole("link", { name: "签到" }).first().click();
  await page.waitForURL(/checkin/);
  await page.goBack();
  await expect.poll(() => field.inputValue()).toBe("炉子早就凉了。");
  expect(await (await openStyle()).inputValue()).toBe(".bubble { color: red }");
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "取消" }).click();
  await page.getByRole("button", { name: "舍弃修改" }).click();
  await field.waitFor({ state: "detached" });

  // The way back leaves no dialog in front of another page.
  await page.getByRole("button", { name: "整理成小说" }).click();
  const editor = page.getByRole("dialog", { name: "小说编辑器" });
  await editor.getByRole("button", { name: "保存书稿" }).waitFor();
  await page.evaluate(() => history.back());
  await editor.waitFor({ state: "detached" });

  // The way back asks before it takes a dialog with unsaved words along.
  await page.getByRole("button", { name: "记忆强化" }).click();
  const summary = page.getByLabel("本轮回的自动总结");
  await summary.fill("炉子凉了。");
  await page.evaluate(() => history.back());
  await page.getByText("对记忆的修改还没有保存。").waitFor();
  await page.getByRole("button", { name: "取消" }).click();
  await expect.poll(() => summary.inputValue()).toBe("炉子凉了。");
});

test("a memory that is being corrected stays when a branch opens behind it", async () => {
  web.site.models.reply("灯还亮着。");
  for (const [path, memory, text] of [
    ["/play/third-summer", "记忆强化", "本轮回的自动总结"],
    ["/xiyu?character=ferryman", "记忆增强", "记忆总结"],
  ] as const) {
    const { page, visit } = await web.another(true);
    await visit(path, "new@example.com");
    await say(page, "点灯");
    await page.getByText("灯还亮着").waitFor();
    const release = web.site.hold("POST /apps/branch");
    await page.getByRole("button", { name: "⑂ 分支" }).last().click();
    await page.getByRole("button", { name: memory }).click();
    const summary = page.getByLabel(text, { exact: true });
    await summary.fill("灯是我点的。");
    const before = await page.locator("[data-text-of]").getAttribute("data-text-of");
    release();
    await page.locator(`[data-text-of]:not([data-text-of="${before}"])`).waitFor();
    expect(await summary.inputValue()).toBe("灯是我点的。");
  }
});

test("a correction outlasts the way to another page also when another tab corrects something in the same story", async () => {
  const { page, visit } = await web.another(true);
  web.site.models.reply("灯还亮着。");
  await visit("/play/mist-harbor", "new@example.com");
  await say(page, "点灯");
  await page.getByText("灯还亮着").waitFor();
  const tab = await page.context().newPage();
  await tab.goto(page.url());
  for (const one of [tab, page]) {
    await one.getByRole("button", { name: "✏ 编辑" }).last().click();
    await one.getByLabel("修改回复").fill(one === tab ? "灯灭了。" : "灯没有灭。");
  }
  await page.getByRole("link", { name: "签到" }).first().click();
  await page.getByLabel("修改回复").waitFor({ state: "detached" });
  await page.goBack();
  await expect.poll(() => page.getByLabel("修改回复").inputValue()).toBe("灯没有灭。");
  await page.context().close();
});

test("a correction that turns out not to be saved stands there again for whoever has gone to another page", async () => {
  const { page, visit } = await web.another(true);
  web.site.models.reply("灯还亮着。");
  await visit("/play/mist-harbor", "new@example.com");
  await say(page, "点灯");
  await page.getByRole("button", { name: "✏ 编辑" }).last().click();
  const field = page.getByLabel("修改回复");
  await field.fill("灯灭了。");
  // They may be back before that is known, or have loaded the other page anew.
  for (const go of [() => page.goBack(), () => page.reload()]) {
    const answer = web.site.hold("POST /messages/edit", [503, "稍后再试。"]);
    await page.getByRole("button", { name: "保存", exact: true }).click();
    await page.getByRole("link", { name: "签到" }).first().click();
    await field.waitFor({ state: "detached" });
    await go();
    answer();
    if (page.url().includes("checkin")) await page.goBack();
    await expect.poll(() => field.inputValue()).toBe("灯灭了。");
  }
  await page.context().close();
});

test("whoever is back from another page before a corrected action has been answered sees it once it is", async () => {
  const { page, visit } = await web.another(true);
  web.site.models.reply("雨还下着。");
  await visit("/play/mist-harbor", "new@example.com");
  await say(page, "听雨");
  let write = () => {};
  web.site.models.reply(async () => {
    await new Promise<void>(done => (write = done));
    return "雨停了。";
  });
  const action = page.locator(".msg.user").last();
  await action.getByRole("button", { name: "✏ 编辑" }).click();
  await page.getByLabel("修改行动").fill("看天");
  await action.getByRole("button", { name: "保存" }).click();
  await page.getByRole("button", { name: "保存并重新生成" }).click();
  await page.getByRole("link", { name: "签到" }).first().click();
  await action.waitFor({ state: "detached" });
  await page.goBack();
  await page.getByText("雨还下着").waitFor();
  write();
  await page.getByText("雨停了").waitFor();
  await page.context().close();
});

test("whoever reads another story isn't led back to a correction that a closed tab has left", async () => {
  const { site, another } = web;
  site.models.reply("炉子灭了。");
  const [one, other] = [await another(), await another()];
  const reader = await site.signIn("reader@example.com");
  for (let story = 0; story < 2; story++) await reader.post("/apps/conversations", { app_id: "misprints" });
  await one.visit("/play/misprints", "reader@example.com");
  const words = one.page.getByPlaceholder("输入消息");
  await words.fill("吹灭炉子");
  await words.press("Enter");
  await one.page.getByText("炉子灭了").waitFor();
  await one.page.getByRole("button", { name: "✏ 编辑" }).last().click();
  await one.page.getByLabel("修改回复").fill("炉子没有灭。");
  await other.visit("/play/misprints");
  await other.page.getByText("炉子灭了").waitFor();
  await other.page.locator(".wr-session[aria-pressed=false]").first().click();
  const open = () => other.page.locator(".wr-session[aria-pressed=true]").innerText();
  const name = await open();
  await one.page.close();
  await other.page.waitForLoadState("networkidle");
  expect(await open()).toBe(name);
  await other.page.close();
});

test("a memory that is saved while the story goes on leaves the choices that stand there by then", async () => {
  const { page, visit } = await web.another(true);
  await visit("/play/mist-harbor", "new@example.com");
  const [reply, memory] = ["POST /apps/chat-messages", "POST /conversations/memory"].map(line => web.site.hold(line));
  await page.getByRole("button", { name: "循着潮尺，去找水文站" }).click();
  await page.getByRole("button", { name: "记忆强化" }).click();
  await page.getByLabel("启用自动总结").click();
  await page.getByRole("button", { name: "保存确认" }).click();
  reply?.();
  const choices = page.locator(".l-next button");
  await choices.first().waitFor({ state: "attached" });
  const now = await choices.allTextContents();
  memory?.();
  await page.getByText("已保存到本次轮回").waitFor();
  expect(await choices.allTextContents()).toEqual(now);
  await page.context().close();
});

test("a correction whose message is gone stands in the draft", async () => {
  const { page, site, visit } = web;
  site.models.reply("炉子响了一声。");
  await visit("/play/cloud-ledger", "reader@example.com");
  const words = page.getByPlaceholder("输入消息");
  await words.fill("敲敲炉子");
  await words.press("Enter");
  const reply = page.locator(".msg", { hasText: "炉子响了一声" }).last();
  await reply.getByRole("button", { name: "✏ 编辑" }).click();
  await page.getByLabel("修改回复").fill("炉子响了三声。");
  const id = await page.locator(".msg:has(textarea)").getAttribute("data-session-message");
  await ask(page, "POST", "/messages/delete", { id });
  await page.locator(".msg", { hasText: "敲敲炉子" }).last().getByRole("button", { name: "删除" }).click();
  await page.getByRole("button", { name: "删除消息" }).click();
  await expect.poll(() => words.inputValue()).toBe("炉子响了三声。");
  await words.fill("");
});

test("a world that couldn't be fetched opens once the connection is back", async () => {
  const { page, site, visit } = web;
  const recover = site.order("GET /apps/:id", { breakAfter: 0 });
  await visit("/play/cloud-ledger", "reader@example.com");
  await page.getByText("网络连接中断").waitFor();
  recover();
  await page.getByRole("button", { name: "重新载入" }).click();
  await page.getByPlaceholder("输入消息").waitFor();
});

test("what comes of a press in a dialog leaves the one that is open by then, and a search says nothing false", async () => {
  const { page, site, visit } = web;
  await visit("/play/cloud-ledger", "reader@example.com");
  await page.getByRole("button", { name: "作品详情" }).click();
  await page.getByRole("button", { name: "立即评分" }).click();
  await page.getByRole("button", { name: "7", exact: true }).click();
  const answer = site.hold("POST /apps/rating");
  await page.getByRole("button", { name: "提交评分" }).click();
  await page.keyboard.press("Escape");
  await page.getByTitle("聊天设置").click();
  answer();
  await page.getByText("评分成功：7 分").waitFor();
  expect(await page.getByRole("dialog", { name: "聊天设置" }).count()).toBe(1);
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "新对话" }).click();
  await page.locator(".wr-session").nth(1).waitFor();
  await page.getByRole("button", { name: "会话搜索" }).click();
  await page.getByRole("searchbox").fill("炉子");
  await page.getByRole("searchbox").press("Enter");
  const end = site.order("GET /conversations/messages", { refuse: [503, "稍后再试。"] });
  await page.locator(".l-found button").first().click();
  await page.getByText("稍后再试。").waitFor();
  await expect.poll(() => page.getByRole("dialog").count()).toBe(0);
  end();
});

test("without a connection every dialog of the play page says so", async () => {
  const { page, site, visit } = web;
  site.models.reply("炉子凉了。");
  await visit("/play/cloud-ledger", "reader@example.com");
  await say(page, "再看看炉子");
  // Until the reply is whole there is nothing to do with it.
  await page.locator(".msg.latest", { hasText: "炉子凉了" }).getByRole("button", { name: "图片" }).waitFor();
  const lost = page.getByRole("dialog").getByText("网络连接中断");
  await page.context().setOffline(true);
  try {
    for (const open of ["记忆强化", "图片", "会话搜索"]) {
      await page.getByRole("button", { name: open }).last().click();
      if (open === "会话搜索") {
        await page.getByRole("searchbox").fill("炉子");
        await page.getByRole("searchbox").press("Enter");
      }
      await lost.first().waitFor();
      await page.keyboard.press("Escape");
      await expect.poll(() => page.getByRole("dialog").count()).toBe(0);
    }
  } finally {
    await page.context().setOffline(false);
  }
});

test.each([
  ["/play/mist-harbor", "码头的钟指着四点十七分", "去水文站确认低潮"],
  ["/stories/ferry-price-list", "渡一个人，一盏灯", "船上只剩一个座位了"],
])("%s comes on paper as a whole, dark on white, and without what is pressed or typed into", async (path, ...words) => {
  const { page, visit } = await web.another();
  await visit(path, "reader@example.com");
  await page.getByText(words[1]).first().waitFor();
  await page.emulateMedia({ media: "print" });
  await page.setViewportSize({ width: 680, height: 960 });
  for (const one of words)
    expect(
      await page
        .getByText(one)
        .first()
        .evaluate(text => {
          const around: Element[] = [];
          for (let box: Element | null = text; box; box = box.parentElement) around.push(box);
          const looks = around.map(box => getComputedStyle(box));
          return [looks[0]?.color, looks.every(look => look.overflow === "visible" && look.backgroundImage === "none")];
        }),
    ).toEqual(["rgb(0, 0, 0)", true]);
  expect(await page.locator(":is(button, nav, textarea, .sidebar, .l-mobile-nav):visible").count()).toBe(0);
});

test("a long story is printed from its beginning, with its pictures, and stands where it stood afterwards", async () => {
  const { site } = web;
  const { page, visit } = await web.another();
  const reader = await site.signIn("new@example.com");
  const [app_id, kind, request_id] = ["cloud-ledger", "image", crypto.randomUUID()];
  const text = Array.from({ length: 60 }, (_, night) => `[USER]:\n第${night + 1}夜\n[AI]:\n潮退了。\n`).join("");
  const story = await reader.post("/conversations/import", { app_id, request_id, format: "txt", name: "长夜", text });
  const { items } = await reader.get<MessagesAnswer>(`/conversations/messages?conversation_id=${story.id}`);
  const media = `/messages/${encodeURIComponent(items[1]?.id ?? "")}/media`;
  const url = `data:image/png;base64,${readFileSync("assets/app.png", "base64")}`;
  await reader.post(media, { app_id, action: "attach", kind, request_id, name: "灯", url });
  const placement = { itemId: request_id, placement: "illustration", enabled: true };
  await reader.post(media, { app_id, action: "place", kind, ...placement });

  await visit("/play/cloud-ledger", "new@example.com");
  await page.getByText("第60夜").waitFor();
  // Nor does a word that is marked in what is being written bring all that was before.
  site.models.reply(slowly("潮又涨了。", "灯亮了。"));
  await say(page, "听");
  await page.locator(".arriving").getByText("潮又涨了").dblclick();
  await page.locator(".msg.latest .bubble").getByText("灯亮了").waitFor();
  site.models.reply();
  expect(await page.getByText("第1夜", { exact: true }).count()).toBe(0);
  await page.evaluate(() => {
    window.print = () => {
      const nights = document.querySelector(".chat-body")?.textContent?.match(/第\d+夜/g);
      const pictures = [...document.querySelectorAll<HTMLImageElement>(".msg img")].filter(one => one.naturalWidth > 0);
      document.title = `${nights?.length} ${pictures.length}`;
      dispatchEvent(new Event("afterprint"));
    };
  });
  const findEnd = async () => (await page.locator(".msg.latest").boundingBox())?.y;
  const end = await findEnd();
  await page.keyboard.press("Control+p");
  await expect.poll(() => page.title()).toBe("60 1");
  await expect.poll(() => page.locator(".msg .bubble").count()).toBeLessThan(60);
  expect(await findEnd()).toBeCloseTo(end ?? 0, 0);

  // What is made for a reply stays open when the story goes on under it.
  const tools = page.locator(".msg.latest .l-tools");
  await tools.getByRole("button", { name: "图片" }).click();
  await page.locator(".chat-body").evaluate(story => story.scrollTo(0, 0));
  await tools.waitFor({ state: "detached" });
  expect(await page.getByRole("dialog", { name: "沉浸生图" }).count()).toBe(1);
});

test("a reply that is written anew moves nothing of what stands above it", async () => {
  const { page, site, visit } = web;
  site.models.reply(Array.from({ length: 12 }, (_, at) => `第${at + 1}盏灯灭了。`).join("\n\n"));
  await visit("/play/cloud-ledger", "reader@example.com");
  await say(page, "数灯");
  await page.getByText("第12盏灯灭了").waitFor();
  await page.getByRole("button", { name: "回到底部" }).click();
  const findAction = async () => (await page.locator(".msg.user").last().boundingBox())?.y;
  const place = (await findAction()) ?? 0;
  site.models.reply(slowly("潮涨了。", "灯亮了。"));
  await page.getByRole("button", { name: "刷新" }).last().click();
  await page.getByRole("button", { name: "重新生成", exact: true }).click();
  for (const words of ["潮涨了", "灯亮了"]) {
    await page.locator(".msg.latest .bubble").getByText(words).waitFor();
    expect(await findAction()).toBeCloseTo(place, 0);
  }
  await page.getByText("已刷新这条回复").waitFor();
  site.models.reply();
});

test("a short reply in place of a long one is in sight, also from the end of that", async () => {
  const { page, site, visit } = web;
  site.models.reply("灯灭了。\n\n".repeat(60));
  await visit("/play/cloud-ledger", "reader@example.com");
  await say(page, "再数");
  await page.locator(".arriving").waitFor({ state: "detached" });
  await page.getByRole("button", { name: "回到底部" }).click();
  site.models.reply("潮涨了。");
  await page.getByRole("button", { name: "刷新" }).last().click();
  await page.getByRole("button", { name: "重新生成", exact: true }).click();
  await page.getByText("已刷新这条回复").waitFor();
  await expect.poll(() => page.locator(".msg.latest .bubble").evaluate(isInSight)).toBe(true);
  site.models.reply();
});

function isInSight(row: Element): boolean {
  const [seen, list] = [row, row.closest(".chat-body")].map(one => one?.getBoundingClientRect());
  return !!seen && !!list && seen.top >= list.top && seen.bottom <= list.bottom;
}

/** The service is still writing when the page has lost it. */
async function* slowly(...pieces: string[]): AsyncIterable<string> {
  for (const piece of pieces) {
    yield piece;
    await new Promise(done => setTimeout(done, 700));
  }
}
