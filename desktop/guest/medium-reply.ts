import { readDataAddress } from "../../contract/data-address";
import { bytesReply } from "../file-reply";
import type { SchemeReply } from "../platform/types";

/** The bytes of a data address, or the part of them that is asked for. Opened by itself, a medium runs nothing. */
export function mediumReply(address: string | null | undefined, range?: string): SchemeReply | undefined {
  const medium = readDataAddress(address);
  if (!medium || !/^(?:image|audio|video)\//.test(medium.type)) return undefined;
  const headers = {
    "Content-Type": medium.type,
    "Content-Security-Policy": "default-src 'none'; sandbox",
    "X-Content-Type-Options": "nosniff",
  };
  return bytesReply(Buffer.from(medium.base64, "base64"), headers, range);
}
