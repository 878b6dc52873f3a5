import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { connect, type Server } from "node:net";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { takeInstanceLock } from "./instance";

const close = (lock: Server) => new Promise(done => lock.close(done));

test("of many starts at once one runs, and hears of all the others", async () => {
  const heard: string[] = [];
  const starts = Array.from({ length: 12 }, (_, number) =>
    takeInstanceLock("data", [`${number}.ltworld`], (args, from) => heard.push(`${from} ${args}`) > 0),
  );
  const locks = (await Promise.all(starts)).filter(lock => lock !== null);
  expect(locks.length).toBe(1);
  await expect.poll(() => heard.length).toBe(11);
  expect(heard[0]?.replace(process.cwd(), "")).toMatch(/^ \d+\.ltworld$/);
  await Promise.all(locks.map(close));
});

test("a start while the last instance ends waits for that, and runs in its place", async () => {
  const last = await takeInstanceLock("ending", [], () => false);
  const next = takeInstanceLock("ending", ["late.ltworld"], () => true);
  const [client] = last ? await once(last, "connection") : [];
  await expect(Promise.race([next, pause(300, "waits")])).resolves.toBe("waits");
  last?.close();
  client.destroy();
  const lock = await next;
  expect(lock).not.toBeNull();
  if (lock) await close(lock);
});

test("a start from another terminal finds the one that runs", async () => {
  const lock = await takeInstanceLock("terminals", [], () => true);
  for (const name of ["XDG_RUNTIME_DIR", "TMPDIR"]) vi.stubEnv(name, "/tmp/of-this-terminal");
  expect(await takeInstanceLock("terminals", [], () => true)).toBeNull();
  vi.unstubAllEnvs();
  if (lock) await close(lock);
});

test("another data folder has an instance of its own", async () => {
  const locks = await Promise.all(["one", "two"].map(name => takeInstanceLock(name, [], () => true)));
  expect(locks).not.toContain(null);
  for (const lock of locks) if (lock) await close(lock);
});

test.skipIf(process.platform === "win32")("on a Mac a long home leaves room for the socket's path", async () => {
  const home = mkdtempSync(join("/tmp", "x".repeat(50)));
  vi.stubEnv("HOME", home);
  vi.stubGlobal("process", Object.create(process, { platform: { value: "darwin" } }));
  const lock = await takeInstanceLock("mac", [], () => true);
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  const address = lock?.address() as string;
  if (lock) await close(lock);
  rmSync(home, { recursive: true });
  expect(address).toContain(home);
  expect(address.length).toBeLessThan(104);
});

test.skipIf(process.platform === "win32")("what a killed instance has left behind is no instance", async () => {
  const lock = await takeInstanceLock("killed", [], () => true);
  const socket = lock?.address() as string;
  if (lock) await close(lock);
  const script = `require("node:net").createServer().listen(process.argv[1], () => process.kill(process.pid, "SIGKILL"))`;
  await once(spawn(process.execPath, ["-e", script, socket]), "exit");
  expect(existsSync(socket)).toBe(true);
  const next = await takeInstanceLock("killed", [], () => true);
  expect(next).not.toBeNull();
  if (next) await close(next);
});

test("what no start has written ends the connection and nothing else", async () => {
  const heard: string[][] = [];
  const lock = await takeInstanceLock("strangers", [], args => heard.push(args) > 0);
  const address = lock?.address() as string;
  const strange = [
    "hello",
    "{}",
    "null",
    '{"args":[1],"folder":"/"}',
    '{"args":"x","folder":"/"}',
    "x".repeat(5_000_000),
  ];
  for (const text of strange) {
    const client = connect(address, () => client.write(`${text}\n`));
    await new Promise(done => client.on("error", () => {}).on("close", done));
  }
  expect(await takeInstanceLock("strangers", ["own.ltworld"], () => true)).toBeNull();
  expect(heard).toEqual([["own.ltworld"]]);
  if (lock) await close(lock);
});
