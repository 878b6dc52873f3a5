import { basename, extname, join } from "node:path";
import { nameOfStoredMedium } from "../contract/guest";
import { mediaPath } from "../contract/media-path";
import { fileReply } from "./file-reply";
import { fileTypes } from "./file-types";
import type { StoredMedia } from "./guest/medium-reply";
import type { SchemeHandler, SchemeReply } from "./platform/types";

const csp =
  "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; media-src 'self' data: blob:; font-src 'self'; connect-src 'self'; object-src 'none'; base-uri 'none'; frame-src ltxy-widget:; frame-ancestors 'none'; form-action 'none'";

/** The page, its scripts and pictures. The host's own folder lies beside them and is never served. */
const servedPath = /^(?:index\.html|(?:src|assets)\/[A-Za-z0-9_./-]+)$/;

/** Serves the application's own files, shipped media that only the data folder still has, and the library's own media. */
export function serveApplication(appRoot: string, dataFolder: string, storedMedia: StoredMedia): SchemeHandler {
  return async ({ url, headers }) => {
    const name = nameOfStoredMedium(url.pathname);
    if (name) return lasting(storedMedia(name, headers.range)) ?? { status: 404 };
    const path = readPath(url.pathname);
    const type = path && fileTypes.get(extname(path));
    if (!path || !type) return { status: 404 };
    const places = [join(appRoot, path)];
    if (mediaPath.test(path)) places.push(join(dataFolder, "site-media", basename(path)));
    const sent = { "Content-Type": type, "Content-Security-Policy": csp, "X-Content-Type-Options": "nosniff" };
    return (await fileReply(places, sent, headers.range)) ?? { status: 404 };
  };
}

/** Its name is that of its content, so a page that is drawn anew needn't ask again. */
const lasting = (reply: SchemeReply | undefined): SchemeReply | undefined =>
  reply && { ...reply, headers: { ...reply.headers, "Cache-Control": "private, max-age=31536000, immutable" } };

function readPath(pathname: string): string | null {
  try {
    const path = decodeURIComponent(pathname).replace(/^\/+/, "");
    return servedPath.test(path) && !path.split("/").includes("..") ? path : null;
  } catch {
    return null;
  }
}
