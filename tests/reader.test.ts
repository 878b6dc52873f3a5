import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { Library, Save, Settings } from "../contract/library";
import { openLibrary } from "../desktop/storage";
import { smallBook, smallSave } from "../src/story/fixtures";
import { type Driven, drive, newProfile } from "./harness";
import { type ModelService, startModelService } from "./model-service";

let service: ModelService;
let driven: Driven | undefined;
beforeEach(async () => {
  service = await startModelService();
});
afterEach(async () => {
  await driven?.remove();
  driven = undefined;
  await service.close();
});

const passage = "雾把北堤削得只剩一条边。他把灯举高，慢慢地数着船上的人，数到第三遍，才肯放下。";
const story = (turns: number): string[] =>
  Array.from({ length: turns }, (_, turn) =>
    Array.from({ length: 9 }, (_, line) => `${turn}.${line} ${passage}`).join("\n"),
  );

/** Starts with saves of one small world, and the stand-in service as the model unless told otherwise. */
async function start(saves: Save[], hasModel = true): Promise<Page> {
  const profile = newProfile();
  const library = openLibrary(profile);
  const connections = hasModel ? [{ id: "pen", name: "替身", baseUrl: service.url, model: "stand-in" }] : [];
  const settings = { connections } as unknown as Settings;
  library.save({ books: [smallBook()], saves, bonds: [], drafts: [], office: {}, settings } satisfies Library);
  library.close();
  driven = await drive({ profile });
  await openReader(driven.page);
  return driven.page;
}

/** The save that was played last. */
async function openReader(page: Page): Promise<void> {
  await page.getByRole("button", { name: "继续上次游玩" }).click();
  await page.locator("[data-reader]").waitFor();
}

const draft = (page: Page) => page.getByRole("textbox", { name: "自由行动" });
const lastTurn = (page: Page) => page.locator("[data-session-turn]").last();
const arriving = (page: Page) => page.locator(".wr-stream .wr-prose");

async function act(page: Page, action: string): Promise<void> {
  if (!(await draft(page).isVisible())) await page.getByText("自由行动与手写续章").click();
  await draft(page).fill(action);
  await draft(page).press("Control+Enter");
}

/** Lets a test write the reply to an action, as slowly as it likes. */
function dictate(replies: Record<string, ReadableStream<string>>): void {
  service.reply(({ prompt }) => Object.entries(replies).find(([action]) => prompt.includes(action))?.[1]);
}

function pen() {
  const { readable, writable } = new TransformStream<string, string>(undefined, undefined, { highWaterMark: 100 });
  const writer = writable.getWriter();
  return { reply: readable, write: (text: string) => void writer.write(text), end: () => void writer.close() };
}

const topOf = (page: Page, text: string) =>
  page
    .getByText(text)
    .last()
    .evaluate(one => Math.round(one.getBoundingClientRect().top));

test("two stories are written at once, each into its own save, and the text stays where it is read", async () => {
  const [near, far] = [pen(), pen()];
  dictate({ 举灯: near.reply, 等船: far.reply });
  const page = await start([
    smallSave(story(3), { id: "a", name: "近岸" }),
    smallSave(story(2), { id: "b", name: "远岸", updatedAt: "2025-01-01T00:00:00.000Z" }),
  ]);
  await act(page, "举灯");
  near.write("<think>他该说话了。</think>火苗立起来的时候，雾往后退了半步。\n“走");
  await arriving(page).getByText("“走").waitFor();
  const top = await topOf(page, "火苗立起来");

  await page.locator(".wr-session", { hasText: "远岸" }).click();
  await act(page, "等船");
  far.write("船没有来。");
  await arriving(page).getByText("船没有来。").waitFor();

  await page.locator(".wr-session", { hasText: "近岸" }).click();
  await arriving(page).getByText("“走").waitFor();
  near.write("吧，”他说。");
  near.end();
  far.end();
  await lastTurn(page).getByText("“走吧，”他说。").waitFor();
  expect(await topOf(page, "火苗立起来")).toBe(top);
  expect(await page.getByText("他该说话了").count()).toBe(0);

  await page.locator(".wr-session", { hasText: "远岸" }).click();
  await lastTurn(page).getByText("船没有来。").waitFor();
  expect(await page.locator("[data-session-turn]").count()).toBe(3);
});

test("after a break the words are still there, with what had arrived, and a second try takes its place", async () => {
  const page = await start([smallSave(story(1))]);
  service.reply({ fault: "cut" });
  await act(page, "举灯");
  await page.getByText("与服务的连接中断").waitFor();
  await page.getByText("上次未完成的模型草稿").waitFor();
  expect(await draft(page).inputValue()).toBe("举灯");

  service.reply("灯亮了。");
  await draft(page).press("Control+Enter");
  await lastTurn(page).getByText("灯亮了。").waitFor();
  expect(await page.getByText("上次未完成的模型草稿").count()).toBe(0);
  expect(await page.locator("[data-session-turn]").count()).toBe(2);
});

