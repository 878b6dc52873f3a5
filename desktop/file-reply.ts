import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { SchemeReply } from "./platform/types";

type Headers = Record<string, string>;

/** Whether a path that a page asks for leads nowhere but into the folder that it is looked up in. */
export const isPlainPath = (path: string): boolean =>
  /^[\w./-]+$/.test(path) && !path.split("/").some(part => ["", ".", ".."].includes(part));

/** The first of these files that is there, or the part of it that the page asks for. */
export async function fileReply(places: string[], headers: Headers, range?: string): Promise<SchemeReply | undefined> {
  for (const path of places) {
    const info = await stat(path).catch(() => null);
    if (info?.isFile())
      return partReply(info.size, headers, range, (start, end) => createReadStream(path, { start, end }));
  }
  return undefined;
}

export const bytesReply = (bytes: Buffer, headers: Headers, range?: string): SchemeReply =>
  partReply(bytes.length, headers, range, (start, end) => bytes.subarray(start, end + 1));

/** Video and sound can only seek when a part can be asked for. */
function partReply(
  size: number,
  fixed: Headers,
  range: string | undefined,
  read: (start: number, end: number) => SchemeReply["body"],
): SchemeReply {
  const headers = { ...fixed, "Accept-Ranges": "bytes" };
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
    body: size === 0 ? "" : read(start, end),
  };
}

/** Several ranges at once, or another unit, are answered with the whole. */
function readRange(range: string, size: number): { start: number; end: number } | "outside" | null {
  const [, from = "", to = ""] = /^bytes=(\d*)-(\d*)$/.exec(range) ?? [];
  if (!from && !to) return null;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return start > end ? "outside" : { start, end };
}
