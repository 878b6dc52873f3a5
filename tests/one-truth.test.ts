import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ReplicaInput } from "../contract/bridge";
import { picture } from "../stand-in/model-answers";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import { answerBox, type Driven, drive, profileWith, say, until } from "./harness";

let service: ModelService;
let driven: Driven;
const isle = smallBook({
  id: "isle",
  nodes: ["码头", "灯塔", "海湾", "山口"].map((title, at, { length }) => ({
    id: `n${at}`,
    title,
    text: `到了${title}。`,
    encounters: [],
    choices:
      at < length - 1
        ? [
            { label: `从${title}往前`, to: `n${at + 1}` },
            { label: `在${title}停下`, to: `n${at}` },
          ]
        : [],
  })),
  opening: "n0",
});
const free = smallBook({
  id: "free",
  title: "空岸",
  siteConfig: { pre_prompt: "雾港", opening_statement: "岸边没有人。" },
  nodes: [{ id: "quay", title: "码头", text: "岸边没有人。", encounters: [], choices: [] }],
});
const ebb = { ...free, id: "ebb", title: "退潮" };

beforeAll(async () => {
  service = await startModelService();
  const saves = [
    smallSave([{ nodeId: "n0", text: "到了码头。" }], { id: "one", name: "第一次", book: isle, replicaIntro: true }),
    smallSave(["岸边没有人。"], { id: "two", name: "空岸一", book: free, replicaIntro: true }),
    smallSave(["岸边没有人。"], { id: "three", name: "退潮一", book: ebb, replicaIntro: true }),
    smallSave(["岸边没有人。"], { id: "four", name: "退潮二", book: ebb, replicaIntro: true }),
  ];
  driven = await drive({
    profile: profileWith(
      smallLibrary({ books: [isle, free, ebb], saves, settings: { connections: [service.connection] } }),
    ),
  });
});
afterAll(async () => {
  await driven?.remove();
  await service?.close();
});

async function open(input: ReplicaInput, known: Page[] = []): Promise<Page> {
  await driven.page.evaluate(input => desktop.openReplica(input), input);
  let page: Page | undefined;
  await until(async () => {
    const pages =
      driven.page
        .context()
        .browser()
        ?.contexts()
        .flatMap(one => one.pages()) ?? [];
    page = pages.find(one => !known.includes(one) && one !== driven.page && /\/(play|studio)/.test(one.url()));
    return !!page;
  });
  return page as Page;
}
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const texts = (page: Page) => page.locator(".msg:not(.unfinished) .bubble").allInnerTexts();

test("two windows and the main reader show one story, and a choice is never another one's", async () => {
  const a = await open({ kind: "play", bookId: "isle" });
  const b = await open({ kind: "play", bookId: "isle", saveId: "one" }, [a]);
  for (const page of [a, b]) await page.locator("#l-draft:enabled").waitFor();
  await say(a, "1");
  await a.getByText("到了灯塔。").first().waitFor();
  await b.getByText("到了灯塔。").first().waitFor();
  // b offers what may be played now
  await b.getByText("从灯塔往前").first().waitFor();

  // the main reader
  await driven.page.evaluate(() => document.querySelector<HTMLElement>("[data-act=saves-tab]")?.click());
  await driven.page.click(".wr-saves [data-act=readLocal][data-id=one]");
  await driven.page.getByText("到了灯塔。").first().waitFor();
  await driven.page.getByRole("button", { name: "从灯塔往前" }).click();
  await a.getByText("到了海湾。").first().waitFor();
  await b.getByText("到了海湾。").first().waitFor();
  await say(b, "1");
  await driven.page.getByText("到了山口。").first().waitFor();
  await a.getByText("到了山口。").first().waitFor();
  expect((await texts(a)).length).toBe((await texts(b)).length);
  await driven.page.click("[data-act=shelf]");
  for (const page of [a, b]) await page.evaluate(() => location.assign("/__return"));
  await until(() => a.isClosed() && b.isClosed());
});

