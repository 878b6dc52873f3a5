import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, expect, test } from "vitest";
import type { Book, Library } from "../contract/library";
import { smallBook } from "../story/fixtures";
import { packWorld } from "../story/package-world";
import { seedBooks } from "../story/seed";
import { type Driven, drive, until } from "./harness";

const folder = mkdtempSync(join(tmpdir(), "ltxy-books-"));
let driven: Driven;
afterEach(() => driven.remove());
afterAll(() => rmSync(folder, { recursive: true }));

/** The library as the host has stored it. */
const stored = (): Promise<Library> =>
  driven.page.evaluate(async () => {
    const { db } = await desktop.load();
    if (!db) throw new Error("There is no library.");
    return db;
  });

async function bookFile(name: string, changes: Partial<Book> = {}): Promise<string> {
  return write(name, await packWorld(smallBook(changes)));
}

function write(name: string, text: string): string {
  const path = join(folder, name);
  writeFileSync(path, text);
  return path;
}

const titles = () => driven.page.locator(".wr-card h3").allInnerTexts();

test("a first story starts at once, only once, and is where the reader goes on", async () => {
  driven = await drive();
  const { page } = driven;
  await page.getByRole("button", { name: "开始第一次轮回" }).dblclick();
  await page.locator("[data-reader]").waitFor();
  // The heading of what comes next stands where the choice was.
  await page.getByRole("button", { name: "去北堤，扶住小艇" }).dblclick();
  await page.getByRole("button", { name: "去水文站确认低潮" }).waitFor();
  expect(await page.evaluate(() => String(getSelection()))).toBe("");
  await page.locator("[data-act=shelf]").first().click();
  await page.getByRole("button", { name: "继续上次游玩" }).waitFor();
  const { saves } = await stored();
  expect(saves.map(save => save.name)).toEqual(["雾港来信 · 第 1 周目"]);

  // By keyboard: to a book, back, and on from the same place.
  const title = page.locator(".wr-card").getByRole("button", { name: "星河末班车", exact: true });
  await title.press("Enter");
  await page.getByRole("heading", { name: "星河末班车" }).waitFor();
  await page.getByRole("button", { name: "返回书架" }).press("Enter");
  await until(() => title.evaluate(one => one === document.activeElement));

  await page.getByRole("button", { name: "我的存档" }).click();
  await page.getByRole("button", { name: "归档" }).click();
  await page.getByRole("button", { name: "作品书架" }).click();
  await expect.poll(() => page.getByRole("button", { name: "继续上次游玩" }).count()).toBe(0);
  await page.getByLabel("题材").selectOption({ label: "全部" });
  await page.getByLabel("书架范围").selectOption("已游玩");
  await expect.poll(() => titles()).toEqual(["雾港来信"]);
});

test("a world that its author hasn't written out opens in its own window, or in the reader after a few questions", async () => {
  const nodes = [{ id: "quay", title: "码头", text: "雾散了。", choices: [] }];
  driven = await drive({ args: [await bookFile("open.ltworld", { nodes })] });
  const { page } = driven;
  await page.getByRole("button", { name: "确认导入" }).click();
  const title = page.getByRole("button", { name: "雾港", exact: true });
  await page.locator(".wr-card", { has: title }).getByRole("button", { name: "进入" }).click();
  const world = await driven.guestPage("/play/");
  await world.getByText("雾港").first().waitFor();
  await world.evaluate(() => location.assign("/__return"));

  await title.click();
  await page.getByRole("button", { name: "自定义分支开局" }).click();
  await page.getByLabel("你在故事中的身份").fill("守灯人");
  await page.getByRole("button", { name: "进入故事" }).click();
  await page.locator("[data-reader]").waitFor();
  await page.getByText("雾散了。").first().waitFor();
  expect((await stored()).saves.map(save => save.identity)).toEqual(["旅人", "守灯人"]);
});

