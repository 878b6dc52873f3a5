import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { Bond } from "../contract/library";
import { type ModelService, type ServiceRequest, startModelService } from "../stand-in/model-service";
import { smallBook, smallLibrary } from "../story/fixtures";
import { answerBox, type Driven, drive, profileWith } from "./harness";

const folder = join(realpathSync(mkdtempSync(join(tmpdir(), "ltxy-office-"))), "");
const path = (name: string) => join(folder, name);
let service: ModelService;
let app: Driven;
let page: Page;

/** Somebody whom the reader has met and taken along. */
const wen: Bond = {
  id: "wen",
  saveId: "save",
  bookId: "book",
  version: "1",
  title: "雾港",
  saveName: "雨夜之后",
  identity: "",
  character: { id: "wen", name: "闻舟", description: "守灯人" },
  origin: { turnId: "turn", title: "北堤", encounter: "" },
  memories: [],
  messages: [],
  updatedAt: "",
};

beforeAll(async () => {
  writeFileSync(path("潮位记录.csv"), "日期,潮位\n一月三日,4.1\n一月四日,1.2\n");
  writeFileSync(path("巡查日志.md"), "K3+120 新增裂缝。\r\n护脚完好。\r\n");
  writeFileSync(path("下周潮位.csv"), "日期,潮位\n一月十日,3.8\n");
  writeFileSync(path("潮位.test.js"), 'import test from "node:test";\ntest("求和", () => {});\n');
  service = await startModelService();
  const settings = { connections: [service.connection] };
  const library = smallLibrary({ books: [smallBook()], bonds: [wen], settings });
  app = await drive({ profile: profileWith(library) });
  page = app.page;
  await page.click(".rail-link[data-page=office]");
});
afterEach(() => service.reply(work));
afterAll(async () => {
  await Promise.all([app?.remove(), service?.close()]);
  rmSync(folder, { recursive: true, force: true });
});

/** A lead that hands out the work, bots that do it, and an editor who puts it together with citations. */
function work({ body, prompt }: ServiceRequest): string | undefined {
  const [system] = body.messages as { content: string }[];
  if (!system) return undefined;
  const question = JSON.parse(prompt);
  if (system.content.startsWith("你是办公调度员"))
    return JSON.stringify({
      steps: question.roles.map(({ id, name }: { id: string; name: string }) => ({
        botId: id,
        instruction: `${name}先看材料`,
      })),
    });
  if (!system.content.includes("你是主编")) return `${question.assignment}：潮位 4.1 [S1:L2]`;
  return `## 一、先看风险\n低潮只有四小时 [S1:L2]，早于方案 [S9:L1]。\n\n- 一月四日可以浇筑 [S1:L3]\n\n| 日期 | 潮位 |\n| --- | --- |\n| 一月三日 | 4.1 |`;
}

const act = (name: string) => page.locator(`[data-act="${name}"]`).first();
const dialog = () => page.locator("dialog[open]").last();
const submit = () => dialog().locator("[type=submit]").click();
const finished = (label = "已完成") => page.locator(".of-taskhead .of-status", { hasText: label }).waitFor();
const tab = (name: string) => page.getByRole("tab", { name }).click();

async function agree(message: string, button: string): Promise<void> {
  await answerBox(await app.otherPage(message), button);
}

test("a folder, a goal and materials become a document whose citations can be followed", async () => {
  service.reply(work);
  await page.getByLabel("任务目标").fill("写一份海塘周报，先列风险，每个数字注明来源。");
  // The goal comes along into the folder that is chosen on the way.
  app.answers.push(folder, [path("潮位记录.csv"), path("巡查日志.md")]);
  await act("attach").click();
  await page.getByText("2 / 10 份").waitFor();
  await page.getByText("预计调用 4 次").waitFor();
  await app.screenshot("office-composer");
  await act("launch").click();
  await page.getByRole("tab", { name: "执行记录", selected: true }).waitFor();
  await app.screenshot("office-steps");
  await finished();
  await page.getByText("4 / 8").waitFor();
  // What came of it shows by itself.
  await page.locator(".of-output h3", { hasText: "先看风险" }).waitFor();
  await app.screenshot("office-result");
  expect(await page.locator(".of-cite").allInnerTexts()).toEqual(["[S1:L2]", "[S1:L3]"]);
  await page.locator(".of-cite").first().click();
  await expect.poll(() => dialog().locator("mark").innerText()).toBe("2\u3000一月三日,4.1");
  await page.keyboard.press("Escape");
  await act("validate").click();
  await page.getByText("引用越界：[S9:L1]").waitFor();

  // A name too long for its list.
  const named = path("写一份海塘周报，先列风险，每个数字注明来源。.docx");
  await act("export").click();
  await dialog().getByLabel("文件格式").selectOption("docx");
  // Whoever turns back at the question for a place goes on in the form.
  const asked = app.questions.length;
  await submit();
  await expect.poll(() => app.questions.length).toBe(asked + 1);
  app.answers.push(named);
  await submit();
  await page.locator(".of-item", { hasText: "每个数字注明来源。.docx" }).waitFor();
  expect(await page.locator("#stage").evaluate(stage => stage.scrollWidth - stage.clientWidth)).toBe(0);
  expect(readFileSync(named).subarray(0, 2).toString()).toBe("PK");
});

