import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { chromium, type Page } from "playwright-core";
import { createServer } from "vite";
import { findBrowser } from "../desktop/platform/find-browser.js";

export interface SitePage {
  page: Page;
  /** Opens a page of the site, answered by the stand-in service. */
  visit(path: string): Promise<void>;
  close(): Promise<void>;
}

/**
 * Guest pages in a real browser, without the host. Modules can be called one by one:
 * `page.evaluate('import("/controls/copy.ts").then(({ copy }) => copy("潮"))')`.
 */
export async function openSite(): Promise<SitePage> {
  const cacheDir = mkdtempSync(join(tmpdir(), "ltxy-site-"));
  const server = await createServer({
    configFile: fileURLToPath(new URL("../site/stand-in/vite.config.ts", import.meta.url)),
    cacheDir,
    logLevel: "warn",
    server: { port: 0, watch: null },
  });
  await server.listen();
  const address = server.resolvedUrls?.local[0] ?? "";
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
  });
  const page = await browser.newPage({ colorScheme: "dark" });
  return {
    page,
    async visit(path) {
      await page.goto(new URL(path, address).href);
    },
    async close() {
      await browser.close();
      await server.close();
      rmSync(cacheDir, { recursive: true, force: true });
    },
  };
}
