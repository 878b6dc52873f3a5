import { createHash } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { createTaker, type Take } from "./message-format.js";

const PROTOCOL_KEY = "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
const TEXT_FRAME = 0x81;
const CLOSE_FRAME = 0x88;

/** As much of a web socket as one message from a page needs: the bytes it sends, and a short text in return. */
export interface Upload {
  /** The next bytes; their memory is used again afterwards. Null when the page has closed. */
  next(): Promise<Uint8Array | null>;
  /** Sends a text of at most 125 bytes, and closes. */
  answer(text: string): Promise<void>;
}

export function acceptUpload(request: IncomingMessage, socket: Duplex): Upload {
  const key = createHash("sha1").update(`${request.headers["sec-websocket-key"]}${PROTOCOL_KEY}`).digest("base64");
  const head = ["HTTP/1.1 101 Switching Protocols", "Upgrade: websocket", "Connection: Upgrade"];
  socket.write([...head, `Sec-WebSocket-Accept: ${key}`, "", ""].join("\r\n"));

  const chunks = (socket as AsyncIterable<Buffer>)[Symbol.asyncIterator]();
  const take = createTaker(async () => (await chunks.next()).value ?? null);
  return {
    next: () => readPayload(take),
    async answer(text) {
      socket.write(Buffer.from([TEXT_FRAME, text.length, ...Buffer.from(text), CLOSE_FRAME, 0]));
      await readPayload(take); // the page closes too, so it has read the answer
      socket.destroy();
    },
  };
}

/** A frame is a head of 2 to 10 bytes, a mask of 4, and the payload. How the page's bytes are divided into frames means nothing. */
async function readPayload(take: Take): Promise<Uint8Array | null> {
  const [kind, size = 0] = await take(2);
  if (kind === CLOSE_FRAME) return null;
  const short = size & 0x7f;
  const length = short < 126 ? short : readNumber(await take(short === 126 ? 2 : 8));
  const mask = new Int32Array((await take(4)).slice().buffer)[0] ?? 0;
  const payload = await take(length);
  const words = new Int32Array(payload.buffer, 0, Math.ceil(length / 4));
  for (let at = 0; at < words.length; at++) words[at] = (words[at] ?? 0) ^ mask;
  return payload;
}

const readNumber = (bytes: Uint8Array) => bytes.reduce((number, byte) => number * 256 + byte, 0);