test("a returned step is done anew, and the versions can be compared", async () => {
  const calls = service.requests.length;
  service.reply(request => work(request)?.replace("四小时", "三小时"));
  await tab("执行记录");
  await page.locator(".of-record summary", { hasText: "数据核对员" }).click();
  await page.locator(".of-record [data-act=return-step]:visible").click();
  await dialog().getByLabel("修订要求").fill("先核对日期");
  await submit();
  await finished();
  // The fold that was open stays open while the run writes its log.
  await page.locator(".of-record .of-result:visible", { hasText: "先核对日期" }).waitFor();
  expect(service.requests.length - calls).toBe(2);
  await tab("交付草稿");
  await act("diff").click();
  await expect.poll(() => dialog().locator(".of-diff .new").innerText()).toContain("三小时");
  await app.screenshot("office-diff");
  await page.keyboard.press("Escape");
});

test("what was written into a deliverable holds the window open, and outlives its dialog and the window", async () => {
  const text = () => dialog().getByLabel("正文");
  await act("edit-version").click();
  const before = await text().inputValue();
  await text().fill("改了一个下午");
  void page.close({ runBeforeUnload: true });
  await page.getByText("对话框里的文字还没有保存或发送。").waitFor();
  await page.keyboard.press("Escape");
  await dialog().waitFor({ state: "detached" });
  await app.close();
  app = await drive({ profile: app.profile });
  page = app.page;
  await page.locator(".of-task", { hasText: "海塘周报" }).click();
  await act("edit-version").click();
  await expect.poll(() => text().inputValue()).toBe("改了一个下午");
  // Nobody delivers nothing: the text is there again.
  await text().fill("");
  await page.keyboard.press("Escape");
  await act("edit-version").click();
  await expect.poll(() => text().inputValue()).toBe(before);
  await page.keyboard.press("Escape");
});

test("a deliverable goes into a file of the folder, and the file comes back", async () => {
  await act("apply").click();
  await dialog().getByLabel("工作区原文件").selectOption({ label: "巡查日志.md" });
  await app.screenshot("office-write-back");
  // Somebody has written in it meanwhile.
  writeFileSync(path("巡查日志.md"), "K3+120 新增裂缝。\r\n护脚已补。\r\n");
  await submit();
  await dialog().getByText("磁盘上的文件已经变更").waitFor();
  await page.keyboard.press("Escape");
  await act("apply").click();
  await dialog().getByLabel("工作区原文件").selectOption({ label: "巡查日志.md" });
  await expect.poll(() => dialog().locator(".of-diff .old").innerText()).toContain("护脚已补。");
  await submit();
  await agree("将审阅过的全部正文写回此文件？", "应用修订");
  await page.getByText("文件修订已应用").waitFor();
  expect(readFileSync(path("巡查日志.md"), "utf8")).toContain("三小时");
  await act("edit-version").click();
  await dialog().getByLabel("正文").fill("改了一个下午，四小时。");
  await submit();
  await act("apply").click();
  await dialog().getByLabel("工作区原文件").selectOption({ label: "巡查日志.md" });
  await expect.poll(() => dialog().locator(".of-diff").innerText()).toContain("三小时");
  await submit();
  await agree("将审阅过的全部正文写回此文件？", "应用修订");
  await expect.poll(() => readFileSync(path("巡查日志.md"), "utf8")).toBe("改了一个下午，四小时。");
  for (const count of [1, 2]) {
    await act("restore-file").first().click();
    await agree("还原此文件到应用修订前的版本？", "还原原文");
    await page
      .getByText("已还原", { exact: true })
      .nth(count - 1)
      .waitFor();
  }
  expect(readFileSync(path("巡查日志.md"), "utf8")).toBe("K3+120 新增裂缝。\r\n护脚已补。\r\n");
});

