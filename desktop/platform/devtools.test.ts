import { spawn } from "node:child_process";
import { describe, expect, test, vi } from "vitest";
import { openBlankWindow } from "./blank-window";
import { startDevtools } from "./devtools";
import { bareComputer } from "./fixtures";

vi.mock("node:child_process", { spy: true });
const { provide } = bareComputer();

describe.skipIf(process.platform === "win32")("a browser that ends", () => {
  test("lets nobody wait for a window that hasn't opened", async () => {
    const noWindows = `printf '{"id":1,"result":{"targetInfos":[]}}\\0' >&4`;
    const devtools = startDevtools(provide("browser", noWindows), []);
    await expect(devtools.findTarget(() => true)).rejects.toThrow("窗口没有打开。");
  });

  test("isn't started anew for one more window", async () => {
    const command = provide("browser");
    const devtools = startDevtools(command, []);
    await new Promise<void>(done => devtools.onEnded(done));
    vi.mocked(spawn).mockClear();
    const nothing = async () => null;
    const browser = { devtools, command, flags: [], firstWindow: "", extension: nothing, extensionInTime: nothing };
    const opening = openBlankWindow(browser, { blankPage: () => "" }, { home: "", width: 480, height: 240 });
    await expect(opening).rejects.toThrow("浏览器已经结束。");
    expect(spawn).not.toHaveBeenCalled();
  });
});
