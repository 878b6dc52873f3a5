import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, vi } from "vitest";

/** Gives each test of a file a computer on which there is nothing but the programs that the test provides. */
export function bareComputer() {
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
    vi.stubEnv("PATH", computer.folder);
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
    vi.stubEnv("LTXY_BROWSER", undefined);
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    rmSync(computer.folder, { recursive: true, force: true });
  });
  return computer;
}
