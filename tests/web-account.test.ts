import { afterAll, beforeAll, expect, test } from "vitest";
import type { SiteUser } from "../contract/online";
import { changeProps, countFree, FREE_IN_WORLD } from "../online/libraries/bills";
import type { User } from "../online/readers/people";
import { openWeb, type WebPage } from "./web-page";

let web: WebPage;
beforeAll(async () => void (web = await openWeb()));
afterAll(() => web.close());

test("what a reader writes about themselves outlasts what is read anew, and shows everywhere once it is saved", async () => {
  const { page, site, visit } = web;
  await visit("/user?tab=exp", "reader@example.com");
  await page.getByText("近 14 天消耗").waitFor();
  await page.getByRole("button", { name: "我的账户" }).click();
  const name = page.getByLabel("昵称");
  await name.fill("林舟在岸上");

  // Meanwhile, somewhere else.
  const elsewhere = await site.signIn("reader@example.com");
  await elsewhere.put("/user/profile", { bio: "新写的签名", is_minor: true });
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await page.getByRole("heading", { name: "已开启" }).waitFor();
  expect([await name.inputValue(), await page.getByLabel("个性签名").inputValue()]).toEqual([
    "林舟在岸上",
    "新写的签名",
  ]);
  await page.getByRole("button", { name: "保存" }).click();
  await page.getByText("已保存").waitFor();
  await page.getByRole("button", { name: "打开个人资料" }).getByText("林舟在岸上").waitFor();
  const { user } = await elsewhere.get<{ user: SiteUser }>("/auth/me");
  expect([user.name, user.is_minor]).toEqual(["林舟在岸上", true]);
  // At night no minor plays, as somebody does below.
  await elsewhere.put("/user/profile", { is_minor: false });

  // Nothing is said to be saved while the picture is still on its way.
  const upload = site.hold("POST /upload");
  const buffer = await page.screenshot({ clip: { x: 0, y: 0, width: 9, height: 9 } });
  await page.locator("main input[type=file]").setInputFiles({ name: "a.png", mimeType: "image/png", buffer });
  await page.getByRole("button", { name: "正在上传…" }).waitFor();
  expect(await page.getByRole("button", { name: "保存" }).isDisabled()).toBe(true);
  upload();
  await page.getByRole("button", { name: "上传头像" }).waitFor();

  site.order("PUT /user/profile", { refuse: [503, "稍后再试。"], times: 1 });
  await name.fill("林");
  expect(await page.getByText("已保存").count()).toBe(0);
  await page.getByRole("button", { name: "保存" }).click();
  await page.getByText("稍后再试。").waitFor();
  expect(await name.inputValue()).toBe("林");

  // The dialog over the page is another place for the same record, and keeps its own unsaved words while it is closed.
  await page.getByRole("button", { name: "打开个人资料" }).click();
  const dialog = page.getByRole("dialog", { name: "设置" });
  await dialog.getByLabel("用户名").fill("半个名字");
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "打开个人资料" }).click();
  await expect.poll(() => dialog.getByLabel("用户名").inputValue()).toBe("半个名字");
  await dialog.getByRole("button", { name: "我的装扮" }).click();
  await dialog.getByRole("button", { name: "鎏金不朽" }).click();
  await dialog.getByText("已佩戴：鎏金不朽").waitFor();
  await page.locator(".l-user-card .fx_2").waitFor();
  // Whoever unfollows one after the other by keyboard doesn't close the dialog with the second press.
  await dialog.getByRole("button", { name: "我的关注" }).click();
  const unfollow = dialog.getByRole("button", { name: "取消关注" });
  await unfollow.first().press("Enter");
  await expect.poll(() => unfollow.count()).toBe(2);
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("取消关注");
});

