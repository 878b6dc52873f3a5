import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Draft } from "../contract/library";
import { closeDatabase, openDatabase } from "../desktop/library/storage-database";
import { picture } from "../stand-in/model-answers";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { smallLibrary } from "../story/fixtures";
import { seedBooks } from "../story/seed";
import { type Driven, drive, profileWith } from "./harness";

let service: ModelService;
let driven: Driven;
let page: Page;

beforeAll(async () => {
  service = await startModelService();
  const library = smallLibrary({ books: seedBooks, settings: { connections: [service.connection] } });
  driven = await drive({ profile: profileWith(library) });
  page = driven.page;
  await page.keyboard.press("Control+k");
  await page.getByText("本地世界书工具").click();
});
afterAll(async () => {
  await driven?.remove();
  await service?.close();
});

const press = (name: string | RegExp) =>
  page
    .getByRole("button", { name, exact: typeof name === "string" })
    .first()
    .click();
const tab = (name: string) => page.locator(".la-tabs").getByRole("button", { name, exact: true }).click();
const field = (label: string) => page.getByRole("textbox", { name: label, exact: true });
const namesIn = (place: string) => page.locator(place).allTextContents();
const saved = () => page.getByText("草稿已保存").waitFor();
const stored = (): Promise<Draft> => page.evaluate(async () => (await desktop.load()).db?.drafts.at(-1) as Draft);

