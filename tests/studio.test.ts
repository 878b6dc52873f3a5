import { readFile } from "node:fs/promises";
import type { Locator, Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { WorldPackage } from "../contract/studio";
import { smallBook } from "../story/fixtures";
import { leastContrast } from "./contrast";
import { until } from "./harness";
import { ask, inEachHome } from "./homes";
import { isKept } from "./web-page";

const cover = await readFile(new URL("../assets/jacket-tide.webp", import.meta.url));
const PROMPT = "海图画到哪里，岛就消失到哪里。玩家是新来的执笔员。";
const entries: [name: string, category: string, content: string][] = [
  ["落笔的代价", "规则", "每描准一段海岸线，那段海岸便从海里退去。"],
  ["退墨", "规则", "用乌贼囊和隔夜的雨水调成，干后几乎看不见。"],
  ["没有影子的礁", "地点", "正午时分，礁边的船都有影子，唯独礁石没有。"],
  ["沈既白", "人物", "说话先报数目，再报名字。"],
];
const book = smallBook({
  siteConfig: {
    pre_prompt: PROMPT,
    world_book: entries.map(([name, category, content]) => ({ name, category, content, keywords: name })),
    world_categories: ["规则", "地点", "人物"],
  },
});

inEachHome({ books: [book] }, home => {
  let page: Page;
  beforeAll(open);
  async function open(): Promise<void> {
    page = await home.write(book.id);
    await page.waitForSelector("#summary");
  }

  const button = (name: string): Locator => page.getByRole("button", { name, exact: true });
  const state = (text: string) => page.locator(".st-state").getByText(text).waitFor();
  const UNSAVED = "有未保存修改；预览前会先保存，离开时可保留本机草稿。";
  async function save(): Promise<void> {
    await button("保存").click();
    await page.getByText("已保存 ✓").waitFor();
  }

  test("lists of choices can be read, also those of fields that have no ground of their own", async () => {
    expect(await leastContrast(page, "option")).toBeGreaterThan(100);
  });

  test("an author gives a work a cover, tries it, and publishes it", async () => {
    const file = { name: "海.webp", mimeType: "image/webp", buffer: cover };
    await page.locator(".st-cover input[type=file]").setInputFiles(file);
    await page.getByText("封面已上传").waitFor();
    // Whoever has emptied the name, to write another, isn't given the old one back between two words.
    await page.fill("#work-name", "");
    await page.keyboard.press("Control+s");
    await page.getByText("已保存 ✓").waitFor();
    expect(await page.inputValue("#work-name")).toBe("");
    await page.fill("#summary", "海图会吃岛");
    await page.keyboard.press("Control+s");
    await page.getByText("已保存 ✓").waitFor();
    await page.fill("#summary", "海图会吃掉岛");
    await page.getByText("已保存 ✓").waitFor({ state: "hidden" });
    await save();
    // The library holds it now, and only its path crosses.
    expect(await page.locator(".st-cover img").getAttribute("src")).toMatch(/^\/assets\/stored\//);

    home.models.reply("她数了数窗户。");
    await page.getByLabel("测试消息").fill("问问岛上还住着谁");
    await page.keyboard.press("Enter");
    await page.getByText("✓ 生成完成").waitFor();
    expect(await page.locator(".st-answer").innerText()).toBe("她数了数窗户。");

    await page.locator(".st-head").getByRole("button", { name: "发布", exact: true }).click();
    await page.locator("dialog").getByRole("button", { name: "发布", exact: true }).click();
    await page.getByText(home.published).waitFor();
    await home.approve();
    await button("保存").click();
    await page.getByText("published").waitFor();
    // It goes to other players' bookshelves with all that belongs to it.
    const shared = await ask<WorldPackage>(page, "GET", `/my/apps/${book.id}/world-package`);
    expect(shared.text).toContain('"cover": "data:image/webp');
  });

  test("the draft preview plays what was written last, apart from the published work", async () => {
    await page.fill("#summary", "再改一笔。\n再添一行。");
    await page.getByRole("textbox", { name: "AI 辅助创作" }).fill("多一座会走的岛。");
    await button("世界书设置").click();
    await page.getByLabel("搜索世界书条目").fill("乌贼囊");
    await page.locator(".st-head").getByRole("button", { name: "草稿预览" }).click();
    await page.waitForURL(/\/play\/.*preview=draft/);
    await page.locator("#l-draft:enabled").waitFor();
    // Readers' page of the work needn't be there.
    expect(await page.locator("a[href^='/app/']").count()).toBe(0);
    await page.goBack();
    // Its author goes on where they were.
    expect(await page.getByLabel("搜索世界书条目").inputValue()).toBe("乌贼囊");
    await page.getByText("多一座会走的岛。").waitFor();
    await button("基础设置").click();
    expect(await page.inputValue("#summary")).toBe("再改一笔。\n再添一行。");
  });

  test("a window that closes keeps what wasn't saved", async () => {
    const wish = () => page.getByRole("textbox", { name: "AI 辅助创作" });
    await wish().fill("再多一座灯塔。");
    await isKept(page, "再多一座灯塔。");
    await page.fill("#summary", "没来得及保存的一句");
    await isKept(page, "没来得及保存的一句");
    await page.close({ runBeforeUnload: false });
    await until(() => page.isClosed());
    await open();
    await expect.poll(() => wish().inputValue()).toBe("再多一座灯塔。");
    expect(await page.inputValue("#summary")).toBe("再改一笔。\n再添一行。");
    await button("恢复本机草稿").click();
    await button("恢复").click();
    await expect.poll(() => page.inputValue("#summary")).toBe("没来得及保存的一句");
  });

  test("words that were never saved outlast every save, until their author declines them", async () => {
    const leave = async () => {
      await page.close({ runBeforeUnload: false });
      await until(() => page.isClosed());
      await open();
    };
    const bringBack = async (words: string) => {
      await button("恢复本机草稿").click();
      await button("恢复").click();
      await expect.poll(() => page.inputValue("#summary")).toBe(words);
    };
    await leave();
    await page.getByText("发现本机未保存草稿").waitFor();
    await page.fill("#summary", "后来写的一句");
    await isKept(page, "后来写的一句");
    await leave();
    await bringBack("后来写的一句");
    await save();
    await leave();
    await bringBack("没来得及保存的一句");
    await button("撤销").click();
    await expect.poll(() => page.inputValue("#summary")).toBe("后来写的一句");
    await button("舍弃").click();
    await button("舍弃草稿").click();
    await isKept(page, "没来得及保存的一句", false);
    await leave();
    await state("当前内容已保存。");
    expect(await button("恢复本机草稿").count()).toBe(0);
  });

  test("what another window hasn't saved outlives a save in this one, and that window's end", async () => {
    const other = await home.write(book.id);
    if (other === page) return; // The application has one window for each work.
    await save();
    await other.waitForSelector("#summary");
    await other.fill("#summary", "另一扇窗里没保存的一句");
    await isKept(other, "另一扇窗里没保存的一句");
    const wish = () => page.getByRole("textbox", { name: "AI 辅助创作" });
    await wish().fill("这扇窗里的要求。");
    await isKept(page, "这扇窗里的要求。");
    await other.getByLabel("测试消息").fill("那扇窗里的试玩。");
    await isKept(other, "那扇窗里的试玩。");
    // Each window has its own words for the same field.
    const otherWish = other.getByRole("textbox", { name: "AI 辅助创作" });
    await otherWish.fill("那扇窗里的要求。");
    await otherWish.fill("");
    await isKept(other, "那扇窗里的要求。", false);
    await page.close({ runBeforeUnload: false });
    await open();
    await expect.poll(() => wish().inputValue()).toBe("这扇窗里的要求。");
    await page.fill("#description", "这里写的介绍");
    await save();
    expect(await button("恢复本机草稿").count()).toBe(0);
    // It is on offer as soon as nobody has it any more, in every window.
    await other.close({ runBeforeUnload: false });
    await page.getByText("发现本机未保存草稿").waitFor();
    const third = await home.write(book.id);
    await third.getByText("发现本机未保存草稿").waitFor();
    await button("恢复本机草稿").click();
    await button("恢复").click();
    await expect.poll(() => page.inputValue("#summary")).toBe("另一扇窗里没保存的一句");
    await save();
    await third.evaluate(() => dispatchEvent(new Event("focus")));
    await third.getByText("发现本机未保存草稿").waitFor({ state: "detached" });
    await third.close();
  });

  test("a configuration is carried away with its pictures", async () => {
    const [file] = await Promise.all([page.waitForEvent("download"), button("导出配置").click()]);
    expect(file.suggestedFilename()).toBe(`${book.title}-config.json`);
    const { cover, config } = JSON.parse(await readFile(await file.path(), "utf8"));
    expect(cover).toMatch(/^data:image\/webp;base64,/);
    expect(config.pre_prompt).toBe(PROMPT);
  });

  /** Lets a save wait until it is released. */
  async function holdSave(): Promise<() => Promise<void>> {
    let release = () => {};
    const released = new Promise<void>(done => (release = done));
    await page.route("**/api/my/apps/*", async route => {
      if (route.request().method() === "PUT") await released;
      await route.continue();
    });
    return async () => {
      const saved = page.waitForResponse(answer => answer.request().method() === "PUT");
      release();
      await saved;
      await page.unroute("**/api/my/apps/*");
    };
  }

  test("whoever leaves the editor before the draft preview is ready stays where they are", async () => {
    await page.fill("#summary", "海图会吃礁石");
    const release = await holdSave();
    await page.locator(".st-head").getByRole("button", { name: "草稿预览" }).click();
    await state("正在保存…");
    await button("← 返回作品列表").click();
    await button("离开").click();
    await page.getByLabel("搜索可编辑作品").click();
    await release();
    await page.keyboard.type(book.title);
    await page.getByRole("link", { name: book.title, exact: true }).click();
    await page.waitForSelector("#summary");
    expect(await page.inputValue("#summary")).toBe("海图会吃礁石");
  });

  test("what is written during a save stays unsaved, and goes with the next one", async () => {
    const release = await holdSave();
    await page.fill("#summary", "海图会吃岛");
    await button("保存").click();
    await state("正在保存…");
    await page.fill("#summary", "海图会吃掉岛");
    await release();
    await page.getByText("已保存本次版本；保存期间的新修改仍待保存。").waitFor();
    await state(UNSAVED);
    await save();
    await page.reload();
    await expect.poll(() => page.inputValue("#summary")).toBe("海图会吃掉岛");
  });

  test("another window's version isn't overwritten, and one's own words come back", async () => {
    await page.fill("#summary", "这边的");
    await ask(page, "PUT", `/my/apps/${book.id}`, { summary: "那边的" });
    await button("保存").click();
    await page.getByText("另一窗口已保存修改，请重新打开作品后继续。").waitFor();
    await home.reload(page);
    await expect.poll(() => page.inputValue("#summary")).toBe("那边的");
    // Looking at the offer doesn't use it up.
    await page.reload();
    await button("恢复本机草稿").click();
    await button("恢复").click();
    await expect.poll(() => page.inputValue("#summary")).toBe("这边的");
    await save();
    await page.reload();
    // Nor are that window's words lost now.
    await button("恢复本机草稿").click();
    await button("恢复").click();
    await expect.poll(() => page.inputValue("#summary")).toBe("那边的");
    await button("撤销").click();
    await button("舍弃").click();
    await button("舍弃草稿").click();
    await state("当前内容已保存。");
    await expect.poll(() => button("恢复本机草稿").count()).toBe(0);
  });

  test("a file that would break the work is refused before anything changes", async () => {
    const choose = async (config: object) => {
      await button("更多 ▾").click();
      const buffer = Buffer.from(JSON.stringify({ name: "来客", config }));
      await page.locator(".st-menu input").setInputFiles({ name: "a.json", mimeType: "application/json", buffer });
    };
    await choose({ world_book: "不是列表" });
    await page.getByText("导入失败：创作配置 world_book 包含无效条目。").waitFor();
    await state("当前内容已保存。");
    await choose({ pre_text: "从文件来" });
    await page.getByText("配置已导入，请点击「保存」生效").waitFor();
    expect(await page.inputValue("#pre_text")).toBe("从文件来");
    expect(await page.inputValue("#work-name")).toBe("来客");
    await button("世界书设置").click();
    await page.getByText("世界书（4 条）").waitFor();
    // A file in which nothing is an entry brings none.
    const template = { name: "a.json", mimeType: "application/json", buffer: Buffer.from('["条目"]') };
    await page.locator(".st-bookhead input").setInputFiles(template);
    await page.getByText("导入失败：模板里没有条目").waitFor();
    await home.reload(page);
  });

  test("entries are found, sorted into folders and written without losing what was typed", async () => {
    await button("世界书设置").click();
    const names = () =>
      page.locator(".st-headword input").evaluateAll(all => all.map(one => (one as HTMLInputElement).value));
    await page.getByLabel("搜索世界书条目").fill("乌贼囊");
    await expect.poll(names).toEqual(["退墨"]);
    // An entry stays in view while it is changed, also when it no longer holds what was searched for.
    await page.getByLabel("条目内容").fill("用雨水调成。");
    expect(await names()).toEqual(["退墨"]);
    await page.getByLabel("触发关键词").fill("雨水");
    await page.keyboard.press("Control+s");
    await button("移除 雨水").waitFor();
    await page.getByText("当前内容已保存。").waitFor();
    // Also a word that waits to be confirmed isn't saved yet.
    await page.getByLabel("触发关键词").fill("墨");
    await home.stay(page);
    await button("移除 墨").click();
    await page.getByLabel("搜索世界书条目").fill("雨水");
    await expect.poll(names).toEqual(["退墨"]);

    await page.getByLabel("搜索世界书条目").fill("");
    await page.getByLabel("按分类筛选").selectOption("规则");
    await button("改名").click();
    await page.getByLabel("分类名称").fill("地点");
    await page.keyboard.press("Enter");
    await page.getByText("已有同名分类。").waitFor();
    await page.getByLabel("分类名称").fill("海规");
    await page.keyboard.press("Enter");
    await expect.poll(names).toEqual(["落笔的代价", "退墨"]);
    // One that is moved away stays until its author looks for others: the next press would meet nothing in a list that jumps.
    const folder = page.getByLabel("条目分类").first();
    await folder.focus();
    await folder.selectOption("地点");
    await button("删除").nth(1).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "取消" }).click();
    await folder.selectOption("海规");
    // Folder and usual rules are still chosen after a look at another tab, and the page stands where it stood.
    const ofReplies = page.locator(".st-default").getByLabel("AI", { exact: true });
    await ofReplies.check();
    const place = () => page.evaluate(() => scrollY);
    await page.evaluate(() => scrollTo(0, 500));
    const before = await place();
    await button("基础设置").click();
    expect(await place()).toBeLessThan(before);
    await button("世界书设置").click();
    expect(await place()).toBe(before);
    expect(await ofReplies.isChecked()).toBe(true);
    await expect.poll(names).toEqual(["落笔的代价", "退墨"]);
    // The next key is for the question, not for the button beside it.
    await button("移除分类").press("Enter");
    await page.keyboard.press("Escape");
    await button("移除分类").waitFor();
    await button("＋ 新增").click();
    await expect.poll(names).toEqual(["落笔的代价", "退墨", "条目 5"]);
    // Nobody is asked for an entry without words. No entry of another folder comes in the place of one that is removed.
    await button("删除").nth(2).click();
    await expect.poll(names).toEqual(["落笔的代价", "退墨"]);
    await button("删除").nth(1).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "取消" }).click();
    expect(await names()).toEqual(["落笔的代价", "退墨"]);
    // Nor does another one go with it that was moved away.
    await folder.focus();
    await folder.selectOption("地点");
    await button("删除").nth(1).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
    await expect.poll(names).toEqual(["落笔的代价"]);
    await home.reload(page);
  });

  test("neither a template nor a limit takes away what stands in a field", async () => {
    await button("其他设置").click();
    const pattern = page.getByLabel("正则表达式");
    await button("添加脚本").click();
    await pattern.fill("潮(.*)汐");
    await button("🧪 扩展").click();
    await button("状态块提取").click();
    await expect.poll(() => pattern.inputValue()).not.toBe("潮(.*)汐");
    await button("撤销").click();
    await expect.poll(() => pattern.inputValue()).toBe("潮(.*)汐");
    await page.getByLabel("测试文本").fill("潮起汐落");
    await button("🧪 扩展").click();
    await button("🧪 扩展").click();
    expect(await page.getByLabel("测试文本").inputValue()).toBe("潮起汐落");
    // An empty line may stand among them.
    const lines = [" ", ..."一二三四五"].join("\n");
    await page.fill("#suggested_questions", lines);
    await page.getByText("这里最多 5 条，后面的不会保存。").waitFor();
    await page.fill("#banned_words", Array.from({ length: 251 }, (_, at) => `词${at}`).join("\n"));
    await page.getByText("这里最多 250 条，后面的不会保存。").waitFor();
    await page.locator("#banned_words").blur();
    await button("基础设置").click();
    await button("其他设置").click();
    expect(await page.inputValue("#suggested_questions")).toBe(lines);
    // So it goes when the author looks into another window for the next line.
    await page.fill("#preset_chats", "我是来报到的\n");
    await page.dispatchEvent("#preset_chats", "focusout");
    expect(await page.inputValue("#preset_chats")).toBe("我是来报到的\n");
    await home.reload(page);
  });

  test("the model's proposal reaches the field it was asked for", async () => {
    const proposal = { reply: "不画，也是一种落笔。", update: { pre_text: "每天日落前，有一座旧岛自己褪色。" } };
    const { models } = home;
    const talk = async () => {
      await page.locator(".st-field", { hasText: "前置词" }).getByRole("button", { name: "🤖 帮填" }).click();
      await page.getByRole("textbox", { name: "消息", exact: true }).fill("不画也要有代价");
      await page.keyboard.press("Enter");
    };
    await button("➿ 单向辅助").click();
    // What is begun is gone on with behind it.
    for (const words of ["写短", "一点"]) {
      await button("🤖 帮填").first().click();
      await page.getByRole("textbox", { name: "消息", exact: true }).waitFor();
      await page.keyboard.type(words);
      if (words === "一点")
        expect(await page.getByRole("textbox", { name: "消息", exact: true }).inputValue()).toBe("写短一点");
      await page.keyboard.press("Escape");
    }
    models.reply({ fault: "hang" });
    const asked = models.requests.length;
    await talk();
    await until(() => models.requests.length > asked);
    // Whoever closes the talk wants no answer.
    await page.keyboard.press("Escape");
    await until(() => models.requests[asked]?.isDropped ?? false);
    models.reply(JSON.stringify(proposal));
    await talk();
    await button("🪄 填入该字段").click();
    await page.keyboard.press("Escape");
    expect(await page.inputValue("#pre_text")).toMatch(/^每天日落前/);
    // Nobody says once more what stands in the brief, nor what stood there before.
    for (const brief of ["海图会吃岛。", "海图会吐出岛。"]) {
      await page.getByRole("textbox", { name: "AI 辅助创作" }).fill(brief);
      await button("💬 只生成主要提示词").click();
      await expect.poll(() => page.getByRole("textbox", { name: "消息", exact: true }).inputValue()).toBe(brief);
      // The other field was filled in, not this one.
      expect(await page.locator("dialog").getByText("已填入").count()).toBe(0);
      await page.keyboard.press("Escape");
    }
    // The end of a long one isn't cut off in silence.
    await page.getByRole("textbox", { name: "AI 辅助创作" }).fill("海".repeat(1201));
    await button("✨ AI 自动填充全部").click();
    await page.getByRole("alertdialog").getByRole("button", { name: "改写" }).click();
    await page.getByText("请输入 1 至 1200 字的作品设定。").waitFor();
  });

  test("a work that a model has written anew comes back whole, also after a save", async () => {
    const world = [{ name: "灯塔", keywords: ["灯"], content: "灯亮着，没有人。" }];
    home.models.reply(JSON.stringify({ summary: "岛在消失。", world }));
    await page.fill("#summary", "还没保存的一句");
    await page.getByRole("textbox", { name: "AI 辅助创作" }).fill("海图会吃岛。");
    await button("✨ AI 自动填充全部").click();
    await page.getByText(/^AI 会改写已有的.*简介/).waitFor();
    await button("改写").click();
    await expect.poll(() => page.inputValue("#summary")).toBe("岛在消失。");
    await save();
    await button("撤销").click();
    await expect.poll(() => page.inputValue("#summary")).toBe("还没保存的一句");
    await button("世界书设置").click();
    await page.getByText("世界书（4 条）").waitFor();
    expect(await page.locator(".st-headword input").first().inputValue()).toBe(entries[0]?.[0]);
  });

  test("a trial is told with the numbers as they are typed", async () => {
    await page.locator(".st-params summary").click();
    await page.getByLabel("存在惩罚").first().fill("");
    // The last sign is a slip, after which it is no number any more.
    await page.keyboard.type("-0.5-");
    await page.getByLabel("测试消息").fill("数一数窗户");
    const asked = home.models.requests.length;
    await page.keyboard.press("Enter");
    await until(() => home.models.requests.length > asked);
    expect(home.models.requests[asked]?.body.presence_penalty).toBe(-0.5);
    await page.getByText("✓ 生成完成").waitFor();
  });

  test("a failed trial isn't called done", async () => {
    home.models.reply({ status: 500 });
    await page.getByLabel("测试消息").fill("数一数窗户");
    await page.keyboard.press("Enter");
    // On the site the service is none of the author's business.
    await page.getByText(/⚠️ (?:模型服务返回 HTTP 500|这个模型暂时没有回应)/).waitFor();
    await button("调试").waitFor();
    expect(await page.getByText("✓ 生成完成").count()).toBe(0);
  });
});
