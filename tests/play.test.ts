import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { smallBook, smallSave } from "../story/fixtures";
import { seedBooks } from "../story/seed";
import { pressInFrame, say, until } from "./harness";
import { inEachHome } from "./homes";
import { siteBook, widgetReply } from "./site-book";
import { isKept } from "./web-page";

const book = smallBook({
  siteConfig: { pre_prompt: "雾港" },
  nodes: [{ id: "quay", title: "码头", text: "岸边没有人。", encounters: [], choices: [] }],
});
const saves = ["first", "second"].map(id =>
  smallSave(["岸边没有人。", "灯亮了。"], { id, name: id, book, replicaIntro: true }),
);
const ownBook = { ...siteBook(), id: "own" };
const asking = smallBook({ id: "asking", siteConfig: { form_html: '<input name="name">' } });
const greeting = smallBook({ id: "greeting", siteConfig: { ai_opening_statements: "谁在那儿？" } });
const sceneOf = (id: string, text: string, label: string, to: string) => ({
  id,
  title: id,
  text,
  encounters: [],
  choices: [{ label, to }],
});
const rules = smallBook({
  id: "rules",
  narration: { mode: "choice" },
  nodes: [
    sceneOf("quay", "岸边没有人。", "上岸", "door"),
    sceneOf("door", "门上写着：\n\n1. 不许回头\n2. 不许说话", "敲门", "hall"),
    sceneOf("hall", "门开了。", "回去", "quay"),
  ],
});
const books = [...seedBooks.filter(({ id }) => id === "mist-harbor"), book, ownBook, asking, greeting, rules];

/** What is stored at an address waits until that has been asked for once more, and the answer comes last. */
function readBeforeWriting(address: string): void {
  const { fetch } = window;
  let [read, written] = [() => {}, () => {}];
  const isRead = new Promise<void>(done => (read = done));
  const isWritten = new Promise<void>(done => (written = done));
  let isWriting = false;
  window.fetch = async (path, request) => {
    if (!String(path).includes(address)) return fetch(path, request);
    if (request?.method === "POST") {
      isWriting = true;
      await isRead;
      return fetch(path, request).finally(() => setTimeout(written, 100));
    }
    const answer = await fetch(path, request);
    if (!isWriting) return answer;
    read();
    await isWritten;
    return answer;
  };
}

