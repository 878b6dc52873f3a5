import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { smallBook, smallLibrary, smallSave } from "../src/story/fixtures";
import { answerBox, type Driven, drive, profileWith, until } from "./harness";
import { type ModelService, startModelService } from "./model-service";

let service: ModelService;
let driven: Driven;
let page: Page;

const book = smallBook({
  siteConfig: { pre_prompt: "雾港" },
  nodes: [{ id: "quay", title: "码头", text: "岸边没有人。", encounters: [], choices: [] }],
});

beforeAll(async () => {
  service = await startModelService();
  const saves = ["first", "second"].map(id =>
    smallSave(["岸边没有人。", "灯亮了。"], { id, name: id, book, replicaIntro: true }),
  );
  const settings = { connections: [service.connection] };
  driven = await drive({ profile: profileWith(smallLibrary({ books: [book], saves, settings })) });
  page = await open();
});
afterAll(async () => {
  await driven?.remove();
  await service?.close();
});

async function open(): Promise<Page> {
  await driven.page.evaluate(id => desktop.openReplica({ kind: "play", bookId: id, saveId: "first" }), book.id);
  const page = await driven.guestPage("/play/");
  await page.locator("#l-draft:enabled").waitFor();
  return page;
}

const press = (name: string) => page.getByRole("button", { name, exact: true }).last().click();
const conversation = (name: string) => page.locator(".wr-session", { hasText: name });
const stays = async () => {
  await page.close({ runBeforeUnload: true });
  await answerBox(await driven.otherPage("这个窗口里有未保存的内容"), "留下");
  await until(() => driven.platform.windows().length === 2);
};

test("a message that is being rewritten is given up only when its writer says so", async () => {
  await press("✏ 编辑");
  const field = page.getByLabel("修改回复");
  await field.fill("灯没有亮。");
  await field.press("Escape");
  await page.getByRole("alertdialog").getByRole("button", { name: "取消" }).click();
  await conversation("second").click();
  await page.getByText("对这条消息的修改还没有保存。").waitFor();
  await page.screenshot({ path: "tests/screenshots/play-unsaved.png" });
  await page.keyboard.press("Escape");
  expect(await field.inputValue()).toBe("灯没有亮。");
  await stays();
  await conversation("second").click();
  await press("舍弃修改");
  await page.locator(".wr-session[aria-pressed=true]", { hasText: "second" }).waitFor();
});

test("a new reply to a corrected action can be stopped, and the words stay", async () => {
  service.reply({ fault: "hang" });
  await page.locator(".msg.user").last().getByRole("button", { name: "✏ 编辑" }).click();
  await page.getByLabel("修改行动").fill("敲钟");
  await press("保存");
  await until(() => service.requests.length === 1);
  await press("取消");
  await until(() => service.requests[0]?.isDropped ?? false);
  await page.getByRole("button", { name: "保存", exact: true }).waitFor();
  expect(await page.getByLabel("修改行动").inputValue()).toBe("敲钟");
  service.reply("钟响了。");
  await press("保存");
  await page.getByText("钟响了。").waitFor();
});

test("a window with an unsaved style of the reader asks before it closes", async () => {
  await press("⚙ 设置");
  await press("自定义配置");
  await page.getByLabel("个人 CSS").fill(".bubble { color: red }");
  await page.keyboard.press("Escape");
  await stays();
  await press("⚙ 设置");
  await press("保存并应用");
  await page.getByText("个人 CSS 已保存并生效").waitFor();
  await page.close({ runBeforeUnload: true });
  await until(() => page.isClosed());
});
