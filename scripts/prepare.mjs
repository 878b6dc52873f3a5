// Brings a fresh checkout to the point where the application can start. Plain JavaScript without dependencies,
// since it runs before anything is installed.
import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { findBrowser } from "../desktop/platform/find-browser.js";

const WITHOUT_TOOLS = "without-tools";
export const root = fileURLToPath(new URL("..", import.meta.url));
/** What the application is built from. */
export const sources = [
  "contract",
  "story",
  "kit",
  "library",
  "service",
  "desktop",
  "src",
  "site",
  "assets",
  "scripts",
  "index.html",
  "vite.config.ts",
  "package.json",
  "package-lock.json",
];

const siteSources = ["online", "stand-in"];

/** @param {{ withTools?: boolean }} [options] The tools test and draw; a third of all files, and a start needs none. */
export async function prepare({ withTools = false } = {}) {
  checkNode();
  await installPackages(withTools);
  if (!(await buildWhenStale())) process.exit(1);
  installBrowser();
}

export function checkNode() {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 19))
    fail(`需要 Node.js 20.19 或更新版本，当前是 ${process.versions.node}。`);
}

/** @param {boolean} withTools @returns {Promise<void>} */
export async function installPackages(withTools) {
  const lock = join(root, "package-lock.json");
  const stamp = join(root, "node_modules", ".installed");
  const wanted = createHash("sha256").update(readFileSync(lock)).digest("hex");
  // Packages that somebody has installed by hand may come with the tools. What was broken off may be a mere folder.
  const unknown = existsSync(join(root, "node_modules", "vitest", "package.json")) ? "" : WITHOUT_TOOLS;
  const [present, extent] = existsSync(stamp) ? readFileSync(stamp, "utf8").split(" ") : ["", unknown];
  if (present === wanted && (!withTools || extent !== WITHOUT_TOOLS)) return;
  if (await hasWaited()) return installPackages(withTools);
  // Who has the tools keeps them.
  const isPart = !withTools && extent === WITHOUT_TOOLS;
  console.log("正在安装依赖…");
  const npm = process.env.npm_execpath;
  // "ci" begins by removing everything, which only a fresh checkout can afford, or one whose installation was broken off:
  // "install" takes half a package for a whole one. npm writes this list when all is there.
  const list = join(root, "node_modules", ".package-lock.json");
  const command = existsSync(list) ? ["install", "--no-save"] : ["ci"];
  const args = [...command, "--no-audit", "--no-fund", ...(isPart ? ["--omit=dev"] : [])];
  for (const mark of [stamp, list]) remove(mark); // an update may be broken off too
  const isDone = npm
    ? await run(process.execPath, [npm, ...args])
    : await run("npm", args, { shell: process.platform === "win32" });
  if (!isDone) fail("依赖未能安装，请检查网络和上面的说明。");
  writeFileSync(stamp, isPart ? `${wanted} ${WITHOUT_TOOLS}` : wanted);
}

/** False after a failure. */
export const buildWhenStale = () => build("dist", sources, "build.mjs");

/** Makes the browser edition: its pages, and the service behind them. */
export async function buildSiteWhenStale() {
  if (!(await build("dist-site", [...siteSources, ...sources], "build-site.mjs"))) process.exit(1);
}

