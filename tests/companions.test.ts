import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Bond } from "../contract/library";
import { picture } from "../stand-in/model-answers";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { smallLibrary } from "../story/fixtures";
import { seedBooks } from "../story/seed";
import { advance, availableChoices, startSave } from "../story/world-engine";
import { type Driven, drive, profileWith, until } from "./harness";

let service: ModelService;
let driven: Driven;
let page: Page;

beforeAll(async () => {
  service = await startModelService();
  const book = seedBooks.find(({ id }) => id === "mist-harbor") ?? seedBooks[0];
  if (!book) throw new Error("There is no seed book.");
  // Its bytes are no picture.
  for (const character of book.characters ?? []) character.avatar = "data:image/png;base64,bm90aGluZw==";
  const save = startSave(book, "雾港来信 · 第 1 周目", "代班邮差", book.opening);
  for (const label of ["去北堤，扶住小艇", "去水文站确认低潮"]) {
    const choice = availableChoices(save).find(one => one.label === label);
    if (choice) advance(save, choice);
  }
  const { connection } = service;
  const library = smallLibrary({
    books: seedBooks,
    saves: [save],
    settings: {
      connections: [connection],
      mediaModels: {
        image: { connectionId: connection.id, model: "painter" },
        transcription: { connectionId: connection.id, model: "listener" },
      },
    },
  });
  driven = await drive({ profile: profileWith(library) });
  page = driven.page;
});
afterAll(async () => {
  await driven?.remove();
  await service?.close();
});

async function* unfinished(text: string): AsyncIterable<string> {
  yield text;
  await new Promise(() => {});
}

const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
const stored = async (): Promise<Bond> =>
  page.evaluate(async () => {
    const bond = (await desktop.load()).db?.bonds[0];
    if (!bond) throw new Error("No bond.");
    return bond;
  });

test("whoever was met can be taken along and written to the same evening, and remembers what was agreed", async () => {
  await page.locator("[data-page=bonds]").click();
  await page.locator(".bd-met").first().waitFor();
  await until(async () => (await page.locator(".bd-met img").count()) === 0);
  await driven.screenshot("bonds-welcome");
  await page.locator(".bd-met", { hasText: "闻舟" }).click();
  await page.getByText("邀请于第 3 回合").waitFor();
  await driven.screenshot("bonds-invite");
  service.reply('{"scenes":[{"scene":2,"unseen":[0]},{"scene":3,"unseen":[]}]}');
  await press("打开vozi");
  await expect.poll(() => page.locator(".l-scene-list :checked").count()).toBe(2);
  const notes = await page.locator(".l-scene-list li").evaluateAll(rows => rows.map(row => row.lastChild?.textContent));
  expect(notes.slice(1)).toEqual(["对方不知道的句子不会带入。", expect.stringMatching(/^第 3 回合/)]);
  await driven.screenshot("bonds-scenes");
  await press("建立羁绊");
  await page.getByText("首次相遇").first().waitFor();
  await driven.screenshot("bonds-first");
  // The save is named after its book.
  expect(await page.locator(".bd-contact small").textContent()).toBe("雾港来信 · 第 1 周目");

  expect(await page.getByText("还记得我们怎么认识的吗？").count()).toBe(1);
  const box = page.getByRole("textbox", { name: "聊天消息" });
  await expect.poll(() => box.evaluate(one => one === document.activeElement)).toBe(true);
  await box.fill("下次低潮是几点？我带一盏新灯过来。");
  service.reply("五点四十。\n水退到第三级台阶的时候，我在。");
  await box.press("Control+Enter");
  await page.getByText("水退到第三级台阶的时候，我在。").waitFor();
  await expect.poll(() => box.inputValue()).toBe("");
  await press("记住这次约定");
  await press("保存记忆");
  await page.getByText("已存为共同记忆").waitFor();
  await driven.screenshot("bonds");
  await driven.resize(780, 560);
  await driven.screenshot("bonds-780");
  await driven.resize(1440, 900);
  await press("共同记忆");
  await driven.screenshot("bonds-memories");
  await press("角色资料");
  await driven.screenshot("bonds-profile");
  const bond = await stored();
  expect(bond.messages.map(({ role, kind }) => [role, kind])).toEqual([
    ["user", undefined],
    ["assistant", "model"],
  ]);
  expect(bond.memories.at(-1)).toMatchObject({ source: "聊天约定 · 玩家确认", messageId: bond.messages[0]?.id });
  expect(JSON.stringify(service.requests.at(-1)?.body)).toContain("请用中文扮演闻舟");

  await press("从初遇原文记录人物特点");
  await page.getByLabel("引用一段原文").fill("北堤浪急");
  await page.getByLabel("你从中认识到的特点").fill("浪再急也先看信。");
  await press("确认记住");
  await page.locator(".bd-memories").getByText("浪再急也先看信。").waitFor();

  // They went on together before the invitation, in a scene that doesn't name him.
  await press("选入之后的经历");
  await page.getByRole("checkbox", { name: "雨停在四点十七分" }).check();
  await press("加入共同记忆");
  await page.locator(".bd-memories").getByText("码头的钟指着四点十七分。").waitFor();
});

