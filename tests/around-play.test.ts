import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { smallLibrary } from "../src/story/fixtures";
import { seedBooks } from "../src/story/seed";
import { advance, availableChoices, startSave } from "../src/story/world-engine";
import { answerBox, type Driven, drive, profileWith, until } from "./harness";
import { type ModelService, startModelService } from "./model-service";
import { siteBook } from "./site-book";

let service: ModelService;
let driven: Driven;
let page: Page;

beforeAll(async () => {
  service = await startModelService();
  const book = seedBooks.find(({ id }) => id === "mist-harbor") ?? seedBooks[0];
  if (!book) throw new Error("There is no seed book.");
  const saves = ["第一夜", "第二夜"].map(name => startSave(book, name, "代班邮差", book.opening));
  for (const save of saves)
    for (const label of ["去北堤，扶住小艇", "去水文站确认低潮"]) {
      const choice = availableChoices(save).find(one => one.label === label);
      if (choice) advance(save, choice);
    }
  const long = startSave(book, "长夜", "代班邮差", book.opening);
  const [first] = long.turns;
  for (let night = 1; first && night < 90; night++) {
    const text = `第${night}夜的灯\n[灯塔](/__return)\n${"雾很浓，灯还亮着。\n".repeat(4 + ((night * 7) % 30))}`;
    long.turns.push({ ...first, id: `night-${night}`, action: "等", text, kind: "model" });
  }
  saves.push(startSave(book, "第三夜", "代班邮差", book.opening), long);
  const library = smallLibrary({
    books: [...seedBooks, siteBook()],
    saves,
    settings: {
      connections: [service.connection],
      mediaModels: { image: { connectionId: service.connection.id, model: "painter" } },
    },
  });
  driven = await drive({ profile: profileWith(library) });
  page = await open(saves[0]?.id);
});
afterAll(async () => {
  await driven?.remove();
  await service?.close();
});

async function open(saveId = ""): Promise<Page> {
  await driven.page.evaluate(saveId => desktop.openReplica({ kind: "play", bookId: "mist-harbor", saveId }), saveId);
  const page = await driven.guestPage("/play/");
  await page.locator(".msg.bot").first().waitFor();
  return page;
}

const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
const picture = (name: string) => page.screenshot({ path: join("tests", "screenshots", `${name}.png`) });

test("a line is found in another conversation, and the search leads there", async () => {
  await page.keyboard.press("Control+Shift+F");
  await page.keyboard.type("水文站");
  await page.keyboard.press("Enter");
  const hits = page.locator(".l-found button", { hasText: "第二夜" }).filter({ hasText: "玩家输入" });
  await hits.first().waitFor();
  await picture("play-search");
  await hits.first().click();
  const found = page.locator("[data-session-match]");
  await found.waitFor();
  expect(await found.innerText()).toContain("去水文站确认低潮");
  expect(await page.locator("dialog").count()).toBe(0);
  expect(await page.locator(".wr-session[aria-pressed=true]").innerText()).toBe("第二夜");
});

test("in a long story it leads to the very line, whose links lead nowhere, and another story can be deleted", async () => {
  await page.keyboard.press("Control+Shift+F");
  await page.keyboard.type("第7夜的灯");
  await page.keyboard.press("Enter");
  await page.locator(".l-found button").first().click();
  const found = page.locator("[data-session-match]");
  await found.waitFor();
  await page.waitForTimeout(300); // whatever comes near gets its height
  const story = await page.locator(".chat-body").boundingBox();
  const line = await found.getByText("第7夜的灯").boundingBox();
  expect((line?.y ?? 0) - (story?.y ?? 0)).toBeLessThan(200);
  expect(line?.y).toBeGreaterThan(story?.y ?? 0);
  await found.getByText("灯塔", { exact: true }).click();
  await page.getByText("已复制链接地址").waitFor();
  await press("↓ 回到底部");
  await expect
    .poll(() => page.locator(".chat-body").evaluate(it => it.scrollHeight - it.clientHeight - it.scrollTop))
    .toBe(0);

  const others = page.locator(".wr-session", { hasText: "第三夜" });
  await others.hover();
  await press("删除第三夜");
  await press("删除会话");
  await others.waitFor({ state: "detached" });
  expect(await page.locator(".wr-session[aria-pressed=true]").innerText()).toBe("长夜");
  await page.locator(".wr-session", { hasText: "第二夜" }).click();
});

