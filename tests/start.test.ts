import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { Book } from "../contract/library";
import type { OpenWindow } from "../desktop/platform/window";
import { smallLibrary } from "../story/fixtures";
import { seedBooks } from "../story/seed";
import { advance, availableChoices, invite, startSave } from "../story/world-engine";
import { answerBox, type Driven, drive, newProfile, profileWith, removeProfile, startHeadless, until } from "./harness";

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

test.runIf(process.platform === "linux")("a library opens that was copied while it was open elsewhere", async () => {
  const copy = newProfile();
  const web = join(copy, "web");
  mkdirSync(web);
  writeFileSync(join(web, "folder-number"), "1");
  symlinkSync("laptop-1", join(web, "SingletonLock"));
  await (await drive({ profile: copy })).remove();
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
  await answerBox(await driven.otherPage("页面再次意外停止"), "退出");
  await driven.application.ended;
});

test.each(["worlds", "office"])("what is pressed at once, with %s in front, opens whole and once", async lastPage => {
  const save = startSave(seedBooks[0] as Book, "一", "旅人", "post");
  const choice = availableChoices(save).find(({ to }) => to === "boat");
  if (choice) advance(save, choice);
  const library = smallLibrary({ books: seedBooks, saves: [save], settings: { lastPage } });
  invite(library.bonds, save, "wen");
  const profile = profileWith(library);
  const { platform, application } = await startHeadless(profile);
  const [main] = platform.windows() as [OpenWindow];
  // Then the page is too busy to read the rest of the application before the studio asks for something.
  const pressed = main.page.evaluate(`new Promise(done => {
    const press = () => {
      const links = document.querySelectorAll("[data-page=create], [data-page=bonds]");
      if (links.length < 2) return void setTimeout(press);
      for (const link of links) link.click();
      const end = performance.now() + 1000;
      while (performance.now() < end);
      done(0);
    };
    press();
  })`);
  await until(() => platform.windows().length > 1);
  const studio = platform.windows()[1] as OpenWindow;
  let loads = 0;
  studio.on("navigated", () => loads++);
  await pressed;
  const textOf = ({ page }: OpenWindow) => page.evaluate("document.body?.innerText ?? ''") as Promise<string>;
  await until(async () => (await textOf(studio)).includes("可编辑作品"));
  await main.page.evaluate("document.querySelector('[data-act=tab][data-id=profile]').click()");
  await expect.poll(() => textOf(main)).toContain("聘为长期助手");
  expect(loads).toBeLessThan(2);
  await platform.stop();
  await application.ended;
  await removeProfile(profile);
});