test("a reply that is broken off stays with its person, and the letter can be sent again", async () => {
  await press("聊天记录");
  const box = page.getByRole("textbox", { name: "聊天消息" });
  // A search ends when somebody writes, and says so.
  const search = page.getByRole("searchbox", { name: "搜索聊天" });
  await search.fill("低潮");
  await box.fill("灯油带多少合适？");
  service.reply(unfinished("一碗就够。新灯先别点，"));
  await press("发送");
  await expect.poll(() => search.inputValue()).toBe("");
  await page.getByText("一碗就够").waitFor();
  await driven.screenshot("bonds-reply");
  await press("停止生成");
  await page.getByText("上次未完成的回复草稿").waitFor();
  expect(await box.inputValue()).toBe("灯油带多少合适？");
  expect(await stored()).toMatchObject({ draft: "灯油带多少合适？", replyDraft: expect.stringContaining("一碗就够") });

  // Why it didn't go out stands with it until it does.
  service.reply({ status: 500 });
  await press("发送");
  const reason = page.locator(".bd-compose .ui-error");
  await reason.getByText("HTTP 500").waitFor();
  expect(await box.inputValue()).toBe("灯油带多少合适？");
  service.reply(`*一碗*。\n${"一碗。\n".repeat(60)}`);
  await press("发送");
  await page.locator(".arriving").waitFor({ state: "detached" });
  expect(await reason.count()).toBe(0);
  // Whoever reads a long letter stays at its beginning.
  const beginning = page.locator(".bd-letter em", { hasText: "一碗" });
  const top = await page.locator(".bd-letters").evaluate(area => area.getBoundingClientRect().top);
  expect(((await beginning.boundingBox())?.y ?? 0) - top).toBeLessThan(60);
  // Whoever was elsewhere when it came begins there as well.
  await box.fill("两碗呢？");
  let write = () => {};
  const written = new Promise<void>(done => (write = done));
  service.reply(() => written.then(() => `*两碗*。\n${"两碗。\n".repeat(60)}`));
  await press("发送");
  await press("共同记忆");
  write();
  await until(async () => (await stored()).messages.length === 6);
  await press("聊天记录");
  const other = page.locator(".bd-letter em", { hasText: "两碗" });
  await expect.poll(async () => Math.abs(((await other.boundingBox())?.y ?? 0) - top)).toBeLessThan(60);
  const sizes = () =>
    page.evaluate(() => {
      const [letters, stage] = [".bd-letters", "#stage"].map(name => document.querySelector(name) as Element);
      return [letters, stage].map(one => one && Math.round(one.scrollHeight - one.clientHeight - one.scrollTop));
    });
  await page.locator(".bd-letters").press("End");
  await expect.poll(sizes).toEqual([0, 0]);
  // The page hears of it with its next picture.
  await page.evaluate(() => new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn))));
  await driven.resize(780, 560);
  await expect.poll(sizes).toEqual([0, 0]);
  await driven.resize(1440, 900);
});

test("a letter is read aloud until its reader wants no more of it, or goes elsewhere", async () => {
  // A machine may have no voice.
  await page.evaluate(() => {
    const said: SpeechSynthesisUtterance[] = [];
    const end = (error: "canceled") => (utterance: SpeechSynthesisUtterance) =>
      utterance.dispatchEvent(new SpeechSynthesisErrorEvent("error", { error, utterance }));
    speechSynthesis.speak = words => void said.push(words);
    speechSynthesis.cancel = () => said.splice(0).forEach(end("canceled"));
    Object.assign(window, { voices: () => said.length });
  });
  const voices = () => page.evaluate("voices()");
  const read = page.getByRole("button", { name: "朗读", exact: true }).last();
  await read.click();
  expect(await voices()).toBe(1);
  await press("停止朗读");
  expect(await voices()).toBe(0);
  await read.click();
  await press("共同记忆");
  await expect.poll(voices).toBe(0);
  await press("聊天记录");
  await read.waitFor();
});