test("a branching story is written from the starter, tried, undone and published", async () => {
  await page.getByText("写下你的第一个开场").waitFor();
  const ways = ["简易创作", "高级创作", "角色卡创作", "我的草稿", "写下你的第一个开场", "渡口的旧车票", "书架作品"];
  expect((await namesIn(".la-author :is(h2, h3)")).slice(0, ways.length)).toEqual(ways);
  await driven.screenshot("create-desk");
  await page.getByRole("button", { name: /渡口的旧车票/ }).dblclick();
  await page.getByRole("heading", { name: "渡口的旧车票" }).waitFor();
  await expect.poll(() => namesIn(".st-foot button")).toEqual(["撤销", "重做", "另存草稿副本", "保留恢复点"]);
  await driven.screenshot("create-details");
  await tab("剧情");
  await driven.screenshot("create-scene");
  // A long choice moves within its field, and not the page with it.
  await field("选项文字").last().fill("沿着堤岸走到灯塔下面。".repeat(9));
  expect(await page.locator("#stage").evaluate(stage => stage.scrollWidth - stage.clientWidth)).toBe(0);
  await press(/^登船/);
  await field("正文").fill("汽笛响过三声，船离了岸。");
  await press("撤销");
  await expect.poll(() => field("正文").inputValue()).toBe("汽笛响起，你登上最后一班船。");
  // A look at the other mode takes no step away.
  for (const name of ["高级", "简易", "重做"]) await press(name);
  await expect.poll(() => field("正文").inputValue()).toBe("汽笛响过三声，船离了岸。");
  // The button that has closed has left the keyboard where its keys go on.
  for (const [key, text] of [
    ["Control+z", "汽笛响起，你登上最后一班船。"],
    ["Control+y", "汽笛响过三声，船离了岸。"],
  ] as const) {
    await page.keyboard.press(key);
    await expect.poll(() => field("正文").inputValue()).toBe(text);
  }
  await saved();
  expect((await stored()).book.nodes[1]?.text).toBe("汽笛响过三声，船离了岸。");

  const named = () => page.locator(".la-nodes span").allTextContents();
  await field("节点标题").fill("末班船");
  await press(/^旧渡口/);
  await expect.poll(() => named()).toEqual(["旧渡口", "末班船", "岸上"]);
  await page.keyboard.press("Control+z");
  await expect.poll(named).toEqual(["旧渡口", "登船", "岸上"]);
  const ending = page.getByLabel("结局节点");
  await ending.press("Space");
  await ending.press("Control+z");
  await expect.poll(() => ending.isChecked()).toBe(false);
  await press(/^登船/);

  await press("节点调试");
  await press("接过旧票");
  await page.getByText("已抵达结局").waitFor();
  await page.getByText("试玩变量").click();
  await page.getByText("ticket：null → true").waitFor();
  await driven.screenshot("create-playtest");
  await press("结束试玩");

  await press("辅助写作");
  service.reply("风里有旧缆绳的味道。");
  await field("写作要求").fill("补一句气味。");
  await press("生成建议");
  await page.getByText("草稿尚未变更。").waitFor();
  await driven.screenshot("create-help");
  await field("建议正文（可编辑）").fill("风里有湿缆绳的味道。");
  service.reply("风里有湿绳味。");
  await field("写作要求").fill("再短一点。");
  await press("生成建议");
  await page.getByRole("option", { name: "候选 2" }).waitFor({ state: "attached" });
  expect(JSON.stringify(service.requests.at(-1)?.body)).toContain("风里有湿缆绳的味道。");
  await press("追加到节点正文");
  await expect.poll(() => field("正文").inputValue()).toBe("汽笛响过三声，船离了岸。\n\n风里有湿绳味。");

  // Who has had a passage replaced means the whole text again.
  await field("正文").press("Control+Home");
  for (const _ of "汽笛") await page.keyboard.press("Shift+ArrowRight");
  service.reply("雾号");
  for (const text of ["汽笛", "雾号响过三声，船离了岸。\n\n风里有湿绳味。"]) {
    await press("辅助写作");
    await field("写作要求").fill("换个说法。");
    await press("生成建议");
    await page.getByText("草稿尚未变更。").waitFor();
    expect(await page.locator(".la-floating blockquote").textContent()).toBe(text);
    await press("替换选中原文");
  }
  await expect.poll(() => field("正文").inputValue()).toBe("雾号");

  // What is selected beside the help is what gives way.
  await press("辅助写作");
  await field("写作要求").fill("换个字。");
  await press("生成建议");
  await page.getByText("草稿尚未变更。").waitFor();
  await field("正文").press("Control+Home");
  await page.keyboard.press("Shift+ArrowRight");
  // The next candidate leaves alone what is being written in this one.
  let answer = (_text: string) => {};
  service.reply(() => new Promise(done => (answer = done)));
  await press("生成建议");
  await field("建议正文（可编辑）").pressSequentially("响");
  await expect.poll(() => service.requests.at(-1)?.body.messages).toHaveLength(4);
  expect(JSON.stringify(service.requests.at(-1)?.body)).toContain("目标原文：雾\\n");
  answer("汽笛");
  await page.getByRole("option", { name: "候选 2" }).waitFor({ state: "attached" });
  await page.keyboard.type("了");
  expect(await field("建议正文（可编辑）").inputValue()).toBe("雾号响了");
  await press("替换选中原文");
  await expect.poll(() => field("正文").inputValue()).toBe("雾号响了号");
  await field("正文").press("Control+z");
  expect(await field("正文").inputValue()).toBe("雾号");
  await page.keyboard.press("Control+Shift+z");

  // One help at a time, which says for which text it writes.
  const helps = page.locator(".la-floating h3");
  await press("辅助写作");
  await press(/^岸上/);
  expect(await helps.allTextContents()).toEqual(["登船"]);
  await press("辅助写作");
  await expect.poll(() => helps.allTextContents()).toEqual(["岸上"]);
  await page.keyboard.press("Escape");

  // What is said of a person has passages too, in the language of the work.
  await tab("基础设置");
  await field("作品语言").fill("English");
  await tab("角色");
  await field("角色设定").press("Control+Home");
  await page.keyboard.press("Shift+ArrowRight");
  service.reply("守");
  await press("辅助写作");
  await field("写作要求").fill("换个字。");
  await press("生成建议");
  await page.getByText("草稿尚未变更。").waitFor();
  expect(JSON.stringify(service.requests.at(-1)?.body)).toContain("English写作助手");
  await press("替换选中原文");
  await expect.poll(() => field("角色设定").inputValue()).toBe("守岸边保管旧车票。");

  await tab("其他设置");
  await page.locator("#stage").evaluate(stage => stage.scrollTo(0, stage.scrollHeight));
  await tab("发布");
  expect(await namesIn(".la-publish button")).toEqual(["检查作品", "导出 .ltworld", "导出网站配置", "发布至本地书架"]);
  expect(await page.locator("#stage").evaluate(stage => stage.scrollTop)).toBe(0);
  // What a check has found holds until the next change.
  await press("检查作品");
  await page.getByText("作品校验通过").waitFor();
  await field("更新说明").pressSequentially("初版");
  await page.getByText("作品校验通过").waitFor({ state: "detached" });
  await press("发布至本地书架");
  await press("确认发布");
  await page.getByText("已发布至本地书架。").waitFor();
  await page.getByText("当前草稿尚未发布。").waitFor({ state: "detached" });
  await driven.screenshot("create-publish");
  await press("发布至本地书架");
  await page.getByText("这个版本已发布。").waitFor();
});

