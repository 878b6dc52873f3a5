import type { ChannelRegistry } from "./channels";

/** Conversational play and the studio have no windows yet. */
export function registerReplica({ ipc }: { ipc: ChannelRegistry }): void {
  ipc.handle("replica:reply", () => {});
  ipc.handle("replica:open", () => {
    throw new Error("这个版本还不能打开作品页面。");
  });
}
