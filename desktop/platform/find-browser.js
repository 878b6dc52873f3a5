// Start scripts import this module before anything is installed: it stays plain JavaScript without dependencies.

import { execFileSync } from "node:child_process";
import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, delimiter, join } from "node:path";

const WINDOWS_BROWSERS = [
  { command: "msedge.exe", folder: ["Microsoft", "Edge", "Application"] },
  { command: "chrome.exe", folder: ["Google", "Chrome", "Application"] },
  { command: "chrome.exe", folder: ["Chromium", "Application"] },
];
const MAC_BROWSERS = ["Google Chrome", "Microsoft Edge", "Chromium"];
const LINUX_BROWSERS = [
  "google-chrome-stable",
  "google-chrome",
  "microsoft-edge-stable",
  "microsoft-edge",
  "chromium",
  "chromium-browser",
];

/**
 * The path of an installed Chromium-family browser. The setting LTXY_BROWSER comes first: a path, or a name on the path.
 * @returns {string | null}
 */
export function findBrowser() {
  // On Windows the quotes around a path with blanks become part of the setting.
  const chosen = process.env.LTXY_BROWSER?.replaceAll('"', "");
  if (chosen) return [chosen, programIn(chosen)].find(isProgram) ?? findOnPath([chosen]);
  if (process.platform === "win32") return findOnWindows();
  if (process.platform === "darwin") return findOnMac();
  return findOnPath(LINUX_BROWSERS);
}

function findOnWindows() {
  const { PROGRAMFILES, LOCALAPPDATA } = process.env;
  const roots = [process.env["PROGRAMFILES(X86)"], PROGRAMFILES, LOCALAPPDATA].filter(root => root !== undefined);
  for (const { command, folder } of WINDOWS_BROWSERS) {
    const places = roots.map(root => join(root, ...folder, command));
    const found = places.find(isProgram) ?? findInRegistry(command);
    if (found) return found;
  }
  return null;
}

/** @param {string} command */
function findInRegistry(command) {
  for (const hive of ["HKCU", "HKLM"]) {
    const key = `${hive}\\Software\\Microsoft\\Windows\\CurrentVersion\\App Paths\\${command}`;
    try {
      const answer = execFileSync("reg", ["query", key, "/ve"], {
        encoding: "utf8",
        stdio: ["ignore", "pipe", "ignore"],
      });
      const path = answer.match(/REG_SZ\s+"?([^"\r\n]+)/)?.[1]?.trim();
      if (path && isProgram(path)) return path;
    } catch {
      // This browser isn't registered.
    }
  }
  return null;
}

function findOnMac() {
  const folders = ["/Applications", join(homedir(), "Applications")];
  const places = MAC_BROWSERS.flatMap(name => folders.map(folder => programIn(join(folder, `${name}.app`))));
  return places.find(isProgram) ?? null;
}

/**
 * What people see as a program on a Mac is a folder.
 * @param {string} folder
 */
const programIn = folder => join(folder, "Contents", "MacOS", basename(folder, ".app"));

/** @param {string[]} names */
function findOnPath(names) {
  const folders = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
  const places = names.flatMap(name => folders.map(folder => join(folder, name))).filter(isProgram);
  // A browser packed as a snap may not read the application's folders.
  return places.find(place => !isSnap(place)) ?? places[0] ?? null;
}

/** @param {string} path */
function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/**
 * The program itself, or a script that starts it.
 * @param {string} path
 */
function isSnap(path) {
  const program = realpathSync(path);
  const isScript = statSync(program).size < 10_000;
  return program.endsWith("/snap") || (isScript && readFileSync(program, "utf8").includes("/snap/"));
}
