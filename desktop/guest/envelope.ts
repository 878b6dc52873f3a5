import type { Envelope } from "../../contract/guest";
import type { SchemeReply } from "../platform/types";

const jsonHeaders = {
  "Content-Type": "application/json",
  "Cache-Control": "no-store",
  "X-Content-Type-Options": "nosniff",
};

export const json = (value: unknown, status = 200): SchemeReply => ({
  status,
  headers: jsonHeaders,
  body: JSON.stringify(value),
});

export const success = (data: unknown): SchemeReply => json({ code: 0, data: data ?? null } satisfies Envelope);

export const failure = (status: number, text: string): SchemeReply =>
  json({ code: status, error: text, message: text, msg: text } satisfies Envelope, status);
