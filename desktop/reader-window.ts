import type { AppWindow, Platform } from "./platform/types";

/** Lets a window's page control its own full screen while its address passes the test. */
export type BindReaderWindow = (window: AppWindow, allowedURL: (url: string) => boolean) => void;

/** One channel serves every window; each is asked for its own rule. F11 and Escape belong to the window itself. */
export function createReaderWindows(platform: Pick<Platform, "handle">): BindReaderWindow {
  const rules = new WeakMap<AppWindow, (url: string) => boolean>();

  platform.handle("reader:fullscreen", async ({ window, frame }, enabled) => {
    if (!frame.isMain || !rules.get(window)?.(frame.url)) throw new Error("当前页面不能控制阅读窗口。");
    const active = await window.isFullscreen();
    if (typeof enabled !== "boolean" || enabled === active) return active;
    await window.setFullscreen(enabled);
    return window.isFullscreen();
  });

  return (window, allowedURL) => {
    rules.set(window, allowedURL);
    window.on("fullscreen", active => window.tell("reader:fullscreen-changed", active));
  };
}
