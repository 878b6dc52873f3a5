// Brings a fresh checkout to the point where the application can start. Plain JavaScript without dependencies,
// since it runs before anything is installed.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, lstatSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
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
export function prepare({ withTools = false } = {}) {
  checkNode();
  installPackages(withTools);
  if (!buildWhenStale()) process.exit(1);
  installBrowser();
}

export function checkNode() {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 19))
    fail(`需要 Node.js 20.19 或更新版本，当前是 ${process.versions.node}。`);
}

/** @param {boolean} withTools */
export function installPackages(withTools) {
  const lock = join(root, "package-lock.json");
  const stamp = join(root, "node_modules", ".installed");
  const wanted = createHash("sha256").update(readFileSync(lock)).digest("hex");
  // Packages that somebody has installed by hand may come with the tools.
  const unknown = existsSync(join(root, "node_modules", "vitest")) ? "" : WITHOUT_TOOLS;
  const [present, extent] = existsSync(stamp) ? readFileSync(stamp, "utf8").split(" ") : ["", unknown];
  if (present === wanted && (!withTools || extent !== WITHOUT_TOOLS)) return;
  // Who has the tools keeps them.
  const isPart = !withTools && extent === WITHOUT_TOOLS;
  console.log("正在安装依赖…");
  const npm = process.env.npm_execpath;
  // "ci" begins by removing everything, which only a fresh checkout can afford, or one whose installation was broken off:
  // "install" takes half a package for a whole one. npm writes this list when all is there.
  const isWhole = existsSync(join(root, "node_modules", ".package-lock.json"));
  const command = isWhole ? ["install", "--no-save"] : ["ci"];
  const args = [...command, "--no-audit", "--no-fund", ...(isPart ? ["--omit=dev"] : [])];
  const done = npm
    ? spawnSync(process.execPath, [npm, ...args], { cwd: root, stdio: "inherit" })
    : spawnSync("npm", args, { cwd: root, stdio: "inherit", shell: process.platform === "win32" });
  if (done.status !== 0) fail("依赖未能安装，请检查网络和上面的说明。");
  writeFileSync(stamp, isPart ? `${wanted} ${WITHOUT_TOOLS}` : wanted);
}

/** False after a failure. */
export const buildWhenStale = () => build("dist", sources, "build.mjs");

/** Makes the browser edition: its pages, and the service behind them. */
export function buildSiteWhenStale() {
  if (!build("dist-site", [...siteSources, ...sources], "build-site.mjs")) process.exit(1);
}

/** @param {string} folder @param {string[]} sources @param {string} script */
function build(folder, sources, script) {
  const stamp = join(root, folder, ".built");
  // As it is now: what changes during the build is for the next one.
  const state = stateOf(sources);
  if (existsSync(stamp)) {
    if (readFileSync(stamp, "utf8") === state) return true;
    try {
      rmSync(stamp, { force: true }); // what a build leaves that fails is neither the old nor the new
    } catch {
      // Somebody else has built it, such as root.
      fail(`不能写入文件夹 ${join(root, folder)}，请检查它的权限。`);
    }
  }
  // The bundler takes a path for an address, which ends there.
  if (/[#?]/.test(root)) fail(`文件夹的名字里有「#」或「?」时无法构建，请改名后再启动：${root}`);
  console.log("正在构建…");
  const done = spawnSync(process.execPath, [join(root, "scripts", script)], {
    cwd: root,
    stdio: "inherit",
    // Tests and benches set another one, and the pages would carry all that helps to develop them.
    env: { ...process.env, NODE_ENV: "production" },
  });
  if (done.status === 0) writeFileSync(stamp, state);
  else console.error("构建失败，原因见上。");
  return done.status === 0;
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
  const run = (/** @type {string[]} */ ...args) =>
    spawnSync("apt-get", args, {
      stdio: ["ignore", "ignore", "inherit"],
      env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
    });
  run("update", "-qq");
  // The browser's own few words, such as those of an empty field, come with the languages.
  run("install", "-y", "-qq", "chromium", "chromium-l10n", "fonts-noto-cjk");
}

/** @param {string} sentence @returns {never} */
function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}
