import { createHash } from "node:crypto";
import { mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { introduceWindows } from "./desktop-entry";
import manifest from "./extension/manifest.json";

test("a desktop finds the windows by what the browser calls them", () => {
  const folder = mkdtempSync(join(tmpdir(), "ltxy-entries-"));
  vi.stubEnv("WAYLAND_DISPLAY", "wayland-0");
  vi.stubEnv("XDG_DATA_HOME", folder);
  const options = {
    browser: "/usr/bin/chromium",
    dataFolder: "",
    extensionFolder: "",
    appName: "汐",
    icon: "/opt/潮 \\\n50%.png",
  };
  introduceWindows(options, "data:text/html,%3Ctitle%3E#first");
  const [name = ""] = readdirSync(join(folder, "applications"));
  // Chromium's own rule.
  const digits = createHash("sha256").update(manifest.key, "base64").digest("hex").slice(0, 32);
  const id = digits.replace(/./g, digit => "abcdefghijklmnop"[Number.parseInt(digit, 16)] ?? "");
  expect(name).toBe(`chrome-${id}-Default.desktop`);
  const entry = readFileSync(join(folder, "applications", name), "utf8");
  expect(entry).toContain("\nStartupWMClass=chrome-_text_html,%3Ctitle%3E-Default\n");
  expect(entry).toContain("\nIcon=/opt/潮 \\\\\\n50%.png\n");
});