test("a switch that is on by default goes off with one press, and stays so beside other choices", async () => {
  const { site } = web;
  const { page, visit } = await web.another(true);
  const settings = () => site.site.people.users.get("new")?.settings;
  Object.assign(settings() ?? {}, { blocked_notify_types: ["later", "comment"] });
  await visit("/checkin", "new@example.com");
  await page.getByRole("button", { name: "打开个人资料" }).click();
  const dialog = page.getByRole("dialog", { name: "设置" });
  await dialog.getByRole("button", { name: "偏好设置" }).click();
  const reminder = dialog.getByLabel("未签到时是否自动弹出签到提醒弹窗");
  expect(await reminder.isChecked()).toBe(true);
  await reminder.click();
  await dialog.getByRole("button", { name: "Ⅳ" }).click();
  await dialog.getByRole("button", { name: "Ⅳ", pressed: true }).waitFor();
  expect(await reminder.isChecked()).toBe(false);
  await dialog.getByRole("button", { name: "保存偏好" }).click();
  await dialog.getByText("偏好已保存").waitFor();
  expect(settings()).toMatchObject({ font_size: 4, prefs: { sign_remind: false } });

  await dialog.getByRole("button", { name: "通知设置" }).click();
  for (const kind of ["系统消息", "作品评论", "礼物通知"]) await dialog.getByLabel(kind).click();
  // Meanwhile, on another device.
  settings()?.blocked_notify_types.push("referral");
  await dialog.getByRole("button", { name: "保存", exact: true }).click();
  await dialog.getByText("通知设置已保存").waitFor();
  // What the page doesn't know stays blocked.
  expect(settings()?.blocked_notify_types).toEqual(["later", "referral", "system", "tip"]);
});

test("the wheel stops on what was drawn, and what it gives shows at once", async () => {
  const { site } = web;
  const { page, visit } = await web.another(true);
  await visit("/checkin", "new@example.com");
  await page.getByText("已签到 0 天 · 连续 0 天").waitFor();
  await page.getByRole("button", { name: "今日签到后可抽奖 1 次" }).waitFor();
  const requests = site.record();
  await page.getByRole("button", { name: "立即签到" }).dblclick();
  await page.getByText("签到成功：+20 积分 +1 紫晶 +1 次抽奖机会，已连续 1 天。").waitFor();
  const asked = requests.map(({ method, path }) => `${method} ${path}`);
  expect(asked.filter(line => line === "POST /user/checkin")).toHaveLength(1);
  expect(asked.filter(line => line === "GET /user/lottery/status")).toHaveLength(1);
  // What was drawn without an answer is told when the same button is pressed again.
  const recover = site.order("POST /user/lottery/draw", { breakAfter: 0 });
  const turn = page.getByRole("button", { name: "转动转盘" });
  await turn.click();
  await page.getByText("网络连接中断").waitFor();
  recover();
  // The page looks again as soon as the connection is back.
  const looked = page.waitForResponse(answer => answer.url().includes("/user/lottery/status"));
  await page.evaluate(() => dispatchEvent(new Event("online")));
  await (await looked).finished();
  await turn.click();
  const won = await page.locator(".result-banner b").textContent();
  const under = await page.evaluate(() => {
    const pointer = document.querySelector(".wheel-pointer")?.getBoundingClientRect() as DOMRect;
    const found = document.elementsFromPoint(pointer.x + pointer.width / 2, pointer.bottom + 12);
    const colour = found.find(one => one.matches(".wheel-spin path"))?.getAttribute("fill");
    const probe = document.createElement("i");
    probe.style.background = colour ?? "";
    const row = [...document.querySelectorAll<HTMLElement>(".l-odds li")].find(
      one => one.querySelector("i")?.style.background === probe.style.background,
    );
    return row?.childNodes[1]?.textContent;
  });
  expect(under).toBe(won);
  // On a phone the page stays where it is, however the wheel stands.
  await page.setViewportSize({ width: 360, height: 640 });
  await page.locator(".wheel-spin").evaluate((wheel: HTMLElement) => void (wheel.style.rotate = "45deg"));
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(360);
  const drawn = site.site.ledger.points.get("new")?.filter(({ source }) => source === "lottery") ?? [];
  expect(drawn.length).toBeLessThanOrEqual(1);

  // Whoever leaves while it turns is told when they are back.
  await page.setViewportSize({ width: 1280, height: 800 });
  const reader = site.site.people.users.get("new") as User;
  changeProps(site.site, reader, "lottery_ticket", 1);
  await page.reload();
  const stop = site.hold("POST /user/lottery/draw");
  await turn.click();
  await page.getByRole("button", { name: "旋转中…" }).waitFor();
  await page.getByRole("link", { name: "社交" }).click();
  await page.getByRole("heading", { name: "请选择一个会话" }).waitFor();
  stop();
  await page.goBack();
  await page.getByRole("status").filter({ hasText: "恭喜获得" }).waitFor();
});

