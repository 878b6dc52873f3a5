import type { ChannelRegistry } from "./channels";

/** The office's files and tests are not built yet. */
export function registerOffice({ ipc }: { ipc: ChannelRegistry }): void {
  ipc.handle("office:action", () => {
    throw new Error("未识别的办公操作");
  });
  ipc.handle("office:js-tests", () => {
    throw new Error("未知测试操作");
  });
}
