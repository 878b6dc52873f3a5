import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { findBrowser } from "../desktop/platform/browser.js";
import type { AppWindow, Platform } from "../desktop/platform/types";
import type { OpenWindow } from "../desktop/platform/window";
import { createPlatform } from "../desktop/platform/platform";

const HOME = "ltxy://app/index.html";
const html = { "Content-Type": "text/html; charset=utf-8" };
const dataFolder = mkdtempSync(join(tmpdir(), "platform-"));
let platform: Platform;
let main: AppWindow;

const run = (window: AppWindow, code: string, options = {}) =>
  (window as OpenWindow).page.evaluate(`(async () => { ${code} })()`, options);

beforeAll(async () => {
  const browser = findBrowser();
  if (!browser) throw new Error("No browser is installed.");
  platform = createPlatform({
    browser,
    dataFolder,
    appName: "澜庭汐屿",
    extensionFolder: join(import.meta.dirname, "../desktop/platform/extension"),
    headless: true,
    extraFlags: ["--use-fake-device-for-media-stream"],
  });
  platform.schemes.handle("ltxy://app", () => ({ headers: html, body: "<title>澜庭汐屿</title>" }));
  platform.handle("test:echo", (request, value) => [request.frame, value]);
  await platform.start();
  main = await platform.open({
    width: 1440,
    height: 900,
    bridge: { bridge: "desktop", requests: { echo: "test:echo" }, events: { onTick: "test:tick" } },
  });
  await main.load(HOME);
  await main.show();
});

afterAll(async () => {
  await platform.stop();
  rmSync(dataFolder, { recursive: true, force: true });
});

test("a page runs in a secure context and calls its channels", async () => {
  expect(await run(main, "return [isSecureContext, typeof crypto.subtle]")).toEqual([true, "object"]);
  expect(await run(main, 'return desktop.echo({ name: "世界" })')).toEqual([
    { url: HOME, isMain: true },
    { name: "世界" },
  ]);
});
