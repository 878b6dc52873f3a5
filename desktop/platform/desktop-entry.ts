import { mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { PlatformOptions } from "./types";

/** Follows from the "key" in the extension's manifest; without one it would follow from the folder. */
const EXTENSION_ID = "elaodlcgfplajmcbmjfkmadnmjdgdamp";

/** What a Wayland desktop calls every window but the first, and what its entry is therefore named after. */
export const windowName = ({ browser }: PlatformOptions): string => `${makerOf(browser)}-${EXTENSION_ID}-Default`;

const makerOf = (browser: string) => (/edge[^/]*$/.test(browser) ? "msedge" : "chrome");

/**
 * Gives the windows a name and a picture where they have none of their own (Wayland): the desktop looks them up among its
 * entries by what the browser calls a window. There is one entry, which tells of the latest start and isn't shown in menus.
 */
export function introduceWindows(options: PlatformOptions, firstPage: string): void {
  const { browser, appName, icon = "", headless } = options;
  if (!process.env.WAYLAND_DISPLAY || headless) return;
  // The first window is called by its address, all others by the extension that opens them.
  const first = `${makerOf(browser)}-_${new URL(firstPage).pathname.replaceAll("/", "_")}-Default`;
  const lines = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${appName}`,
    `Exec=${asValue(process.argv.slice(0, 2).map(quoted).join(" "))}`,
    `Icon=${asValue(icon)}`,
    `StartupWMClass=${first}`,
    "NoDisplay=true",
  ];
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"), "applications");
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, `${windowName(options)}.desktop`), `${lines.join("\n")}\n`);
  } catch {
    // Then they are called as the browser calls them.
  }
}

const quoted = (path: string): string => `"${path.replace(/["$`\\]/g, "\\$&").replaceAll("%", "%%")}"`;

const asValue = (text: string): string => text.replaceAll("\\", "\\\\").replaceAll("\n", "\\n");