test("a scene is painted, placed into its reply, and hung behind the story", async () => {
  const reply = page.locator(".msg.bot").last();
  await reply.getByRole("button", { name: "图片" }).click();
  let paint = () => {};
  const painted = new Promise<undefined>(done => (paint = () => done(undefined)));
  service.reply(() => painted);
  await press("生成场景图");
  // It would be paid for and lost.
  await page.close({ runBeforeUnload: true });
  await answerBox(await driven.otherPage("未保存的内容"), "留下");
  paint();
  await press("插入这条回复");
  await page.getByText("已插入这条回复，可随小说导出。").waitFor();
  await press("设为阅读背景");
  await page.getByText("已设为这份存档的阅读背景。").waitFor();
  await picture("play-picture");
  await press("关闭");
  const shown = reply.locator(".l-scenes img");
  await until(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth > 0));
  await picture("play-scene");
});

test("the summary can be corrected, and says so when the story has moved on meanwhile", async () => {
  await press("记忆强化");
  const summary = page.getByLabel("本轮回的自动总结");
  await summary.fill("1. 信还没有拆。");
  await press("保存确认");
  await page.getByText("已保存到本次轮回").waitFor();
  await page.evaluate(async () => {
    const id = Object.entries(localStorage).find(([key]) => key.startsWith("bm_play_conv_"))?.[1];
    const body = JSON.stringify({ conversation_id: id, summary: "别处写的。" });
    await fetch("/api/conversations/memory", { method: "POST", body });
  });
  await summary.fill("2. 信拆了。");
  await press("保存确认");
  await page.getByText("本轮回的记忆已经更新，请重新读取后再保存。").waitFor();
  expect(await summary.inputValue()).toBe("2. 信拆了。");
  await press("人物关系网");
  await page.locator(".l-chart, .l-focus, .l-network > p").first().waitFor();
  await picture("play-map");
  await press("关闭");
  await press("不保存并关闭");
  expect(await page.locator("dialog").count()).toBe(0);
});

test("a conversation leaves as a text and comes back as another conversation", async () => {
  const file = join(driven.profile, "第二夜.txt");
  await press("⚙ 设置");
  await press("导出记录");
  // The driver of the test takes what is downloaded.
  const [download] = await Promise.all([page.waitForEvent("download"), press("导出 TXT 文件")]);
  expect(download.suggestedFilename()).toBe("第二夜.txt");
  await download.saveAs(file);
  expect(readFileSync(file, "utf8")).toMatch(/^\ufeff\[USER\]:/);
  await press("导入聊天记录");
  const picker = page.locator("input[type=file]");
  writeFileSync(join(driven.profile, "旧.txt"), Buffer.from("près", "latin1"));
  await picker.setInputFiles(join(driven.profile, "旧.txt"));
  await page.getByText("无法读取为 UTF-8 文本").waitFor();
  await picker.setInputFiles(file);
  await page.getByText(/已识别 \d+ 轮对话/).waitFor();
  await picture("play-import");
  const keeps = page.getByLabel("保留不完整回合并导入");
  if (await keeps.count()) await keeps.check();
  await page.getByLabel("新会话名称").fill("抄本");
  await press("导入为新会话");
  await page.getByText("已打开新会话").waitFor();
  expect(await page.locator(".wr-session[aria-pressed=true]").innerText()).toBe("抄本");
});

test("the conversation opens as a novel", async () => {
  await press("整理成小说");
  await page.locator(".novel-editor textarea").first().waitFor();
  await picture("play-novel");
  await page.keyboard.press("Escape");
  await until(async () => (await page.locator(".novel-editor").count()) === 0);
});

test("an author's form hands over what was entered, also without a script of its own", async () => {
  await driven.page.evaluate(id => desktop.openReplica({ kind: "play", bookId: id }), siteBook().id);
  const page = await driven.guestPage(`/play/${siteBook().id}`);
  const form = page.frameLocator("iframe[title=对话前设置]");
  await form.locator("[name=name]").fill("林舟");
  await form.getByRole("button", { name: "登记" }).click();
  await until(async () => (await page.inputValue("#l-draft")) === "name：林舟");
});
