import { basename, extname, join } from "node:path";
import type { ReplicaRequest } from "../../contract/bridge";
import { idOfRoute, isGuestPage, maxBody, nameOfStoredMedium, outerPolicy } from "../../contract/guest";
import { fieldsOf, isRecord, isWhole, textOf } from "../../contract/loose-values";
import { mediaPath } from "../../contract/media-path";
import { fileReply, isPlainPath } from "../file-reply";
import { fileTypes } from "../file-types";
import type { SchemeHandler, SchemeReply, SchemeRequest } from "../platform/types";
import { failure, json } from "./envelope";
import { createFrames, MAX_FRAME_BYTES } from "./frames";
import { mediumReply, type StoredMedia } from "./medium-reply";
import { newerFields, type ReaderPreferences } from "./reader-preferences";
import type { Guest, Relay } from "./relay";
import { bodyOf } from "./request-body";

export interface SiteParts {
  appRoot: string;
  dataFolder: string;
  relay: Relay;
  settingsOf: ReaderPreferences;
  /** The library's own. */
  storedMedia: StoredMedia;
}

const MAX_SETTINGS_BYTES = 64_000;

const types = new Map([
  ...fileTypes,
  [".jpg", "image/jpeg"],
  [".woff", "font/woff"],
  [".webmanifest", "application/manifest+json"],
  [".json", "application/json"],
]);

/** Of the application's own files a guest page gets these; all others come from the site's folder. */
const sharedFile =
  /^assets\/(?:(?:mist-harbor|observatory|dunes|sky|jacket-(?:city|nocturne|orchard|river|tide))\.webp|app\.png|fonts\/.+)$/;

/** Everything that one guest window can load or ask. What it holds goes with the window. */
export function serveSite({ appRoot, dataFolder, relay, settingsOf, storedMedia }: SiteParts, guest: Guest) {
  const frames = createFrames();
  /** The newest change of reader settings that each of the window's pages has made. */
  const settingsSeen = new Map<string, number>();

  const answer: SchemeHandler = async request => {
    const path = decodeURIComponent(request.url.pathname);
    const isGet = request.method === "GET";
    if (path.startsWith("/__reader-settings/"))
      return readerSettings(path.slice("/__reader-settings/".length), request);
    if (path === "/__scene-image" && isGet) return sceneImage(request);
    if (path === "/__frames" && request.method === "POST") return frames.keep(await request.body(MAX_FRAME_BYTES));
    if (path.startsWith("/__frames/") && isGet) return frames.show(path.slice("/__frames/".length));
    if (path.startsWith("/api/")) return relayed(path.slice("/api".length), request);
    if (!isGet && request.method !== "HEAD") return failure(405, "不支持的请求。");
    return storedMedium(path, request) ?? staticFile(path, request);
  };

  async function readerSettings(scope: string, { method, body }: SchemeRequest): Promise<SchemeReply> {
    const { routeId, bookId } = guest.sessionInfo;
    if (!/^[\w.-]{1,1024}$/.test(scope) || (routeId && scope !== routeId)) return failure(403, "作品不匹配。");
    // The studio's windows show previews of many works.
    const book = bookId || idOfRoute(scope);
    if (method === "GET") return json(await settingsOf(book));
    if (method !== "PATCH") return failure(405, "不支持的请求。");
    const change: unknown = JSON.parse((await body(MAX_SETTINGS_BYTES)).toString());
    const { client, order } = fieldsOf(change);
    const isPage = typeof client === "string" && /^[\da-f-]{36}$/i.test(client);
    if (!isRecord(change) || !isPage || !isWhole(order, 1, Number.MAX_SAFE_INTEGER))
      return failure(400, "阅读设置版本无效。");
    return json(await settingsOf(book, newerFields(change, `${client}:${scope}`, settingsSeen)));
  }

  /** A picture that belongs to a reply of the story, for pages that show it by its address. */
  async function sceneImage({ url, signal }: SchemeRequest): Promise<SchemeReply> {
    const message = url.searchParams.get("message");
    const item = url.searchParams.get("item") ?? "";
    if (message === null || message.length > 1024 || !/^[\w-]{1,80}$/.test(item)) return failure(400, "插图标识无效。");
    const path = `/messages/${encodeURIComponent(message)}/media`;
    const reply = await relay.dispatch(guest, { method: "GET", path, query: { image_id: item }, body: {} }, signal);
    if (reply.status !== 200) return reply;
    const { data } = JSON.parse(String(reply.body)) as { data?: unknown };
    const address = isRecord(data) && typeof data.url === "string" ? data.url : "";
    const name = nameOfStoredMedium(address);
    const type = isRecord(data) ? textOf(data.type) : "";
    const picture = /^image\/(?:png|jpeg|webp|gif)$/.test(type) && (name ? storedMedia(name) : mediumReply(address));
    return picture && picture.headers?.["Content-Type"] === type ? picture : failure(404, "图片不可用。");
  }

  async function relayed(path: string, request: SchemeRequest): Promise<SchemeReply> {
    const { method, url, signal } = request;
    const body = await bodyOf(request, maxBody);
    const req: ReplicaRequest["req"] = { method, path, query: Object.fromEntries(url.searchParams), body };
    return relay.dispatch(guest, req, signal);
  }

  function storedMedium(path: string, { headers }: SchemeRequest): SchemeReply | undefined {
    const name = nameOfStoredMedium(path);
    if (!name) return undefined;
    // What an author has kept without saving it names pictures that an earlier window was given.
    const mayLoad = guest.media.has(name) || !guest.sessionInfo.bookId;
    const medium = mayLoad ? storedMedia(name, headers.range) : undefined;
    return medium ?? failure(404, "文件不存在。");
  }

  async function staticFile(path: string, { headers }: SchemeRequest): Promise<SchemeReply> {
    const file = isGuestPage(path) ? "index.html" : path.slice(1);
    if (!isPlainPath(file)) return failure(404, "页面不存在。");
    const type = types.get(extname(file).toLowerCase());
    if (!type) return failure(404, "文件不存在。");
    const isOwn = mediaPath.test(file) || sharedFile.test(file);
    const places = [isOwn ? join(appRoot, file) : join(appRoot, "assets", "site-ui", file)];
    if (mediaPath.test(file)) places.push(join(dataFolder, "site-media", basename(file)));
    const sent = { "Content-Type": type, "Content-Security-Policy": outerPolicy, "X-Content-Type-Options": "nosniff" };
    return (await fileReply(places, sent, headers.range)) ?? failure(404, "文件不存在。");
  }

  const handler: SchemeHandler = async request => {
    try {
      return await answer(request);
    } catch (error) {
      return failure(fieldsOf(error).status === 413 ? 413 : 400, "请求无法处理。");
    }
  };
  return handler;
}
