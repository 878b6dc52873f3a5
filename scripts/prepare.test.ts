import { execSync, spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { afterAll, expect, test, vi } from "vitest";

const folder = mkdtempSync(join(tmpdir(), "ltxy-prepare-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
const at = (name: string) => join(folder, name);
for (const name of ["scripts/prepare.mjs", "desktop/platform/find-browser.js"])
  cpSync(fileURLToPath(new URL(`../${name}`, import.meta.url)), at(name));
writeFileSync(at("package.json"), '{ "type": "module" }');
const { buildWhenStale, installPackages } = await import(
  /* @vite-ignore */ pathToFileURL(at("scripts/prepare.mjs")).href
);

test("a start after an installation that was broken off completes every package, and adds none", async () => {
  mkdirSync(at("tide"));
  writeFileSync(at("tide/package.json"), '{ "name": "tide", "version": "1.0.0" }');
  writeFileSync(at("tide/index.js"), "whole");
  execSync("npm pack ./tide && npm install --offline ./tide-1.0.0.tgz", { cwd: folder, stdio: "ignore" });
  for (const name of ["tide/index.js", ".package-lock.json"]) rmSync(at(`node_modules/${name}`));
  mkdirSync(at("node_modules/vitest"));
  await installPackages(false);
  expect(readFileSync(at("node_modules/tide/index.js"), "utf8")).toBe("whole");
  expect(readFileSync(at("node_modules/.installed"), "utf8")).toContain("without-tools");
});

test("an update ends with its start, and the next two starts install anew once", async () => {
  // As the real one does, it wouldn't mind being interrupted.
  writeFileSync(
    at("npm.mjs"),
    `import { appendFileSync } from "node:fs";
    process.on("SIGINT", () => {});
    appendFileSync("log", process.argv[2] + " ");
    setTimeout(() => appendFileSync("log", "done "), 1000);`,
  );
  writeFileSync(at("start.mjs"), 'await (await import("./scripts/prepare.mjs")).installPackages(false);');
  const start = () =>
    spawn(process.execPath, [at("start.mjs")], {
      env: { ...process.env, npm_execpath: at("npm.mjs") },
      stdio: "ignore",
    });
  const logged = (text: string) =>
    vi.waitFor(() => expect(readFileSync(at("log"), "utf8")).toBe(text), { timeout: 20_000 });
  writeFileSync(at("log"), "");
  rmSync(at("node_modules/.installed"));

  const first = start();
  await logged("install ");
  first.kill("SIGINT");
  await once(first, "exit");
  const second = start();
  await logged("install ci ");
  await Promise.all([once(second, "exit"), once(start(), "exit")]);
  await logged("install ci done ");
});

test("a start builds what has changed since the last build, and nothing else", async () => {
  // Stands in for the build, during which somebody may write, and which fails on an empty page.
  writeFileSync(
    at("scripts/build.mjs"),
    `import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
    mkdirSync("dist", { recursive: true });
    const page = readFileSync("site/page.ts", "utf8");
    writeFileSync("log", page || "failed");
    if (existsSync("saved-meanwhile")) renameSync("saved-meanwhile", "site/page.ts");
    process.exit(page ? 0 : 1);`,
  );
  mkdirSync(at("site"));
  const write = (text: string, name = "site/page.ts", time = Date.now() / 1000) => {
    writeFileSync(at(name), text);
    utimesSync(at(name), time, time);
  };
  const steps: [change: string, make: () => void, expected: string][] = [
    ["the first start", () => [write("one"), write("", "site/old.ts")], "one"],
    ["no change", () => {}, ""],
    ["an older version", () => write("two", "site/page.ts", 1e9), "two"],
    ["a file with another name", () => renameSync(at("site/old.ts"), at("site/new.ts")), "two"],
    ["a test", () => write("", "site/page.test.ts"), ""],
    ["a broken page", () => write(""), "failed"],
    ["the page as it was", () => write("two", "site/page.ts", 1e9), "two"],
    ["what is saved during a build", () => [write("three"), write("four", "saved-meanwhile")], "three"],
    ["the start after it", () => {}, "four"],
    ["no further change", () => {}, ""],
  ];
  for (const [change, make, expected] of steps) {
    make();
    writeFileSync(at("log"), "");
    expect(await buildWhenStale(), change).toBe(expected !== "failed");
    expect(readFileSync(at("log"), "utf8"), change).toBe(expected);
  }
});
