import { writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Fields } from "../contract/loose-values";
import { sound } from "../stand-in/model-answers";
import { say } from "./harness";
import { ask } from "./homes";
import { openWeb, type WebPage } from "./web-page";

const hears = join(tmpdir(), `microphone-${process.pid}.wav`);
let web: WebPage;
beforeAll(async () => {
  // A breath and a question, again and again.
  await writeFile(hears, sound(`……今晚有船吗${"…".repeat(12)}`));
  web = await openWeb({ hears });
});
afterAll(() => web.close());

const HEARD = "我想沿着河边再走一段。";

/** A character can be called once a conversation with them is open. */
async function callUp(page: Page): Promise<void> {
  await page.locator("#l-draft:enabled").waitFor();
  await page.getByRole("button", { name: "📞 通话" }).click();
  // Each reply is paid for.
  await page
    .getByRole("alertdialog", { name: "20 个汉字需要 200 积分" })
    .getByRole("button", { name: "开始通话" })
    .click();
}

test("a call listens, answers and goes on, whatever fails, and gives back what wasn't answered", async () => {
  const { page, site, visit } = web;
  await page.addInitScript(() => {
    const streams: MediaStream[] = [];
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async wish => {
      const stream = await open(wish);
      streams.push(stream);
      return stream;
    };
    // What went wrong is shown until somebody speaks again, who may be speaking already.
    const told: (string | null | undefined)[] = [];
    const look = () => told.push(document.querySelector(".l-call")?.textContent);
    new MutationObserver(look).observe(document, { subtree: true, childList: true, characterData: true });
    Object.assign(window, {
      openTracks: () => streams.flatMap(one => one.getTracks()).filter(one => one.readyState === "live").length,
      isTold: (text: string) => told.some(one => one?.includes(text)),
    });
  });
  const isTold = (text: string) => expect.poll(() => page.evaluate(`isTold("${text}")`)).toBe(true);
  const call = page.locator(".l-call");
  const phase = (text: string) => call.getByRole("status").filter({ hasText: text }).waitFor();
  let answers: Record<string, string | { status: number } | Promise<string>> = { text: "有。船在，人在。" };
  site.models.reply(({ kind }) => answers[kind]);
  await visit("/xiyu?character=ferryman", "new@example.com");
  await callUp(page);
  const hold = call.getByRole("button", { name: /按住说话|松开发送/ });
  await hold.focus();
  for (const text of ["聆听中", "正在听你说话", "正在说话"]) await phase(text);
  await call.getByText("闻舟：有。船在，人在。").waitFor();
  // It goes on while its reader looks at another tab.
  const other = await web.another();
  await other.visit("/forum");
  await other.page.bringToFront();
  await phase("聆听中");
  await phase("正在说话");
  await other.page.close();
  // Whoever holds it by key is still there, and doesn't hang up with the next press.
  expect(await hold.evaluate(button => button === document.activeElement)).toBe(true);

  site.order("POST /asr", { refuse: [503, "识别服务正忙。"], times: 1 });
  await isTold("识别服务正忙。");
  await phase("聆听中");
  site.order("POST /apps/chat-messages", { refuse: [400, "积分不足。"], times: 1 });
  await isTold("积分不足。");
  await phase("聆听中");
  answers = { text: "潮还没到。", speech: { status: 500 } };
  await isTold("语音合成失败");
  await call.getByText("闻舟：潮还没到。").waitFor();
  await phase("聆听中");

  answers = { text: new Promise(() => {}) };
  const asked = site.models.requests.length;
  await expect.poll(() => site.models.requests.slice(asked).some(one => one.kind === "text")).toBe(true);
  await call.getByRole("button", { name: "挂断" }).click();
  // Both times nobody had answered.
  await expect.poll(() => page.getByPlaceholder("输入消息").inputValue()).toBe(`${HEARD}\n${HEARD}`);
  expect(await page.evaluate("openTracks()")).toBe(0);
  site.models.reply();
});

test("what is recorded goes out under the name of its own form", async () => {
  const { page, visit } = await web.another(true);
  // As in Firefox, whose recorder no longer knows its form when it has stopped.
  await page.addInitScript(() => {
    const { get } = Object.getOwnPropertyDescriptor(BlobEvent.prototype, "data") ?? {};
    const type = "audio/ogg; codecs=opus";
    Object.defineProperty(BlobEvent.prototype, "data", {
      get: function () {
        return new Blob([get?.call(this)], { type });
      },
    });
    Object.defineProperty(MediaRecorder.prototype, "mimeType", { value: "" });
  });
  const requests = web.site.record();
  await visit("/xiyu?character=ferryman", "reader@example.com");
  await callUp(page);
  await expect
    .poll(() => requests.find(one => one.path.endsWith("/asr"))?.body)
    .toMatchObject({ file: { name: "rec.ogg" } });
  await page.close();
});

