import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { openLibrary } from "../desktop/library/storage";
import { closeDatabase, openDatabase } from "../desktop/library/storage-database";
import type { OpenWindow } from "../desktop/platform/window";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { answerBox, type Driven, drive, until } from "./harness";

let driven: Driven;
let service: ModelService | undefined;
afterEach(async () => {
  await driven.remove();
  await service?.close();
});

const closeWindow = () => driven.page.close({ runBeforeUnload: true });

test("a window whose library can't be saved stays open, and the next time offers to leave without saving", async () => {
  driven = await drive();
  const other = openDatabase(join(driven.profile, "library.sqlite"));
  other.exec("BEGIN IMMEDIATE");
  await driven.page.click("[data-page=office]");
  const notice = driven.page.getByText("保存失败：资料库正被其他程序占用");
  await notice.waitFor();
  for (const page of ["worlds", "bonds"]) await driven.page.click(`[data-page=${page}]`);
  await driven.page.waitForTimeout(1200);
  // It goes by itself.
  expect(await notice.count()).toBeLessThan(2);
  // It is saved as soon as it can be, though nothing else changes.
  other.exec("ROLLBACK");
  const settings = () => String(other.prepare("SELECT v FROM entries WHERE k = 'settings'").get()?.v);
  await until(() => settings().includes('"lastPage":"bonds"'));
  other.exec("BEGIN IMMEDIATE");
  await driven.page.click("[data-page=office]");
  await notice.waitFor();
  await notice.waitFor({ state: "detached" });
  const leave = driven.page.getByRole("button", { name: "不保存并退出" });
  await closeWindow();
  await notice.waitFor();
  expect([await leave.count(), driven.page.isClosed()]).toEqual([0, false]);
  // While the first answer is on its way, nobody asks again.
  await until(async () => {
    await closeWindow();
    return leave.isVisible();
  });
  await leave.click();
  await driven.application.ended;
  closeDatabase(other);
});

test("while a reply is on its way, closing asks; the reply goes on when the user stays", async () => {
  driven = await drive();
  service = await startModelService();
  service.reply({ fault: "endless" });
  const { page } = driven;
  await page.click("#open-settings");
  await page.getByRole("button", { name: "添加模型连接" }).click();
  await page.getByLabel("连接名称").fill("替身");
  await page.getByLabel("API 基础地址").fill(service.url);
  await page.getByLabel("模型名称", { exact: true }).fill("stand-in");
  await page.getByRole("button", { name: "保存连接" }).click();
  await page.getByRole("button", { name: "测试", exact: true }).click();
  await until(() => service?.requests.length === 1);

  await page.evaluate(() => desktop.openReplica({ kind: "studio" }));
  const studio = driven.platform.windows()[1] as OpenWindow;
  await studio.page.evaluate("void (onbeforeunload = event => event.preventDefault())");
  const comesForward = vi.spyOn(driven.application.window, "show");
  await closeWindow();
  await answerBox(await driven.otherPage("这个窗口里有未保存的内容"), "离开");
  await page.getByText("任务仍在运行").waitFor();
  // Behind the other window nobody would see it.
  expect(comesForward).toHaveBeenCalled();
  await studio.page.evaluate("void (onbeforeunload = null)");
  await page.keyboard.press("Escape");
  expect(service.requests[0]?.isDropped).toBe(false);
  const stop = page.getByRole("button", { name: "停止并退出" });
  await until(async () => {
    // Until the host has heard of the answer, closing once more is the same question.
    await closeWindow();
    return stop.isVisible();
  });
  await stop.click();
  await driven.application.ended;
  await until(() => service?.requests[0]?.isDropped ?? false);
});

test("closing asks once for all windows that hold something unsaved, and staying keeps them all", async () => {
  driven = await drive();
  const { platform } = driven;
  const questions = () => platform.windows().length - 4;
  for (const editorId of [undefined, "a", "b"])
    await driven.page.evaluate(editorId => desktop.openReplica({ kind: "studio", editorId }), editorId);
  for (const { page } of platform.windows().slice(2) as OpenWindow[])
    await page.evaluate("void (onbeforeunload = event => event.preventDefault())");
  await closeWindow();
  const question = await driven.otherPage("2 个作品窗口里有未保存的内容");
  await closeWindow();
  expect(questions()).toBe(1);
  await answerBox(question, "留下");
  await until(() => questions() === 0);

  // What the user says of one window holds for no other.
  const [one] = platform.windows().slice(2) as OpenWindow[];
  void one?.page.send("Page.close").catch(() => {});
  const first = await driven.otherPage("这个窗口里有未保存的内容");
  await closeWindow();
  await answerBox(first, "离开");
  await until(() => first.isClosed());
  await answerBox(await driven.otherPage("这个窗口里有未保存的内容"), "离开");
  await driven.application.ended;
  expect(platform.windows()).toEqual([]);
});

test("what was typed last is kept, though its field was never left", async () => {
  driven = await drive();
  const { page, profile } = driven;
  await page.click("#open-settings");
  await page.getByLabel("图像模型名称").pressSequentially("墨");
  await closeWindow();
  await driven.application.ended;
  const library = openLibrary(profile);
  expect(library.settings()?.mediaModels?.image?.model).toBe("墨");
  library.close();
});

test("while a file dialog is open the window says so before it closes", async () => {
  driven = await drive();
  const { page, answers } = driven;
  const path = join(driven.profile, "a.txt");
  let choose = (_path: string) => {};
  answers.push(new Promise(resolve => (choose = resolve)));
  const saved = page.evaluate(() => desktop.saveText({ name: "a.txt", text: "雾", extensions: ["txt"] }));
  await until(() => driven.questions.length === 1);
  await closeWindow();
  await answerBox(await driven.otherPage("还有文件对话框没有关闭"), "返回");
  choose(path);
  expect([await saved, readFileSync(path, "utf8")]).toEqual([path, "雾"]);
  // Until the host has heard of the answer, closing once more is the same question.
  await until(() => driven.platform.windows().length === 1);
  await closeWindow();
  await driven.application.ended;
});

test("a window that goes while its question comes takes nothing with it", async () => {
  driven = await drive();
  const { page, platform } = driven;
  const openStudio = async () => {
    await page.evaluate(() => desktop.openReplica({ kind: "studio" }));
    const studio = platform.windows()[1] as OpenWindow;
    await studio.page.evaluate("void (onbeforeunload = event => event.preventDefault())");
    const { show, destroy } = studio;
    studio.show = () => destroy().then(() => show());
    return studio;
  };
  const studio = await openStudio();
  void studio.page.send("Page.close").catch(() => {});
  await until(() => studio.isClosed);
  await openStudio();
  // The first attempt comes to nothing, and the next one succeeds.
  await until(async () => {
    if (platform.windows().length > 0) await closeWindow();
    return platform.windows().length === 0;
  });
  await driven.application.ended;
});
