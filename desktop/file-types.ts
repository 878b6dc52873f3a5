import { mediaTypes } from "../contract/media-path";

/** The types that every window can load, by extension: what its pages are made of, and the media of shipped works. */
export const fileTypes: ReadonlyMap<string, string> = new Map([
  [".html", "text/html; charset=utf-8"],
  [".js", "text/javascript; charset=utf-8"],
  [".css", "text/css; charset=utf-8"],
  [".svg", "image/svg+xml"],
  [".ico", "image/x-icon"],
  [".woff2", "font/woff2"],
  [".ttf", "font/ttf"],
  ...Object.entries(mediaTypes).map(([extension, type]): [string, string] => [`.${extension}`, type]),
]);
