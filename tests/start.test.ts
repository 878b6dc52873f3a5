import { afterAll, expect, test } from "vitest";
import type { OpenWindow } from "../desktop/platform/window";
import { type Driven, drive, newProfile, until } from "./harness";

const profile = newProfile();
let last: Driven | undefined;
afterAll(() => last?.remove());

test("closed and started again, everything is as it was", async () => {
  const first = await drive({ profile });
  expect(await first.page.locator(".rail-link").allInnerTexts()).toEqual(["汐屿轮回", "vozi", "澜庭办公", "创作"]);
  await first.page.click("[data-page=office]");
  await first.screenshot("start-office");
  await first.close();

  last = await drive({ profile });
  await until(() => last?.page.locator("[data-page=office][aria-current=page]").isVisible() ?? false);
});

test("a crashed page starts again with the library as saved", async () => {
  const driven = last as Driven;
  const [window] = driven.platform.windows() as OpenWindow[];
  const crash = () => void window?.page.send("Page.crash").catch(() => {});
  const ask = (question: string) => window?.page.evaluate(question).catch(() => {});
  crash();
  await until(async () => (await ask("document.querySelector('[aria-current=page]')?.dataset.page")) === "office");
  expect(await ask("desktop.dataSpace().then(({ library }) => library > 0)")).toBe(true);
  crash();
  await (await driven.otherPage("页面再次意外停止")).getByRole("button", { name: "退出" }).click();
  await driven.application.ended;
});