test("work that was taught is tried on other materials and then done each Monday", async () => {
  const toFlows = () => page.getByRole("button", { name: "流程与定时" }).click();
  // Each step can be done where it is spoken of.
  await toFlows();
  await act("teach").click();
  await dialog().getByLabel("流程名称").fill("海塘周报");
  await app.screenshot("office-teach");
  await submit();
  await dialog().waitFor({ state: "detached" });
  await act("use-flow").click();
  app.answers.push([path("下周潮位.csv")]);
  await act("attach").click();
  await page.getByText("1 / 10 份").waitFor();
  const calls = service.requests.length;
  await act("launch").click();
  await finished();
  // Who does what has been taught: the lead doesn't plan.
  expect(service.requests.length - calls).toBe(3);
  await toFlows();
  await act("schedule").click();
  await dialog().getByLabel("频率").selectOption("weekly");
  await app.screenshot("office-schedule");
  await submit();
  await page.locator(".ui-line", { hasText: "下次" }).waitFor();
  await app.screenshot("office-flows");
});

test("a report is made of what its files say when it is begun, and not at all once one has gone", async () => {
  const asked = () => JSON.parse(service.requests.at(-1)?.prompt ?? "").materials;
  await page.getByRole("button", { name: "任务台" }).click();
  writeFileSync(path("预算.md"), "护脚 50,000 元");
  app.answers.push([path("预算.md")]);
  await act("attach").click();
  await page.getByText("1 / 10 份").waitFor();
  writeFileSync(path("预算.md"), "护脚 80,000 元");
  await page.getByLabel("任务目标").fill("写预算说明");
  await act("launch").click();
  await finished();
  expect(asked()).toContain("[S1:L1] 护脚 80,000 元");

  await act("copy").click();
  await submit();
  rmSync(path("预算.md"));
  const calls = service.requests.length;
  await act("launch").click();
  await page.getByText("读不到材料「预算.md」：文件或文件夹已不在原处。").first().waitFor();
  await app.screenshot("office-file-gone");
  expect(service.requests.length).toBe(calls);
  writeFileSync(path("预算.md"), "护脚 90,000 元");
  await act("retry").click();
  await submit();
  await finished();
  expect(asked()).toContain("[S1:L1] 护脚 90,000 元");

  // What has been written cites its lines, and says that they are others by now.
  writeFileSync(path("预算.md"), "护脚\n95,000 元");
  await tab("执行记录");
  await page.locator(".of-record summary", { hasText: "数据核对员" }).click();
  await page.locator(".of-record [data-act=return-step]:visible").click();
  await submit();
  await page.getByText("材料「预算.md」后来改过。").first().waitFor();
  await finished();
  expect(asked()).toContain("[S1:L1] 护脚 90,000 元");
  await tab("交付草稿");
  await app.screenshot("office-file-changed");
});

test("somebody from a story is hired, and works by the rules of the post on what the files hold now", async () => {
  await page.getByRole("button", { name: "任务台" }).click();
  const rules = () => dialog().getByLabel("本岗位的长期工作规范");
  const project = () => dialog().getByLabel("所属项目");
  await act("hire").click();
  await submit();
  await rules().fill("先列风险。");
  await page.keyboard.press("Escape");
  await act("hire").click();
  await submit();
  // What was written is there again, where the eye falls, also for another project.
  expect(await rules().evaluate(field => field === document.activeElement)).toBe(true);
  const here = await project().inputValue();
  await project().selectOption("");
  await expect.poll(() => project().inputValue()).toBe("");
  expect(await rules().inputValue()).toBe("先列风险。");
  await project().selectOption(here);
  await expect.poll(() => project().inputValue()).toBe(here);
  expect(await rules().inputValue()).toBe("先列风险。");
  app.answers.push([path("巡查日志.md")]);
  await dialog().getByRole("button", { name: "选择项目文件" }).click();
  await dialog().locator(".of-grants", { hasText: "巡查日志.md" }).waitFor();
  await app.screenshot("office-post");
  await submit();
  writeFileSync(path("巡查日志.md"), "K4 新增裂缝。");
  await act("assign-hire").click();
  await dialog().getByLabel("本次任务").fill("整理巡查纪要");
  await submit();
  await finished();
  const { body, prompt } = service.requests.at(-1) as ServiceRequest;
  expect(JSON.stringify(body.messages)).toMatch(/守灯人.*先列风险。/);
  expect(JSON.parse(prompt).materials).toBe("巡查日志.md\n[S1:L1] K4 新增裂缝。");
});

