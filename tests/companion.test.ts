import { afterAll, expect, test } from "vitest";
import { type Driven, drive, until } from "./harness";

let driven: Driven;
afterAll(() => driven?.remove());

test("the panel shows who is here, says that nobody answers yet, and goes with the main window's page", async () => {
  driven = await drive();
  await driven.page.evaluate(() => desktop.openCompanion({ id: "wen", name: "闻舟" }));
  const panel = await driven.otherPage("闻舟");
  await until(async () => (await panel.innerText("body")).includes("这个版本的助手还不能回应。"));
  expect(await panel.evaluate(() => typeof desktop)).toBe("undefined");
  await panel.screenshot({ path: "tests/screenshots/companion.png" });
  await driven.page.reload();
  await until(() => panel.isClosed());
});
