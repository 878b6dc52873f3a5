import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { Bond } from "../contract/library";
import { type ModelService, startModelService } from "../stand-in/model-service";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import { type Driven, drive, profileWith, until } from "./harness";

let service: ModelService;
let app: Driven;

/** Somebody of whom three things are remembered. */
const wen: Bond = {
  id: "wen",
  saveId: "save",
  bookId: "book-0",
  version: "1",
  title: "雾港",
  saveName: "第一次",
  identity: "",
  character: { id: "wen", name: "闻舟", description: "摆渡人。" },
  origin: { turnId: "turn-0", title: "码头", encounter: "" },
  memories: ["带灯", "还伞", "修船"].map((text, at) => ({ id: `memory-${at}`, text })),
  messages: [],
  updatedAt: "",
};

beforeAll(async () => {
  service = await startModelService();
  const library = smallLibrary({
    books: Array.from({ length: 30 }, (_, at) => smallBook({ id: `book-${at}`, title: `雾港 ${at}` })),
    saves: [smallSave([{ text: "雾起。", encounters: ["lin"] }], { book: smallBook({ id: "book-0" }) })],
    bonds: [wen],
    settings: { connections: [service.connection] },
  });
  app = await drive({ profile: profileWith(library) });
  await app.page.emulateMedia({ reducedMotion: "reduce" });
});
afterEach(async () => {
  service.reply();
  while (await app.page.locator("dialog[open]").count()) await app.page.keyboard.press("Escape");
});
afterAll(async () => {
  await app?.remove();
  await service?.close();
});

const button = (name: string) => app.page.getByRole("button", { name, exact: true });

/** The name of what holds the focus, as long as it can be seen. */
const focused = () =>
  app.page.evaluate(() => {
    const { activeElement } = document;
    const { top = 0, bottom = 0 } = activeElement?.getBoundingClientRect() ?? {};
    return bottom > 0 && top < innerHeight && (activeElement?.ariaLabel ?? activeElement?.textContent?.trim());
  });

const steps: [what: string, pressed: string, next: string][] = [
  ["another tab", "我的存档", "我的存档"],
  ["back to the first tab", "作品书架", "作品书架"],
  ["the last page of a list", "下一页", "上一页"],
  ["its first page", "首页", "下一页"],
  ["a world", "雾港 20", "雾港 20"],
  ["back to the shelf", "返回书架", "雾港 20"],
  ["the settings", "设置", "模型连接"],
  ["a button that rests while its task runs", "测试", "测试成功"],
];

test("after each step the keyboard goes on from a place in sight", async () => {
  for (const [what, pressed, next] of steps) {
    await button(pressed).first().press("Enter");
    await expect.poll(focused, { message: what }).toBe(next);
  }
});

test("after a row of a list is deleted, the same button of the next one has the focus", async () => {
  await app.page.locator("[data-page=bonds]").press("Enter");
  await button("共同记忆").press("Enter");
  for (const [deleted, next] of [
    ["还伞", "修船"],
    ["修船", "带灯"],
  ]) {
    await app.page.locator(".bd-letter", { hasText: deleted }).getByRole("button", { name: "删除" }).press("Enter");
    await button("删除记忆").press("Enter");
    await expect.poll(focused).toBe("删除");
    expect(await app.page.locator(".bd-letter:focus-within").innerText()).toContain(next);
  }
  await app.page.locator("[data-page=worlds]").press("Enter");
});

test("a dialog that has to stay does so, however often Escape is pressed", async () => {
  const { page } = app;
  await button("设置").click();
  const dialog = page.locator("dialog[open]");
  const stay = (stays: boolean) =>
    dialog.evaluate((open: HTMLDialogElement, stays) => {
      open.oncancel = event => {
        if (stays) event.preventDefault();
      };
    }, stays);
  await stay(true);
  for (let times = 0; times < 3; times++) await page.keyboard.press("Escape");
  expect(await dialog.count()).toBe(1);
  await stay(false);
  await page.keyboard.press("Escape");
  expect(await dialog.count()).toBe(0);
});

test("words in a dialog that was closed by mistake are there again, until they are taken", async () => {
  const { page } = app;
  await button("继续").first().press("Enter");
  await page.getByRole("group", { name: "汐屿轮回" }).waitFor();
  // Later, the draft would take the focus from what is pressed next.
  const focusedAtOnce = await page.getByText("自由行动与手写续章").evaluate((fold: HTMLElement) => {
    fold.click();
    return document.activeElement?.ariaLabel;
  });
  expect(focusedAtOnce).toBe("自由行动");
  const write = () => button("手写结果").press("Enter");
  const result = page.getByLabel("行动结果");
  await write();
  await page.getByLabel("你的行动").fill("举灯");
  await result.fill("灯照见了一只空船。");
  await page.keyboard.press("Escape");
  await write();
  expect(await result.inputValue()).toBe("灯照见了一只空船。");
  await button("写入存档").press("Enter");
  await page.locator(".wr-turn").getByText("灯照见了一只空船。").waitFor();
});

test("a reply is read out wherever the focus is, moves nothing else, and stops with Escape", async () => {
  const { page } = app;
  await page.evaluate(() => {
    document.ariaNotify = words => {
      document.body.dataset.heard = `${document.body.dataset.heard ?? ""}${words}\n`;
    };
  });
  const heard = () => page.evaluate(() => document.body.dataset.heard?.trim().split("\n"));
  const act = async (action: string) => {
    const fold = page.locator(".wr-free:not([open]) > summary");
    if (await fold.count()) await fold.press("Enter");
    await page.getByLabel("自由行动", { exact: true }).fill(action);
    await page.keyboard.press("Control+Enter");
  };
  service.reply("船靠岸了。");
  await act("上岸");
  await until(async () => (await heard())?.length === 2);
  expect(await heard()).toEqual(["正在续写", "船靠岸了。"]);

  service.reply({ fault: "hang" });
  await act("数船");
  await page.locator(".wr-stream p").first().waitFor();
  const moving = () => document.getAnimations().filter(one => Number(one.effect?.getComputedTiming().duration) > 1);
  expect(await page.evaluate(moving)).toEqual([]);
  await page.keyboard.press("Escape");
  await button("由模型续写").waitFor();
  expect(await page.getByLabel("自由行动", { exact: true }).inputValue()).toBe("数船");
});

test("so are the page that has come and a companion's answer", async () => {
  const { page } = app;
  await page.evaluate(() => {
    document.body.dataset.heard = "";
    document.ariaNotify = words => {
      document.body.dataset.heard += `${words}\n`;
    };
  });
  await page.locator("[data-page=bonds]").press("Enter");
  await button("聊天记录").press("Enter");
  const draft = page.getByLabel("聊天消息");
  service.reply("五点四十。");
  await draft.fill("低潮几点？");
  await page.keyboard.press("Control+Enter");
  await expect.poll(() => page.evaluate(() => document.body.dataset.heard)).toBe("vozi\n正在回复\n五点四十。\n");

  service.reply({ fault: "hang" });
  await draft.fill("带灯吗？");
  await page.keyboard.press("Control+Enter");
  await button("停止生成").waitFor();
  await page.keyboard.press("Escape");
  await button("发送").waitFor();
  expect(await draft.inputValue()).toBe("带灯吗？");
});

test("after somebody of a story has been taken along, the keyboard goes on with them", async () => {
  const { page } = app;
  await page.locator("[data-page=worlds]").press("Enter");
  await button("相遇角色").press("Enter");
  await button("邀请聊天").press("Enter");
  await button("建立羁绊").press("Enter");
  await until(() => page.locator("[data-module=bonds] :focus").isVisible());
});
