import type { MainRequest } from "../contract/channels";
import type { AppWindow, ChannelHandler, Platform } from "./platform/types";

export const HOME = "ltxy://app/index.html";

/** Request channels that only the main window's own page can call. */
export interface ChannelRegistry {
  handle(channel: MainRequest, handler: ChannelHandler): void;
}

export function checkedChannels(
  platform: Pick<Platform, "handle">,
  mainWindow: () => AppWindow | null,
): ChannelRegistry {
  return {
    handle(channel, handler) {
      platform.handle(channel, (request, ...args) => {
        const { window, frame } = request;
        if (window !== mainWindow() || !frame.isMain || frame.url !== HOME) throw new Error("页面未就绪。");
        return handler(request, ...args);
      });
    },
  };
}
