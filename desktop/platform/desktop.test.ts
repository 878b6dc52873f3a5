import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { findBrowser } from "./browser.js";
import { openCredentials } from "./credentials";
import { systemDesktop } from "./desktop";
import type { FileQuestion } from "./types";

const before = { ...process.env };
let folder = "";

/** A computer on which there is nothing but what a test provides. */
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "programs-"));
  Object.assign(process.env, { PATH: folder, DBUS_SESSION_BUS_ADDRESS: "unix:path=/nowhere" });
  delete process.env.LTXY_BROWSER;
});
afterEach(() => {
  process.env = { ...before };
  rmSync(folder, { recursive: true, force: true });
});

function provide(name: string, script = ""): string {
  const path = join(folder, name);
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
  return path;
}

describe.skipIf(process.platform !== "linux")("on Linux", () => {
  test("the browser is the one that is set, or an installed one that may read our files", () => {
    expect(findBrowser()).toBeNull();
    const snap = provide("google-chrome", "exec /snap/bin/chromium");
    expect(findBrowser()).toBe(snap);
    const chromium = provide("chromium");
    expect(findBrowser()).toBe(chromium);
    const chosen = provide("my-browser");
    for (const setting of [chosen, "my-browser"]) {
      process.env.LTXY_BROWSER = setting;
      expect(findBrowser()).toBe(chosen);
    }
  });

  const question: FileQuestion = { kind: "open", title: "选择世界书", extensions: ["ltworld"], typeName: "世界书" };

  test("a dialog gives the chosen path, and null when it is cancelled", async () => {
    provide("zenity", 'echo "/home/潮/$3"');
    expect(await systemDesktop().askForPath(question)).toBe("/home/潮/--file-filter=世界书 | *.ltworld *.LTWORLD");
    provide("zenity", "exit 1");
    expect(await systemDesktop().askForPath(question)).toBeNull();
    provide("zenity", 'echo "cannot open display: :7" >&2; exit 1');
    await expect(systemDesktop().askForPath(question)).rejects.toThrow("没有可用的显示器");
  });

  test("without the usual dialogs the browser's own opens a file, and saving says what is missing", async () => {
    const desktop = systemDesktop(async extensions => `/picked.${extensions}`);
    expect(await desktop.askForPath(question)).toBe("/picked.ltworld");
    await expect(desktop.askForPath({ kind: "save" })).rejects.toThrow("请安装 zenity 或 kdialog");
    provide("kdialog", 'echo "$3"');
    expect(await desktop.askForPath({ kind: "save", name: "潮.txt" })).toBe("--getsavefilename");
  });

  test("a folder that doesn't open gives a sentence", async () => {
    expect(await systemDesktop().openFolder(folder)).not.toBe("");
    provide("xdg-open", `[ "$1" = "${folder}" ]`);
    expect(await systemDesktop().openFolder(folder)).toBe("");
  });

  test("without a keyring nothing is encrypted", async () => {
    const credentials = openCredentials("test");
    expect(await credentials.isAvailable()).toBe(false);
    await expect(credentials.encrypt("key")).rejects.toThrow("密钥环");
  });
});