test("a step back leaves what the studio has saved meanwhile", async () => {
  await tab("基础设置");
  await field("作品简介").fill("一张没有日期的票。");
  await saved();
  await page.evaluate(editorId => desktop.openReplica({ kind: "studio", editorId }), (await stored()).id);
  const studio = await driven.guestPage("/studio/");
  // A comma that has just been begun is no tag yet.
  await field("标签").pressSequentially("雾，");
  await saved();
  await studio.fill("#summary", "票根背面写着你的名字。");
  await studio.getByRole("button", { name: "保存", exact: true }).click();
  await studio.getByText("已保存 ✓").waitFor();
  await expect.poll(() => field("作品简介").inputValue()).toBe("票根背面写着你的名字。");
  // Nothing that was written here is left to be taken back.
  expect(await page.getByRole("button", { name: "撤销", exact: true }).isDisabled()).toBe(true);
  await page.keyboard.type("港");
  await saved();
  expect((await stored()).book).toMatchObject({ summary: "票根背面写着你的名字。", tags: ["雾", "港"] });
  // The number that publishing gives stands also in the field where somebody has corrected it.
  await tab("发布");
  await field("当前版本号").press("End");
  for (const key of ["a", "Backspace"]) await page.keyboard.press(key);
  await saved();
  for (const place of [".st-head", "dialog"])
    await studio.locator(place).getByRole("button", { name: "发布", exact: true }).click();
  await expect.poll(() => field("当前版本号").inputValue()).toBe("1.0.1");
  await tab("基础设置");
  await studio.close();
  await page.getByRole("heading", { name: "作品资料" }).waitFor();
});

test("whoever goes through the fields with the keyboard sees where they are, also in the smallest window", async () => {
  await driven.resize(780, 560);
  await tab("基础设置");
  /** What lies over the focused field, a long text apart: of that, the caret is seen. */
  const cover = () =>
    page.evaluate(() => {
      const field = document.activeElement?.closest(".la-panel :not(textarea)");
      const box = field?.closest("label") ?? field;
      if (!box) return undefined;
      const { left, top, bottom, width } = box.getBoundingClientRect();
      const found = [top + 3, bottom - 3].map(y => document.elementFromPoint(left + width / 2, y));
      return found.find(one => !box.contains(one))?.outerHTML;
    });
  for (const key of ["Tab", "Shift+Tab"])
    for (let step = 0; step < 25; step++) {
      await page.keyboard.press(key);
      expect(await cover()).toBeUndefined();
    }
  await driven.resize(1440);
});

test("advanced works have rules, lore and settings of the studio, and a mistake stays in its form", async () => {
  await press("高级");
  for (const name of ["世界书设置", "其他设置", "工作流与知识库", "世界与规则", "角色", "素材"]) {
    await tab(name);
    await driven.screenshot(`create-${name}`);
  }
  const file = (name: string, mimeType: string) => ({ name, mimeType, buffer: picture(name) });
  const files = [file("说明.pdf", "application/pdf"), file("雾.png", "image/png")];
  await page.locator("[data-file=asset]").setInputFiles(files);
  await page.getByText("「说明.pdf」未能导入：").waitFor();
  expect(await field("素材名称").inputValue()).toBe("雾.png");
  // What is folded away still says what its author has written there.
  await tab("其他设置");
  const widget = page.getByText("自定义开场组件");
  await widget.click();
  await field("开场 CSS").pressSequentially("p {}");
  for (const isSeen of [false, true]) {
    await widget.click();
    await expect.poll(() => field("开场 CSS").isVisible()).toBe(isSeen);
  }
  await page.waitForTimeout(100);
  expect(await field("开场 CSS").inputValue()).toBe("p {}");
  // The row behind a removed one stays folded.
  await tab("世界书设置");
  const rows = page.locator("[data-row^=world_book]");
  for (const name of ["潮汐", "灯塔"]) {
    await press("添加条目");
    await rows.filter({ hasText: "新条目" }).locator("input:focus").waitFor();
    await page.keyboard.press("Control+a");
    await page.keyboard.type(name);
  }
  // Whoever looks at another tab finds open what they have opened.
  await tab("其他设置");
  await tab("世界书设置");
  await rows.last().locator("input").first().waitFor();
  await rows.last().locator("summary").click();
  await press("移除条目");
  await page.getByRole("button", { name: "移除", exact: true }).click();
  await expect.poll(() => rows.locator("summary").allTextContents()).toEqual(["灯塔"]);
  expect(await rows.getAttribute("open")).toBeNull();
  await tab("世界与规则");
  await press("添加条目");
  await page.getByLabel("触发条件").fill("{");
  await page.getByLabel("名称", { exact: true }).fill("北堤");
  await press("应用设置");
  await page.locator(".dlg-alert").waitFor();
  await driven.screenshot("create-entry");
  await page.getByLabel("触发条件").fill("");
  await page.getByLabel("已知信息").fill("渡船靠岸的地方。");
  await press("应用设置");
  await page.locator("[data-entry]", { hasText: "北堤" }).waitFor();
  await saved();
  expect((await stored()).book.worldEntries).toMatchObject([{ name: "北堤", text: "渡船靠岸的地方。" }]);
  await page.getByRole("searchbox", { name: "搜索条目" }).fill("南岸");
  await tab("角色");
  await tab("世界与规则");
  expect(await page.getByRole("searchbox", { name: "搜索条目" }).inputValue()).toBe("南岸");
  expect(await page.locator("[data-entry]", { hasText: "北堤" }).isVisible()).toBe(false);
});

