import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { extname, join } from "node:path";
import { promisify } from "node:util";
import { brotliCompress, constants, gzip } from "node:zlib";
import { nameOfStoredMedium, outerPolicy } from "../contract/guest";
import { fileReply, isPlainPath } from "../desktop/file-reply";
import { fileTypes } from "../desktop/file-types";
import { failure } from "../desktop/guest/envelope";
import { createFrames, MAX_FRAME_BYTES } from "../desktop/guest/frames";
import { mediumReply, serveStoredMedia } from "../desktop/guest/medium-reply";
import type { SchemeReply, SchemeRequest } from "../desktop/platform/types";
import { findMessage } from "../service/replica-play-data";
import { decoded } from "../service/service-request";
import type { Table } from "./requests/call";
import type { Site } from "./site";
import { findPrivateFile } from "./works/work-media";

const types = new Map([
  ...fileTypes,
  [".jpg", "image/jpeg"],
  [".webm", "video/webm"],
  [".vtt", "text/vtt; charset=utf-8"],
  [".woff", "font/woff"],
  [".webmanifest", "application/manifest+json"],
  [".json", "application/json"],
]);

const compressible = /^(?:text\/|application\/(?:json|manifest)|image\/svg)/;

/** Whatever stands in the id, these are pages: "/play/harbor.v2" is no file. */
const pageWithId = /^\/(?:app|play|studio|stories|comics|dramas|user)\/[^/]+\/?$/;

/** What the build of the pages puts there has a hash of its contents in its name. */
const hashedName = /^static\//;

const DAY_S = 86_400;
const FOR_EVER = `public, max-age=${365 * DAY_S}, immutable`;

/** Pictures that records of the library name. They come with the application. */
const sharedPicture = /^assets\/[\w-]+\.(?:webp|png|ico|svg)$/;

interface Folders {
  /** What the build of the pages has made; its files are served under their own paths. */
  pages: string;
  /** Where the application's folder "assets" lies. */
  application: string;
}

/** Everything outside "/api": files, and what lies in the service's memory. */
export function createPages(
  site: Site,
  folders: Folders,
  tables: Table<Site>[],
): (request: SchemeRequest) => Promise<SchemeReply> {
  const others = tables.flatMap(table => Object.entries(table.files ?? {}));
  const frames = createFrames(1024);
  const storedMedia = serveStoredMedia(site.media.textOf);
  const compressed = new Map<string, Promise<Buffer>>();
  const policies = new Map<string, Promise<string>>();

  return async request => {
    const path = decoded(request.url.pathname);
    const isGet = request.method === "GET" || request.method === "HEAD";
    if (path === "/__frames" && request.method === "POST") return frames.keep(await request.body(MAX_FRAME_BYTES));
    if (!isGet) return failure(405, "不支持的请求。");
    if (path.startsWith("/__frames/")) return frames.show(path.slice("/__frames/".length));
    if (path === "/__scene-image") return sceneImage(site, request.url.searchParams);
    const other = others.find(([beginning]) => path.startsWith(beginning));
    if (other) return other[1](site, request.url) ?? notThere();
    const isPrivate = path.startsWith("/uploads/ip-");
    const place = isPrivate ? findPrivateFile(site, path, request.url.searchParams.get("ip_access")) : path;
    if (!place) return failure(403, "这个文件只对作者开放。");
    const name = nameOfStoredMedium(place);
    if (name) {
      const medium = storedMedia(name, request.headers.range);
      return medium ? cached(medium, isPrivate ? "private, no-cache" : FOR_EVER) : notThere();
    }
    const isPage = pageWithId.test(place) || !extname(place);
    return (await file(isPage ? "index.html" : place.slice(1), request)) ?? notThere();
  };

  /** A script that stands in the page itself is known by its contents. */
  function policyOf(page: string, version: string): Promise<string> {
    const policy =
      policies.get(version) ??
      readFile(page, "utf8").then(text => {
        const scripts = [...text.matchAll(/<script>(.*?)<\/script>/gs)].map(([, script = ""]) => script);
        const hashes = scripts.map(script => `'sha256-${createHash("sha256").update(script).digest("base64")}'`);
        return outerPolicy.replace("script-src 'self'", ["script-src 'self'", ...hashes].join(" "));
      });
    policies.set(version, policy);
    return policy;
  }

  async function file(path: string, { headers }: SchemeRequest): Promise<SchemeReply | undefined> {
    const type = types.get(extname(path).toLowerCase());
    if (!isPlainPath(path) || !type) return undefined;
    const places = [join(folders.pages, path)];
    if (sharedPicture.test(path)) places.push(join(folders.application, path));
    for (const place of places) {
      const info = await stat(place).catch(() => null);
      if (!info?.isFile()) continue;
      const version = `W/"${info.size}-${info.mtimeMs}"`;
      const sent = {
        "Content-Type": type,
        "Content-Security-Policy": path === "index.html" ? await policyOf(place, version) : outerPolicy,
        "X-Content-Type-Options": "nosniff",
        "Cache-Control": hashedName.test(path) ? FOR_EVER : "no-cache",
        ETag: version,
      };
      if (headers["if-none-match"] === version) return { status: 304, headers: sent };
      const encoding = compressible.test(type) && encodingFor(headers["accept-encoding"]);
      if (!encoding) return fileReply([place], sent, headers.range);
      const key = `${encoding} ${version} ${place}`;
      const body = compressed.get(key) ?? readFile(place).then(bytes => compress(bytes, encoding));
      compressed.set(key, body);
      return { headers: { ...sent, "Content-Encoding": encoding, Vary: "Accept-Encoding" }, body: await body };
    }
    return undefined;
  }
}

