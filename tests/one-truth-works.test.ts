import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Book, Draft, Library } from "../contract/library";
import { picture } from "../stand-in/model-answers";
import { newCard } from "../story/character-card";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import { ordinaryDraft } from "../story/site-config-draft";
import { answerBox, type Driven, drive, profileWith, until } from "./harness";

/** The smallest picture, which the library keeps as it is. */
const dot = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNoAAAAggCBd81ytgAAAABJRU5ErkJggg==";
const PROMPT = "雾港只有一条船，船夫从不说自己的名字，也从不收第二枚铜币。";

function work(id: string, changes: Partial<Book> = {}): Draft {
  const draft = ordinaryDraft();
  Object.assign(draft.book, { id, title: id, summary: "原来的简介" }, changes);
  return { ...draft, id, replicaStudio: { createdAt: 1, version: 1, publishedVersion: null } };
}

let driven: Driven;
let main: Page;
beforeAll(async () => {
  const card = newCard();
  Object.assign(card.book, { id: "card", title: "闻舟的卡" });
  const drafts = [
    ...["prompt", "evening", "letters", "deleted", "other", "entries"].map(id => work(id)),
    { ...work("published"), replicaStudio: undefined },
    { ...card, id: "card" },
  ];
  const shelf = smallBook({ id: "shelf", title: "书架上的书" });
  driven = await drive({
    profile: profileWith(smallLibrary({ drafts, books: [shelf], saves: [smallSave(["雾"], { book: shelf })] })),
  });
  main = driven.page;
});
afterAll(() => driven?.remove());

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const library = () => main.evaluate(async () => (await desktop.load()).db as Library);
const stored = async (id: string) => (await library()).drafts.find(draft => draft.id === id)?.book;

async function studio(editorId: string): Promise<Page> {
  await main.evaluate(editorId => desktop.openReplica({ kind: "studio", editorId }), editorId);
  const page = await driven.guestPage(`/studio/${editorId}`);
  await page.locator("#summary").waitFor();
  return page;
}
const ask = (page: Page, method: string, path: string) =>
  page.evaluate(async ([method, path]) => (await fetch(`/api/my/apps/${path}`, { method })).json(), [
    method,
    path,
  ] as const);
async function save(page: Page): Promise<void> {
  await button(page, "保存").click();
  await page.getByText("已保存 ✓").waitFor();
}
async function close(page: Page): Promise<void> {
  await page.evaluate(() => location.assign("/__return"));
  await until(() => page.isClosed());
}
/** Shows a work on the creation page. */
async function create(page: Page, id: string): Promise<void> {
  await ask(page, "POST", `${id}/open-chapters`);
  await main.locator(".la-tabs").getByRole("button", { name: "基础设置" }).click();
}
const field = (path: string) => main.locator(`[data-path="${path}"]`);

