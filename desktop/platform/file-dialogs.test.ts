import { describe, expect, test } from "vitest";
import { systemDesktop } from "./file-dialogs";
import { bareComputer } from "./fixtures";
import type { FileQuestion } from "./types";

const computer = bareComputer();
const { provide } = computer;

describe.skipIf(process.platform !== "linux")("on Linux", () => {
  const question: FileQuestion = { kind: "open", title: "选择世界书", extensions: ["ltworld"], typeName: "世界书" };

  test("a dialog gives the chosen path, and null when it is cancelled", async () => {
    // Some of the systems' programs wait for the end of their input.
    provide("zenity", 'read input; echo "/home/潮/$3"');
    expect(await systemDesktop().askForPath(question)).toBe("/home/潮/--file-filter=世界书 | *.ltworld *.LTWORLD");
    provide("zenity", "exit 1");
    expect(await systemDesktop().askForPath(question)).toBeNull();
    provide("zenity", 'echo "cannot open display: :7" >&2; exit 1');
    await expect(systemDesktop().askForPath(question)).rejects.toThrow("没有可用的显示器");
    provide("zenity", "exec /bin/sleep 600");
    await expect(systemDesktop().askForPath(question, AbortSignal.timeout(200))).rejects.toThrow("aborted");
  });

  test("several files are chosen at once, beginning in a folder", async () => {
    provide("zenity", 'printf "%s\\n" "$3" "/home/潮/一 二.txt"');
    expect(await systemDesktop().askForPaths({ folder: "/home/潮" })).toEqual([
      "--filename=/home/潮/",
      "/home/潮/一 二.txt",
    ]);
    provide("zenity", "exit 1");
    expect(await systemDesktop().askForPaths({})).toEqual([]);
  });

  test("without the usual dialogs the browser's own opens a file, and saving says what is missing", async () => {
    const desktop = systemDesktop(async extensions => `/picked.${extensions}`);
    expect(await desktop.askForPath(question)).toBe("/picked.ltworld");
    await expect(desktop.askForPath({ kind: "save" })).rejects.toThrow("请安装 zenity 或 kdialog");
    provide("kdialog", 'echo "$3"');
    expect(await desktop.askForPath({ kind: "save", name: "潮.txt" })).toBe("--getsavefilename");
  });

  test("a folder that doesn't open gives a sentence", async () => {
    expect(await systemDesktop().openFolder(computer.folder)).not.toBe("");
    provide("xdg-open", `[ "$1" = "${computer.folder}" ]`);
    expect(await systemDesktop().openFolder(computer.folder)).toBe("");
  });
});
