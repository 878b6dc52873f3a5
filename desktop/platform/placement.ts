import { setTimeout as pause } from "node:timers/promises";
import type { Session } from "./devtools";
import type { Bounds } from "./protocol";

/** Where a window stands on the screen, and in which state. */
export interface Placement {
  read(): Promise<Bounds>;
  set(bounds: Bounds): Promise<void>;
  /** Keeps trying until the bounds hold: those set while a window is still being restored are lost. */
  settle(bounds: Bounds): Promise<void>;
}

export function createPlacement(browser: Session, windowId: number): Placement {
  const read = async () => (await browser.send("Browser.getWindowBounds", { windowId })).bounds;
  const set = async (bounds: Bounds) => {
    await browser.send("Browser.setWindowBounds", { windowId, bounds });
  };
  return {
    read,
    set,
    async settle(bounds) {
      for (let tries = 0; tries < 20; tries++) {
        await set(bounds);
        const { width, height } = await read();
        if (width === bounds.width && height === bounds.height) return;
        await pause(25);
      }
    },
  };
}

/** In the middle of the page's screen, and no larger than that. */
export async function middleOfScreen(page: Session, size: { width: number; height: number }): Promise<Bounds> {
  const area = "[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]";
  const [left = 0, top = 0, fullWidth = 0, fullHeight = 0] = (await page.evaluate(area)) as number[];
  const width = Math.min(size.width, fullWidth);
  const height = Math.min(size.height, fullHeight);
  return {
    left: Math.round(left + (fullWidth - width) / 2),
    top: Math.round(top + (fullHeight - height) / 2),
    width,
    height,
  };
}
