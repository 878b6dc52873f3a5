import { setTimeout as pause } from "node:timers/promises";
import { runPowerShell, runTool } from "./system-tool";

const WINDOWS_SCRIPT = `Add-Type -Namespace Native -Name Windows -MemberDefinition '
public delegate bool Visit(IntPtr window, IntPtr unused);
[DllImport("user32.dll")] public static extern bool EnumWindows(Visit visit, IntPtr unused);
[DllImport("user32.dll", CharSet = CharSet.Unicode)]
public static extern int GetWindowText(IntPtr window, System.Text.StringBuilder text, int length);
[DllImport("user32.dll")]
public static extern bool SetWindowPos(IntPtr window, IntPtr after, int x, int y, int width, int height, uint flags);'
[void][Native.Windows]::EnumWindows({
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
  if (process.platform === "win32") {
    await runPowerShell(WINDOWS_SCRIPT, { WINDOW_TITLE: title });
  } else if (process.platform === "linux" && process.env.DISPLAY) {
    // The window manager may not know the window yet.
    for (let tries = 0; tries < 20; tries++) {
      const answer = await runTool("wmctrl", ["-r", title, "-b", "add,above"]);
      if (!answer || answer.code === 0) return;
      await pause(25);
    }
  }
}
