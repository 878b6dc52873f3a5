import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { PlatformOptions } from "./types";

type Introduced = Pick<PlatformOptions, "browser" | "extensionFolder" | "appName" | "icon">;

/**
 * Gives the windows a name and a picture where they have none of their own (Wayland): the desktop looks them up among its
 * entries by what the browser calls a window. The entry isn't shown in menus, but starts the application where somebody pins it.
 */
export function introduceWindows({ browser, extensionFolder, appName, icon }: Introduced, firstPage: string): void {
  if (!process.env.WAYLAND_DISPLAY) return;
  const maker = /edge[^/]*$/.test(browser) ? "msedge" : "chrome";
  // The first window is called by its address, all others by the extension that opens them.
  const first = `${maker}-_${new URL(firstPage).pathname.replaceAll("/", "_")}-Default`;
  const others = `${maker}-${extensionId(extensionFolder)}-Default`;
  const command = [process.execPath, process.argv[1] ?? ""].map(quoted).join(" ");
  const lines = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${appName}`,
    `Exec=${command}`,
    `Icon=${icon}`,
    `StartupWMClass=${first}`,
    "NoDisplay=true",
  ];
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"), "applications");
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, `${others}.desktop`), `${lines.join("\n")}\n`);
  } catch {
    // Then they are called as the browser calls them.
  }
}

/** Chromium's own rule for a folder. */
function extensionId(folder: string): string {
  const digits = createHash("sha256").update(folder).digest("hex").slice(0, 32);
  return digits.replace(/./g, digit => "abcdefghijklmnop"[Number.parseInt(digit, 16)] ?? "");
}

const quoted = (path: string): string => `"${path.replace(/["$`]/g, "\\\\$&").replaceAll("%", "%%")}"`;