test("what is played while a conversation opens in another window, or is corrected there, stands there too", async () => {
  const a = await open({ kind: "play", bookId: "ebb", saveId: "four" });
  const b = await open({ kind: "play", bookId: "ebb", saveId: "three" }, [a]);
  for (const page of [a, b]) await page.locator("#l-draft:enabled").waitFor();
  let goOn = () => {};
  const isPlayed = new Promise<void>(done => (goOn = done));
  await a.route("**/api/apps/config*", async route => {
    await isPlayed;
    await route.continue();
  });
  const asked = a.waitForResponse("**/api/conversations/messages*");
  await a.locator(".wr-session", { hasText: "退潮一" }).click();
  await asked;
  service.reply("船靠岸了。");
  await say(b, "等船");
  await b.getByText("船靠岸了。").first().waitFor();
  goOn();
  await a.getByText("船靠岸了。").first().waitFor();

  // nor does a page look while somebody corrects a message there
  await button(a, "✏ 编辑").last().click();
  await button(b, "⑂ 分支").last().click();
  await b.locator(".wr-session[aria-pressed=true]", { hasText: "分支" }).waitFor();
  await a.locator(".wr-session", { hasText: "退潮二" }).click();
  await a.locator(".wr-session", { hasText: "分支" }).waitFor();
  for (const page of [a, b]) await page.evaluate(() => location.assign("/__return"));
  await until(() => a.isClosed() && b.isClosed());
});

test("a picture that one window adds or removes comes into the other's open list, and goes from it", async () => {
  const a = await open({ kind: "play", bookId: "isle" });
  const b = await open({ kind: "play", bookId: "isle", saveId: "one" }, [a]);
  const image = (page: Page) => page.getByRole("dialog", { name: "沉浸生图" }).getByRole("img", { name: "灯.png" });
  for (const page of [a, b]) {
    await page.locator("#l-draft:enabled").waitFor();
    await button(page, "图片").last().click();
    await page.getByText("暂无记录").waitFor();
  }
  const file = { name: "灯.png", mimeType: "image/png", buffer: picture("灯") };
  await a.locator(".l-media [type=file]").setInputFiles(file);
  await image(b).waitFor();
  await button(b, "移除").click();
  await button(b, "移除").last().click();
  await image(a).waitFor({ state: "detached" });
  for (const page of [a, b]) await page.evaluate(() => location.assign("/__return"));
  await until(() => a.isClosed() && b.isClosed());
});

test("an action behind a scene that has passed is refused, with the words kept and the new scene shown", async () => {
  const a = await open({ kind: "play", bookId: "free" });
  const b = await open({ kind: "play", bookId: "free", saveId: "two" }, [a]);
  for (const page of [a, b]) await page.locator("#l-draft:enabled").waitFor();
  // b hears nothing, as in a browser
  await b.route("**/api/conversations/messages*", async route => {
    if (/[?&]turns=[12]\b/.test(route.request().url())) return route.abort();
    return route.continue();
  });
  service.reply("潮水退了。");
  await say(a, "等潮");
  await a.getByText("潮水退了。").first().waitFor();
  await b.waitForTimeout(500);
  service.reply("灯亮了。");
  await say(b, "点灯");
  await b.getByText("会话已改变，本轮没有写入。").waitFor();
  await b.getByText("潮水退了。").first().waitFor();
  expect(await b.inputValue("#l-draft")).toBe("点灯");
  await b.press("#l-draft", "Enter");
  await b.getByText("灯亮了。").first().waitFor();
  await a.getByText("灯亮了。").first().waitFor();

  await b.unroute("**/api/conversations/messages*");
  // the list of the main window
  await driven.page.evaluate(() => document.querySelector<HTMLElement>("[data-act=saves-tab]")?.click());
  await driven.page.locator(".wr-saves [data-id=two]").first().waitFor();
  await a.getByRole("button", { name: /^删除/ }).first().click();
  await a.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
  await until(async () => (await driven.page.locator(".wr-saves [data-id=two]").count()) === 0);
  await b.getByText("会话不存在或与作品不匹配。").waitFor();
  for (const page of [a, b]) await page.evaluate(() => location.assign("/__return"));
  await until(() => a.isClosed() && b.isClosed());
});

