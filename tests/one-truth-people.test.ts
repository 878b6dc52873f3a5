import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Bond, Library } from "../contract/library";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { newCard } from "../story/character-card";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import { type Driven, drive, profileWith, say, until } from "./harness";
import { ask } from "./homes";

const shore = smallBook({
  id: "shore",
  siteConfig: { pre_prompt: "雾港" },
  nodes: [{ id: "quay", title: "码头", text: "闻舟在岸边等你。", encounters: ["wen"], choices: [] }],
});

let service: ModelService;
let driven: Driven;
let main: Page;
beforeAll(async () => {
  service = await startModelService();
  const saves = ["first", "second", "third"].map(id =>
    smallSave([{ text: "闻舟在岸边等你。", encounters: ["wen"] }, "灯亮了。"], {
      id,
      name: id,
      book: shore,
      replicaIntro: true,
    }),
  );
  const bond = (id: string, name: string): Bond => ({
    id,
    saveId: "first",
    bookId: "shore",
    version: "1",
    title: "雾港",
    saveName: "first",
    identity: "旅人",
    character: { id, name },
    origin: { turnId: "turn-0", title: "码头", encounter: "" },
    memories: [],
    messages: [],
    updatedAt: "2026-01-01T00:00:00.000Z",
  });
  const card = newCard();
  Object.assign(card.book, { id: "card", title: "林苇的卡" });
  Object.assign(card.book, { siteConfig: { pre_prompt: "水文员，每天量三次潮位，只相信自己记下的数字。" } });
  const published = { ...newCard().book, id: "published", title: "老卡" };
  driven = await drive({
    profile: profileWith(
      smallLibrary({
        books: [shore, published],
        saves,
        bonds: [bond("ye", "叶汀"), bond("lu", "陆零")],
        drafts: [{ ...card, id: "card" }],
        settings: {
          connections: [service.connection, { ...service.connection, id: "spare", name: "备用", model: "spare" }],
        },
      }),
    ),
  });
  main = driven.page;
});
afterAll(async () => {
  await driven?.remove();
  await service?.close();
});

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const library = () => main.evaluate(async () => (await desktop.load()).db as Library);

async function play(saveId: string): Promise<Page> {
  const pages = () =>
    main
      .context()
      .browser()
      ?.contexts()
      .flatMap(one => one.pages()) ?? [];
  const known = pages();
  await main.evaluate(saveId => desktop.openReplica({ kind: "play", bookId: "shore", saveId }), saveId);
  let page: Page | undefined;
  await until(() => {
    page = pages().find(one => !known.includes(one) && one.url().includes("/play/"));
    return !!page;
  });
  await (page as Page).locator("#l-draft:enabled").waitFor();
  return page as Page;
}
async function close(page: Page): Promise<void> {
  await page.evaluate(() => location.assign("/__return"));
  await until(() => page.isClosed());
}
async function* afterwards(wait: Promise<unknown>, text: string): AsyncIterable<string> {
  yield text.slice(0, 1);
  await wait;
  yield text.slice(1);
}
async function read(id: string): Promise<void> {
  await main.locator("[data-page=worlds]").click();
  await main.evaluate(() => document.querySelector<HTMLElement>("[data-act=shelf]")?.click());
  await button(main, "我的存档").click();
  await main.click(`.wr-saves [data-act=readLocal][data-id=${id}]`);
}
async function meet(name: string): Promise<void> {
  await main.locator("[data-page=bonds]").click();
  await main.locator(".bd-contact", { hasText: name }).click();
}

