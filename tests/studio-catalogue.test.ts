import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { CatalogueWork } from "../contract/studio";
import { smallBook } from "../story/fixtures";
import { ask, inEachHome } from "./homes";
import { isKept } from "./web-page";

const books = Array.from({ length: 25 }, (_, number) =>
  smallBook({
    id: `tide-${number}`,
    title: `潮汐志 ${number}`,
    siteConfig: number < 2 ? { source_collection: "冬卷" } : undefined,
  }),
);

inEachHome({ books }, home => {
  let page: Page;
  beforeAll(async () => {
    page = await home.write();
    await count(25);
  });

  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const count = (works: number) => page.getByText(`共 ${works} 部`, { exact: true }).waitFor();
  const titles = () => page.locator(".l-studio-work h3").allInnerTexts();
  const says = (text: string) => page.getByRole("alert").getByText(text, { exact: true }).waitFor();
  const search = (word: string) => page.getByLabel("搜索可编辑作品").fill(word);

  /** The studio has opened a work on its desk; back to the catalogue. */
  async function leaveDesk(name: string): Promise<void> {
    await page.getByRole("heading", { name, exact: true, level: 1 }).waitFor();
    await press("← 返回作品列表");
  }

  const idOf = async (name: string): Promise<string> =>
    (await ask<{ apps: CatalogueWork[] }>(page, "GET", "/my/apps")).apps.find(work => work.name === name)?.id ?? "";

  test("a work of each kind begins with one press, and stands first in the list", async () => {
    const kinds = [
      ["简易创作", "未命名作品"],
      ["高级创作", "未命名作品"],
      ["制作角色卡", "未命名角色卡"],
    ] as const;
    for (const [kind, name] of kinds) {
      await page.getByRole("button", { name: kind }).click();
      await leaveDesk(name);
    }
    await count(28);
    await press("角色卡");
    await count(1);
    expect(await titles()).toEqual(["未命名角色卡"]);
    await press("全部");
  });

  test("why no voice could be made is told beside the button, not below all other voices", async () => {
    await page.getByRole("link", { name: "未命名角色卡", exact: true }).click();
    await press("✨ 生成音色并试听");
    const topOf = async (text: string) => (await page.getByText(text).boundingBox())?.y;
    expect(await topOf("请填写音色描述与试听文本")).toBeLessThan((await topOf("我的音色素材库")) ?? 0);
    await leaveDesk("未命名角色卡");
  });

  test("an exported work comes in again, and nothing else does", async () => {
    await press("导入配置");
    const refusals = [
      ["null", "请输入作品配置对象"],
      ["{", "内容不是有效的 JSON。"],
      ['{"name":"x","config":{"world_book":"灯"}}', "创作配置 world_book 包含无效条目。"],
      ['{"data":{"name":"x"}}', "请选择创作页导出的作品配置，需包含 config 对象。"],
      ['{"name":"x","config":{},"cover":3}', "封面地址有误。"],
      ['{"name":"x","config":{},"cover":"data:text/html,x"}', "封面文件无法嵌入作品，请选择 3 MiB 以内的图片或视频。"],
    ] as const;
    for (const [text, sentence] of refusals) {
      await page.getByLabel("粘贴作品配置 JSON").fill(text);
      await press("导入");
      await says(`导入失败：${sentence}`);
    }
    const config = {
      pre_prompt: "灯只在退潮时亮，照得见写信的人，照不见收信的人。",
      world_book: [{ name: "灯", content: "亮" }],
    };
    const summary = "有人点灯。".repeat(101); // longer than one can write on the desk
    const buffer = Buffer.from(JSON.stringify({ name: "灯房", mode: "advanced", summary, config }));
    await page
      .locator("input[type=file]")
      .setInputFiles({ name: "灯房-config.json", mimeType: "application/json", buffer });
    await leaveDesk("灯房");
    // None of the refused ones has left anything behind.
    await count(29);
    const id = await idOf("灯房");
    expect(await ask(page, "GET", `/my/apps/${id}`)).toMatchObject({
      app: { mode: "advanced", summary },
      config,
    });
  });

  test("works are found, and the list is as it was after a visit to one of them", async () => {
    expect(await titles()).toHaveLength(24);
    await press("显示更多作品");
    await expect.poll(() => titles()).toHaveLength(29);
    await search(" 海港 ");
    await count(25);
    expect(await titles()).toHaveLength(24);
    await page.getByLabel("筛选作品集").selectOption("冬卷");
    await count(2);
    const found = await titles();
    await page.getByRole("link", { name: found[1], exact: true }).click();
    await leaveDesk(found[1] as string);
    await count(2);
    expect(await page.getByLabel("搜索可编辑作品").inputValue()).toBe(" 海港 ");
    await search("没有");
    await page.getByText("没有找到匹配的作品。").waitFor();
    await search("");
    await page.getByLabel("筛选作品集").selectOption("全部作品集");
    // The letters of a word aren't what somebody looks for.
    await page.getByLabel("搜索可编辑作品").focus();
    const keyboard = await page.context().newCDPSession(page);
    await keyboard.send("Input.imeSetComposition", { text: "deng", selectionStart: 4, selectionEnd: 4 });
    expect(await titles()).toHaveLength(24);
    await keyboard.send("Input.insertText", { text: "灯房" });
    await count(1);
    await search("");
  });

  test("deleting a work says first that readers lose it, also when it was changed since it came out", async () => {
    const id = await idOf("灯房");
    await ask(page, "POST", `/my/apps/${id}/publish`, {});
    await home.approve();
    await ask(page, "PUT", `/my/apps/${id}`, { summary: "灯灭了。" });
    const card = page.locator(".l-studio-work", { hasText: "灯房" });
    await page.evaluate(() => dispatchEvent(new Event("focus")));
    await card.getByText("灯灭了。").waitFor();
    expect(await card.getAttribute("data-status")).toBe("draft");
    await card.getByRole("link", { name: "灯房", exact: true }).click();
    await page.fill("#summary", "灯又亮了，还没保存。");
    await isKept(page, "灯又亮了");
    await press("← 返回作品列表");
    await press("离开");
    await card.getByRole("button", { name: "删除" }).click();
    const question = page.getByRole("alertdialog");
    expect(await question.innerText()).toContain(
      `该作品已发布，删除后将从${home.shelf}下架。确定删除《灯房》？此操作不可恢复。没有保存的本机草稿会一起删除。`,
    );
    await page.keyboard.press("Escape");
    await question.waitFor({ state: "detached" });
    await page.locator("button:focus", { hasText: "删除" }).waitFor();
    await page.keyboard.press("Enter");
    await question.getByRole("button", { name: "删除" }).click();
    await count(28);
    expect(await titles()).not.toContain("灯房");
    await isKept(page, "灯又亮了", false);
  });

  test("a first encounter is seen before it is saved", async () => {
    await page.getByText("写第一场相遇").click();
    const fields = {
      title: "退信簿",
      person: "沈阿满",
      description: "守灯的人。",
      opening: "门开着，\n灯没有点。",
      choice0: "递信",
      fact0: "她没有拆。",
      choice1: "递信",
      fact1: "她点了灯。",
    };
    for (const [name, text] of Object.entries(fields)) await page.fill(`form [name=${name}]`, text);
    // What is written there is still there after a look at another work, and open.
    const [other = ""] = await titles();
    await page.getByRole("link", { name: other, exact: true }).click();
    await leaveDesk(other);
    await page.press("form [name=title]", "Enter");
    const memories = page.getByLabel("邀请记忆预览");
    await memories.getByText("沈阿满记得：她没有拆。").waitFor();
    // The same key saves it next.
    expect(await memories.evaluate(one => one.getBoundingClientRect().bottom < innerHeight)).toBe(true);
    await press("保存草稿并打开剧情编辑器");
    await says("两条时间线需要各自的选择与经历。");
    await page.fill("form [name=choice1]", "点灯");
    await press("预览两条时间线");
    await press("保存草稿并打开剧情编辑器");
    await expect.poll(async () => (await home.stored()).drafts.map(({ book }) => book.title)).toContain("退信簿");
  });
});