test("two studio windows and the creation page write one work, each its own part", async () => {
  const a = await open({ kind: "studio" });
  const made = await a.evaluate(async () => {
    const init = { method: "POST", body: JSON.stringify({ name: "潮汐站", mode: "chat" }) };
    return (await (await fetch("/api/my/apps", init)).json()).data;
  });
  const id = made.id ?? made.app.id;
  await a.getByText("潮汐站").first().waitFor();
  const b = await open({ kind: "studio", editorId: id }, [a]);
  await b.locator("#summary").waitFor();
  await a.evaluate(id => location.assign(`/studio/${id}`), id);
  await a.locator("#summary").waitFor();

  await b.fill("#pre_prompt", "b 写的提示词，长长的一段，写了很久很久很久。");
  await a.fill("#summary", "a 写的简介");
  await button(a, "保存").click();
  await a.getByText("已保存 ✓").waitFor();
  // b takes it over under its own words, and saves both
  await until(async () => (await b.inputValue("#summary")) === "a 写的简介");
  expect(await b.inputValue("#pre_prompt")).toContain("b 写的");
  await button(b, "保存").click();
  await b.getByText("已保存 ✓").waitFor();
  await until(async () => (await a.inputValue("#pre_prompt")).includes("b 写的"));

  await a.fill("#summary", "两边都写：a");
  await b.fill("#summary", "两边都写：b");
  await button(a, "保存").click();
  await until(async () => !(await a.getByText("正在保存…").count()));
  await b.waitForTimeout(400);
  expect(await b.inputValue("#summary")).toBe("两边都写：b");
  await button(b, "保存").click();
  await b.getByText("另一窗口已保存修改，请重新打开作品后继续。").waitFor();
  const reloading = b.reload();
  await answerBox(await driven.otherPage("未保存的内容"), "离开");
  await reloading;
  expect(await b.inputValue("#summary")).toBe("两边都写：a");
  await button(b, "恢复本机草稿").click();
  await button(b, "恢复").click();
  await expect.poll(() => b.inputValue("#summary")).toBe("两边都写：b");
});

test("the creation page follows the studio under the author's hands, and the studio follows it", async () => {
  const main = driven.page;
  await main.keyboard.press("Control+k");
  await main.getByText("本地世界书工具").click();
  const known =
    (await main
      .context()
      .browser()
      ?.contexts()
      .flatMap(one => one.pages())) ?? [];
  const a = known.find(one => /\/studio\//.test(one.url())) as Page;
  await main.locator("[data-act=edit]", { hasText: "潮汐站" }).first().click();
  const title = main.getByRole("textbox", { name: /名称|标题/ }).first();
  await title.waitFor();
  const label = await main.locator("[data-path='book.title']").count();
  expect(label).toBe(1);
  const box = main.locator("[data-path='book.title']");
  await box.focus();
  await a.fill("#pre_text", "前置词在工作室写下。");
  const writing = (async () => {
    for (const letter of "潮汐站的一夜又一夜灯都没有灭过") {
      await main.keyboard.insertText(letter);
      await main.waitForTimeout(40);
    }
  })();
  await main.waitForTimeout(100);
  await button(a, "保存").click();
  await writing;
  expect(await box.inputValue()).toContain("潮汐站的一夜又一夜灯都没有灭过");
  await main.getByText("草稿已保存").waitFor();
  await until(async () => (await a.locator("#work-name").inputValue()).includes("灯都没有灭过"));
  const stored = () =>
    main.evaluate(async () => {
      const draft = (await desktop.load()).db?.drafts.find(one => one.book.title.includes("灭过"));
      return draft?.book.siteConfig?.pre_text;
    });
  await expect.poll(stored).toBe("前置词在工作室写下。");

  // deleted elsewhere: the page says so once, and calls nothing saved
  const id = await a.evaluate(() => location.pathname.split("/").at(-1));
  const b = known.find(one => one !== a && /\/studio\//.test(one.url())) as Page;
  await b.evaluate(id => fetch(`/api/my/apps/${id}`, { method: "DELETE" }), id);
  await a.getByText("作品不存在或已删除。").waitFor();
  await main.getByText("作品不存在或已删除。").waitFor();
  expect(await main.locator("[data-path='book.title']").count()).toBe(0);
});
