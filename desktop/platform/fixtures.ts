import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach } from "vitest";

/** Gives each test of a file a computer on which there is nothing but the programs that the test provides. */
export function bareComputer() {
  const before = { ...process.env };
  const computer = {
    /** Holds the programs. */
    folder: "",
    provide(name: string, script = ""): string {
      const path = join(computer.folder, name);
      writeFileSync(path, `#!/bin/sh\n${script}\n`);
      chmodSync(path, 0o755);
      return path;
    },
  };
  beforeEach(() => {
    computer.folder = mkdtempSync(join(tmpdir(), "programs-"));
    Object.assign(process.env, { PATH: computer.folder, DBUS_SESSION_BUS_ADDRESS: "unix:path=/nowhere" });
    delete process.env.LTXY_BROWSER;
  });
  afterEach(() => {
    process.env = { ...before };
    rmSync(computer.folder, { recursive: true, force: true });
  });
  return computer;
}
