import { afterAll, expect, test } from "vitest";
import { drive, newProfile, until } from "./harness";

const profile = newProfile();
let last: Awaited<ReturnType<typeof drive>> | undefined;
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
