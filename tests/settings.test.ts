import { existsSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { east } from "../src/languages/locale-east";
import { settingsLabels } from "../src/languages/locale-settings";
import { type Answer, type ModelService, startModelService } from "../stand-in/model-service";
import { type Driven, drive, say, until } from "./harness";

let app: Driven;
let service: ModelService;
beforeAll(async () => {
  [app, service] = await Promise.all([drive(), startModelService()]);
});
afterEach(async () => {
  service.reply();
  while (await app.page.locator("dialog[open]").count()) await app.page.keyboard.press("Escape");
});
afterAll(() => Promise.all([app?.remove(), service?.close()]));

const rows = () => app.page.locator(".s-page .ui-line");
const notice = (text: string) => app.page.locator(".notice", { hasText: text }).last().waitFor();

async function open(tab: string): Promise<void> {
  await app.page.click("#open-settings");
  await app.page.click(`#settings-tab-${tab}`);
}

/** Opens the models with at least one connection. */
async function openConnected(): Promise<void> {
  await open("models");
  if (await rows().count()) return;
  await app.page.click("[data-act=add]");
  await enter(whole());
  await rows().waitFor();
}

/** Fills the editor's fields and saves; the editor may refuse. */
async function enter(fields: Record<string, string>): Promise<void> {
  for (const [name, value] of Object.entries(fields)) {
    const field = app.page.locator(`.s-form [name=${name}]`);
    if (name === "protocol") await field.selectOption(value);
    else if (name.endsWith("Price"))
      await field.evaluate((input: HTMLInputElement, text) => (input.value = text), value);
    else await field.fill(value);
  }
  await app.page.keyboard.press("Enter");
}

const whole = (fields: Record<string, string> = {}) => ({
  name: "写作",
  baseUrl: service.url,
  model: "story",
  ...fields,
});

test("a story that asks for a model keeps the words, and goes on with them once there is one", async () => {
  await app.page.evaluate(() => desktop.openReplica({ kind: "play", bookId: "mist-harbor" }));
  const story = await app.guestPage("/play/");
  await say(story, "问她昨夜的潮位");
  await story.getByRole("alert").getByText("请先在澜庭汐屿的设置中连接文本模型").waitFor();
  expect(await story.inputValue("#l-draft")).toBe("问她昨夜的潮位");
  await openConnected();
  service.reply("她翻开潮汐簿。");
  await story.press("#l-draft", "Enter");
  await story.getByText("她翻开潮汐簿。").first().waitFor();
  await story.evaluate(() => location.assign("/__return"));
  await app.page.click("[data-act=remove]");
  await app.page.click("[data-confirm]");
  await until(async () => (await rows().count()) === 0);
});

test.each(["openai", "anthropic", "gemini"])("a connection by %s is added, answers and goes", async protocol => {
  await open("models");
  await app.page.click("[data-act=add]");
  await enter(whole({ protocol, name: protocol, baseUrl: `${service.url}/`, key: `key of ${protocol}` }));
  await notice("模型连接已保存");
  expect(await rows().innerText()).toContain(`story · ${service.url}\n`);

  await app.page.click("[data-act=test]");
  await notice("模型已返回有效回复");
  await expect.poll(() => app.page.innerText("[data-act=test]")).toBe("测试成功");
  expect(service.requests.at(-1)).toMatchObject({ key: `key of ${protocol}`, prompt: "Reply with OK." });

  await app.page.click("[data-act=remove]");
  await app.page.click("[data-confirm]");
  await until(async () => (await rows().count()) === 0);
});

const refused: [fault: string, fields: Record<string, string>, sentence: string][] = [
  ["no model", { model: "  " }, "请填写名称、地址和模型。"],
  [
    "half an address",
    { baseUrl: "api.example.com/v1" },
    "服务地址不完整，请填写以 https:// 开头的地址，本机模型以 http:// 开头。",
  ],
  ["a plain address elsewhere", { baseUrl: "http://api.example.com/v1" }, "请使用 HTTPS 地址或本机模型地址。"],
  ["an address with a query", { baseUrl: "https://api.example.com/v1?key=1" }, "请使用 HTTPS 地址或本机模型地址。"],
  ["a price below zero", { inputPrice: "-1" }, "单价应为非负数字。"],
  ["a key that nobody has", { key: "k".repeat(12_001) }, "密钥长度异常。"],
];

test.each(refused)("the editor refuses %s and keeps what was typed", async (_fault, fields, sentence) => {
  await open("models");
  await app.page.click("[data-act=add]");
  await enter(whole(fields));
  await app.page.locator(".dlg-alert", { hasText: sentence }).waitFor();
  for (const [name, value] of Object.entries(whole(fields)))
    expect(await app.page.inputValue(`.s-form [name=${name}]`)).toBe(value);
  expect(await rows().count()).toBe(0);
});

test("a key can't be read where it is typed, and of a form that was closed nothing is stored", async () => {
  await open("models");
  await app.page.click("[data-act=add]");
  const key = app.page.locator(".s-form [name=key]");
  await app.page.fill(".s-form [name=name]", "写作");
  await app.page.fill(".s-form [name=baseUrl]", "https://api.example.com/v1?key=secret");
  await key.fill("secret");
  expect(await key.evaluate(it => getComputedStyle(it).getPropertyValue("-webkit-text-security"))).toBe("disc");
  await app.page.keyboard.press("Escape");
  await app.page.click("[data-act=add]");
  const values = ["name", "baseUrl", "key"].map(name => app.page.inputValue(`.s-form [name=${name}]`));
  expect(await Promise.all(values)).toEqual(["写作", "https://api.example.com/v1?key=secret", ""]);
  expect(await app.page.evaluate(async () => JSON.stringify(await desktop.load()))).not.toContain("secret");
  for (const name of ["name", "baseUrl"]) await app.page.fill(`.s-form [name=${name}]`, "");
});

test("after a failed save the same connection is saved once", async () => {
  await open("models");
  await app.page.click("[data-act=add]");
  // Another program that holds the file, such as a backup tool, makes a save fail.
  const other = new DatabaseSync(join(app.profile, "library.sqlite"));
  other.exec("BEGIN IMMEDIATE");
  await enter(whole());
  await app.page.waitForSelector(".dlg-alert");
  other.close();
  expect(await rows().count()).toBe(0);
  await app.page.click("[data-confirm]");
  await notice("模型连接已保存");
  expect(await rows().count()).toBe(1);
});

test("a key belongs to its address, however that is written", async () => {
  const edit = async (fields: Record<string, string>) => {
    await app.page.click("[data-act=edit]");
    await enter(fields);
  };
  await openConnected();
  await edit({ baseUrl: `${service.url}/chat/completions`, key: "new secret" });
  await app.page.locator(".s-form").waitFor({ state: "detached" });
  await app.page.click("[data-act=test]");
  await notice("模型已返回有效回复");
  expect(service.requests.at(-1)?.key).toBe("new secret");

  await edit({ baseUrl: "https://api.example.com/v1" });
  await app.page.locator(".dlg-alert", { hasText: "地址已更换，请输入新服务的密钥" }).waitFor();
});

const failing: [fault: string, answer: Answer, sentence: string][] = [
  ["a wrong key", { status: 401 }, "密钥无效，请在模型设置中更新。"],
  ["a wrong path", { status: 404 }, "模型或接口不存在，请检查基础地址和模型名。"],
  ["a web page", { fault: "page" }, "服务的回复不是约定的格式，请检查基础地址和接口协议。"],
  ["an empty reply", "", "模型回复中断，已保留原输入。"],
];

test.each(failing)("a test that meets %s says so in one sentence", async (_fault, answer, sentence) => {
  service.reply(answer);
  await openConnected();
  await app.page.click("[data-act=test]");
  await notice(sentence);
  expect(await app.page.locator(".notice", { hasText: sentence }).last().innerText()).toBe(sentence);
  expect(await app.page.innerText("[data-act=test]")).toBe("测试");
  for (const tab of ["data", "models"]) await app.page.click(`#settings-tab-${tab}`);
  expect(await app.page.innerText(".s-page .failed")).toBe(sentence);
});

test("the office is led by the model that was chosen for it last", async () => {
  await openConnected();
  await app.page.click("[data-act=add]");
  await enter(whole({ name: "本机" }));
  await rows().nth(1).waitFor();
  await app.page.keyboard.press("Escape");
  await app.page.click(".rail-link[data-page=office]");
  const lead = () => app.page.locator("[name=master] option:checked").innerText();
  await expect.poll(lead).toBe("写作 · story");
  await open("models");
  await app.page.getByLabel("办公主模型").selectOption({ label: "本机" });
  await app.page.keyboard.press("Escape");
  await expect.poll(lead).toBe("本机 · story");
});

test("a service that isn't there is named as the reason", async () => {
  const gone = await startModelService();
  await gone.close();
  await openConnected();
  await app.page.click("[data-act=edit]");
  await enter({ baseUrl: gone.url, key: "secret" });
  await app.page.locator(".s-form").waitFor({ state: "detached" });
  await app.page.click("[data-act=test]");
  await notice("服务没有接受连接，请检查地址和端口，并确认服务已经启动。");
});

test("whoever mutes the application is read to in none of its windows", async () => {
  await app.page.evaluate(() => desktop.openReplica({ kind: "play", bookId: "mist-harbor" }));
  const story = await app.guestPage("/play/");
  // A machine may have no voice.
  await story.evaluate(() => {
    const said: SpeechSynthesisUtterance[] = [];
    speechSynthesis.speak = words => void said.push(words);
    speechSynthesis.cancel = () => {
      for (const utterance of said.splice(0))
        utterance.dispatchEvent(new SpeechSynthesisErrorEvent("error", { error: "canceled", utterance }));
    };
    Object.assign(window, { voices: () => said.length });
  });
  const voices = () => story.evaluate("voices()");
  await story.getByRole("button", { name: "整理成小说" }).click();
  const read = story.getByRole("button", { name: "朗读本章" });
  await read.click();
  expect(await voices()).toBe(1);
  await open("appearance");
  await app.page.click("[data-setting=muted]");
  await expect.poll(voices).toBe(0);
  await read.click();
  await story.getByText("已开启全局静音").waitFor();
  expect(await voices()).toBe(0);
  await app.page.click("[data-setting=muted]");
});

test("the window speaks the language chosen last, and Chinese again as it was", async () => {
  const { page } = app;
  const choose = (language: string) => page.selectOption("[data-setting=uiLanguage]", language);
  const title = () => page.innerText(".l-settings h2");
  await open("appearance");
  const texts = () => page.locator(".ui-window, .l-settings .dlg-body").allInnerTexts();
  const before = await texts();
  await choose("ar");
  await until(async () => (await title()) === "الإعدادات");
  expect(await page.getAttribute("html", "dir")).toBe("rtl");
  await page.locator("[role=tab][aria-selected=true]").press("ArrowLeft");
  await expect.poll(() => page.getAttribute("[role=tab][aria-selected=true]", "data-id")).toBe("data");
  await page.keyboard.press("ArrowRight");

  await Promise.all([choose("fr"), choose("de")]);
  await until(async () => (await title()) === "Einstellungen");
  await choose("zh");
  await until(async () => (await title()) === "设置");
  expect(await texts()).toEqual(before);
});

test("no page leaves a label in Chinese that the tables have in the chosen language", async () => {
  const { page } = app;
  const labels = [...east.ja, ...settingsLabels("ja")].flatMap(([label, shown]) => (label === shown ? [] : [label]));
  await open("appearance");
  await page.selectOption("[data-setting=uiLanguage]", "ja");
  await page.keyboard.press("Escape");
  for (const key of ["worlds", "bonds", "office"]) {
    await page.click(`.rail-link[data-page=${key}]`);
    await page.locator(`[data-module=${key}] .wr-stage`).waitFor();
    const left = () =>
      page.evaluate(labels => {
        const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
        const found: string[] = [];
        while (texts.nextNode()) {
          const { textContent, parentElement } = texts.currentNode;
          const text = textContent?.trim() ?? "";
          if (labels.includes(text) && !parentElement?.closest("[translate=no]")) found.push(text);
        }
        return found;
      }, labels);
    await expect.poll(left).toEqual([]);
  }
  await open("appearance");
  await page.selectOption("[data-setting=uiLanguage]", "zh");
});

test("a personal backup goes out in its scope and comes back", async () => {
  const file = join(app.profile, "我的备份.ltbackup");
  await open("data");
  await app.page.click("[data-scope=bonds]");
  // The page is drawn anew, and what was left out stays so.
  await app.page.click("[data-act=cache]");
  await notice("可重建缓存已清理");
  expect(await app.page.isChecked("[data-scope=bonds]")).toBe(false);
  app.answers.push(file, file);
  await app.page.click("[data-act=backup]");
  await notice("个人备份已保存");
  expect(existsSync(file)).toBe(true);

  await app.page.click("[data-act=restore]");
  await app.page.locator(".dlg-body", { hasText: "我的备份.ltbackup" }).waitFor();
  const reloaded = app.page.waitForEvent("domcontentloaded");
  await app.page.click("[data-confirm]");
  await reloaded;
  await notice("资料库已恢复");
});

test("the quick switcher leads on by the keyboard alone", async () => {
  const { page } = app;
  const focused = () => page.evaluate(() => document.activeElement?.textContent?.trim());
  await page.keyboard.press("Control+K");
  await page.keyboard.press("ArrowUp");
  expect(await focused()).toBe("备份与恢复");
  await page.keyboard.press("ArrowDown");
  expect(await focused()).toBe("汐屿轮回");
  await page.fill(".l-quick input", " 设置 ");
  expect(await page.innerText(".l-list")).toBe("没有匹配的入口");
  await page.fill(".l-quick input", "");
  const keyboard = await page.context().newCDPSession(page);
  await keyboard.send("Input.imeSetComposition", { text: "ban", selectionStart: 3, selectionEnd: 3 });
  expect(await page.locator(".l-choice").count()).toBeGreaterThan(1);
  await keyboard.send("Input.insertText", { text: "办公" });
  await expect.poll(() => page.locator(".l-choice").count()).toBe(1);
  await page.fill(".l-quick input", " 办公 ");
  await page.keyboard.press("Enter");
  await page.waitForSelector("[data-page=office][aria-current=page]");
  expect(await page.locator("dialog[open]").count()).toBe(0);
});

test("after a dialog, typing goes on where it was", async () => {
  const { page } = app;
  await page.click("[data-page=worlds]");
  const search = page.getByLabel("搜索作品");
  await search.click();
  await page.keyboard.type("雾灯");
  await page.keyboard.press("ArrowLeft");
  await page.keyboard.press("Control+K");
  await page.keyboard.press("Escape");
  await page.waitForSelector("dialog", { state: "detached" });
  await page.keyboard.type("里的");
  expect(await search.inputValue()).toBe("雾里的灯");
});