test.each(["closed", "killed"])("%s in the middle of a reply, the next start shows what had arrived", async how => {
  const { reply, write } = pen();
  dictate({ 举灯: reply });
  const page = await start([smallSave(story(1))]);
  await act(page, "举灯");
  write("火苗立起来");
  await arriving(page).getByText("火苗立起来").waitFor();
  // The first piece is stored at once, later ones about every second.
  await page.waitForTimeout(1000);
  write("的时候，");
  await arriving(page).getByText("的时候，").waitFor();
  const { profile, application, platform } = driven as Driven;
  if (how === "closed") {
    await page.close({ runBeforeUnload: true });
    await page.getByRole("button", { name: "停止并退出" }).click();
    await application.ended;
  } else await page.waitForTimeout(300);
  await platform.stop();

  driven = await drive({ profile });
  await openReader(driven.page);
  await driven.page.getByText("火苗立起来的时候，").waitFor();
  expect(await draft(driven.page).inputValue()).toBe("举灯");
});

test("a word that is being composed survives whatever the page draws meanwhile", async () => {
  const page = await start([smallSave(story(12), { input: "先" })]);
  const keyboard = await page.context().newCDPSession(page);
  await draft(page).press("End");
  const compose = (text: string) =>
    keyboard.send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
  await compose("ni");
  await page.locator("[data-act=older]").evaluate((button: HTMLElement) => button.click());
  await compose("ni'hao");
  await page.locator("[data-act=side]").evaluate((button: HTMLElement) => button.click());
  expect(await draft(page).inputValue()).toBe("先ni'hao");
  await keyboard.send("Input.insertText", { text: "你好" });
  expect(await draft(page).inputValue()).toBe("先你好");
  await page.locator("[data-act=side]").evaluate((button: HTMLElement) => button.click());
  expect(await draft(page).inputValue()).toBe("先你好");
});

test("the line that is being read stays, whatever changes around it", async () => {
  const page = await start([smallSave(story(12))]);
  const record = page.locator(".ordinary-record");
  /** The first line on the page. */
  const line = () =>
    record.evaluate(area => {
      const { top } = area.getBoundingClientRect();
      const lines = [...area.querySelectorAll(".wr-prose > p")];
      return lines.find(one => one.getBoundingClientRect().top >= top)?.textContent?.slice(0, 4);
    });
  await record.evaluate(area => (area.scrollTop = 900));
  const reading = await line();

  await page.locator("[data-act=older]").evaluate((button: HTMLElement) => button.click());
  expect(await line()).toBe(reading);
  await page.getByRole("button", { name: "阅读偏好" }).click();
  await page.locator("dialog [name=size]").selectOption("24");
  await page.locator("dialog [type=submit]").click();
  await page.locator("dialog").waitFor({ state: "detached" });
  expect(await line()).toBe(reading);
  await page.click("[data-page=office]");
  await page.click("[data-page=worlds]");
  expect(await line()).toBe(reading);
  await page.getByRole("button", { name: "书架" }).first().click();
  await openReader(page);
  expect(await line()).toBe(reading);
});

test("a reader without a model is led to one and goes on writing", async () => {
  const page = await start([smallSave(story(1), { input: "举灯" })], false);
  await page.getByRole("button", { name: "连接模型" }).click();
  await page.getByRole("button", { name: "添加模型连接" }).click();
  for (const [name, value] of Object.entries({ name: "替身", baseUrl: service.url, model: "stand-in" }))
    await page.fill(`.s-form [name=${name}]`, value);
  await page.keyboard.press("Enter");
  await page.getByText("模型连接已保存").waitFor();
  await page.keyboard.press("Escape");
  service.reply("灯亮了。");
  await page.getByRole("button", { name: "由模型续写" }).click();
  await lastTurn(page).getByText("灯亮了。").waitFor();
});

test("quotes close up with the signs beside them, and are narrow in other languages", async () => {
  const page = await start([smallSave(["他说：“走。”又说：「好。」\nHe didn’t go."])]);
  /** In ems: how far a sign stands from the next letter but one. */
  const width = (text: string) =>
    lastTurn(page)
      .locator(".wr-prose")
      .evaluate((prose, text) => {
        const node = [...prose.childNodes]
          .map(line => line.firstChild as Text)
          .find(one => one.data.includes(text)) as Text;
        const range = document.createRange();
        range.setStart(node, node.data.indexOf(text));
        range.setEnd(node, node.data.indexOf(text) + text.length);
        const size = Number.parseFloat(getComputedStyle(prose).fontSize);
        return Math.round((range.getBoundingClientRect().width / size) * 10) / 10;
      }, text);
  for (const pair of ["：“", "。”", "：「", "。」"]) expect([pair, await width(pair)]).toEqual([pair, 1.5]);
  expect(await width("’")).toBeLessThan(0.4);
});
