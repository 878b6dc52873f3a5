import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { mediaPath } from "../contract/media-path";
import type { SchemeHandler, SchemeReply } from "./platform/types";

const types = new Map([
  [".woff2", "font/woff2"],
  [".html", "text/html; charset=utf-8"],
  [".css", "text/css; charset=utf-8"],
  [".js", "text/javascript; charset=utf-8"],
  [".webp", "image/webp"],
  [".png", "image/png"],
  [".ico", "image/x-icon"],
  [".svg", "image/svg+xml"],
  [".mp4", "video/mp4"],
]);

const policy =
  "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; media-src 'self' data: blob:; font-src 'self'; connect-src 'self'; object-src 'none'; base-uri 'none'; frame-src ltxy-widget:; frame-ancestors 'none'; form-action 'none'";

/** The page, its scripts and pictures. The host's own folder lies beside them and is never served. */
const servedPath = /^(?:index\.html|(?:src|assets)\/[A-Za-z0-9_./-]+)$/;

/** Serves the application's own files, and shipped media that only the data folder still has. */
export function serveApplication(appRoot: string, dataFolder: string): SchemeHandler {
  return async ({ url, headers }) => {
    const path = readPath(url.pathname);
    const type = path && types.get(extname(path));
    if (!path || !type) return { status: 404 };
    const places = [join(appRoot, path)];
    if (mediaPath.test(path)) places.push(join(dataFolder, "site-media", basename(path)));
    for (const place of places) {
      const size = await sizeOf(place);
      if (size !== null) return fileReply(place, size, type, headers.range);
    }
    return { status: 404 };
  };
}

function readPath(pathname: string): string | null {
  try {
    const path = decodeURIComponent(pathname).replace(/^\/+/, "");
    return servedPath.test(path) && !path.split("/").includes("..") ? path : null;
  } catch {
    return null;
  }
}

async function sizeOf(path: string): Promise<number | null> {
  const info = await stat(path).catch(() => null);
  return info?.isFile() ? info.size : null;
}

/** Video and sound can only seek when a part of the file can be asked for. */
function fileReply(path: string, size: number, type: string, range: string | undefined): SchemeReply {
  const headers = {
    "Content-Type": type,
    "Content-Security-Policy": policy,
    "X-Content-Type-Options": "nosniff",
    "Accept-Ranges": "bytes",
  };
  const part = range === undefined ? null : readRange(range, size);
  if (part === "outside") return { status: 416, headers: { ...headers, "Content-Range": `bytes */${size}` } };
  const { start, end } = part ?? { start: 0, end: size - 1 };
  return {
    status: part ? 206 : 200,
    headers: {
      ...headers,
      "Content-Length": String(end - start + 1),
      ...(part && { "Content-Range": `bytes ${start}-${end}/${size}` }),
    },
    body: size === 0 ? "" : createReadStream(path, { start, end }),
  };
}

/** Several ranges at once, or another unit, are answered with the whole file. */
function readRange(range: string, size: number): { start: number; end: number } | "outside" | null {
  const [, from = "", to = ""] = /^bytes=(\d*)-(\d*)$/.exec(range) ?? [];
  if (!from && !to) return null;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return start > end ? "outside" : { start, end };
}
