import { setTimeout as pause } from "node:timers/promises";
import type { Session } from "./devtools";
import type { Bounds } from "./protocol";

/** Where a window stands on the screen, and in which state. */
export interface Placement {
  read(): Promise<Bounds>;
  /** The last size that isn't the whole screen's; where a window was before it filled the screen, the browser doesn't say. */
  normalSize(): Promise<{ width: number; height: number }>;
  set(bounds: Bounds): Promise<void>;
  /** Keeps trying until the bounds hold: those set while a window is still being restored are lost. */
  settle(bounds: Bounds): Promise<void>;
}

export function createPlacement(browser: Session, windowId: number): Placement {
  let normal = { width: 0, height: 0 };
  const read = async () => {
    const { bounds } = await browser.send("Browser.getWindowBounds", { windowId });
    const { windowState, width = 0, height = 0 } = bounds;
    if (windowState === "normal") normal = { width, height };
    return bounds;
  };
  const set = async (bounds: Bounds) => {
    await browser.send("Browser.setWindowBounds", { windowId, bounds });
  };
  return {
    read,
    set,
    async normalSize() {
      await read();
      return normal;
    },
    async settle(bounds) {
      for (let tries = 0; tries < 20; tries++) {
        await set(bounds);
        const now = await read();
        if (isNear(now, bounds)) return;
        await pause(25);
      }
    },
  };
}

/** In pixels: the desktop may count from the window's frame, and a scaled screen rounds its size. */
const TOLERANCE = { left: 64, top: 64, width: 4, height: 4 };

const isNear = (one: Bounds, other: Bounds): boolean =>
  (["left", "top", "width", "height"] as const).every(
    side => Math.abs((one[side] ?? 0) - (other[side] ?? one[side] ?? 0)) <= TOLERANCE[side],
  );

/** Where the desktop draws a title bar, it comes above the bounds. */
const TITLE_PX = 40;

/** In the middle of the page's screen, and no larger than that. */
export async function middleOfScreen(page: Session, size: { width: number; height: number }): Promise<Bounds> {
  const screen = await screenOf(page);
  const width = Math.min(size.width, screen.width);
  const height = Math.min(size.height, screen.height - TITLE_PX);
  return {
    left: Math.round(screen.left + (screen.width - width) / 2),
    top: Math.round(screen.top + (screen.height - height + TITLE_PX) / 2),
    width,
    height,
  };
}

/** Whether all of a window would be on the page's screen. */
export async function isInSight(page: Session, { left = 0, top = 0, width = 0, height = 0 }: Bounds): Promise<boolean> {
  const screen = await screenOf(page);
  return (
    left >= screen.left &&
    top >= screen.top &&
    left + width <= screen.left + screen.width &&
    top + height <= screen.top + screen.height
  );
}

async function screenOf(page: Session) {
  const area = "[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]";
  const [left = 0, top = 0, width = 0, height = 0] = (await page.evaluate(area)) as number[];
  return { left, top, width, height };
}