test("a search that is being composed waits, narrows only the cards, and can be kept", async () => {
  driven = await drive();
  const { page } = driven;
  const search = page.getByLabel("搜索作品");
  await search.focus();
  const keyboard = await page.context().newCDPSession(page);
  await keyboard.send("Input.imeSetComposition", { text: "wu", selectionStart: 2, selectionEnd: 2 });
  expect(await titles()).toHaveLength(3);
  await keyboard.send("Input.insertText", { text: "雾" });
  await until(async () => (await titles()).join() === "雾港来信");
  expect(await search.inputValue()).toBe("雾");

  await page.getByRole("button", { name: "我的搜索" }).click();
  await page.getByRole("button", { name: "保存当前搜索" }).click();
  await page.getByLabel("搜索名称").fill("有雾的书");
  await page.getByRole("button", { name: "保存", exact: true }).click();
  await page.getByText("“雾” · 全部作品 · 推荐顺序").last().waitFor();
  await page.keyboard.press("Escape");
  await page.evaluate(() => {
    document.ariaNotify = words => {
      document.body.dataset.heard = words;
    };
  });
  await search.fill("没有这本书");
  await page.locator("[data-heard=没有匹配的作品]").waitFor();
  await page.getByRole("button", { name: "清除筛选" }).click();
  await expect.poll(() => titles()).toHaveLength(3);

  await page.getByRole("button", { name: "我的搜索" }).click();
  await page.getByRole("button", { name: "应用" }).click();
  await expect.poll(() => titles()).toEqual(["雾港来信"]);
  expect(await search.inputValue()).toBe("雾");
});

test("world books come in by the command line, from the shelf and by dropping", async () => {
  driven = await drive({ args: [await bookFile("first.ltworld")] });
  const { page, answers } = driven;
  await page.getByRole("button", { name: "确认导入" }).click();
  await page.getByText("已导入《雾港》。").waitFor();
  expect(await titles()).toEqual(["雾港", "星河末班车", "山中有座旧书楼", "雾港来信"]);

  answers.push(await bookFile("same.ltworld"));
  await page.getByRole("button", { name: "导入作品" }).click();
  await page.getByText("书架已收录相同版本，已打开作品。").waitFor();
  await page.getByRole("heading", { name: "雾港", exact: true }).waitFor();

  // Files as a file manager gives them: a script can't make a folder.
  const pointer = await page.context().newCDPSession(page);
  const drop = async (...files: string[]) => {
    const data = { items: [], files, dragOperationsMask: 1 };
    for (const type of ["dragEnter", "dragOver", "drop"] as const)
      await pointer.send("Input.dispatchDragEvent", { type, x: 600, y: 500, data });
  };
  const unreadable = join(folder, "folder.ltworld");
  mkdirSync(unreadable);
  await drop(unreadable, await bookFile("newer.ltworld", { version: "1.10.0", title: "雾港（修订）" }));
  await page.getByText("导入失败：作品包过大或无法读取。").waitFor();
  await page.getByText("此版本将与书架中的其他版本并存。").waitFor();
  await page.getByRole("button", { name: "确认导入" }).click();
  await page.getByText("已导入《雾港（修订）》。").waitFor();
  expect(await titles()).toEqual(["雾港（修订）", "星河末班车", "山中有座旧书楼", "雾港来信"]);

  await drop(await bookFile("other.ltworld", { summary: "同一个版本，另一个故事。" }));
  await page.getByRole("button", { name: "另存为独立作品" }).click();
  await until(async () => (await stored()).books.length === 6);
  const { books } = await stored();
  expect(books.slice(3).map(book => [book.id === "harbour", book.version])).toEqual([
    [true, "1.0.0"],
    [true, "1.10.0"],
    [false, "1.0.0"],
  ]);
});

