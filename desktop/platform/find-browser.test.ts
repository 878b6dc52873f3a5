import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { describe, expect, test } from "vitest";
import { findBrowser } from "./find-browser.js";
import { bareComputer } from "./fixtures";

const { provide } = bareComputer();

describe.skipIf(process.platform !== "linux")("on Linux", () => {
  test("the browser is the one that is set, or an installed one that may read our files", () => {
    expect(findBrowser()).toBeNull();
    const snap = provide("google-chrome", "exec /snap/bin/chromium");
    expect(findBrowser()).toBe(snap);
    const chromium = provide("chromium");
    expect(findBrowser()).toBe(chromium);
    const chosen = provide("my-browser");
    for (const setting of [chosen, `"${chosen}"`, "my-browser"]) {
      process.env.LTXY_BROWSER = setting;
      expect(findBrowser()).toBe(chosen);
    }
    const application = join(dirname(chosen), "My Browser.app");
    mkdirSync(join(application, "Contents", "MacOS"), { recursive: true });
    const program = provide("My Browser.app/Contents/MacOS/My Browser");
    process.env.LTXY_BROWSER = application;
    expect(findBrowser()).toBe(program);
  });
});