/** @param {string} folder @param {string[]} sources @param {string} script @returns {Promise<boolean>} */
async function build(folder, sources, script) {
  const stamp = join(root, folder, ".built");
  // As it is now: what changes during the build is for the next one.
  const state = stateOf(sources);
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === state) return true;
  if (await hasWaited()) return build(folder, sources, script);
  remove(stamp); // what a build leaves that fails is neither the old nor the new
  // The bundler takes a path for an address, which ends there.
  if (/[#?]/.test(root)) fail(`文件夹的名字里有「#」或「?」时无法构建，请改名后再启动：${root}`);
  console.log("正在构建…");
  const isDone = await run(process.execPath, [join(root, "scripts", script)], {
    // Tests and benches set another one, and the pages would carry all that helps to develop them.
    env: { ...process.env, NODE_ENV: "production" },
  });
  if (isDone) writeFileSync(stamp, state);
  else console.error("构建失败，原因见上。");
  return isDone;
}

/** Holds the process that installs or builds here, and is renewed while it does. */
const busy = join(root, ".cache", "busy");
const RENEWED_MS = 500;
const LEFT_BEHIND_MS = 3000;

/**
 * Runs a program to its end, or until this process is told to end: after Ctrl+C npm would go on for minutes, and then
 * remove what the next start has installed.
 * @param {string} command @param {string[]} args @param {import("node:child_process").SpawnOptions} [options]
 */
async function run(command, args, options) {
  const renew = () => {
    try {
      mkdirSync(dirname(busy), { recursive: true });
      writeFileSync(busy, `${process.pid}`);
    } catch {
      // The program itself says what is wrong with the folder.
    }
  };
  renew();
  const renewal = setInterval(renew, RENEWED_MS);
  const child = spawn(command, args, { cwd: root, stdio: "inherit", ...options });
  const end = () => {
    child.kill("SIGKILL");
    rmSync(busy, { force: true });
    process.exit(1);
  };
  const signals = ["SIGINT", "SIGTERM", "SIGHUP"];
  for (const signal of signals) process.on(signal, end);
  const [status] = await once(child, "exit").catch(() => [1]);
  for (const signal of signals) process.off(signal, end);
  clearInterval(renewal);
  return status === 0;
}

/**
 * True after another start has installed or built, perhaps all that there was to do. Both at once would undo each other's
 * work.
 */
async function hasWaited() {
  const isOthers = () => {
    const age = Date.now() - (lstatSync(busy, { throwIfNoEntry: false })?.mtimeMs ?? 0);
    return Math.abs(age) < LEFT_BEHIND_MS && readFileSync(busy, "utf8") !== `${process.pid}`;
  };
  if (!isOthers()) return false;
  console.log("正在等待上一次启动结束…");
  while (isOthers()) await pause(RENEWED_MS);
  return true;
}

/** @param {string} path */
function remove(path) {
  try {
    rmSync(path, { force: true });
  } catch {
    // Somebody else has made it, such as root.
    fail(`不能写入文件夹 ${dirname(path)}，请检查它的权限。`);
  }
}

/**
 * Differs as soon as a file has changed, come or gone. Nothing is built from tests.
 * @param {string[]} sources
 */
export const stateOf = sources => createHash("sha256").update(sources.map(listing).join("")).digest("hex");

/** @param {string} path @returns {string} */
function listing(path) {
  // An editor's own files come and go meanwhile.
  const info = lstatSync(join(root, path), { throwIfNoEntry: false });
  if (info?.isDirectory())
    return readdirSync(join(root, path))
      .map(name => listing(join(path, name)))
      .join("");
  return !info || /\.test\.tsx?$/.test(path) ? "" : `${path} ${info.size} ${info.mtimeMs}\n`;
}

/** Only as root on Debian and Ubuntu; elsewhere the application says what to install. */
function installBrowser() {
  if (findBrowser() || process.platform !== "linux" || process.getuid?.() !== 0 || !existsSync("/usr/bin/apt-get"))
    return;
  console.log("正在安装 Chromium…");
  const ask = (/** @type {string} */ command, /** @type {string[]} */ ...args) =>
    spawnSync(command, args, {
      stdio: ["ignore", "ignore", "inherit"],
      env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
    });
  ask("apt-get", "update", "-qq");
  // After an installation that was broken off, nothing can be installed until this has been done.
  ask("dpkg", "--configure", "-a");
  // The browser's own few words, such as those of an empty field, come with the languages.
  ask("apt-get", "install", "-y", "-qq", "chromium", "chromium-l10n", "fonts-noto-cjk");
}

/** @param {string} sentence @returns {never} */
function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}