test("files that come in together ask one after another", async () => {
  driven = await drive();
  const { page, application } = driven;
  const named = (title: string) => bookFile(`${title}.LTWORLD`, { id: title, title });
  const long = "The Lighthouse Keeper and the Northern Sea in a Long Winter of Letters Never Sent";
  application.incoming([await named("north"), await named(long)], "/");
  for (const title of ["north", long]) {
    await page.locator("dialog").getByRole("heading", { name: title }).waitFor();
    expect(await page.locator("dialog").count()).toBe(1);
    await page.getByRole("button", { name: "确认导入" }).click();
  }
  await page.getByText(`已导入《${long}》。`).waitFor();
  expect((await stored()).books.slice(3).map(book => book.title)).toEqual(["north", long]);

  // However long its title, the open book shows its button.
  await driven.resize(800);
  const endOf = (part: string) => page.locator(part).evaluate(one => one.getBoundingClientRect().bottom);
  expect(await endOf(".wr-open .primary")).toBeLessThan(await endOf(".wr-open"));
});

test("a file that is no good gets its own sentence, and the library stays as it was", async () => {
  driven = await drive();
  const { page, answers } = driven;
  const { books, saves } = await stored();
  const good = await packWorld(smallBook());
  const files: [text: string, sentence: string][] = [
    [good.slice(0, -40), "无法解析世界书，请选择有效的 .ltworld 文件。"],
    ['{"name":"something-else"}', "文件缺少世界书格式标识。"],
    [good.replace("一封信在雾里等人。", "手改的简介。"), "作品校验失败，文件可能已损坏。"],
    [good.replace('"0.1.0"', '"9.0.0"'), "此世界书需要更新版本的软件。"],
    [" ".repeat(64 * 1024 * 1024 + 1), "作品包过大或无法读取。"],
  ];
  for (const [index, [text, sentence]] of files.entries()) {
    answers.push(write(`bad-${index}.ltworld`, text));
    await page.getByRole("button", { name: "导入作品" }).click();
    await page.getByText(`导入失败：${sentence}`).waitFor();
  }
  expect(await stored()).toMatchObject({ books, saves });
});

test("the shelf shows what was played last, and what was unfolded, to whoever comes back from a story", async () => {
  driven = await drive();
  const { page } = driven;
  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
  await press("展示星河末班车");
  await press("查看作品");
  await press("开始手写剧情");
  await press("书架");
  const shown = page.locator(".wr-feature-copy");
  await shown.getByText("继续上次的世界").waitFor();
  expect(await shown.getByRole("heading").textContent()).toContain("星河末班车");

  await press("我的存档");
  await press("归档");
  await page.getByText("已归档的存档").click();
  await press("时间线");
  await press("书架");
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent?.trim())).toBe("继续");
});

test("archived and removed worlds leave their saves, and an emptied shelf shows the way to a new one", async () => {
  driven = await drive();
  const { page, answers } = driven;
  await page.getByRole("button", { name: "开始第一次轮回" }).click();
  await page.locator("[data-act=shelf]").first().click();
  const manage = async (title: string, ...steps: string[]) => {
    await page.locator(".wr-card").getByRole("button", { name: title, exact: true }).click();
    for (const name of ["管理作品", ...steps]) await page.getByRole("button", { name }).click();
    await page.getByRole("heading", { name: "汐屿轮回" }).waitFor();
  };
  const remove = (title: string) => manage(title, "卸载本机书架版本", "卸载作品");
  await remove("雾港来信");
  await remove("山中有座旧书楼");
  await manage("星河末班车", "从书架归档");
  await page.getByText("书架还是空的").waitFor();
  const next = seedBooks.find(book => book.title === "星河末班车");
  answers.push(write("next.ltworld", await packWorld({ ...next, version: "9.0.0", cover: "" })));
  await page.getByRole("button", { name: "导入作品" }).first().click();
  await page.getByRole("button", { name: "确认导入" }).click();
  await page.locator(".wr-card").first().waitFor();
  expect(await titles()).toEqual(["星河末班车"]);
  await manage("星河末班车", "从书架归档");
  await page.getByLabel("书架范围").selectOption("归档");
  await remove("星河末班车");
  await page.getByText("书架还是空的").waitFor();
  await page.getByRole("button", { name: "我的存档" }).click();
  await page.getByRole("button", { name: "继续" }).click();
  await page.locator("[data-reader]").waitFor();
  expect((await stored()).books).toEqual([]);
});
