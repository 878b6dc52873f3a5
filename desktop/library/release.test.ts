import { createHash } from "node:crypto";
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { smallLibrary } from "../../story/fixtures";
import { createRecovery } from "./backups";
import { createReleases, inspectUpdate, newer } from "./release";
import { openLibrary } from "./storage";

let folder = "";
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ltxy-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const INSTALLER = "bytes of the installer";

/** Writes a manifest, by default with its sound installer beside it, and gives its path. */
function publish(version: unknown, changes: object = {}, bytes: string | null = INSTALLER): string {
  const installer = `澜庭汐屿-安装版-${version}.exe`;
  if (bytes !== null) writeFileSync(join(folder, installer), bytes);
  const sha256 = createHash("sha256").update(INSTALLER).digest("hex");
  const manifest = { product: "studio.lanting.xiyu", platform: "win32-x64", version, installer, sha256, ...changes };
  const path = join(folder, `${version}.ltrelease`);
  writeFileSync(path, JSON.stringify(manifest));
  return path;
}

describe("a version is newer than 0.3.0", () => {
  for (const [version, isNewer] of [
    ["0.3.0", false],
    ["0.3.1", true],
    ["0.10.0", true],
    ["0.2.99", false],
    ["0.03.00", false],
    ["1.0.0", true],
  ] as const)
    test(`${version}: ${isNewer}`, () => expect(newer(version, "0.3.0")).toBe(isNewer));
});

describe("a manifest is refused", () => {
  const foreign = "这不是有效的澜庭汐屿 Windows 版本清单。";
  const cases: [name: string, publish: () => string, message: string][] = [
    ["with another product", () => publish("1.0.0", { product: "other" }), foreign],
    ["for another platform", () => publish("1.0.0", { platform: "linux-x64" }), foreign],
    ["with an installer in a folder", () => publish("1.0.0", { installer: "../澜庭汐屿-安装版-1.0.0.exe" }), foreign],
    ["with a checksum in capitals", () => publish("1.0.0", { sha256: "A".repeat(64) }), foreign],
    ["with a short version", () => publish("1.2"), "版本号格式不正确。"],
    ["with a long version", () => publish("1.2.3.4"), "版本号格式不正确。"],
    ["with a six-digit number", () => publish("1.2.123456"), "版本号格式不正确。"],
    ["with a version that is a number", () => publish(1), "版本号格式不正确。"],
    [
      "with another version's installer",
      () => publish("1.0.1", { installer: "澜庭汐屿-安装版-1.0.0.exe" }),
      "版本与文件名不一致。",
    ],
    ["with a changed installer", () => publish("1.0.0", {}, "other bytes"), "同目录安装包校验失败。"],
    ["without its installer", () => publish("1.0.0", {}, null), "无法读取同目录的 澜庭汐屿-安装版-1.0.0.exe。"],
    ["that is gone", () => join(folder, "1.0.0.ltrelease"), "文件无法读取，请检查它是否还在原处、能否打开。"],
    ["of 64 KiB and more", () => publish("1.0.0", { notes: "x".repeat(65_536) }), "版本说明过大。"],
  ];
  for (const [name, publishIt, message] of cases)
    test(name, () => expect(inspectUpdate(publishIt(), "0.3.0")).rejects.toThrow(message));
});

test("an installer is shown once, after a snapshot; only a completed check changes the offer", async () => {
  const library = openLibrary(folder);
  library.save(smallLibrary());
  let chosen: string | null = null;
  const shown: string[] = [];
  const releases = createReleases({
    library,
    desktop: { askForPath: async () => chosen, revealFile: async path => void shown.push(path) },
    recovery: createRecovery({ appRoot: folder, dataFolder: folder }),
    version: "0.3.0",
  });
  await expect(releases.reveal()).rejects.toThrow("请先选择新版发布清单。");
  chosen = publish("0.4.0", { notes: "注".repeat(5000) });
  expect(await releases.check()).toEqual({ version: "0.4.0", available: true, notes: "注".repeat(4000) });
  chosen = publish("0.5.0", {}, "other bytes");
  await expect(releases.check()).rejects.toThrow();
  chosen = null;
  expect(await releases.check()).toBeNull();
  await releases.reveal();
  expect(shown).toEqual([join(folder, "澜庭汐屿-安装版-0.4.0.exe")]);
  expect(readdirSync(join(folder, "recovery"))).toEqual([expect.stringMatching(/^升级前-/)]);
  await expect(releases.reveal()).rejects.toThrow("请先选择新版发布清单。");

  chosen = publish("0.4.0");
  await releases.check();
  chosen = publish("0.2.0", { notes: null }, null);
  expect(await releases.check()).toEqual({ version: "0.2.0", available: false, notes: "" });
  await expect(releases.reveal()).rejects.toThrow("请先选择新版发布清单。");
  library.close();
});
