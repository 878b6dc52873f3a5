import { type SpawnOptions, spawn } from "node:child_process";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { runTool, type ToolAnswer } from "./system-tool";
import type { Desktop, FileQuestion, Platform } from "./types";
import { EXPLORER, runPowerShell } from "./windows-tools";

const OPENING_TIME_MS = 3000;

type FilePicker = Platform["pickFile"];

/**
 * The system's own dialogs and file manager. Values reach a tool as arguments or environment, never inside a script's text.
 * A dialog counts as a window of the program that has this name for the desktop.
 */
export function systemDesktop(pickFile?: FilePicker, windowName?: string): Desktop {
  const { choose, problem, ...fileManager } =
    process.platform === "win32" ? windowsDesktop : process.platform === "darwin" ? macDesktop : linuxDesktop;

  async function ask(question: DialogQuestion, signal?: AbortSignal): Promise<string[]> {
    const paths = await choose({ ...question, windowName }, signal);
    if (paths) return paths;
    const isOpening = question.kind === "open" || question.kind === "several";
    if (!isOpening || !pickFile) throw new Error(problem);
    const path = await pickFile(question.extensions ?? []);
    return path === null ? [] : [path];
  }

  return {
    ...fileManager,
    askForPath: async (question, signal) => (await ask(question, signal))[0] ?? null,
    askForPaths: (question, signal) => ask({ ...question, kind: "several" }, signal),
  };
}

/** "several" opens more than one file. */
type DialogQuestion = Omit<FileQuestion, "kind"> & {
  kind: FileQuestion["kind"] | "several";
  windowName?: string;
};

interface System extends Pick<Desktop, "openFolder" | "revealFile"> {
  /** The chosen paths, none when the dialog was cancelled; null when the system can't show one. */
  choose(question: DialogQuestion, signal?: AbortSignal): Promise<string[] | null>;
  /** Says what to do where there is no dialog. */
  problem: string;
}

/** Windows doesn't show the first window of a program that was started hidden, so the dialog must be the second. */
const WINDOWS_DIALOG = `[Console]::OutputEncoding = New-Object Text.UTF8Encoding
Add-Type -AssemblyName System.Windows.Forms
[void][Native.Windows]::SetProcessDPIAware()
$box = switch ($env:ASK_KIND) {
  'folder' { New-Object Windows.Forms.FolderBrowserDialog }
  'save' { New-Object Windows.Forms.SaveFileDialog -Property @{ DefaultExt = $env:ASK_EXTENSION } }
  default { New-Object Windows.Forms.OpenFileDialog -Property @{ Multiselect = $env:ASK_KIND -eq 'several' } }
}
if ($env:ASK_KIND -eq 'folder') { $box.Description = $env:ASK_TITLE; $box.SelectedPath = $env:ASK_FOLDER }
else {
  $box.Title = $env:ASK_TITLE; $box.FileName = $env:ASK_NAME; $box.Filter = $env:ASK_FILTER
  $box.InitialDirectory = $env:ASK_FOLDER
}
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.StartPosition = 'CenterScreen'
$owner.Show()
[Native.Windows]::TakeInput()
$owner.Activate()
if ($box.ShowDialog($owner) -eq 'OK') { if ($env:ASK_KIND -eq 'folder') { $box.SelectedPath } else { $box.FileNames } }`;

const windowsDesktop: System = {
  async choose(question, signal) {
    const { kind, title = "", name = "", folder = "" } = question;
    const env = {
      ASK_KIND: kind,
      ASK_TITLE: title,
      ASK_NAME: name,
      ASK_FILTER: `${typeName(question)}|${patterns(question).join(";") || "*.*"}`,
      ASK_FOLDER: folder,
      // So it completes the name before it asks whether to replace a file, not afterwards.
      ASK_EXTENSION: question.extensions?.[0] ?? "",
    };
    return pathsOf(await runPowerShell(WINDOWS_DIALOG, env, signal));
  },
  problem: "系统的文件对话框无法打开，请检查安全软件是否拦截了 PowerShell。",
  openFolder: path => open(EXPLORER, [`"${path}"`], { windowsVerbatimArguments: true }),
  revealFile: path => showFolderOf(path, open(EXPLORER, [`/select,"${path}"`], { windowsVerbatimArguments: true })),
};

const MAC_DIALOG = `function run([kind, withPrompt, defaultName, folder, ...ofType]) {
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.activate();
  try {
    const place = folder ? { defaultLocation: Path(folder) } : {};
    if (kind === "save") return String(app.chooseFileName({ withPrompt, defaultName, ...place }));
    if (kind === "folder") return String(app.chooseFolder({ withPrompt, ...place }));
    const types = ofType.length ? { ofType } : {};
    if (kind !== "several") return String(app.chooseFile({ withPrompt, ...types, ...place }));
    return app.chooseFile({ withPrompt, ...types, ...place, multipleSelectionsAllowed: true }).map(String).join("\\n");
  } catch { return ""; }
}`;

