import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { openCredentials } from "./credentials";
import { bareComputer } from "./fixtures";
import type { Credentials } from "./types";

describe.skipIf(process.platform !== "linux")("without a keyring", () => {
  bareComputer();

  test("nothing is encrypted", () =>
    expect(openCredentials("test").encrypt("key")).rejects.toThrow("系统凭据加密不可用。"));
});

describe.skipIf(!existsSync("/usr/bin/gnome-keyring-daemon"))("with a keyring", () => {
  let home = "";
  beforeEach(() => void (home = mkdtempSync(join(tmpdir(), "keyring-"))));
  afterEach(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true, force: true });
  });

  /** Logs in, and out again when the task is done. Nobody is there to answer the system's questions. */
  async function atLogin<Result>(start: string, task: (credentials: Credentials) => Promise<Result>): Promise<Result> {
    const script = `${start} >&2; echo $DBUS_SESSION_BUS_ADDRESS; cat`;
    const env = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home };
    const session = spawn("dbus-run-session", ["--", "sh", "-c", script], { env, stdio: ["pipe", "pipe", "ignore"] });
    const ended = once(session, "exit");
    try {
      const [address] = await once(session.stdout, "data");
      vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", String(address).trim());
      return await task(openCredentials("test"));
    } finally {
      session.stdin.end();
      await ended;
    }
  }

  const unlock = "printf password | gnome-keyring-daemon --unlock --components=secrets";

  test("what was encrypted is read after a new login, and a keyring that stays closed loses nothing", async () => {
    await expect(atLogin("true", keys => keys.encrypt("key"))).rejects.toThrow("钥匙串没有打开");
    const [first, second] = await atLogin(unlock, keys => Promise.all([keys.encrypt("first"), keys.encrypt("second")]));
    await expect(atLogin("true", keys => keys.encrypt("key"))).rejects.toThrow("钥匙串没有打开");
    const read = await atLogin(unlock, keys => Promise.all([keys.decrypt(first), keys.decrypt(second)]));
    expect(read).toEqual(["first", "second"]);
  });
});
