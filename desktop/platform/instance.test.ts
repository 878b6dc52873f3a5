import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import type { Server } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { takeInstanceLock } from "./instance";

const folder = mkdtempSync(join(tmpdir(), "instance-"));
const runtimeFolder = process.env.XDG_RUNTIME_DIR;

beforeAll(() => {
  process.env.XDG_RUNTIME_DIR = folder;
});
afterAll(() => {
  if (runtimeFolder === undefined) delete process.env.XDG_RUNTIME_DIR;
  else process.env.XDG_RUNTIME_DIR = runtimeFolder;
  rmSync(folder, { recursive: true, force: true });
});

const close = (lock: Server) => new Promise(done => lock.close(done));

test("of many starts at once one runs, and hears of all the others", async () => {
  const heard: string[] = [];
  const starts = Array.from({ length: 12 }, (_, number) =>
    takeInstanceLock("data", [`${number}.ltworld`], (args, from) => heard.push(`${from} ${args}`)),
  );
  const locks = (await Promise.all(starts)).filter(lock => lock !== null);
  expect(locks.length).toBe(1);
  await expect.poll(() => heard.length).toBe(11);
  expect(heard[0]).toMatch(new RegExp(`^${process.cwd()} \\d+\\.ltworld$`));
  await Promise.all(locks.map(close));
});

test("another data folder has an instance of its own", async () => {
  const locks = await Promise.all(["one", "two"].map(name => takeInstanceLock(name, [], () => {})));
  expect(locks).not.toContain(null);
  for (const lock of locks) if (lock) await close(lock);
});

test.skipIf(process.platform === "win32")("what a killed instance has left behind is no instance", async () => {
  const lock = await takeInstanceLock("killed", [], () => {});
  const [own = ""] = readdirSync(folder);
  const socket = join(folder, own, readdirSync(join(folder, own))[0] ?? "");
  if (lock) await close(lock);
  const script = `require("node:net").createServer().listen(process.argv[1], () => process.kill(process.pid, "SIGKILL"))`;
  await once(spawn(process.execPath, ["-e", script, socket]), "exit");
  expect(readdirSync(join(folder, own))).not.toEqual([]);
  const next = await takeInstanceLock("killed", [], () => {});
  expect(next).not.toBeNull();
  if (next) await close(next);
});