const macDesktop: System = {
  async choose({ kind, title = "", name = "", folder = "", extensions = [] }, signal) {
    const args = ["-l", "JavaScript", "-e", MAC_DIALOG, kind, title, name, folder, ...extensions];
    return pathsOf(await runTool("osascript", args, { signal }));
  },
  problem: "系统的文件对话框无法打开。",
  openFolder: path => open("open", [path]),
  revealFile: path => showFolderOf(path, open("open", ["-R", path])),
};

/** What a desktop environment usually brings; whichever is there first is asked. */
const LINUX_DIALOGS = [
  { command: "zenity", argumentsFor: zenityArguments },
  { command: "kdialog", argumentsFor: kdialogArguments },
];

/** Other systems' dialogs have titles of their own; zenity would show its name. */
const LINUX_TITLES = { open: "打开", several: "打开", save: "另存为", folder: "选择文件夹" };

const linuxDesktop: System = {
  async choose(question, signal) {
    for (const { command, argumentsFor } of LINUX_DIALOGS) {
      const answer = await runTool(command, argumentsFor(question), { signal, argv0: question.windowName });
      // zenity ends with the code of a cancelled dialog when it has no display.
      if (/cannot open display/i.test(answer?.problem ?? "")) throw new Error("没有可用的显示器，文件对话框无法打开。");
      if (answer) return answer.code === 0 ? linesOf(answer.output) : [];
    }
    return null;
  },
  problem: "系统没有文件对话框，请安装 zenity 或 kdialog 后重试。",
  openFolder: path => open("xdg-open", [path]),
  async revealFile(path) {
    const items = `array:string:${pathToFileURL(path).href.replaceAll(",", "%2C")}`;
    const shown = await runTool("dbus-send", [...SHOW_ITEMS, items, "string:"]);
    if (shown?.code !== 0) await showFolderOf(path, open("xdg-open", [dirname(path)]));
  },
};

const SHOW_ITEMS = [
  "--session",
  "--print-reply",
  "--dest=org.freedesktop.FileManager1",
  "/org/freedesktop/FileManager1",
  "org.freedesktop.FileManager1.ShowItems",
];

function zenityArguments(question: DialogQuestion): string[] {
  const { kind, title = LINUX_TITLES[kind], name = "", folder } = question;
  const args = ["--file-selection", `--title=${title}`];
  if (kind === "save") args.push("--save", "--confirm-overwrite", `--filename=${join(folder ?? homedir(), name)}`);
  // Only with a separator at its end does the dialog open the folder itself.
  else if (folder) args.push(`--filename=${join(folder, "/")}`);
  if (kind === "folder") return [...args, "--directory"];
  if (kind === "several") args.push("--multiple", "--separator=\n");
  const types = patterns(question);
  return types.length ? [...args, `--file-filter=${typeName(question)} | ${types.join(" ")}`] : args;
}

function kdialogArguments(question: DialogQuestion): string[] {
  const { kind, title = LINUX_TITLES[kind], name = "", folder = homedir() } = question;
  const action = { save: "--getsavefilename", folder: "--getexistingdirectory", open: "", several: "" }[kind];
  const args = ["--title", title, action || "--getopenfilename", join(folder, kind === "save" ? name : "")];
  if (kind === "several") args.unshift("--multiple", "--separate-output");
  const types = patterns(question);
  return types.length && kind !== "folder" ? [...args, `${typeName(question)} (${types.join(" ")})`] : args;
}

/** Some systems tell capitals apart. */
const patterns = ({ extensions = [] }: DialogQuestion) =>
  extensions.flatMap(extension => [`*.${extension}`, `*.${extension.toUpperCase()}`]);
const typeName = (question: DialogQuestion) => question.typeName ?? "文件";

/** What a dialog has printed that fails only when it can't be shown. */
const pathsOf = (answer: ToolAnswer | null) => (answer?.code === 0 ? linesOf(answer.output) : null);

const linesOf = (output: string) => output.split(/\r?\n/).filter(Boolean);

/** Gives the failure text, empty on success. A program that stays open has succeeded. */
function open(command: string, args: string[], options: SpawnOptions = {}): Promise<string> {
  return new Promise(resolve => {
    const program = spawn(command, args, { ...options, stdio: "ignore", detached: true });
    program.on("error", () => resolve("没有找到系统的文件管理器。"));
    // The file manager of Windows ends with 1 even when all went well.
    program.on("exit", code =>
      resolve(code === 0 || process.platform === "win32" ? "" : "系统的文件管理器没有打开这个文件夹。"),
    );
    setTimeout(() => resolve(""), OPENING_TIME_MS).unref();
    program.unref();
  });
}

async function showFolderOf(path: string, opening: Promise<string>): Promise<void> {
  const problem = await opening;
  if (problem) throw new Error(`${problem}文件在 ${path}。`);
}
