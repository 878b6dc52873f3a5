import type { AppWindow, Platform } from "./platform/types";

/** Whether the user gives up what a page holds unsaved; true leaves it. */
export async function askToLeave(platform: Pick<Platform, "ask">, over?: AppWindow): Promise<boolean> {
  const answer = await platform.ask({
    message: "离开这个页面？",
    detail: "还没有保存的内容会丢失。",
    buttons: ["留在页面", "离开"],
    cancel: 0,
    over,
  });
  return answer === 1;
}

/** Before the application ends: one question for all windows that hold something unsaved. */
export async function askToLeaveAll(platform: Pick<Platform, "ask" | "windows">): Promise<boolean> {
  const windows = platform.windows();
  const unsaved = await Promise.all(windows.map(window => window.hasUnsavedWork()));
  const first = windows[unsaved.indexOf(true)];
  if (!first) return true;
  // What is asked about should be in view.
  await first.show();
  const answer = await platform.ask({
    message: "关闭所有窗口？",
    detail: "有页面还没有保存，关闭后这些内容会丢失。",
    buttons: ["留下", "全部关闭"],
    cancel: 0,
    over: first,
  });
  return answer === 1;
}
