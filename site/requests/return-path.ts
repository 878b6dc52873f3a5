import { readSessionValue, writeSessionValue } from "./page-memory";

/** Where a path is resolved, so that one of another site shows. */
const PLACE = "https://site.invalid";

/** To these pages one can be sent back. The sign-in isn't among them, or it would lead to itself. */
const pages =
  /^\/(?:(?:app|play|studio|user|workshop|xiyu|stories|comics|dramas|checkin|social|chat|forum|admin)(?:\/|$)|$)/;

/** A path from the address bar or the storage, when it leads to a page of this site; else the path of the home page. */
export function safeReturnPath(value: unknown): string {
  if (typeof value !== "string" || value.length > 2000 || !/^\/(?!\/)/.test(value)) return "/";
  if ([...value].some(one => one <= " " || one === "\\")) return "/";
  const url = new URL(value, PLACE);
  return url.origin === PLACE && pages.test(url.pathname) ? pathOf(url) : "/";
}

/** The same for a way back that can only lead to the home page, with what was searched there. */
export function safeHomeReturnPath(value: unknown): string {
  if (typeof value !== "string" || !/^\/(?:[?#]|$)/.test(value) || [...value].some(one => one < " ")) return "/";
  return pathOf(new URL(value, PLACE));
}

export const pathOf = ({ pathname, search, hash }: Pick<URL, "pathname" | "search" | "hash">): string =>
  `${pathname}${search}${hash}`;

/** The sign-in page, which leads back to the path. */
export const signInPath = (path: string): string =>
  `/auth?mode=login&returnTo=${encodeURIComponent(safeReturnPath(path))}`;

export function returnPathFromQuery(search: string, fallback = "/"): string {
  const query = new URLSearchParams(search);
  return safeReturnPath(query.has("returnTo") ? query.get("returnTo") : fallback);
}

const LAST_PAGE = "ltxy-auth-return-v1";

/** The page that the reader would go back to from the sign-in. */
export const rememberAuthReturn = (path: string): void => writeSessionValue(LAST_PAGE, safeReturnPath(path));

export const readAuthReturn = (): string => readSessionValue(LAST_PAGE) ?? "/";
