import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Settings } from "../contract/library";
import { openLibrary } from "../desktop/storage";
import { smallBook } from "../src/story/fixtures";
import { type Driven, drive, newProfile, until } from "./harness";

let driven: Driven;

beforeAll(async () => {
  const profile = newProfile();
  const library = openLibrary(profile);
  library.save({
    books: [smallBook()],
    saves: [],
    bonds: [],
    drafts: [],
    office: {},
    settings: {
      connections: [{ id: "own", name: "", baseUrl: "http://127.0.0.1:9", model: "m" }],
    } as unknown as Settings,
  });
  library.close();
  driven = await drive({ profile });
});
afterAll(() => driven?.remove());

const open = (input: object) => driven.page.evaluate(input => desktop.openReplica(input as never), input);
const ask = (page: Page, path: string, init?: RequestInit) =>
  page.evaluate(async ([path, init]) => (await fetch(`/api${path}`, init)).json(), [path, init] as const);

test("a world opens in a window of its own, which asks the main window", async () => {
  await open({ kind: "play", bookId: smallBook().id });

  const page = await driven.guestPage("/play/");
  expect(await page.evaluate(() => document.title)).toBe("澜庭汐屿");
  expect(await ask(page, "/user/byok")).toEqual({
    code: 0,
    data: { items: [{ id: "own", type: "text", name: "m", model: "m" }], configured: true },
  });
  await page.screenshot({ path: "tests/screenshots/guest.png" });
  const count = driven.platform.windows().length;
  await open({ kind: "play", bookId: smallBook().id });
  expect(driven.platform.windows().length).toBe(count);
  await page.evaluate(() => location.assign("/__return"));
  await until(() => page.isClosed());
});