test("a template that covers an author's conditions can be taken back", async () => {
  await tab("剧情");
  await press(/^旧渡口/);
  await press(/条件与效果$/);
  const rules = () =>
    page.locator("dialog textarea").evaluateAll(all => all.map(one => (one as HTMLTextAreaElement).value));
  const before = await rules();
  await press("填入交信规则模板");
  expect((await rules())[0]).toContain("持有信件");
  for (const field of await page.locator("dialog textarea").all()) await field.press("Control+z");
  expect(await rules()).toEqual(before);
  await page.keyboard.press("Escape");
});

test("a draft that couldn't be saved is saved as soon as it can be, and the page says so", async () => {
  await tab("基础设置");
  const other = openDatabase(join(driven.profile, "library.sqlite"));
  other.exec("BEGIN IMMEDIATE");
  await field("作者").pressSequentially("林舟");
  await page.getByText("草稿保存失败").waitFor();
  other.exec("ROLLBACK");
  closeDatabase(other);
  await saved();
  expect((await stored()).book.author).toBe("林舟");
});

test("what an author writes while a playtest is answered is the next action", async () => {
  await press("节点调试");
  await page.getByText("测试自由行动").click();
  let answer = (_text: string) => {};
  service.reply(() => new Promise(done => (answer = done)));
  await field("你的行动").fill("举灯");
  await press("测试模型叙事");
  await field("你的行动").fill("等船");
  await expect.poll(() => service.requests.at(-1)?.prompt).toContain("举灯");
  answer("雾里有人。");
  await page.getByText("雾里有人。").waitFor();
  expect(await field("你的行动").inputValue()).toBe("等船");
  await press("结束试玩");
});

test("a reader's view of the draft leaves nothing in the library", async () => {
  await press("草稿试玩");
  await page.getByRole("dialog").getByRole("button", { name: "进入故事" }).last().click();
  await page.getByText("玩家视角试玩").waitFor();
  await driven.screenshot("create-reader");
  const choices = await page.getByText("下一步行动").boundingBox();
  expect(choices?.y).toBeLessThan(900);
  await page.getByText("自由行动与手写续章").click();
  // Escape stops the reply, and doesn't ask about the playtest too.
  service.reply({ fault: "hang" });
  await field("自由行动").fill("等船");
  await field("自由行动").press("Control+Enter");
  await page.getByRole("button", { name: "停止生成" }).waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "停止生成" }).waitFor({ state: "detached" });
  expect(await page.getByRole("dialog", { name: "结束试玩" }).count()).toBe(0);
  await press("手写结果");
  await field("你的行动").fill("点灯");
  await field("行动结果").fill("灯亮了。");
  await press("写入存档");
  await page.keyboard.press("Escape");
  await press("取消");
  await page.getByText("灯亮了。").waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "关闭" }).first().click();
  await page.getByRole("dialog", { name: "结束试玩" }).getByRole("button", { name: "结束试玩" }).click();
  await expect.poll(() => page.evaluate(async () => (await desktop.load()).db?.saves.length)).toBe(0);
  await press(/我的草稿/);
  await page.getByText("1 部草稿").waitFor();
  await driven.resize(780, 560);
  await driven.screenshot("create-desk-780");
});
