import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { isKept, openWeb, type WebPage } from "./web-page";

let web: WebPage;
beforeAll(async () => void (web = await openWeb()));
afterAll(() => web.close());

const text = (page: Page) => page.getByLabel("章节正文");

test("two tabs write in one novel, and neither loses a word to the other", async () => {
  const { page, visit } = web;
  await visit("/play/mist-harbor", "reader@example.com");
  const { page: second } = await web.another();
  await second.goto(page.url());
  const open = async (tab: Page) => {
    await tab.getByRole("button", { name: "整理成小说" }).click();
    await text(tab).waitFor();
  };
  for (const tab of [page, second]) await open(tab);
  const told = await text(page).inputValue();
  await text(page).fill(`${told}\n甲写的一句。`);
  await isKept(page, "甲写的一句。");
  await text(second).fill(`${told}\n乙写的一句。`);
  await second.getByRole("button", { name: "保存书稿" }).click();
  await second.getByText("书稿已保存。").waitFor();
  await text(second).fill(`${told}\n乙又写了一句。`);
  await isKept(second, "乙又写了一句。");

  await second.reload();
  await open(second);
  expect(await text(second).inputValue()).toContain("乙又写了一句。");
  await page.reload();
  await open(page);
  await page.getByText("甲写的一句。").waitFor();
  expect(await text(page).inputValue()).toContain("乙写的一句。");

  // A save that leaves the chapter as it was moves nothing aside.
  await page.getByRole("button", { name: "保存书稿" }).click();
  await page.getByText("书稿已保存。").waitFor();
  await second.reload();
  await open(second);
  expect(await text(second).inputValue()).toContain("乙又写了一句。");

  // Who is told to open it anew can do so without giving their words up.
  await text(page).fill(`${told}\n甲又写了一句。`);
  await page.getByRole("button", { name: "保存书稿" }).click();
  await page.getByText("书稿已保存。").waitFor();
  await second.getByRole("button", { name: "保存书稿" }).click();
  await second.getByText("请复制本次修改并重新打开").waitFor();
  await second.keyboard.press("Escape");
  await open(second);
  await second.getByText("乙又写了一句。").waitFor();
  expect(await text(second).inputValue()).toContain("甲又写了一句。");
});