test("who waits at the open page for the next day can check in when it begins", async () => {
  const { site } = web;
  const { page, visit } = await web.another(true);
  await page.clock.install();
  await visit("/checkin", "reader@example.com");
  await page.locator(".l-figures dd", { hasText: /\d 天/ }).waitFor();
  await page.getByRole("button", { name: "立即签到" }).click();
  const success = page.getByText("签到成功");
  await success.waitFor();
  const requests = site.record();
  await page.clock.fastForward(86_402_000);
  await expect.poll(() => requests.map(({ path }) => path)).toContain("/user/checkin/calendar");
  // What was told yesterday would seem to be of today.
  await success.waitFor({ state: "detached" });
});

test("a paid reply shows in the points at the side, and a model of one's own costs none", async () => {
  const { site } = web;
  const { page, visit } = await web.another(true);
  const points = async () =>
    Number(/积分：([\d,]+)/.exec((await page.locator(".l-user-card").textContent()) ?? "")?.[1]?.replace(",", ""));
  await visit("/play/umbrella-shop", "reader@example.com");
  const before = await points();
  site.models.reply("伞骨一根一根地响。");
  await page.getByPlaceholder("输入消息").fill("把伞撑开");
  // With a new day there would be free ones again.
  countFree(site.site, "reader", "umbrella-shop", FREE_IN_WORLD);
  await page.keyboard.press("Enter");
  await page.getByText("伞骨一根一根地响").waitFor();
  await expect.poll(points).toBeLessThan(before);

  await page.goto(`${site.address}/user?tab=byok`);
  await page.getByLabel("接口地址").fill(site.models.url);
  await page.getByRole("link", { name: "签到" }).click();
  await page.getByRole("heading", { name: "签到" }).first().waitFor();
  await page.goBack();
  await expect.poll(() => page.getByLabel("接口地址").inputValue()).toBe(site.models.url);
  await page.getByLabel("API Key").fill("sk-only-once-4711");
  // Hidden, but no password: browsers would save it in place of the account's.
  const [type, signs] = await page.getByLabel("API Key").evaluate((field: HTMLInputElement) => {
    return [field.type, getComputedStyle(field).getPropertyValue("-webkit-text-security")];
  });
  expect([type, signs]).toEqual(["text", "disc"]);
  await page.getByRole("button", { name: "保存并启用" }).click();
  await page.getByText("请填写模型名称。").waitFor();
  expect(await page.getByLabel("API Key").inputValue()).toBe("sk-only-once-4711");
  await page.getByLabel("模型名（Model）").fill("stand-in");
  await page.getByRole("button", { name: "保存并启用" }).click();
  await page.getByText("已启用：stand-in").waitFor();
  await page.getByRole("button", { name: "🔍 检测" }).click();
  await page.getByText("✓ 可用").waitFor();
  const kept = await page.evaluate(() => JSON.stringify([localStorage, sessionStorage]) + document.body.innerHTML);
  expect(kept).not.toContain("only-once");
  expect(await page.getByLabel("API Key").inputValue()).toBe("");
});
