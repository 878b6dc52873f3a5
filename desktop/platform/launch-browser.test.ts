import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { launchBrowser } from "./launch-browser";

const dataFolder = mkdtempSync(join(tmpdir(), "ltxy-"));
afterAll(() => rmSync(dataFolder, { recursive: true }));

test.skipIf(process.platform === "win32")(
  "a browser that takes too long to open isn't called one that can't",
  async () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const browser = join(dataFolder, "slow");
    writeFileSync(browser, "#!/bin/sh\nexec sleep 100\n", { mode: 0o755 });
    const options = { browser, dataFolder, extensionFolder: "", appName: "", fontFolder: "" };
    const failure = launchBrowser(options, 1).catch(String);
    await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
    vi.advanceTimersByTime(60_000);
    expect(await failure).toContain("电脑可能正忙");
    vi.useRealTimers();
  },
);