test("the microphone closes for whoever turns from the chat to something else", async () => {
  await page.evaluate(() => {
    const { stream } = new AudioContext().createMediaStreamDestination();
    navigator.mediaDevices.getUserMedia = async () => stream;
    Object.assign(window, { hears: () => stream.active });
  });
  await press("语音输入");
  await page.getByText("可以开始说话").waitFor();
  await page.getByRole("button", { name: "结束语音" }).waitFor();
  await press("共同记忆");
  await expect.poll(() => page.evaluate("hears()")).toBe(false);
  await press("聊天记录");
  await page.getByRole("button", { name: "语音输入" }).waitFor();
});

/** Whoever listens in a page hears this. */
function hum(seconds: number): void {
  navigator.mediaDevices.getUserMedia = async () => {
    const context = new AudioContext();
    const [voice, stream] = [new OscillatorNode(context), new MediaStreamAudioDestinationNode(context)];
    voice.connect(stream);
    voice.start();
    voice.stop(context.currentTime + seconds);
    return stream.stream;
  };
}

test("what was dictated is written also when its speaker ends it by the button, or turns to another page", async () => {
  await page.evaluate(hum, 60);
  const draft = page.locator("[name=draft]");
  const ends = [() => press("结束语音"), () => page.locator("[data-page=worlds]").click()];
  for (const end of ends) {
    await draft.fill("");
    await press("语音输入");
    await page.getByText("可以开始说话").waitFor();
    await page.waitForTimeout(500);
    await end();
    await expect.poll(() => draft.inputValue()).not.toBe("");
    await page.locator("[data-page=bonds]").click();
  }
  // The words come behind what is written meanwhile, and break no word that is being composed.
  let answer = () => {};
  const heard = new Promise<void>(done => (answer = done));
  service.reply(() => heard.then(() => undefined));
  await draft.fill("带灯");
  await press("语音输入");
  await page.getByText("可以开始说话").waitFor();
  await page.waitForTimeout(500);
  await press("结束语音");
  await page.getByRole("button", { name: "语音输入" }).waitFor();
  await draft.press("Home");
  const keyboard = await page.context().newCDPSession(page);
  await keyboard.send("Input.imeSetComposition", { text: "ming", selectionStart: 4, selectionEnd: 4 });
  answer();
  await page.waitForTimeout(300);
  await keyboard.send("Input.insertText", { text: "明早" });
  await expect.poll(() => draft.inputValue()).toBe("明早带灯我想沿着河边再走一段。");
  await page.keyboard.type("就");
  expect(await draft.inputValue()).toBe("明早就带灯我想沿着河边再走一段。");
  await draft.fill("");
});

test("a portrait that was painted waits for whoever has closed its dialog by mistake", async () => {
  await press("角色资料");
  await press("生成角色画像");
  await page.getByLabel("角色外观").fill("披蓑衣的人");
  await press("生成画像");
  await page.getByText("可设为头像").waitFor();
  await page.keyboard.press("Escape");
  await press("生成角色画像");
  await expect.poll(() => page.getByLabel("角色外观").inputValue()).toBe("披蓑衣的人");
  await press("设为角色头像");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await stored()).toMatchObject({ avatar: expect.any(String), appearance: "披蓑衣的人" });
});

test("a card is made of somebody, published, and played", async () => {
  await press("制作角色卡");
  await press("创建并编辑");
  await page.getByText("开场白", { exact: true }).waitFor();
  await driven.screenshot("bonds-card");
  const nothing = { name: "a.png", mimeType: "image/png", buffer: Buffer.from("ftypheic") };
  await page.locator(".bd-cardface input").setInputFiles(nothing);
  await page.getByText("这张图片无法读取，请换一张。").waitFor();
  await page.locator(".bd-face img").waitFor();
  await press("发布到角色卡库");
  await page.getByText("已发布到vozi → 角色卡库。").waitFor();
  await page.getByRole("button", { name: "关闭" }).click();
  await press("角色卡库");
  await page.getByText("闻舟 · 角色卡").waitFor();
  await driven.screenshot("bonds-cards");
  await press("进入闻舟 · 角色卡");
  await page
    .getByRole("dialog")
    .getByRole("button", { name: /进入|开始|开启/ })
    .last()
    .click();
  await page.getByText("你好，又见面了。").first().waitFor();
  await driven.screenshot("bonds-card-reader");
  // Notices keep clear of the draft, as in every story.
  await press("设置检查点");
  await press("保存检查点");
  // It moves out of the dialog that closes.
  const topOfNotice = async () => (await page.getByText("检查点已保存").boundingBox())?.y ?? Number.NaN;
  await expect.poll(topOfNotice).toBeLessThan(200);
  await page.evaluate(() => document.querySelector<HTMLElement>("[data-act=shelf]")?.click());
  await press("返回联系人");
});