const cases: [name: string, run: () => Promise<void>][] = [
  [
    "the studio saves, shows and publishes what was typed on the creation page",
    async () => {
      const page = await studio("prompt");
      await create(page, "prompt");
      await field("site.pre_prompt").fill(PROMPT);
      await until(async () => (await page.inputValue("#pre_prompt")) === PROMPT);
      await page.fill("#summary", "工作室写的简介");
      await save(page);
      expect(await stored("prompt")).toMatchObject({ summary: "工作室写的简介", siteConfig: { pre_prompt: PROMPT } });
      await expect.poll(() => field("book.summary").inputValue()).toBe("工作室写的简介");
      // A step from before would take the studio's words away.
      expect(await button(main, "撤销").isDisabled()).toBe(true);
      expect((await ask(page, "POST", "prompt/publish")).data.status).toBe("published");
      await close(page);
    },
  ],
  [
    "what was confirmed on the creation page is what was seen there, whatever the studio saves meanwhile",
    async () => {
      const page = await studio("other");
      const put = (changes: object) =>
        page.evaluate(async changes => {
          const { data } = await (await fetch("/api/my/apps/other")).json();
          const body = JSON.stringify({ ...changes, expected_version: data.app.draft_version });
          await fetch("/api/my/apps/other", { method: "PUT", headers: { "content-type": "application/json" }, body });
        }, changes);
      const knowledge = ["潮", "灯"].map(name => ({ name, content: name }));
      await put({ config: { pre_prompt: PROMPT, knowledge_base: knowledge } });
      await create(page, "other");
      await button(main, "高级").click();
      await main.locator(".la-tabs").getByRole("button", { name: "工作流与知识库" }).click();
      await main.locator("[data-row^=knowledge_base] > summary").first().click();
      await main.locator("[data-act=site-remove][data-id^=knowledge_base]").click();
      await put({ config: { knowledge_base: knowledge.slice(1) } });
      await button(main, "移除").click();
      await main.getByText("创作条目已在另一窗口改动，请重新选择。").waitFor();
      expect((await stored("other"))?.siteConfig?.knowledge_base).toMatchObject([{ name: "灯" }]);

      await main.locator(".la-tabs").getByRole("button", { name: "剧情" }).click();
      await main.locator("[data-path$='.text']").first().fill("雾里有一盏灯。");
      await main.getByText("草稿已保存").waitFor();
      await main.locator(".la-tabs").getByRole("button", { name: "发布" }).click();
      await button(main, "发布至本地书架").click();
      await button(main, "确认发布").waitFor();
      await put({ summary: "还没写完" });
      await button(main, "确认发布").click();
      await main.getByText("作品已更新，请刷新后重新发布。").waitFor();
      expect((await library()).books.map(book => book.id)).not.toContain("other");
      await close(page);
    },
  ],
  [
    "the words for an entry stay with it when the studio moves it, also while one of them is being composed",
    async () => {
      const page = await studio("entries");
      /** Adds, removes and moves entries, each with what is written in it by now. */
      const put = (...names: string[]) =>
        page.evaluate(async names => {
          const known = (await (await fetch("/api/my/apps/entries")).json()).data.config.world_book as {
            name: string;
          }[];
          const world_book = names.map(name => known.find(one => one.name === name) ?? { name, content: name });
          const body = JSON.stringify({ config: { pre_prompt: "雾", world_book } });
          await fetch("/api/my/apps/entries", { method: "PUT", headers: { "content-type": "application/json" }, body });
        }, names);
      await put("潮", "灯");
      await create(page, "entries");
      await main.locator(".la-tabs").getByRole("button", { name: "世界书设置" }).click();
      const rows = main.locator("[data-row^=world_book]");
      await rows.nth(0).locator("summary").click();
      await rows.nth(0).locator("[data-path$=content]").click();
      await main.keyboard.press("Home");
      const changes: [letter: string, ...names: string[]][] = [
        ["涨", "灯", "潮"],
        ["落", "雾", "灯", "潮"],
        ["的", "潮", "灯"],
      ];
      for (const [letter, ...names] of changes) {
        await put(...names);
        await expect.poll(() => rows.locator("summary").allTextContents()).toEqual(names);
        await main.keyboard.type(letter);
      }
      const input = await main.context().newCDPSession(main);
      await input.send("Input.imeSetComposition", { text: "hai", selectionStart: 3, selectionEnd: 3 });
      await put("灯", "潮");
      await input.send("Input.insertText", { text: "海" });
      const entries = async () => (await stored("entries"))?.siteConfig?.world_book;
      await expect.poll(entries).toMatchObject([{ content: "灯" }, { content: "涨落的海潮" }]);
      await close(page);
    },
  ],
  [
    "a picture that was being chosen goes to its work, and its author stays in the one that was opened meanwhile",
    async () => {
      const page = await studio("letters");
      await create(page, "entries");
      const choosing = main.waitForEvent("filechooser");
      await main.getByText("选择封面").click();
      const chooser = await choosing;
      await create(page, "letters");
      await field("book.author").fill("林");
      await create(page, "letters");
      expect(await button(main, "撤销").isEnabled()).toBe(true);
      await chooser.setFiles({ name: "雾.png", mimeType: "image/png", buffer: picture("雾") });
      await until(async () => !!(await stored("entries"))?.cover);
      await page.fill("#summary", "雾里来信");
      await save(page);
      await expect.poll(() => field("book.summary").inputValue()).toBe("雾里来信");
      await close(page);
    },
  ],
  [
    "a draft that comes back after a conflict leaves the other window's evening alone",
    async () => {
      const page = await studio("evening");
      await create(page, "evening");
      await page.fill("#summary", "工作室的简介");
      await field("book.summary").fill("创作页的简介");
      await field("site.pre_prompt").fill(PROMPT);
      await main.getByText("草稿已保存").waitFor();
      await button(page, "保存").click();
      await page.getByText("另一窗口已保存修改，请重新打开作品后继续。").waitFor();
      const reloading = page.reload();
      await answerBox(await driven.otherPage("未保存的内容"), "离开");
      await reloading;
      expect(await page.inputValue("#summary")).toBe("创作页的简介");
      await button(page, "恢复本机草稿").click();
      await button(page, "恢复").click();
      await save(page);
      expect(await stored("evening")).toMatchObject({ summary: "工作室的简介", siteConfig: { pre_prompt: PROMPT } });
      await close(page);
    },
  ],
  [
    "every letter arrives while other windows write, and close",
    async () => {
      const [page, other] = [await studio("letters"), await studio("other")];
      await create(page, "letters");
      const text = "潮水退到第三根木桩的时候码头上只剩下一盏灯和一个不肯报上姓名的人他说船今晚不会来了你最好也别等";
      await field("site.source_description").focus();
      const writing = (async () => {
        for (let at = 0; at < 5; at++) {
          await other.fill("#summary", `第 ${at} 次`);
          await save(other);
        }
        await close(other);
      })();
      for (const letter of text) {
        await main.keyboard.insertText(letter);
        await main.waitForTimeout(15);
      }
      await writing;
      expect(await field("site.source_description").inputValue()).toBe(text);
      await expect.poll(() => page.inputValue("#description")).toBe(text);
      await close(page);
    },
  ],
  [
    "the card studio and the studio write one card",
    async () => {
      const page = await studio("card");
      await main.keyboard.press("Control+k");
      await main.getByText("本地世界书工具").click();
      await button(main, "‹ 我的草稿").click();
      await main.locator("[data-act=edit-card]").click();
      const box = main.getByRole("dialog", { name: "制作角色卡" });
      await page.fill("#summary", "工作室的简介");
      await save(page);
      await box.locator("[name=persona]").fill("摆渡人，从不收第二枚铜币。");
      await box.locator("[name=greeting]").fill("上船吧。");
      await box.locator("[name=name]").fill("闻舟");
      const buffer = Buffer.from(dot, "base64");
      await box.locator("[type=file]").setInputFiles({ name: "a.png", mimeType: "image/png", buffer });
      await box.getByText("草稿已保存").waitFor();
      await expect.poll(() => page.inputValue("#pre_prompt")).toBe("摆渡人，从不收第二枚铜币。");
      await page.fill("#summary", "再改一次");
      await save(page);
      expect(await stored("card")).toMatchObject({
        summary: "再改一次",
        characters: [
          { name: "闻舟", avatar: `data:image/png;base64,${dot}`, description: "摆渡人，从不收第二枚铜币。" },
        ],
      });
      await button(main, "发布到角色卡库").click();
      await box.getByText("已发布到vozi → 角色卡库。").waitFor();
      await main.keyboard.press("Escape");
      await ask(page, "DELETE", "card");
      await page.getByText("作品不存在或已删除。").waitFor();
      expect((await library()).books.map(book => book.id)).not.toContain("card");
      await close(page);
    },
  ],
  [
    "a work that was published on the creation page goes off the shelf with its draft",
    async () => {
      const page = await studio("other");
      await create(page, "published");
      await main.locator(".la-tabs").getByRole("button", { name: "剧情" }).click();
      await main.locator("[data-path$='.text']").first().fill("雾里有一盏灯。");
      await main.locator(".la-tabs").getByRole("button", { name: "发布" }).click();
      await button(main, "发布至本地书架").click();
      await button(main, "确认发布").click();
      await main.getByText("已发布至本地书架。").waitFor();
      await field("book.releaseNotes").fill("改过");
      await main.getByText("草稿已保存").waitFor();
      const { app } = (await ask(page, "GET", "published")).data;
      expect([app.status, app.published_version]).toEqual(["draft", 1]);
      await button(main, "高级").click();
      await main.locator(".la-tabs").getByRole("button", { name: "世界与规则" }).click();
      await button(main, "配置叙事").click();
      await ask(page, "DELETE", "published");
      expect((await library()).books.map(book => book.id)).not.toContain("published");
      // The page that showed it says so, and nothing is called saved.
      await main.getByText("作品不存在或已删除。").waitFor();
      await main.getByRole("heading", { name: "创作工坊" }).waitFor();
      // Neither does a form that was open over it.
      await button(main, "应用设置").click();
      await main.locator(".dlg-alert", { hasText: "作品不存在或已删除。" }).waitFor();
      await main.keyboard.press("Escape");
      await close(page);
    },
  ],
  [
    "a work that was uninstalled can be published and deleted",
    async () => {
      const page = await studio("shelf");
      await main.locator("[data-page=worlds]").click();
      await main.evaluate(() => document.querySelector<HTMLElement>("[data-act=detail][data-id=shelf]")?.click());
      await button(main, "管理作品").click();
      await button(main, "卸载本机书架版本").click();
      await button(main, "卸载作品").click();
      await page.locator(".of-status", { hasText: "draft" }).waitFor();
      expect((await ask(page, "POST", "shelf/publish")).data.status).toBe("published");
      await close(page);
    },
  ],
  [
    "the work that was asked for comes forward, and unsaved work is offered in every window",
    async () => {
      const page = await studio("letters");
      await page.fill("#summary", "没有保存的简介");
      await page.evaluate(() => history.pushState(null, "", "/studio/other"));
      await page.evaluate(() => dispatchEvent(new PopStateEvent("popstate")));
      await page.locator("#work-name").waitFor();
      await expect.poll(() => page.inputValue("#work-name")).toBe("other");
      const count = driven.platform.windows().length;
      const other = await studio("other");
      expect([other === page, driven.platform.windows().length]).toEqual([true, count]);
      await studio("letters");
      await expect.poll(() => page.inputValue("#work-name")).toBe("letters");
      expect(driven.platform.windows()).toHaveLength(count);
      await button(page, "恢复本机草稿").waitFor();
      await close(page);
      const again = await studio("letters");
      await button(again, "恢复本机草稿").click();
      await button(again, "恢复").click();
      await expect.poll(() => again.inputValue("#summary")).toBe("没有保存的简介");
      await save(again);
      await close(again);
    },
  ],
  [
    "a play page that leads to the studio opens it in a window of its own",
    async () => {
      await main.evaluate(() => desktop.openReplica({ kind: "play", bookId: "shelf" }));
      const play = await driven.guestPage("/play/shelf");
      await play.evaluate(() => location.assign("/studio/other"));
      const page = await driven.guestPage("/studio/other");
      await page.locator("#summary").waitFor();
      expect(new URL(play.url()).pathname).toBe("/play/shelf");
      expect((await ask(page, "GET", "other/world-package")).msg).toBe(
        "请先把这部作品发布到本机，再分享可游玩的世界书。",
      );
      for (const one of [page, play]) await close(one);
    },
  ],
];
for (const [name, run] of cases) test(name, run);
