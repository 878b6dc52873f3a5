import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { chromium, type Page } from "playwright-core";
import { createServer, type Plugin } from "vite";
import { outerPolicy } from "../contract/guest";
import { findBrowser } from "../desktop/platform/find-browser.js";
import { startSite } from "../online/start";
import { PATIENCE_MS } from "./patience";

export interface SitePage {
  page: Page;
  visit(path: string): Promise<void>;
  close(): Promise<void>;
}

/**
 * The guest window's page in a real browser, without the host, and answered as a reader of the site is. It comes from its
 * sources, so that modules can be called one by one:
 * `page.evaluate('import("/controls/copy.ts").then(({ copy }) => copy("潮"))')`.
 */
export async function openSite(): Promise<SitePage> {
  const cacheDir = mkdtempSync(join(tmpdir(), "ltxy-site-"));
  const root = fileURLToPath(new URL("..", import.meta.url));
  const service = await startSite();
  const { token } = await service.signIn("reader@example.com");
  const server = await createServer({
    configFile: false,
    root: join(root, "site"),
    publicDir: false,
    cacheDir,
    logLevel: "error",
    // A package that is found only while a page runs loads that page anew.
    optimizeDeps: { entries: ["guest/main.tsx"] },
    plugins: [guestPage()],
    server: {
      port: 0,
      watch: null,
      fs: { allow: [root] },
      proxy: {
        "^/(?:api/|assets/|__frames|__scene-image)": {
          target: service.address,
          changeOrigin: true,
          headers: { authorization: `Bearer ${token}` },
        },
      },
    },
  });
  await server.listen();
  const address = server.resolvedUrls?.local[0] ?? "";
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
  });
  const page = await browser.newPage({ colorScheme: "dark" });
  page.setDefaultTimeout(PATIENCE_MS);
  return {
    page,
    async visit(path) {
      await page.goto(new URL(path, address).href);
    },
    async close() {
      await browser.close();
      await Promise.all([server.close(), service.close()]);
      rmSync(cacheDir, { recursive: true, force: true });
    },
  };
}

/** The window's document under its policy. The host would close the window when it goes to "/__return". */
function guestPage(): Plugin {
  return {
    name: "guest-page",
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        response.setHeader("content-security-policy", outerPolicy);
        if (request.url === "/__return") return void response.end();
        if (request.headers["sec-fetch-dest"] === "document") request.url = "/guest/index.html";
        next();
      });
    },
    resolveId: id => (id === "/alone.tsx" ? fileURLToPath(new URL("alone.tsx", import.meta.url)) : undefined),
    transformIndexHtml: {
      order: "pre",
      handler: page =>
        page
          .replace(/.*(?:modulepreload|application\.css|assets\/fonts).*\n/g, "")
          .replace("/start.js", "/guest/start.ts")
          .replace("/application.js", "/guest/main.tsx"),
    },
  };
}