test("the small window shows who is here, answers, follows the settings, and goes with the main window's page", async () => {
  await press("澜庭助手");
  let panel = await driven.otherPage("陪伴聊天");
  await panel.setViewportSize({ width: 390, height: 550 });
  service.reply({ cut: "灯，干布，两个人的早饭，还有" });
  await panel.getByRole("textbox").fill("明早要去北堤，帮我想想带什么。");
  await panel.getByRole("button", { name: "发送" }).click();
  await panel.getByText("灯，干布，两个人的早饭，还有").waitFor();
  await panel.getByRole("status").getByText("在中途结束").waitFor();
  await panel.screenshot({ path: "tests/screenshots/bonds-panel.png" });
  expect(await panel.evaluate(() => typeof desktop)).toBe("undefined");
  await until(async () => (await stored()).messages.length === 8);
  // Closed by mistake, it has lost nothing of what was on its way.
  let arrive = () => {};
  const arrival = new Promise<void>(done => (arrive = done));
  service.reply(() => arrival.then(() => "灯我来拿。"));
  const { length } = service.requests;
  await panel.getByRole("textbox").fill("灯重不重？");
  await panel.getByRole("button", { name: "发送" }).click();
  await until(() => service.requests.length > length);
  await panel.close({ runBeforeUnload: true });
  await until(() => panel.isClosed());
  await press("澜庭助手");
  panel = await driven.otherPage("陪伴聊天");
  await expect.poll(() => panel.getByRole("textbox").inputValue()).toBe("灯重不重？");
  arrive();
  await panel.getByText("灯我来拿。").waitFor();
  expect(await panel.getByRole("textbox").inputValue()).toBe("");
  // A call that was asked for during an answer begins after it, and what is said there waits for its own as well.
  await panel.evaluate(hum, 1);
  const said = "我想沿着河边再走一段。";
  let fail = () => {};
  const failure = new Promise<void>(done => (fail = done));
  const letter = new Promise<void>(done => (arrive = done));
  service.reply(({ prompt }) => {
    if (prompt === said) return failure.then(() => ({ status: 500 }));
    return prompt === "说说话？" ? letter.then(() => "好。") : undefined;
  });
  await panel.getByRole("textbox").fill("说说话？");
  await panel.getByRole("button", { name: "发送" }).click();
  await press("语音通话");
  arrive();
  await panel.getByRole("status").getByText("正在回复").waitFor();
  await expect.poll(() => panel.getByRole("textbox").inputValue()).toBe(said);
  await panel.close({ runBeforeUnload: true });
  await until(() => panel.isClosed());
  fail();
  await press("澜庭助手");
  panel = await driven.otherPage("陪伴聊天");
  await expect.poll(() => panel.getByRole("textbox").inputValue()).toBe(said);
  // Once answered it is gone, and what stood there before it is left.
  const late = new Promise<void>(done => (arrive = done));
  service.reply(({ prompt }) => (prompt === said ? late.then(() => "走吧。") : undefined));
  await panel.getByRole("textbox").fill("带不带伞？");
  await panel.evaluate(hum, 2);
  await panel.getByRole("button", { name: "语音" }).click();
  await expect.poll(() => panel.getByRole("textbox").inputValue()).toBe(`带不带伞？\n${said}`);
  await panel.close({ runBeforeUnload: true });
  await until(() => panel.isClosed());
  arrive();
  await until(async () => (await stored()).messages.at(-1)?.text === "走吧。");
  await press("聊天记录");
  await page.getByRole("textbox", { name: "聊天消息" }).fill("到了吗？");
  await press("发送");
  await until(async () => (await stored()).messages.at(-2)?.text === "到了吗？");
  await press("澜庭助手");
  panel = await driven.otherPage("陪伴聊天");
  await panel.getByText("走吧。").waitFor();
  expect(await panel.getByRole("textbox").inputValue()).toBe("带不带伞？");
  service.reply();
  // What was to be a task doesn't become a letter.
  await panel.getByLabel("消息用途").selectOption("task");
  await panel.getByRole("textbox").fill("列一张清单");
  await panel.close({ runBeforeUnload: true });
  await until(() => panel.isClosed());
  await press("澜庭助手");
  panel = await driven.otherPage("陪伴聊天");
  await panel.getByRole("button", { name: "派发任务" }).waitFor();
  expect(await panel.getByRole("textbox").inputValue()).toBe("列一张清单");
  // What is dictated into it is written also when its speaker ends it by the button.
  await panel.evaluate(hum, 60);
  await panel.getByRole("button", { name: "语音" }).click();
  await panel.getByText("正在听").waitFor();
  await panel.waitForTimeout(500);
  await panel.getByRole("button", { name: "结束语音" }).click();
  await panel.getByText("请核对转录内容").waitFor();
  expect(await panel.getByRole("textbox").inputValue()).toBe("列一张清单\n我想沿着河边再走一段。");
  await panel.getByLabel("消息用途").selectOption("chat");
  await press("管理");
  await press("昵称、头像和置顶");
  await page.getByLabel("昵称").fill("阿舟");
  const portrait = { name: "a.png", mimeType: "image/png" };
  await page.locator("[name=avatar]").setInputFiles({ ...portrait, buffer: Buffer.from("ftypheic") });
  await page.locator("dialog [type=submit]").click();
  await page.getByText("读取头像失败").waitFor();
  await page.locator("[name=avatar]").setInputFiles({ ...portrait, buffer: picture("阿舟") });
  await page.locator("dialog [type=submit]").click();
  await panel.getByRole("heading", { name: "阿舟" }).waitFor();
  await panel.locator(".wr-avatar img[src^='/assets/stored/']").waitFor();
  await press("聊天记录");
  // Who is refused during an answer on the page reads that until it has come.
  let answer = () => {};
  const answered = new Promise<void>(done => (answer = done));
  service.reply(() => answered.then(() => "风停了就走。"));
  await page.getByRole("textbox", { name: "聊天消息" }).fill("几点动身？");
  await press("发送");
  await page.getByRole("button", { name: "停止生成" }).waitFor();
  await panel.getByRole("textbox").fill("带不带灯？");
  await panel.getByRole("button", { name: "发送" }).click();
  const refusal = panel.getByText("这位角色正在回复，请稍候。");
  await refusal.waitFor();
  const contacts = page.getByRole("searchbox", { name: "查找联系人" });
  await contacts.fill("闻");
  await contacts.press("Escape");
  expect(await contacts.inputValue()).toBe("");
  // Older letters stay where they are while they are read.
  const letters = page.locator(".bd-letters");
  await letters.press("Home");
  await expect.poll(() => letters.evaluate(({ scrollTop }) => scrollTop)).toBe(0);
  await page.evaluate(() => new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn))));
  answer();
  await refusal.waitFor({ state: "detached" });
  await page.getByText("风停了就走。").waitFor();
  expect(await letters.evaluate(({ scrollTop }) => scrollTop)).toBe(0);
  expect(await panel.getByRole("textbox").inputValue()).toBe("带不带灯？");
  await page.click("#open-settings");
  await page.getByRole("tab", { name: "阅读与外观" }).click();
  const language = page.locator("[data-setting=uiLanguage]");
  await language.selectOption("en");
  await page.getByPlaceholder("Write a message…").waitFor();
  await language.selectOption("zh");
  await page.getByPlaceholder("给对方写一条消息…").waitFor();
  await page.getByLabel("增强界面对比度").check();
  await panel.locator(":root.high-contrast").waitFor();
  // The settings that are open turn to what the panel asks for.
  await panel.getByRole("button", { name: "模型设置" }).click();
  await page.getByRole("tab", { name: "模型连接", selected: true }).waitFor();
  expect(await page.locator("dialog[open]").count()).toBe(1);
  await page.getByRole("button", { name: "移除" }).click();
  await press("移除连接");
  await page.locator(".s-page .ui-line").waitFor({ state: "detached" });
  await page.keyboard.press("Escape");
  await page.locator(".bd-compose").getByRole("button", { name: "连接模型" }).waitFor();
  await page.reload();
  await until(() => panel.isClosed());
});
