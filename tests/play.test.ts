import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Driven, drive, until } from "./harness";
import { type ModelService, startModelService } from "./model-service";

let driven: Driven;
let service: ModelService;
let page: Page;

beforeAll(async () => {
  [driven, service] = await Promise.all([drive(), startModelService()]);
  await open();
});
afterAll(() => Promise.all([driven?.remove(), service?.close()]));

async function open(): Promise<void> {
  await driven.page.evaluate(() => desktop.openReplica({ kind: "play", bookId: "mist-harbor" }));
  page = await driven.guestPage("/play/");
  await page.locator("#l-draft:enabled").waitFor();
}

async function send(action: string): Promise<void> {
  await page.fill("#l-draft", action);
  await page.press("#l-draft", "Enter");
}

const messages = () => page.locator(".msg:not(.unfinished) .bubble").allInnerTexts();
const actions = () => page.locator(".msg.user .bubble").allInnerTexts();
const says = (text: string) => page.locator(".msg .bubble", { hasText: text }).last().waitFor();
/** A button of the last message with this text. */
const tool = (text: string, name: string) =>
  page.locator(".msg", { hasText: text }).last().getByRole("button", { name, exact: true });
const conversations = () => page.locator(".l-sessions b").allInnerTexts();
const isOpen = (name: string) => page.locator(".wr-session[aria-pressed=true]", { hasText: name }).waitFor();

async function connectModel(): Promise<void> {
  await driven.page.click("#open-settings");
  await driven.page.click("#settings-tab-models");
  await driven.page.click("[data-act=add]");
  for (const [name, value] of Object.entries({ name: "替身", baseUrl: service.url, model: "tide" }))
    await driven.page.fill(`.s-form [name=${name}]`, value);
  await driven.page.keyboard.press("Enter");
  await driven.page.locator(".s-page .ui-line").waitFor();
  await driven.page.keyboard.press("Escape");
}

test("a story is played by numbers without a model, and by words with one", async () => {
  await page.getByRole("button", { name: "暂不设置" }).click();
  await send("2");
  await says("等潮退后踏上栈道");
  expect((await messages())[0]).toBe("2");
  // The beginning stays above it, and neither is said to be a model's.
  expect(await page.locator(".chat-body").innerText()).toMatch(/^雨停时.*\n2\n.*等潮退后踏上栈道/s);
  const byModel = page.getByText("AI 生成");
  expect(await byModel.count()).toBe(0);

  await send("问她昨夜的潮位");
  await page.getByRole("alert").getByText("请先在澜庭汐屿的设置中连接文本模型").waitFor();
  expect(await page.inputValue("#l-draft")).toBe("问她昨夜的潮位");
  await connectModel();
  service.reply("她翻开潮汐簿。");
  await page.press("#l-draft", "Enter");
  await says("她翻开潮汐簿。");
  await until(async () => (await messages()).length === 4);
  await byModel.waitFor();
  await page.screenshot({ path: "tests/screenshots/play-turns.png" });
});

test("a stopped reply leaves the story as it was, and another takes its place", async () => {
  const before = await messages();
  service.reply({ fault: "hang" });
  await send("看灯塔");
  await page.getByRole("button", { name: "停止" }).click();
  await until(() => service.requests.at(-1)?.isDropped ?? false);
  await until(async () => (await messages()).length === before.length);
  service.reply("她合上了簿子。");
  await tool("她翻开潮汐簿。", "↻ 刷新").click();
  await says("她合上了簿子。");
  await page.getByText("已刷新这条回复。").waitFor();
  expect(await actions()).toEqual(["2", "问她昨夜的潮位"]);
});

test("other words for an earlier action, or another way from it, begin a conversation of their own", async () => {
  const whole = await messages();
  await tool("问她昨夜的潮位", "⑂ 分支").click();
  await isOpen("分支-2");
  await until(async () => (await messages()).length === 3);

  await page.locator(".wr-session", { hasText: "新的对话-1" }).click();
  await until(async () => (await messages()).length === 4);
  service.reply("门没有锁。");
  await page.locator(".msg.user").first().getByRole("button", { name: "✏ 编辑" }).click();
  await page.getByLabel("修改行动").fill("去敲水文站的门");
  await page.getByRole("button", { name: "保存为新分支" }).click();
  await isOpen("改写-3");
  await says("门没有锁。");
  expect((await messages()).at(-2)).toContain("去敲水文站的门");

  await page.locator(".wr-session", { hasText: "新的对话-1" }).click();
  await until(async () => (await messages()).length === 4);
  expect(await messages()).toEqual(whole);
  await tool("问她昨夜的潮位", "删除").click();
  await page.getByRole("button", { name: "删除消息" }).click();
  await until(async () => (await messages()).length === 3);
});

test("a window closed in the middle of a reply opens where the story stood, and the shelf has it all", async () => {
  const before = await messages();
  const names = await conversations();
  expect(names.toSorted()).toEqual(["分支-2", "改写-3", "新的对话-1"]);
  service.reply({ fault: "hang" });
  const count = service.requests.length;
  await send("再等一等");
  await until(() => service.requests.length > count);
  await page.evaluate(() => location.assign("/__return"));
  await until(() => service.requests.at(-1)?.isDropped ?? false);
  service.reply();
  await open();
  await isOpen("新的对话-1");
  await until(async () => (await messages()).length === before.length);
  expect(await messages()).toEqual(before);
  await page.evaluate(() => location.assign("/__return"));

  const main = driven.page;
  await main.getByRole("button", { name: "我的存档" }).click();
  for (const name of names) await main.getByText(name, { exact: true }).first().waitFor();
  await driven.screenshot("play-shelf");
  await main.getByRole("group", { name: "改写-3" }).locator("[data-act=read], [data-act=readLocal]").last().click();
  await main.getByText("门没有锁。").waitFor();
  await driven.screenshot("play-native-reader");
});
