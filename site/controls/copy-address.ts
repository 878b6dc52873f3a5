import type { KeyboardEvent, MouseEvent } from "react";
import { copy } from "./copy";

/** For an area with messages: their links lead nowhere, and whoever presses one gets its address. */
export const copiesAddresses = (say: (outcome: { info?: string; alert?: string }) => void) => ({
  onClick: ({ target }: MouseEvent) => void copyAddress(target, say),
  onKeyDown: ({ target, key }: KeyboardEvent) => {
    if (key === "Enter") void copyAddress(target, say);
  },
});

async function copyAddress(target: EventTarget, say: Parameters<typeof copiesAddresses>[0]): Promise<void> {
  const link = target instanceof Element && target.closest<HTMLElement>("[data-address]");
  if (!link) return;
  try {
    await copy(link.dataset.address ?? "");
    say({ info: "已复制链接地址" });
  } catch (error) {
    say({ alert: (error as Error).message });
  }
}
