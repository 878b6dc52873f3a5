import { readDataAddress } from "../../contract/data-address";
import { bytesReply } from "../file-reply";
import type { SchemeReply } from "../platform/types";

interface Medium {
  type: string;
  bytes: Buffer;
}

/** Gives a medium that is kept by its name, or the part of it that is asked for. */
export type StoredMedia = (name: string, range?: string) => SchemeReply | undefined;

export function serveStoredMedia(addressOf: (name: string) => string | null | undefined): StoredMedia {
  /** A player asks for a long one in many parts, so the last one stays decoded. */
  let played: [name: string, medium: Medium] | undefined;
  return (name, range) => {
    const medium = played?.[0] === name ? played[1] : readMedium(addressOf(name));
    if (!medium) return undefined;
    if (range) played = [name, medium];
    return replyWith(medium, range);
  };
}

export function mediumReply(address: string): SchemeReply | undefined {
  const medium = readMedium(address);
  return medium && replyWith(medium);
}

function readMedium(address: string | null | undefined): Medium | undefined {
  const medium = readDataAddress(address);
  if (!medium || !/^(?:image|audio|video)\//.test(medium.type)) return undefined;
  return { type: medium.type, bytes: Buffer.from(medium.base64, "base64") };
}

/** Opened by itself, a medium runs nothing. */
function replyWith({ type, bytes }: Medium, range?: string): SchemeReply {
  const headers = {
    "Content-Type": type,
    "Content-Security-Policy": "default-src 'none'; sandbox",
    "X-Content-Type-Options": "nosniff",
  };
  return bytesReply(bytes, headers, range);
}
