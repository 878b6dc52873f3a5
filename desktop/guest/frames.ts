import { randomUUID } from "node:crypto";
import { framePolicy } from "../../contract/guest";
import type { SchemeReply } from "../platform/types";
import { failure, json } from "./envelope";

/** Documents that pages put into frames. Who doesn't know a document's ticket can't see it. */
export interface Frames {
  /** Answers with the document's address. */
  keep(document: Buffer): SchemeReply;
  show(ticket: string): SchemeReply;
}

export const MAX_FRAME_BYTES = 4 * 1024 * 1024;
const MOST = 128;

export function createFrames(most = MOST): Frames {
  /** By ticket, oldest first. */
  const documents = new Map<string, Buffer>();
  return {
    keep(document) {
      const [oldest] = documents.keys();
      if (oldest && documents.size >= most) documents.delete(oldest);
      const ticket = randomUUID();
      documents.set(ticket, document);
      return json({ url: `/__frames/${ticket}` });
    },
    show(ticket) {
      const document = documents.get(ticket);
      if (!document) return failure(404, "互动页面已关闭。");
      const headers = {
        "Content-Type": "text/html; charset=utf-8",
        "Content-Security-Policy": framePolicy,
        // Holds back what no content policy does: calls, and the look-up of other addresses. Firefox, which doesn't know it,
        // still connects to whatever a link of the kind "preconnect" names.
        "Connection-Allowlist": "(response-origin)",
        "Cache-Control": "no-store",
        "X-Content-Type-Options": "nosniff",
      };
      return { headers, body: document };
    },
  };
}
