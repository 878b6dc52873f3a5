import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openLibrary } from "../desktop/library/storage";
import { picture } from "../stand-in/model-answers";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import { invite } from "../story/world-engine";
import { type Driven, drive, profileWith, until } from "./harness";

const address = (name: string) => `data:image/png;base64,${picture(name).toString("base64")}`;

let driven: Driven;
let page: Page;

beforeAll(async () => {
  const assets = [{ id: "quay", name: "码头.png", type: "image/png", data: address("码头") }];
  const book = smallBook({ cover: address("封面"), assets, sceneArt: "quay" });
  if (book.characters[0]) book.characters[0].avatar = address("闻舟");
  const image = { id: "lamp", kind: "image", type: "image/png", url: address("灯"), name: "灯" } as const;
  const lit = { text: "灯", replyMedia: [{ ...image, illustration: true }] };
  const save = smallSave([{ text: "雾", encounters: ["wen"] }, lit], { book });
  const long = smallSave(["雾", ...Array(12).fill(lit)], { book, id: "long", replicaIntro: true });
  const bond = { ...invite([], save, "wen"), avatar: address("画像") };
  driven = await drive({
    profile: profileWith(smallLibrary({ books: [book], saves: [save, long], bonds: [bond] })),
  });
  page = driven.page;
});
afterAll(() => driven?.remove());

/** Waits until a picture is on the screen. */
const shown = (where: Page, selector: string) =>
  until(() =>
    where.evaluate(
      selector =>
        [...document.querySelectorAll<HTMLImageElement>(selector)].some(one => one.complete && one.naturalWidth > 0),
      selector,
    ),
  );
const press = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).first().click();

test("pages load the library's pictures one by one", async () => {
  await shown(page, ".wr-art img[src^='/assets/stored/']");
  await page.locator("[data-page=bonds]").click();
  await shown(page, ".wr-avatar img[src^='/assets/stored/']");
});

test("a story opens at its latest turn, although its pictures come later", async () => {
  await page.evaluate(input => desktop.openReplica(input), {
    kind: "play",
    bookId: "harbour",
    saveId: "long",
  } as const);
  const story = await driven.guestPage("/play/harbour");
  await shown(story, ".msg.latest .l-scenes img");
  const topOf = async (selector: string) => (await story.locator(selector).last().boundingBox())?.y ?? 0;
  const below = async () => (await topOf(".msg.user")) - (await topOf(".chat-body"));
  await expect.poll(below).toBeLessThan(100);
  // Nor is it led back there by those that come while somebody reads on without a wheel or a key.
  await story.locator(".chat-body").evaluate(list => {
    list.scrollTop = 0;
  });
  await shown(story, ".msg:nth-of-type(3) .l-scenes img");
  expect(await below()).toBeGreaterThan(1000);
  await story.evaluate(() => location.assign("/__return"));
});

test("a world leaves with its pictures in it, and is known when it comes back", async () => {
  const file = join(driven.profile, "雾港.ltworld");
  await page.keyboard.press("Control+k");
  await page.getByText("本地世界书工具").click();
  await press("编辑作品");
  await page.locator(".la-tabs").getByRole("button", { name: "发布", exact: true }).click();
  driven.answers.push(file, file);
  await press("导出 .ltworld");
  await press("选择保存位置");
  await page.getByText("已导出世界书。").waitFor();
  const { world } = JSON.parse(readFileSync(file, "utf8"));
  expect([world.cover, world.assets[0].data, world.characters[0].avatar]).toEqual(
    ["封面", "码头", "闻舟"].map(address),
  );
  await press(/我的草稿/);
  await press("导入世界书");
  await page.getByText("书架已收录相同版本").waitFor();
});

test("a new picture stays as it is on the screen once it is stored, and is there after a restart", async () => {
  await page.keyboard.press("Control+k");
  await page.getByText("本地世界书工具").click();
  await press(/渡口的旧车票/);
  const file = { name: "新.png", mimeType: "image/png", buffer: picture("新封面") };
  await page.locator("[data-file='book.cover']").setInputFiles(file);
  await shown(page, ".st-cover img");
  const source = () => page.locator(".st-cover img").getAttribute("src");
  const before = await source();
  await page.getByText("草稿已保存").waitFor();
  await page.getByRole("textbox", { name: "作品简介", exact: true }).fill("一张没有日期的票。");
  await page.getByText("草稿已保存").waitFor();
  expect(await source()).toBe(before);
  await driven.close();
  const store = openLibrary(driven.profile);
  const covers = store.get()?.drafts.map(draft => draft.book.cover);
  store.close();
  expect(covers).toContain(address("新封面"));
});