/** A picture that its reader has placed in a reply or behind the story. Who knows the message's id may see it. */
function sceneImage({ libraries, media }: Site, query: URLSearchParams): SchemeReply {
  for (const { db } of libraries.values()) {
    const saves = [...db.saves, ...db.drafts.flatMap(draft => draft.replicaPreviewSaves ?? [])];
    const turn = findMessage(saves, query.get("message"))?.turn;
    const picture = turn?.replyMedia?.find(
      item => item.kind === "image" && item.id === query.get("item") && (item.illustration || item.backdrop),
    );
    const name = !turn?.replicaHideAnswer && nameOfStoredMedium(picture?.url ?? "");
    const medium = name && mediumReply(media.textOf(name) ?? "");
    if (medium) return cached(medium, `private, max-age=${DAY_S}`);
  }
  return notThere();
}

const notThere = (): SchemeReply => failure(404, "文件不存在。");

const cached = (reply: SchemeReply, control: string): SchemeReply => ({
  ...reply,
  headers: { ...reply.headers, "Cache-Control": control },
});

type Encoding = "br" | "gzip";

const encodingFor = (accepted: string | string[] | undefined): Encoding | undefined =>
  (["br", "gzip"] as const).find(one => new RegExp(`\\b${one}\\b`).test(String(accepted ?? "")));

const brotli = promisify(brotliCompress);
const zip = promisify(gzip);

const compress = (bytes: Buffer, encoding: Encoding, quality = 9): Promise<Buffer> =>
  encoding === "br"
    ? brotli(bytes, { params: { [constants.BROTLI_PARAM_QUALITY]: quality } })
    : (zip as (bytes: Buffer) => Promise<Buffer>)(bytes);

const SHORTEST_BODY = 1024;

/** An answer of the service as it goes over the wire. */
export async function compressAnswer(reply: SchemeReply, { headers }: SchemeRequest): Promise<SchemeReply> {
  const encoding = encodingFor(headers["accept-encoding"]);
  if (!encoding || typeof reply.body !== "string" || reply.body.length < SHORTEST_BODY) return reply;
  const body = await compress(Buffer.from(reply.body), encoding, 4);
  return { ...reply, headers: { ...reply.headers, "Content-Encoding": encoding, Vary: "Accept-Encoding" }, body };
}
