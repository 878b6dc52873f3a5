import { join } from "node:path";
import { runTool, type ToolAnswer } from "./system-tool";

/** Windows' own programs lie here. Not every search path leads there, and another program of their name may come first. */
const FOLDER = process.env.SYSTEMROOT ?? "C:\\Windows";
export const EXPLORER = join(FOLDER, "explorer.exe");
const POWERSHELL = join(FOLDER, "System32", "WindowsPowerShell", "v1.0");

/**
 * What scripts call as `[Native.Windows]`. Only the program of the last input may choose the window in front; for others
 * it flashes in the task bar. `TakeInput` makes the script that program, by a mouse that moves by nothing.
 */
const FUNCTIONS = `Add-Type -Namespace Native -Name Windows -MemberDefinition '
public delegate bool Visit(IntPtr window, IntPtr unused);
[DllImport("user32.dll")] public static extern bool EnumWindows(Visit visit, IntPtr unused);
[DllImport("user32.dll", CharSet = CharSet.Unicode)]
public static extern int GetWindowText(IntPtr window, System.Text.StringBuilder text, int length);
[DllImport("user32.dll")]
public static extern bool SetWindowPos(IntPtr window, IntPtr after, int x, int y, int width, int height, uint flags);
[DllImport("user32.dll")] public static extern bool SetForegroundWindow(IntPtr window);
[DllImport("user32.dll")] public static extern bool SetProcessDPIAware();
[DllImport("user32.dll")] static extern void mouse_event(int flags, int x, int y, int data, IntPtr extra);
public static void TakeInput() { mouse_event(1, 0, 0, 0, IntPtr.Zero); }'`;

/**
 * Values reach the script by its environment. Where the application was started from a newer PowerShell, that has put its
 * own modules there, and this one can't load them.
 */
export function runPowerShell(
  script: string,
  env: Record<string, string>,
  signal?: AbortSignal,
): Promise<ToolAnswer | null> {
  const encoded = Buffer.from(`${FUNCTIONS}\n${script}`, "utf16le").toString("base64");
  const args = ["-NoProfile", "-STA", "-EncodedCommand", encoded];
  const modules = { PSModulePath: join(POWERSHELL, "Modules") };
  return runTool(join(POWERSHELL, "powershell.exe"), args, { env: { ...env, ...modules }, signal });
}
