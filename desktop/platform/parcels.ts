import { randomUUID } from "node:crypto";
import type { ServerResponse } from "node:http";
import { pipeline, Readable } from "node:stream";
import { bytesOf, type Message, readMessage } from "./message-format.js";
import type { Upload } from "./upload";

/** The path under every page's own address where its large messages come and go. */
export const PARCEL_PATH = "/__parcel/";

/** The page announces a parcel as soon as it has arrived, unless it has gone. */
const ANNOUNCEMENT_TIME_MS = 30_000;

/**
 * Large messages between pages and host. The control pipe is slow and has a limit, so it carries only a one-time ticket
 * for them. Those to a page are fetched; those to the host come over a web socket, because the browser copies the body of
 * a request several times.
 */
export interface Parcels {
  /** Keeps a message for the page to fetch once; gives its ticket. */
  offer(message: Message): string;
  withdraw(ticket: string): void;
  /** Gives what the page has sent under this ticket. */
  claim(ticket: string): unknown;
  answerFetch(ticket: string, response: ServerResponse): void;
  takeUpload(upload: Upload): Promise<void>;
}

/** In bytes. Pages get texts in UTF-16, as both sides have them in memory: UTF-8 would take several times as long. */
const lengthInPage = (text: string): number => text.length * 2;

export function createParcels(): Parcels {
  const outgoing = new Map<string, Message>();
  const incoming = new Map<string, unknown>();

  return {
    offer(message) {
      const ticket = randomUUID();
      outgoing.set(ticket, message);
      return ticket;
    },
    withdraw: ticket => void outgoing.delete(ticket),
    claim(ticket) {
      if (!incoming.has(ticket)) throw new Error("消息没有送达。");
      const value = incoming.get(ticket);
      incoming.delete(ticket);
      return value;
    },
    answerFetch(ticket, response) {
      const message = outgoing.get(ticket);
      outgoing.delete(ticket);
      response.writeHead(message ? 200 : 404, { "Cache-Control": "no-store" });
      if (message) pipeline(Readable.from(bytesOf(message, lengthInPage, encode)), response, () => {});
      else response.end();
    },
    async takeUpload(upload) {
      const ticket = randomUUID();
      incoming.set(ticket, await readMessage(upload.next, decode));
      setTimeout(() => incoming.delete(ticket), ANNOUNCEMENT_TIME_MS).unref();
      await upload.answer(ticket);
    },
  };
}

const encode = (text: string): Buffer => Buffer.from(text, "utf16le");

const decode = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString();