inEachHome({ books, saves }, home => {
  let page: Page;
  beforeAll(() => open("mist-harbor"));
  async function open(world: string, save?: string): Promise<void> {
    page = await home.play(world, save);
    await page.locator("#l-draft:enabled").waitFor();
  }

  const messages = () => page.locator(".msg:not(.unfinished) .bubble").allInnerTexts();
  const actions = () => page.locator(".msg.user .bubble").allInnerTexts();
  const says = (text: string) => page.locator(".msg .bubble", { hasText: text }).last().waitFor();
  /** A button of the last message with this text. */
  const tool = (text: string, name: string) =>
    page.locator(".msg", { hasText: text }).last().getByRole("button", { name, exact: true });
  const isOpen = (name: string) => page.locator(".wr-session[aria-pressed=true]", { hasText: name }).waitFor();

  test("a story is played by numbers without a model, and by words with one", async () => {
    await page.getByRole("button", { name: "暂不设置" }).click();
    await say(page, "2");
    await says("等潮退后踏上栈道");
    expect((await messages())[0]).toBe("2");
    // The beginning stays above it, and neither is said to be a model's.
    expect(await page.locator(".chat-body").innerText()).toMatch(/^雨停时.*\n2\n.*等潮退后踏上栈道/s);
    const byModel = page.getByText("AI 生成");
    expect([await byModel.count(), home.models.requests.length]).toEqual([0, 0]);

    // It is shown as it is written, and read out once it is whole.
    let goOn = () => {};
    const pause = new Promise<void>(done => (goOn = done));
    async function* words() {
      yield "她翻开";
      await pause;
      yield "潮汐簿。";
    }
    home.models.reply(words());
    await page.evaluate(() => {
      document.ariaNotify = words => {
        document.body.dataset.heard = `${document.body.dataset.heard ?? ""}${words}\n`;
      };
    });
    await say(page, "问她昨夜的潮位");
    await page.locator(".msg.arriving", { hasText: "她翻开" }).waitFor();
    goOn();
    await says("她翻开潮汐簿。");
    await expect.poll(() => page.evaluate(() => document.body.dataset.heard)).toMatch(/^思考中…\n她翻开潮汐簿。/);
    await until(async () => (await messages()).length === 4);
    await byModel.waitFor();
  });

  test("a stopped reply leaves the story as it was, and another takes its place", async () => {
    const before = await messages();
    home.models.reply(async function* () {
      yield "塔上";
      await new Promise(() => {});
    });
    await say(page, "看灯塔");
    await page.locator(".msg.arriving", { hasText: "塔上" }).waitFor();
    await page.getByRole("button", { name: "停止" }).click();
    await until(() => home.models.requests.at(-1)?.isDropped ?? false);
    await until(async () => (await messages()).length === before.length);
    await page.getByText("猜你想问").waitFor();
    home.models.reply("她合上了簿子。");
    await tool("她翻开潮汐簿。", "↻ 刷新").click();
    await press("重新生成");
    await says("她合上了簿子。");
    await page.getByText("已刷新这条回复。").waitFor();
    expect(await actions()).toEqual(["2", "问她昨夜的潮位"]);
  });

  test("other words for an earlier action, or another way from it, begin a conversation of their own", async () => {
    const whole = await messages();
    await tool("问她昨夜的潮位", "⑂ 分支").click();
    await isOpen("分支-2");
    await until(async () => (await messages()).length === 3);
    // The button has gone with its message. Without a mouse the story is what one goes on with.
    expect(await page.evaluate(() => document.activeElement?.matches("#l-draft, .chat-body"))).toBe(true);

    await page.locator(".wr-session", { hasText: "新的对话-1" }).click();
    await until(async () => (await messages()).length === 4);
    home.models.reply("门没有锁。");
    await page.locator(".msg.user").first().getByRole("button", { name: "✏ 编辑" }).click();
    await page.getByLabel("修改行动").fill("去敲水文站的门");
    await page.getByRole("button", { name: "保存为新分支" }).click();
    await isOpen("改写-3");
    await says("门没有锁。");
    expect((await messages()).at(-2)).toContain("去敲水文站的门");

    await page.locator(".wr-session", { hasText: "新的对话-1" }).click();
    await until(async () => (await messages()).length === 4);
    expect(await messages()).toEqual(whole);
    const tools = await page.locator(".msg.latest .l-tools button").allTextContents();
    expect(tools).toEqual(["复制", "↻ 刷新", "✏ 编辑", "删除", "图片", "音频", "⑂ 分支", "消耗"]);
    // The keyboard goes through the foot as the eye does.
    const places = await page
      .locator(".l-foot-head :is(summary, button), .l-instruments button")
      .evaluateAll(all => all.map(one => one.getBoundingClientRect().left));
    expect(places).toEqual(places.toSorted((one, other) => one - other));
    await tool("问她昨夜的潮位", "删除").click();
    await page.getByRole("button", { name: "删除消息" }).click();
    await until(async () => (await messages()).length === 3);
  });

  const press = (name: string) => page.getByRole("button", { name, exact: true }).last().click();
  const conversation = (name: string) => page.locator(".wr-session", { hasText: name });

  test("a message that is being rewritten is given up only when its writer says so", async () => {
    await home.leave(page);
    await open(book.id, "first");
    await press("✏ 编辑");
    const field = page.getByLabel("修改回复");
    await field.fill("灯没有亮。");
    await field.press("Escape");
    await page.getByRole("alertdialog").getByRole("button", { name: "取消" }).click();
    await home.reload(page);
    await field.waitFor();
    expect(await field.inputValue()).toBe("灯没有亮。");
    await conversation("second").click();
    await page.getByText("对这条消息的修改还没有保存。").waitFor();
    await page.keyboard.press("Escape");
    expect(await field.inputValue()).toBe("灯没有亮。");
    await home.stay(page);
    await conversation("second").click();
    await press("舍弃修改");
    await isOpen("second");
    await conversation("first").click();
    await isOpen("first");
    expect(await field.count()).toBe(0);
    await conversation("second").click();
    await isOpen("second");
  });

  /** A conversation stays about to open until what this gives is called. */
  async function holdMessages(): Promise<() => Promise<void>> {
    const messages = "**/api/conversations/messages*";
    let goOn = () => {};
    const arrival = new Promise<void>(done => (goOn = done));
    await page.route(messages, async route => {
      await arrival;
      await route.continue().catch(() => {});
    });
    return () => {
      goOn();
      return page.unroute(messages);
    };
  }

  test("what is typed while a conversation still opens waits there, behind what was left", async () => {
    const field = page.locator("#l-draft");
    await field.fill("敲钟");
    await conversation("first").click();
    await expect.poll(() => field.inputValue()).toBe("");
    const goOn = await holdMessages();
    await conversation("second").click();
    await field.fill("等潮");
    await field.press("Enter");
    await conversation("first").click();
    await field.fill("点灯");
    await goOn();
    await expect.poll(() => field.inputValue()).toBe("点灯");
    await conversation("second").click();
    await expect.poll(() => field.inputValue()).toBe("敲钟\n等潮");
    await field.fill("");
  });

  test("a word that is being composed while a conversation opens stays whole", async () => {
    const field = page.locator("#l-draft");
    const keyboard = await page.context().newCDPSession(page);
    const compose = (text: string) =>
      keyboard.send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
    await field.fill("敲钟");
    await conversation("first").click();
    await expect.poll(() => field.inputValue()).toBe("点灯");
    const goOn = await holdMessages();
    await conversation("second").click();
    await field.focus();
    await compose("den");
    await goOn();
    await page.getByRole("button", { name: "发送" }).and(page.locator(":enabled")).waitFor();
    await compose("deng");
    await keyboard.send("Input.insertText", { text: "等" });
    expect(await field.inputValue()).toBe("敲钟\n等");
    await field.fill("");
  });

  test("a new reply to a corrected action can be stopped, and the words stay", async () => {
    home.models.reply({ fault: "hang" });
    const asked = home.models.requests.length;
    await page.locator(".msg.user").last().getByRole("button", { name: "✏ 编辑" }).click();
    await page.getByLabel("修改行动").fill("敲钟");
    await press("保存");
    await press("保存并重新生成");
    await until(() => home.models.requests.length > asked);
    await press("取消");
    await until(() => home.models.requests[asked]?.isDropped ?? false);
    await page.getByRole("button", { name: "保存", exact: true }).waitFor();
    expect(await page.getByLabel("修改行动").inputValue()).toBe("敲钟");
    home.models.reply("钟响了。");
    await press("保存");
    await press("保存并重新生成");
    await page.getByText("钟响了。").waitFor();
    expect((await home.stored()).saves.find(({ id }) => id === "second")?.turns.at(-1)).toMatchObject({
      action: "敲钟",
      text: "钟响了。",
    });
  });

  test("what somebody has written into a reply gives way to a model's words only when they say so", async () => {
    await tool("钟响了。", "✏ 编辑").click();
    await page.getByLabel("修改回复").fill("钟没有响。");
    await press("保存");
    home.models.reply("雾散了。");
    const refuse = () => page.getByRole("alertdialog").getByRole("button", { name: "取消" }).click();
    await tool("敲钟", "✏ 编辑").click();
    await page.getByLabel("修改行动").fill("再敲钟");
    await press("保存");
    await refuse();
    await page.getByLabel("修改行动").fill("敲钟");
    await press("取消");
    const refresh = tool("钟没有响。", "↻ 刷新");
    await refresh.click();
    await refuse();
    await refresh.click();
    await press("重新生成");
    await says("雾散了。");
    // Nobody who has been told misses a model's.
    home.models.reply("雾又起了。");
    await tool("雾散了。", "↻ 刷新").click();
    await says("雾又起了。");
  });

  test("a dialog closes by a click beside it, not between its parts, and what was to be painted waits", async () => {
    const description = page.getByLabel("补充画面描述");
    const openPictures = () => page.getByTitle("为这条剧情生成或导入图片").last().click();
    await openPictures();
    await description.fill("雾里的灯");
    await page.getByLabel("画面风格").selectOption("水彩手绘");
    const { x, y } = (await page.locator("dialog[open]").boundingBox()) as { x: number; y: number };
    await page.mouse.click(x + 3, y + 3);
    // Nor does a selection that ends beside it close it.
    await page.mouse.move(x + 3, y + 3);
    await page.mouse.down();
    await page.mouse.move(x - 9, y + 3);
    await page.mouse.up();
    expect(await description.isVisible()).toBe(true);
    await page.mouse.click(x - 9, y + 3);
    await description.waitFor({ state: "detached" });
    // Its reply is drawn anew.
    await page.getByTitle("修改这条回复").last().click();
    await press("取消");
    await openPictures();
    expect(await description.inputValue()).toBe("雾里的灯");
    expect(await page.getByLabel("画面风格").inputValue()).toBe("水彩手绘");
    await page.keyboard.press("Escape");
  });

  test("a style that its reader hasn't saved doesn't go with the page", async () => {
    await home.leave(page);
    await open(book.id, "second");
    const openStyle = async () => {
      await press("⚙ 设置");
      await press("自定义配置");
      return page.getByLabel("个人 CSS");
    };
    const style = ".bubble { color: red }";
    const isBack = async () => {
      const field = await openStyle();
      await expect.poll(() => field.inputValue()).toBe(style);
    };
    await (await openStyle()).fill(style);
    await isKept(page, style);
    await page.keyboard.press("Escape");
    // The application's next window may not know it, and asks, but not again about what came back.
    if (home.asksForPlaces) {
      await home.stay(page);
      await home.reload(page);
      await isBack();
      await page.keyboard.press("Escape");
    }
    await page.close({ runBeforeUnload: true });
    await until(() => page.isClosed());
    await open(book.id, "second");
    if (home.asksForPlaces) await (await openStyle()).fill(style);
    else await isBack();
    await press("保存并应用");
    await page.getByText("个人 CSS 已保存并生效").waitFor();
    const colour = () =>
      page
        .locator(".msg .bubble")
        .last()
        .evaluate(it => getComputedStyle(it).color);
    await expect.poll(colour).toBe("rgb(255, 0, 0)");
    await page.close({ runBeforeUnload: true });
    await until(() => page.isClosed());
  });

  test("what an author gives a world works in it: a form, rules, colours, and the small pages of replies", async () => {
    await open(ownBook.id);
    await page.fill("#l-draft", "有人在吗？");
    // It hands over what was entered also without a script of its own.
    const form = page.frameLocator("iframe[title=对话前设置]");
    await form.locator("[name=name]").fill("林舟");
    await press("跳过");
    await page.getByRole("alertdialog").getByRole("button", { name: "取消" }).click();
    await pressInFrame(form.getByRole("button", { name: "登记" }));
    await until(async () => (await page.inputValue("#l-draft")) === "name：林舟\n有人在吗？");
    home.models.reply(widgetReply);
    await page.press("#l-draft", "Enter");
    await says("〔灯影一晃〕");
    const reply = page.locator(".msg.bot").last();
    const colour = () => reply.locator(".bubble").evaluate(it => getComputedStyle(it).color);
    await expect.poll(colour).toBe("rgb(188, 214, 210)");
    await page.evaluate(readBeforeWriting, "/widget");
    for (const steps of ["0", "1"]) {
      await reply.getByRole("button", { name: "▶ 互动组件" }).click();
      const widget = page.frameLocator("iframe[title=互动组件]");
      await widget.getByText(`走了 ${steps} 步`).waitFor();
      await pressInFrame(widget.getByRole("button", { name: "北" }));
      await press("填入消息");
      await until(async () => (await page.inputValue("#l-draft")).endsWith("往北走"));
    }
    await page.keyboard.press("Control+z");
    expect(await page.inputValue("#l-draft")).toBe("往北走");
  });

  test("who somebody is goes along with their first words, also when the form is busy", async () => {
    await open(asking.id);
    const name = page.frameLocator("iframe[title=对话前设置]").locator("[name=name]");
    await name.fill("林舟");
    // The form tells the page of it.
    await until(() => page.evaluate(() => JSON.stringify(localStorage).includes("林舟")));
    await page.reload();
    await expect.poll(() => name.inputValue()).toBe("林舟");
    await page
      .frames()
      .at(-1)
      ?.evaluate(() =>
        addEventListener("message", () => {
          for (const end = Date.now() + 1000; Date.now() < end; );
        }),
      );
    home.models.reply("灯亮了。");
    await say(page, "点灯");
    await says("灯亮了。");
    expect((await home.stored()).saves.find(({ bookId }) => bookId === asking.id)?.identity).toBe("林舟");
  });

  test("a story that was left at its greeting still asks who plays, until that has been said", async () => {
    await open(greeting.id);
    const name = page.locator(".l-sheet").getByLabel("名字");
    await name.fill("林舟");
    await page.reload();
    await expect.poll(() => name.inputValue()).toBe("林舟");
    await page.getByRole("button", { name: "暂不设置" }).click();
    await page.reload();
    await says("谁在那儿？");
    expect(await name.count()).toBe(0);
  });

  test("a page follows its reader's contrast, also while it is open", async () => {
    const hasContrast = async () => {
      await page.evaluate(() => dispatchEvent(new Event("focus")));
      return page.evaluate(() => document.documentElement.classList.contains("high-contrast"));
    };
    expect(await hasContrast()).toBe(false);
    await home.raiseContrast(page);
    await expect.poll(hasContrast).toBe(true);
    await page.reload();
    await page.locator("#l-draft:enabled").waitFor();
    expect(await hasContrast()).toBe(true);
  });

  test("the choices that end a reply are played where they stand", async () => {
    await open("mist-harbor");
    await page.getByRole("button", { name: /新对话/ }).click();
    await page.getByRole("button", { name: "暂不设置" }).click();
    // A model's own list looks like the first part of the choices.
    home.models.reply("门房停下。\n\n2. 合上账本\n3. 翻下去");
    await say(page, "我等着。");
    home.models.reply("账本合上了。\n\n1. 点灯\n2. 等潮");
    await page.locator(".msg li", { hasText: "合上账本" }).click();
    await says("账本合上了。");
    home.models.reply("潮来了。");
    await say(page, "2");
    await says("潮来了。");
    expect((await actions()).slice(-2)).toEqual(["合上账本", "等潮"]);
    await say(page, "1");
    const choice = page.locator(".msg li", { hasText: "请闻舟撑船去白礁" });
    // On a phone the first tap beside the draft only puts the keyboard away.
    await page.focus("#l-draft");
    await choice.dispatchEvent("pointerdown", { pointerType: "touch" });
    await choice.dispatchEvent("click");
    // Whoever has marked a passage presses anywhere to be rid of the mark.
    await page.locator(".msg.latest p").first().click({ clickCount: 3 });
    await choice.click();
    await choice.click();
    await says("谁来点灯，谁就是掌灯人。");
    // The end is told before anybody writes on.
    const end = page.getByText("这个故事已完结");
    expect(await end.count()).toBe(0);
    await page.locator(".msg li", { hasText: "点亮航灯" }).click();
    await end.waitFor();
  });

  test("what an author lists above the choices counts with them, and can't be chosen", async () => {
    await open("rules");
    await page.getByRole("button", { name: "暂不设置" }).click();
    await say(page, "1");
    await says("不许说话");
    // A moment later the page knows that no model wrote this.
    await page.reload();
    await page.locator(".msg li", { hasText: "不许说话" }).click();
    await page.locator(".msg.latest").getByRole("button", { name: "复制" }).click();
    await page.focus("#l-draft");
    await page.keyboard.press("Control+V");
    expect(await page.inputValue("#l-draft")).toMatch(/1\. 不许回头\s+2\. 不许说话\s+3\. 敲门/);
    await say(page, "3");
    await says("门开了。");
    expect(await actions()).toEqual(["1", "敲门"]);
  });
});
