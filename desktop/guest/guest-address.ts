import { GUEST_ORIGIN, idOfRoute, isGuestPage, playRouteId } from "../../contract/guest";
import { fieldsOf } from "../../contract/loose-values";
import { sha256 } from "../sha256";
import type { Guest } from "./relay";

/** What travels with every request of a window. */
type SessionInfo = Guest["sessionInfo"];

/** Where a window is to lead, and what it is known by. */
export interface GuestAddress {
  url: URL;
  isPlay: boolean;
  sessionInfo: SessionInfo;
  /** No two windows have the same. */
  key: string;
  /** The storage of one world or save, or that of all studio pages: what one leaves unsaved is offered in every other. */
  partition: string;
}

/** The key by which the storage of the studio has always been named. */
const STUDIO_KEY = "/studio#";
/** Names the conversation that a play window is opened for. */
export const SAVE_QUERY = "desktopSave";

export function guestAddress(route: string, given: SessionInfo): GuestAddress {
  const url = new URL(route, GUEST_ORIGIN);
  if (!isSitePage(url)) throw new Error("无法打开这个作品页面。");
  const [, area, routeId = ""] = url.pathname.split("/");
  const isPlay = area === "play";
  const bookId = () => (routeId === given.routeId && given.bookId ? given.bookId : idOfRoute(routeId));
  const sessionInfo: SessionInfo = isPlay
    ? { ...given, bookId: bookId(), routeId, preview: !!url.searchParams.get("preview") }
    : {};
  const key = `${url.pathname}${url.search}#${sessionInfo.saveId ?? ""}`;
  const partition = `persist:ltxy-replica-${sha256(isPlay ? key : STUDIO_KEY).slice(0, 24)}`;
  return { url, isPlay, sessionInfo, key, partition };
}

export const isSite = (url: URL): boolean =>
  `${url.protocol}//${url.host}` === GUEST_ORIGIN && url.username === "" && url.password === "";

export const isSitePage = (url: URL): boolean => isSite(url) && isGuestPage(url.pathname);

/** What the main window asks for. */
export function readInput(input: unknown): [route: string, given: SessionInfo] {
  const { kind, editorId, bookId, saveId } = fieldsOf(input);
  if (kind === "studio") {
    if (editorId === undefined) return ["/studio", {}];
    if (typeof editorId !== "string" || !/^(?!\.\.?$)[\w.-]{1,1024}$/.test(editorId))
      throw new Error("创作作品标识无效。");
    return [`/studio/${editorId}`, {}];
  }
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what an id must not hold
  const isBook = typeof bookId === "string" && /^[^\u0000-\u001f]{1,180}$/.test(bookId) && bookId.trim() !== "";
  if (kind !== "play" || !isBook) throw new Error("作品标识无效。");
  const routeId = playRouteId(bookId);
  const path = `/play/${routeId}`;
  if (typeof saveId !== "string" || !/^[\w.-]{1,180}$/.test(saveId)) return [path, { bookId, routeId }];
  return [`${path}?${SAVE_QUERY}=${encodeURIComponent(saveId)}`, { bookId, routeId, saveId }];
}
