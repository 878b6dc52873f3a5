import { mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { introduceWindows } from "./desktop-entry";

test("a desktop finds the windows by what the browser calls them", () => {
  const folder = mkdtempSync(join(tmpdir(), "ltxy-entries-"));
  vi.stubEnv("WAYLAND_DISPLAY", "wayland-0");
  vi.stubEnv("XDG_DATA_HOME", folder);
  const options = {
    browser: "/usr/bin/chromium",
    extensionFolder: "/opt/isle/extension",
    appName: "汐",
    icon: "/opt/isle/app.png",
  };
  introduceWindows(options, "data:text/html,%3Ctitle%3E#first");
  const [name = ""] = readdirSync(join(folder, "applications"));
  expect(name).toBe("chrome-gdccipmiaihlonfipnhgmoejoebkfckp-Default.desktop");
  const entry = readFileSync(join(folder, "applications", name), "utf8");
  expect(entry).toContain("\nStartupWMClass=chrome-_text_html,%3Ctitle%3E-Default\n");
});
