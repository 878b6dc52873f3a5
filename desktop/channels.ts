import type { MainRequest } from "../contract/channels";
import type { AppWindow, ChannelHandler, Platform } from "./platform/types";

export const homeUrl = "ltxy://app/index.html";

/** Request channels that only the main window's own page can call. */
export interface ChannelRegistry {
  handle(channel: MainRequest, handler: ChannelHandler): void;
}

interface CheckedChannels extends ChannelRegistry {
  /** For how long the page has neither asked for anything nor waited for an answer. */
  quietMs(): number;
}

export function checkedIpc(platform: Pick<Platform, "handle">, mainWindow: () => AppWindow | null): CheckedChannels {
  let underway = 0;
  let lastEnd = performance.now();
  return {
    handle(channel, handler) {
      platform.handle(channel, async (request, ...args) => {
        const { window, frame } = request;
        if (window !== mainWindow() || !frame.isMain || frame.url !== homeUrl) throw new Error("页面未就绪。");
        underway++;
        try {
          return await handler(request, ...args);
        } finally {
          underway--;
          lastEnd = performance.now();
        }
      });
    },
    quietMs: () => (underway > 0 ? 0 : performance.now() - lastEnd),
  };
}
