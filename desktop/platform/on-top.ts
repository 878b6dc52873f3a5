import { setTimeout as pause } from "node:timers/promises";
import { runTool } from "./system-tool";
import { runPowerShell } from "./windows-tools";

const KEEP_ON_TOP = `[void][Native.Windows]::EnumWindows({
  param($window, $unused)
  $title = New-Object Text.StringBuilder 512
  [void][Native.Windows]::GetWindowText($window, $title, 512)
  if ($title.ToString().Contains($env:WINDOW_TITLE)) {
    [void][Native.Windows]::SetWindowPos($window, [IntPtr]-1, 0, 0, 0, 0, 0x13)
  }
  $true
}, [IntPtr]::Zero)`;

/**
 * Keeps a window above the others. The browser can't, so the window manager is asked by a part of the window's title;
 * where that isn't possible (macOS, Wayland), it stays an ordinary window.
 */
export async function keepOnTop(title: string): Promise<void> {
  if (process.platform === "win32") await runPowerShell(KEEP_ON_TOP, { WINDOW_TITLE: title });
  else if (process.platform === "linux" && process.env.DISPLAY) {
    // The window manager may not know the window yet.
    for (let tries = 0; tries < 20; tries++) {
      const answer = await runTool("wmctrl", ["-r", title, "-b", "add,above"]);
      if (!answer || answer.code === 0) return;
      await pause(25);
    }
  }
}

const BRING_TO_FRONT = `[Native.Windows]::TakeInput()
[void][Native.Windows]::SetForegroundWindow((Get-Process -Id $env:PROGRAM).MainWindowHandle)`;

/** Brings a program's first window to the front where the browser may not do it by itself. */
export async function bringToFront(pid: number): Promise<void> {
  if (process.platform === "win32") await runPowerShell(BRING_TO_FRONT, { PROGRAM: String(pid) });
}
