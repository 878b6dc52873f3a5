import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { labelOf, openParcel, takeApart } from "./message.js";

/** The path under every page's own address where its large messages come and go. */
export const PARCEL_PATH = "/__parcel/";

/** Messages above this length, in UTF-16 units, travel as HTTP bodies: the control pipe is slow and has a limit. */
export const SMALL_MESSAGE = 64 * 1024;

const LARGEST_PARCEL = 1024 * 1024 * 1024;

/** The page announces a parcel as soon as it has arrived, unless it has gone. */
const ANNOUNCEMENT_TIME_MS = 30_000;

export interface Parcels {
  /** Keeps a parcel for the page to fetch once; gives its ticket. */
  offer(blocks: Uint8Array[]): string;
  withdraw(ticket: string): void;
  /** Opens the parcel that the page has sent. */
  open(ticket: string): unknown;
  answer(ticket: string, request: IncomingMessage, response: ServerResponse): Promise<void>;
}

export function createParcels(): Parcels {
  const outgoing = new Map<string, Uint8Array[]>();
  const incoming = new Map<string, Buffer>();

  return {
    offer(blocks) {
      const ticket = randomUUID();
      outgoing.set(ticket, blocks);
      return ticket;
    },
    withdraw: ticket => void outgoing.delete(ticket),
    open(ticket) {
      const parcel = incoming.get(ticket);
      incoming.delete(ticket);
      if (!parcel) throw new Error("消息没有送达。");
      return openParcel(parcel, decode);
    },
    async answer(ticket, request, response) {
      if (request.method === "POST") {
        const made = randomUUID();
        incoming.set(made, await readBody(request, LARGEST_PARCEL));
        setTimeout(() => incoming.delete(made), ANNOUNCEMENT_TIME_MS).unref();
        response.end(made);
        return;
      }
      const blocks = outgoing.get(ticket);
      outgoing.delete(ticket);
      response.writeHead(blocks ? 200 : 404, { "Cache-Control": "no-store" });
      for (const block of blocks ?? []) response.write(block);
      response.end();
    },
  };
}

/** The message as one text when it is small, otherwise as the blocks of a parcel. */
export function pack(value: unknown): string | Uint8Array[] {
  const { json, parts } = takeApart(value);
  if (!parts.length && json.length <= SMALL_MESSAGE) return json;
  const blocks = [json, ...parts].map(part => (typeof part === "string" ? Buffer.from(part) : part));
  return [Buffer.from(labelOf(blocks.map(block => block.length))), ...blocks];
}

export async function readBody(request: IncomingMessage, limit: number): Promise<Buffer> {
  const parts: Buffer[] = [];
  let length = 0;
  for await (const part of request as AsyncIterable<Buffer>) {
    length += part.length;
    if (length > limit) throw new Error("内容超过允许的大小。");
    parts.push(part);
  }
  return Buffer.concat(parts);
}

export const decode = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString();
