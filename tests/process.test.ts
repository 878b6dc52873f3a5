import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { chromium } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { portableWorld } from "../story/author-model";
import { packWorld } from "../story/package-world";
import { seedBooks } from "../story/seed";
import { debuggingAddress, newProfile, removeProfile } from "./harness";

const main = fileURLToPath(new URL("../dist/desktop/main.js", import.meta.url));
const noFolder = join(import.meta.filename, "x");
const profile = newProfile();
const running: ChildProcess[] = [];
afterEach(() => {
  for (const child of running.splice(0)) child.kill();
});

interface Ended {
  code: number | null;
  output: string;
}

/** Starts the application as a user's terminal does. */
function start(
  args: string[] = [],
  env: Record<string, string> = {},
  folder = "/",
): { child: ChildProcess; ended: Promise<Ended> } {
  const child = spawn(process.execPath, [main, ...args], {
    cwd: folder,
    env: { ...process.env, LTXY_TEST_PROFILE: profile, ...env },
  });
  running.push(child);
  let output = "";
  for (const stream of [child.stdout, child.stderr]) stream?.on("data", text => (output += text));
  return { child, ended: new Promise(done => child.once("close", code => done({ code, output }))) };
}

const failures: [what: string, env: Record<string, string>, sentence: string][] = [
  ["a data folder that can't be written", { LTXY_TEST_PROFILE: noFolder }, `不能写入资料目录 ${noFolder}`],
  ["no browser", { LTXY_BROWSER: "/nowhere" }, "需要 Chrome、Edge 或 Chromium"],
  ["a browser that ends at once", { LTXY_BROWSER: process.execPath }, "浏览器未能启动"],
];
test.each(failures)("%s gets one sentence", async (_what, env, sentence) => {
  const { code, output } = await start([], env).ended;
  expect(code).toBe(1);
  expect(output).toContain(sentence);
  expect(output).not.toMatch(/\n\s+at /);
});

test("every thread of the built host has its file", () => {
  const host = new URL("application.js", pathToFileURL(main));
  const threads = [...readFileSync(host, "utf8").matchAll(/new URL\("([^"]+\.js)", import\.meta\.url\)/g)];
  const files = threads.map(([, path = ""]) => new URL(path, host));
  expect(files.length).toBeGreaterThan(1);
  expect(files.filter(file => !existsSync(file))).toEqual([]);
});

test("a second start hands its world books to the running window, which goes with its terminal", async () => {
  const first = start();
  const browser = await chromium.connectOverCDP(await debuggingAddress(profile));
  const page = browser.contexts()[0]?.pages()[0] ?? (await browser.contexts()[0]?.waitForEvent("page"));
  page?.on("dialog", () => {});
  await page?.locator(".rail-link").first().waitFor();

  const folder = join(profile, "books");
  mkdirSync(folder);
  const [book] = seedBooks;
  const portable = await portableWorld({ ...(book as NonNullable<typeof book>), id: "another", cover: "" });
  writeFileSync(join(folder, "另一座港.LTWORLD"), await packWorld(portable));
  const second = await start(["另一座港.LTWORLD", "没有.ltworld"], {}, folder).ended;
  expect(second.code).toBe(0);
  await page?.getByText("导入世界书").first().waitFor();
  const box = () =>
    browser
      .contexts()[0]
      ?.pages()
      .find(one => one !== page)
      ?.innerText("body");
  await expect.poll(box).toContain(join(folder, "没有.ltworld"));
  await browser.close();
  first.child.kill("SIGHUP");
  const { code } = await first.ended;
  // There a signal from another process is always the end.
  if (process.platform !== "win32") expect(code).toBe(0);
  await removeProfile(profile);
});