test("what a character hasn't answered waits with them, and isn't answered unseen", async () => {
  const { page, site, visit } = web;
  const before = site.models.requests.length;
  site.models.reply(() => new Promise(() => {}));
  await visit("/xiyu?character=surveyor&conversation=unknown", "reader@example.com");
  const input = page.getByPlaceholder("输入消息");
  await page.getByText("像一个人在慢慢转身").waitFor();
  await input.fill("第八版什么时候画？");
  await input.press("Enter");
  await expect.poll(() => site.models.requests.length).toBeGreaterThan(before);
  await page.getByRole("button", { name: "阿萝" }).click();
  await page.getByText("饼还热着").waitFor();
  expect(await input.inputValue()).toBe("");
  await expect.poll(() => site.models.requests.at(-1)?.isDropped).toBe(true);

  site.models.reply("等潮退了。");
  await page.getByRole("button", { name: "沈既白" }).click();
  await expect.poll(() => input.inputValue()).toBe("第八版什么时候画？");
  await input.press("Enter");
  await page.getByText("等潮退了。").waitFor();
  expect(await page.getByText("第八版什么时候画？").count()).toBe(1);
  site.models.reply();
});

test("a reply that is being heard falls silent when it is deleted", async () => {
  const { page, site, visit } = web;
  site.models.reply("潮".repeat(400));
  await page.addInitScript(() => {
    const { play } = HTMLMediaElement.prototype;
    HTMLMediaElement.prototype.play = function () {
      Object.assign(window, { heard: this });
      return play.call(this);
    };
  });
  await visit("/xiyu?character=surveyor", "reader@example.com");
  const input = page.getByPlaceholder("输入消息");
  await page.getByText("像一个人在慢慢转身").waitFor();
  await input.fill("听潮。");
  await input.press("Enter");
  const reply = page.locator(".msg.latest.bot").filter({ hasText: "潮潮" });
  await reply.getByRole("button", { name: "播放" }).click();
  const price = page.getByRole("alertdialog", { name: "4000 积分" });
  await price.getByRole("button", { name: "播放" }).click();
  await page.getByRole("button", { name: "暂停" }).waitFor();
  await reply.getByRole("button", { name: "删除" }).click();
  await page.getByRole("button", { name: "删除消息" }).click();
  await expect.poll(() => page.evaluate("heard.paused")).toBe(true);
  site.models.reply();
});

test("what a character notes comes behind the reader's own words for it", async () => {
  const { page, site, visit } = web;
  const requests = site.record();
  await visit("/xiyu?character=ferryman", "reader@example.com");
  await page.getByRole("button", { name: "沉浸" }).click();
  await page.getByRole("button", { name: "记忆增强" }).click();
  const summary = page.getByLabel("记忆总结", { exact: true });
  await summary.fill("1. 说到了船。");
  const save = page.getByRole("button", { name: "保存" });
  await save.click();
  await page.getByText("已保存 ✓").waitFor();
  const { conversation_id } = requests.map(({ body }) => body as Fields).find(body => body?.summary) ?? {};
  await ask(page, "POST", "/conversations/memory", { conversation_id, summary: "1. 说到了船。\n2. 起风了。" });
  await summary.fill("1. 说好了坐船。");
  await save.click();
  await page.getByRole("button", { name: "重新读取" }).click();
  await expect.poll(() => summary.inputValue()).toBe("1. 说好了坐船。\n2. 起风了。");
  await save.click();
  await page.getByText("已保存 ✓").waitFor();
  await page.keyboard.press("Escape");
  await summary.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "退出沉浸" }).waitFor();
});

test("what a reader has chosen for every conversation holds with a character, too", async () => {
  const { page, site, visit } = web;
  site.models.reply("潮还没到。");
  await visit("/xiyu?character=ferryman", "new@example.com");
  for (const choice of [{ font_size: 5 }, { prefs: { refresh_confirm: true } }])
    await ask(page, "PUT", "/user/settings", choice);
  await page.reload();
  await page.locator("[data-size='5']").waitFor();
  await say(page, "有船吗");
  const reply = page.locator(".msg.latest .bubble");
  await reply.getByText("潮还没到。").waitFor();
  expect(await reply.evaluate(one => getComputedStyle(one).fontSize)).toBe("24px");
  site.models.reply("潮来了。");
  // There is no card that they could choose.
  await page.getByRole("button", { name: "↻ 刷新" }).click();
  await reply.getByText("潮来了。").waitFor();
  // What they have written themselves goes only when they say so.
  await page.getByRole("button", { name: "✏ 编辑" }).last().click();
  await page.getByLabel("修改回复").fill("潮退了。");
  await page.getByLabel("修改回复").press("Control+Enter");
  await page.getByRole("button", { name: "↻ 刷新" }).click();
  await page.getByRole("dialog", { name: "选择刷新方式" }).waitFor();
});
