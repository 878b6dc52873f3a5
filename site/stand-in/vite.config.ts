// Guest pages in a plain browser tab, without the host:
//
//   npx vite --config site/stand-in/vite.config.ts
//
// opens the port that it prints; then visit /play/mist-harbor, /studio or /studio/WORK. Pages reload when a source
// changes, and run under the page policy of the real windows. They are answered from `record.ts` by `service.ts`, anew
// with each start. Tests of pages use the same service, see `createService`.
//
// Styles: the page loads the typefaces and `assets/interface.css` once. Each component imports the sheet that lies
// beside it (`import "./conversation.css"`); the build joins them into one file. The novel editor is there after a build.
import { createReadStream } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { extname, join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { fileURLToPath } from "node:url";
import { defineConfig, type Plugin } from "vite";
import { buildFonts } from "../../scripts/fonts.mjs";
import type * as Service from "./service";

const root = fileURLToPath(new URL("../..", import.meta.url));
const built = join(root, "node_modules", ".cache", "stand-in");

export default defineConfig({
  root: join(root, "site"),
  publicDir: false,
  // A package that is found only while a page runs loads that page anew.
  optimizeDeps: { entries: ["guest/main.tsx"] },
  cacheDir: join(built, "vite"),
  plugins: [standIn()],
  server: { fs: { allow: [root] } },
});

function standIn(): Plugin {
  return {
    name: "stand-in",
    async configureServer(server) {
      await buildFonts(built);
      let service: typeof Service | undefined;
      let answer: ReturnType<typeof Service.createService>;
      server.middlewares.use(async (request, response, next) => {
        const latest = (await server.ssrLoadModule("/stand-in/service.ts")) as typeof Service;
        if (latest !== service) answer = (service = latest).createService();
        response.setHeader("content-security-policy", latest.pagePolicy);
        const path = request.url ?? "/";
        if (/^\/(?:api\/|__(?:reader-settings|frames|scene-image|return))/.test(path))
          void relay(request, response, answer).catch(next);
        else if (path.startsWith("/assets/fonts/")) sendFile(join(built, path.slice("/assets/".length)), response);
        else if (/^\/novel-editor\.(?:js|css)$/.test(path))
          sendFile(join(root, "dist", "assets", "site-ui", path), response);
        else if (/^\/assets\/[\w-]+\.(?:webp|png)$/.test(path)) sendFile(join(root, path), response);
        else {
          if (request.headers["sec-fetch-dest"] === "document") request.url = "/guest/index.html";
          next();
        }
      });
    },
    transformIndexHtml: {
      order: "pre",
      handler: page =>
        page
          .replace(/.*(?:modulepreload|application\.css).*\n/g, "")
          .replace("/start.js", "/guest/start.ts")
          .replace("/application.js", "/guest/main.tsx"),
    },
  };
}

async function relay(
  request: IncomingMessage,
  response: ServerResponse,
  answer: (request: Request) => Promise<Response>,
): Promise<void> {
  const leaving = new AbortController();
  response.once("close", () => leaving.abort());
  const hasBody = request.method !== "GET" && request.method !== "HEAD";
  const { status, headers, body } = await answer(
    new Request(new URL(request.url ?? "/", "http://site.test"), {
      method: request.method,
      headers: request.headers as Record<string, string>,
      signal: leaving.signal,
      ...(hasBody ? { body: Readable.toWeb(request) as ReadableStream, duplex: "half" } : {}),
    }),
  );
  response.writeHead(status, Object.fromEntries(headers));
  if (!body) return void response.end();
  await pipeline(Readable.fromWeb(body as Parameters<typeof Readable.fromWeb>[0]), response).catch(() => {});
}

const types: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".woff2": "font/woff2",
  ".ttf": "font/ttf",
  ".webp": "image/webp",
  ".png": "image/png",
};

function sendFile(path: string, response: ServerResponse): void {
  const file = createReadStream(path);
  file.once("error", () => response.writeHead(404).end());
  file.once("open", () => {
    response.writeHead(200, { "content-type": types[extname(path)] ?? "application/octet-stream" });
    file.pipe(response);
  });
}
