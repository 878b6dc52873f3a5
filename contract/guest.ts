import { readDataAddress } from "./data-address";
import { replaceTexts } from "./long-texts";
import { isRecord } from "./loose-values";
import { mediaTypes } from "./media-path";

/** What host, main window and guest pages agree on about guest windows. */

export const GUEST_ORIGIN = "ltxy-site://app";

/** The content policy of a guest page and of its files. */
export const outerPolicy =
  "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; font-src 'self' data:; media-src 'self' blob: data:; frame-src 'self'; object-src 'none'; base-uri 'none'; connect-src 'self'; frame-ancestors 'none'; form-action 'none'";

/** The content policy of a document which a page puts into a frame. */
export const framePolicy =
  "sandbox allow-scripts allow-forms; default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data: blob:; media-src data: blob:; connect-src 'none'; form-action 'none'; base-uri 'none'; frame-ancestors 'self'";

/** What a page can send at once. */
export const maxBody = 44 * 1024 * 1024;

/** A step of a streamed answer. */
export interface StreamEvent {
  event: string;
  data: unknown;
}

/** The body of every answer that isn't streamed. A failure says its sentence three times, under each name in use. */
export type Envelope = { code: 0; data: unknown } | { code: number; error: string; message: string; msg: string };

/** A page that a guest window may show: the studio's catalogue, one work in it, or one world being played. */
export const isGuestPage = (path: string): boolean => /^\/(?:studio|(?:studio|play)\/[A-Za-z0-9_.-]+)\/?$/.test(path);

/** Routes whose answer is written piece by piece. */
export const isStreamed = (method: string, path: string): boolean =>
  method === "POST" && /^\/(?:apps\/chat-messages|my\/apps\/[^/]+\/preview)\/?$/.test(path);

/**
 * In every page a picture or sound that the library has stored is a path, under which the host serves it. Windows
 * that play a book can load only those that they were given. Frames see them no more than other files.
 */
const STORED_MEDIUM = /^\/assets\/stored\/([0-9a-f]{64})\.([a-z0-9]+)$/;

/** Nothing for a type that stays a data address. The name is the SHA-256 under which the host keeps the text. */
export function storedMediumPath(name: string, type: string): string | undefined {
  const extension = extensions.get(type);
  return extension && `/assets/stored/${name}.${extension}`;
}

export const nameOfStoredMedium = (path: string): string | undefined => STORED_MEDIUM.exec(path)?.[1];

/** Each path once. */
export function storedMediaIn(value: unknown): Set<string> {
  const paths = new Set<string>();
  replaceTexts(value, text => {
    if (nameOfStoredMedium(text)) paths.add(text);
    return text;
  });
  return paths;
}

/** As the studio calls them. */
const mediumNames = new Map([
  ["cover", "封面图"],
  ["char_avatar", "头像"],
  ["bg_image", "背景图"],
  ["bg_mobile", "移动设备背景图"],
  ["bgm_url", "背景音乐"],
]);

/** Refuses a record with a picture or sound that isn't kept any more, and says which one where it has a name. */
export function refuseGoneMedia(value: unknown, isKept: (path: string) => boolean): void {
  for (const path of storedMediaIn(value))
    if (!isKept(path))
      throw new Error(`${nameOfMedium(value, path) ?? "一幅图片或一段声音"}已经不在资料库中，请重新添加。`);
}

function nameOfMedium(owner: unknown, path: string): string | undefined {
  if (!isRecord(owner) && !Array.isArray(owner)) return undefined;
  for (const [key, member] of Object.entries(owner)) {
    const name = member === path ? (mediumNames.get(key) ?? ownName(owner, path)) : nameOfMedium(member, path);
    if (name) return name;
  }
  return undefined;
}

function ownName(owner: unknown, path: string): string | undefined {
  if (!isRecord(owner) || typeof owner.name !== "string" || !owner.name) return undefined;
  return `「${owner.name}」的${mediumType(path)?.startsWith("audio/") ? "声音" : "图片"}`;
}

const types = new Map([...Object.entries(mediaTypes), ["webm", "video/webm"]]);
const extensions = new Map([...types].map(([extension, type]) => [type, extension]));

/** The type of an embedded medium, whether it stands in the address or the library keeps it. */
export function mediumType(address: unknown): string | undefined {
  const [, , extension] = (typeof address === "string" && STORED_MEDIUM.exec(address)) || [];
  return extension ? types.get(extension) : readDataAddress(address)?.type;
}

/** What an address can hold as it is; "." and ".." would lead elsewhere. */
const PLAIN_ID = /^(?!\.\.?$)[A-Za-z0-9_.-]+$/;
const PLAY = "desktop-id-";
const STUDIO = "lt-edit-";

/** The form in which a book's id stands in the address of its play page. */
export const playRouteId = (bookId: string): string => inRoute(bookId, PLAY);

/** The form in which a draft's id stands in an address of the studio. */
export const studioRouteId = (draftId: string): string => inRoute(draftId, STUDIO);

const inRoute = (id: string, prefix: string): string =>
  PLAIN_ID.test(id) && !id.startsWith(prefix) ? id : prefix + toBase64Url(id);

/** The id behind an address of either kind. */
export function idOfRoute(routeId: string): string {
  const prefix = [PLAY, STUDIO].find(one => routeId.startsWith(one));
  if (!prefix) return routeId;
  const id = fromBase64Url(routeId.slice(prefix.length));
  // Another spelling of an id's address isn't one of ours.
  if (!id || inRoute(id, prefix) !== routeId) throw new Error("作品标识无效。");
  return id;
}

function toBase64Url(text: string): string {
  const binary = Array.from(new TextEncoder().encode(text), byte => String.fromCharCode(byte)).join("");
  return btoa(binary).replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "");
}

/** Nothing for what isn't readable. */
function fromBase64Url(text: string): string | undefined {
  try {
    const binary = atob(text.replaceAll("-", "+").replaceAll("_", "/"));
    return new TextDecoder("utf-8", { fatal: true }).decode(Uint8Array.from(binary, char => char.charCodeAt(0)));
  } catch {
    return undefined;
  }
}