const cases: [name: string, run: () => Promise<void>][] = [
  [
    "while a conversation gets its reply the main reader takes no turn, and keeps every word",
    async () => {
      const page = await play("first");
      await read("first");
      let arrive = () => {};
      service.reply(afterwards(new Promise<void>(done => (arrive = done)), "潮水退了。"));
      await say(page, "等潮");
      await until(() => service.requests.length === 1);
      const draft = main.locator("[data-submit=generate]");
      await draft.fill("点灯");
      await main.click("[data-act=generate]");
      await main.getByText("本会话已经在生成，请等待或停止后重试。").first().waitFor();
      await main.click("[data-act=hand]");
      const box = main.getByRole("dialog", { name: "手写一个回合" });
      await box.getByLabel("行动结果").fill("灯自己亮了。");
      arrive();
      await main.getByText("潮水退了。").first().waitFor();
      await button(main, "写入存档").click();
      await box.getByText("存档已改变，本次续写未提交").waitFor();
      expect(await box.getByLabel("行动结果").inputValue()).toBe("灯自己亮了。");
      await main.keyboard.press("Escape");
      expect(await draft.inputValue()).toBe("点灯");
      expect((await library()).saves.find(save => save.id === "first")?.turns).toHaveLength(3);
      await close(page);
    },
  ],
  [
    "of two corrections the later one says that there is another",
    async () => {
      const a = await play("first");
      const b = await play("second");
      await b.locator(".wr-session", { hasText: "first" }).click();
      await b.getByText("潮水退了。").first().waitFor();
      for (const page of [a, b]) await button(page, "✏ 编辑").last().click();
      await a.getByLabel("修改回复").fill("潮水涨了。");
      await b.getByLabel("修改回复").fill("潮水没有动。");
      await button(a, "保存").click();
      await a.getByText("✓ 回复已修改").waitFor();
      await button(b, "保存").click();
      await b.getByText("消息已改变，请重试。").waitFor();
      expect(await b.getByLabel("修改回复").inputValue()).toBe("潮水没有动。");
      await b.getByText("潮水涨了。").first().waitFor();
      await button(b, "保存").click();
      await a.getByText("潮水没有动。").first().waitFor();
      await close(a);
      await close(b);
    },
  ],
  [
    "继续 leads to its conversation, and to what was typed there",
    async () => {
      const page = await play("second");
      await page.fill("#l-draft", "还没有说完");
      await page.locator(".wr-session", { hasText: "third" }).click();
      await page.locator(".wr-session[aria-pressed=true]", { hasText: "third" }).waitFor();
      await expect.poll(() => page.inputValue("#l-draft")).toBe("");
      await main.evaluate(() => desktop.openReplica({ kind: "play", bookId: "shore", saveId: "second" }));
      await page.locator(".wr-session[aria-pressed=true]", { hasText: "second" }).waitFor();
      await expect.poll(() => page.inputValue("#l-draft")).toBe("还没有说完");
      await close(page);
      await main.evaluate(() => desktop.openReplica({ kind: "play", bookId: "shore" }));
      const world = await driven.guestPage("/play/shore");
      await world.locator(".wr-session", { hasText: "second" }).click();
      await expect.poll(() => world.inputValue("#l-draft")).toBe("还没有说完");
      await close(world);
    },
  ],
  [
    "a model that was taken out is offered no more",
    async () => {
      const page = await play("second");
      const spare = page.locator("option", { hasText: "备用" });
      await expect.poll(() => spare.count()).toBe(1);
      await main.click("#open-settings");
      await main.getByRole("button", { name: "移除" }).last().click();
      const question = main.getByRole("dialog").last();
      await question
        .getByRole("button", { name: /移除|删除/ })
        .last()
        .click();
      await expect.poll(() => spare.count()).toBe(0);
      await main.keyboard.press("Escape");
      await close(page);
    },
  ],
  [
    "the letters of two people come to the page while the small window talks to one of them",
    async () => {
      await meet("叶汀");
      await button(main, "澜庭助手").click();
      const panel = await driven.otherPage("陪伴聊天");
      let arrive = () => {};
      service.reply(afterwards(new Promise<void>(done => (arrive = done)), "我在听。"));
      await panel.getByRole("textbox").fill("在吗？");
      await panel.getByRole("button", { name: "发送" }).click();
      await main.getByText("正在等待回复…").waitFor();
      await main.getByRole("textbox", { name: "聊天消息" }).fill("我也在写");
      await meet("陆零");
      service.reply("车还没到。");
      await main.getByRole("textbox", { name: "聊天消息" }).fill("几点了？");
      await button(main, "发送").click();
      await main.getByText("车还没到。").waitFor();
      await button(main, "澜庭助手").click();
      const other = await driven.otherPage("陆零");
      arrive();
      await meet("叶汀");
      await main.getByText("我在听。").waitFor();
      expect(await main.getByRole("textbox", { name: "聊天消息" }).inputValue()).toBe("我也在写");
      await other.getByRole("textbox").fill("写到一半");
      await button(main, "澜庭助手").click();
      await until(() => other.isClosed());
      await meet("陆零");
      await button(main, "澜庭助手").click();
      const again = await driven.otherPage("陆零");
      await expect.poll(() => again.getByRole("textbox").inputValue()).toBe("写到一半");
      await again.close();
    },
  ],
  [
    "letters written on the page come into the small window, around what is being written and read there",
    async () => {
      await meet("陆零");
      await button(main, "澜庭助手").click();
      const panel = await driven.otherPage("陆零");
      const [field, purpose] = [panel.getByRole("textbox"), panel.getByLabel("消息用途")];
      await purpose.selectOption("task");
      await field.fill("把潮位抄成表");
      await panel.getByRole("button", { name: "派发任务" }).click();
      const task = panel.getByRole("button", { name: "查看任务" });
      await task.waitFor();
      await purpose.selectOption("chat");
      const log = panel.getByRole("log");
      const write = async (letter: string, answer: string) => {
        service.reply(answer);
        await main.getByRole("textbox", { name: "聊天消息" }).fill(letter);
        await button(main, "发送").click();
        await panel.getByText(answer.slice(0, 8)).last().waitFor();
      };
      await write("先说说路上的事。", "一路都是雨。".repeat(80));
      await field.fill("还有");
      await field.press("ArrowLeft");
      const first = panel.getByText("先说说路上的事。");
      await log.evaluate(area => void (area.scrollTop = -area.scrollHeight));
      const top = async () => Math.round((await first.boundingBox())?.y ?? 0);
      const before = await top();
      await write("到了吗？", "到了，站台上没有人。");
      expect(await top()).toBe(before);
      expect(await field.inputValue()).toBe("还有");
      await panel.keyboard.insertText("没");
      expect(await field.inputValue()).toBe("还没有");
      expect(await task.count()).toBe(1);
      await panel.screenshot({ path: "tests/screenshots/companion-letters.png" });
      await panel.close();
    },
  ],
  [
    "scenes are chosen for somebody of the story as it stands, also while another window changes that",
    async () => {
      const page = await play("first");
      const other = await play("second");
      const invitation = page.locator(".l-guest-invite");
      await button(page, "记忆强化").click();
      await button(page, "人物关系网").click();
      let answer = () => {};
      const scenes = '{"scenes":[{"scene":1,"unseen":[]},{"scene":2,"unseen":[]}]}';
      service.reply(afterwards(new Promise<void>(done => (answer = done)), scenes));
      await button(page, "邀请进入vozi").press("Enter");
      await button(page, "停止").waitFor();
      await page.keyboard.press("Tab");
      expect(await button(page, "停止").evaluate(one => one === document.activeElement)).toBe(true);
      const edit = { id: "first|turn-1|answer", content: "灯灭了。" };
      await ask(other, "POST", "/messages/edit", edit);
      await page.locator("main").getByText("灯灭了。").waitFor();
      answer();
      await expect.poll(() => invitation.locator(":checked").count()).toBe(2);
      await page.screenshot({ path: "tests/screenshots/play-invite.png" });
      await button(page, "建立羁绊").click();
      await invitation.getByText("故事刚刚有改动，请重新邀请并选择场景。").waitFor();

      service.reply({ fault: "endless" });
      const before = service.requests.length;
      await button(page, "邀请进入vozi").click();
      await until(() => service.requests.length > before);
      await page.keyboard.press("Escape");
      await until(() => !!service.requests.at(-1)?.isDropped);

      service.reply("不知道。");
      await button(page, "记忆强化").click();
      await button(page, "人物关系网").click();
      await button(page, "邀请进入vozi").click();
      await invitation.getByText("模型没有读出同场的场景，请重试，或自己勾选。").waitFor();
      await button(page, "全选").click();
      await button(page, "建立羁绊").click();
      await invitation.getByText("闻舟已携带此刻的共同记忆进入vozi。").waitFor();
      await button(page, "邀请进入vozi").click();
      await invitation.getByText("闻舟已在vozi中。").waitFor();
      const bond = (await library()).bonds.find(one => one.saveId === "first" && one.character.id === "wen");
      expect(bond?.memories.map(({ text }) => text.split("\n").at(-1))).toContain("灯灭了。");
      service.reply();
      await close(page);
      await close(other);
    },
  ],
  [
    "the page shows who was invited and which card was published in other windows, and lets go of what was deleted there",
    async () => {
      const page = await play("third");
      await main.locator("[data-page=bonds]").click();
      await main.locator(".bd-contact").first().waitFor();
      const save = (await library()).saves.find(one => one.id === "third");
      await page.evaluate(async anchor => {
        const body = JSON.stringify({ conversation_id: "third", characterId: "wen", anchor });
        const answer = await (await fetch("/api/conversations/invite", { method: "POST", body })).json();
        if (answer.code) throw new Error(answer.msg);
      }, save?.turns.at(-1)?.id);
      await main.locator(".bd-contact", { hasText: "third" }).waitFor();
      await close(page);
      await main.click("[data-act=cards]");
      await main.evaluate(() => desktop.openReplica({ kind: "studio" }));
      const studio = await driven.guestPage("/studio");
      const ask = (method: string, path: string) =>
        studio.evaluate(async ([method, path]) => (await fetch(`/api/my/apps/${path}`, { method })).json(), [
          method,
          path,
        ] as const);
      expect((await ask("POST", "card/publish")).data.status).toBe("published");
      await main.getByText("林苇的卡").first().waitFor();

      await main.keyboard.press("Control+k");
      await main.getByText("本地世界书工具").click();
      const row = main.locator("[data-act^=edit]", { hasText: "林苇的卡" });
      await row.waitFor();
      await ask("DELETE", "card");
      await row.waitFor({ state: "detached" });

      const width = () => studio.evaluate(() => innerWidth);
      const before = await width();
      await main.evaluate(() => desktop.zoom(1.25));
      await expect.poll(width).toBe(Math.round(before / 1.25));
      await main.evaluate(() => desktop.zoom(1));
      await close(studio);
    },
  ],
];
for (const [name, run] of cases) test(name, run);