test("a project's tests run in their sandbox, and what they found is material for the next task", async () => {
  await page.getByRole("button", { name: "项目工具" }).click();
  app.answers.push([path("潮位.test.js")]);
  await act("project-js").click();
  await submit();
  await agree("在受限环境执行已预览的测试？", "运行已预览的测试");
  // What has just been found stands open.
  await page.getByText("通过\u3000求和").waitFor();
  await act("use-record").click();
  await page.getByText("1 / 10 份").waitFor();
});

test("the small window hands a task to the post, and shows it", async () => {
  await act("companion").click();
  await submit();
  const panel = await app.otherPage("陪伴聊天");
  await panel.getByLabel("用途").selectOption("task");
  await panel.getByRole("textbox").fill("列出护脚的待办");
  await panel.getByRole("button", { name: "派发任务" }).click();
  await panel.getByRole("button", { name: "查看任务" }).click();
  await page.locator(".of-title", { hasText: "列出护脚的待办" }).waitFor();
  await finished();
  // What is written for one post goes to no other one because that has gone meanwhile.
  const tell = (profile: object) =>
    page.evaluate(more => desktop.tellCompanion({ id: "wen", name: "闻舟", hasOffice: true, ...more }), profile);
  const offer = (...ids: string[]) => tell({ appointments: ids.map(id => ({ id, label: id })) });
  await offer("海塘", "灯塔");
  await panel.getByLabel("工作岗位").selectOption("海塘");
  await offer("灯塔");
  await expect.poll(() => panel.getByLabel("工作岗位").innerText()).not.toContain("海塘");
  expect(await panel.getByRole("button", { name: "派发任务" }).isDisabled()).toBe(true);
  // What was being handed over when the window closed isn't there to be handed over again.
  await panel.getByRole("textbox").fill("写周报");
  await tell({ lastTask: { id: "new", title: "周报", goal: "写周报" } });
  await panel.getByText("已派发到澜庭办公：周报").waitFor();
  expect(await panel.getByRole("textbox").inputValue()).toBe("");
  await panel.close();
});

test("a new bot is in sight, behind all others", async () => {
  await app.resize(780, 560);
  await page.getByRole("button", { name: "Bot 团队", exact: true }).click();
  await act("edit-bot").click();
  await dialog().getByLabel("名称").fill("写信的人");
  await dialog().getByLabel("职责").fill("给居民写信，一封只说一件事。");
  await submit();
  await dialog().waitFor({ state: "detached" });
  const bottom = () =>
    page
      .locator(".of-bot")
      .last()
      .evaluate(row => row.getBoundingClientRect().bottom);
  await expect.poll(bottom).toBeLessThanOrEqual(560);
});

test("every page fits its window", async () => {
  for (const width of [1440, 1024, 780]) {
    await app.resize(width);
    for (const name of ["任务台", "项目工具", "Bot 团队", "插件", "流程与定时", "交付成果"]) {
      await page.getByRole("navigation", { name: "办公导航" }).getByRole("button", { name, exact: true }).click();
      await app.screenshot(`office-${name}-${width}`);
      expect(await page.evaluate(() => document.querySelector("#stage")?.scrollWidth)).toBeLessThanOrEqual(width);
    }
    await page.locator(".of-file").first().click();
    for (const name of ["交付草稿", "执行记录", "任务与来源"]) {
      await tab(name);
      await app.screenshot(`office-${name}-${width}`);
    }
  }
});

test("whoever closes the window over running work finds it again where it stopped", async () => {
  await page.getByRole("button", { name: "任务台" }).click();
  await page.getByLabel("任务目标").fill("核对下周的潮位");
  service.reply(request => (request.prompt.includes("assignment") ? { fault: "hang" } : work(request)));
  await act("launch").click();
  await page.locator(".of-log", { hasText: "数据核对员" }).waitFor();
  const closed = app.close();
  await page.getByRole("button", { name: "停止并退出" }).click();
  await closed;
  service.reply(work);
  app = await drive({ profile: app.profile });
  page = app.page;
  await page.locator(".of-task", { hasText: "核对下周的潮位" }).click();
  await page.getByText("已暂停办公任务").first().waitFor();
  const calls = service.requests.length;
  await act("retry").click();
  await submit();
  await finished();
  expect(service.requests.length - calls).toBe(3);
});
