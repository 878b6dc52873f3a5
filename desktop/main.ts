import { accessSync, constants, mkdirSync, readFileSync, statfsSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Application } from "./application";
import { findDataFolder, markPersonalLibrary, PRODUCT_NAME } from "./data-folder";
import { MAIN_WINDOW } from "./main-window";
import { openCredentials } from "./platform/credentials";
import { systemDesktop } from "./platform/file-dialogs";
import { findBrowser } from "./platform/find-browser.js";
import { takeInstanceLock } from "./platform/instance";
import { createPlatform } from "./platform/platform";
import type { Platform } from "./platform/types";

const appRoot = fileURLToPath(new URL("..", import.meta.url));
const { version, isPackaged = false } = JSON.parse(readFileSync(join(appRoot, "package.json"), "utf8"));
const args = process.argv.slice(2);

// Nobody waits for what fails here, and everybody's windows would go with it.
process.on("unhandledRejection", console.error);

run().then(
  () => process.exit(0),
  error => {
    console.error(`${PRODUCT_NAME}未能启动：${reasonOf(error)}`);
    process.exit(1);
  },
);

async function run(): Promise<void> {
  const dataFolder = findDataFolder(isPackaged);
  makeWritable(dataFolder);
  let application: Application | null = null;
  const early: [args: string[], folder: string][] = [];
  const lock = await takeInstanceLock(dataFolder, args, (secondArgs, folder) => {
    if (application?.isClosing()) return false;
    application?.focus().catch(console.error);
    if (application) application.incoming(secondArgs, folder);
    else early.push([secondArgs, folder]);
    return true;
  });
  // Some desktops let no program put itself in front, and what was built just now is for the next start.
  if (!lock) return console.log("已经在运行，请切换到它的窗口。如果刚更新过程序，请先关闭它，再重新启动。");

  const platform = openPlatform(dataFolder);
  const browserEnded = new Promise<void>(done => platform.onEnded(done));
  try {
    markPersonalLibrary(dataFolder, isPackaged);
    const parts = {
      appRoot,
      dataFolder,
      version,
      platform,
      desktop: systemDesktop(platform.pickFile, platform.windowName),
      credentials: openCredentials("studio.lanting.xiyu"),
    };
    // The application is read and opens its library while the browser starts.
    const open = async () => (await import("./application")).startApplication(parts);
    [, application] = await Promise.all([platform.start(MAIN_WINDOW), open()]);
  } catch (error) {
    const box = { message: `${PRODUCT_NAME}未能启动`, detail: reasonOf(error), buttons: ["关闭"], cancel: 0 };
    // Without a browser the terminal still tells why.
    await platform.ask(box).catch(() => {});
    throw error;
  }
  for (const [moreArgs, folder] of [[args, process.cwd()] as const, ...early]) application.incoming(moreArgs, folder);
  // The last one comes when the terminal is closed, also on Windows.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => void platform.stop());
  await Promise.race([application.ended, browserEnded]);
  await platform.stop();
  // The browser goes with its last window, while a backup may still be written.
  await application.ended;
}

/** Below this, hardly any file can be written. */
const FULL_DISK_BYTES = 1024 * 1024;

/** On a full disk the browser and others fail each in their own words. */
function reasonOf(error: unknown): string {
  try {
    const { bavail, bsize } = statfsSync(findDataFolder(isPackaged));
    if (bavail * bsize < FULL_DISK_BYTES) return "磁盘空间不足，请先腾出一些空间再启动。";
  } catch {
    // Without the folder the error itself says more.
  }
  return (error as Error).message;
}

function makeWritable(folder: string): void {
  try {
    // A private library: nobody else on this machine may look into it.
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
  } catch (cause) {
    throw new Error(`不能写入资料目录 ${folder}，请检查它的权限。`, { cause });
  }
}

function openPlatform(dataFolder: string): Platform {
  const browser = findBrowser();
  if (!browser) throw new Error("需要 Chrome、Edge 或 Chromium（128 或更新版本），请安装其中一个后再启动。");
  const isHeadless = process.platform === "linux" && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;
  if (isHeadless) console.log("没有找到显示器，窗口在后台运行。");
  if (process.getuid?.() === 0) console.log("以 root 身份启动时，浏览器的沙盒是关闭的。");
  return createPlatform({
    browser,
    dataFolder,
    headless: isHeadless,
    debugPort: !isPackaged && !!process.env.LTXY_TEST_PROFILE,
    extensionFolder: join(appRoot, "desktop", "extension"),
    appName: PRODUCT_NAME,
    icon: join(appRoot, "assets", "app.png"),
    fontFolder: join(appRoot, "assets", "fonts"),
  });
}
