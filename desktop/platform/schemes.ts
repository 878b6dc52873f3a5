import { createHmac } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline, Readable } from "node:stream";
import { PARCEL_PATH, type Parcels } from "./parcels";
import type { SchemeHandler, Schemes, WindowOptions } from "./types";
import { acceptUpload } from "./upload";

/** Top documents cannot open further windows: the host is told and decides. */
const NO_POPUPS = "sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads";

interface Origin {
  logical: string;
  partition: string;
  handler: SchemeHandler;
}

export interface SchemeListener extends Schemes {
  /** Gives the address, which ends in the name, of a blank page that keeps the place of a window's first one. */
  blankPage(window: Pick<WindowOptions, "home" | "partition">, name: string, title: string): string;
  /** Gives the port. */
  listen(): Promise<number>;
  /** Whether the browser really uses this listener: a company's policy can set another proxy. */
  wasReached(): boolean;
  close(): void;
}

/**
 * Answers the application's own addresses. The browser has this listener as its only proxy, so every request of every
 * page arrives here, and whatever isn't ours ends here.
 *
 * A logical origin is served under a name that holds an HMAC over partition and origin: who doesn't know the name gets no
 * answer, and each partition has an origin, hence a storage, of its own. With another secret the pages lose what they stored.
 */
export function createSchemes(secret: string, parcels: Parcels): SchemeListener {
  const origins = new Map<string, Origin>();
  /** Their titles, by address. They are asked for before their origin has a handler. */
  const blankPages = new Map<string, string>();
  let wasReached = false;

  const server = createServer((request, response) => {
    answer(request, response).catch(() => response.destroy());
  });
  // A connection that Node closes while the browser reuses it would fail the request.
  Object.assign(server, { keepAliveTimeout: 0, requestTimeout: 0, headersTimeout: 0 });
  // Pages upload large messages over web sockets, which the browser asks a proxy to connect.
  server.on("connect", (request, socket) => {
    if (!origins.has((request.url ?? "").replace(/:80$/, ""))) return void socket.destroy();
    socket.write("HTTP/1.1 200 Connected\r\n\r\n");
    server.emit("connection", socket);
  });
  server.on("upgrade", (request, socket) => {
    const isOwn = request.url === PARCEL_PATH && request.headers.origin === `http://${request.headers.host}`;
    if (!isOwn || !origins.has(request.headers.host ?? "")) return void socket.destroy();
    parcels.takeUpload(acceptUpload(request, socket)).catch(() => socket.destroy());
  });

  function hostOf(logical: string, partition: string): string {
    const key = createHmac("sha256", secret).update(`${partition}\n${logical}`).digest("hex").slice(0, 32);
    return `${new URL(logical).host}-${key}.localhost`;
  }

  function findOrigin(address: string): { origin: Origin; url: URL } | null {
    const url = URL.canParse(address) ? new URL(address) : null;
    const origin = url && origins.get(url.hostname);
    if (!url || !origin || url.protocol !== "http:" || url.port || url.username || url.password) return null;
    return { origin, url };
  }

  const toPage: Schemes["toPage"] = (address, partition = "") => {
    const { protocol, host, pathname, search, hash } = new URL(address);
    return `http://${hostOf(`${protocol}//${host}`, partition)}${pathname || "/"}${search}${hash}`;
  };

  const toLogical: Schemes["toLogical"] = address => {
    const found = blankPages.has(address) ? null : findOrigin(address);
    return found && found.origin.logical + found.url.pathname + found.url.search + found.url.hash;
  };

  /** Replaces logical origins, and schemes that stand for all their origins, by the names under which pages know them. */
  function translatePolicy(policy: string, partition: string): string {
    return policy.replace(/[a-z][a-z0-9+.-]*:(?:\/\/[a-z0-9.-]+)?/gi, source => {
      const hosts = [...origins].filter(
        ([, origin]) =>
          origin.partition === partition && (source === origin.logical || origin.logical.startsWith(`${source}//`)),
      );
      return hosts.length ? hosts.map(([host]) => `http://${host}`).join(" ") : source;
    });
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const title = blankPages.get(request.url ?? "");
    if (title !== undefined) {
      response.setHeader("Content-Type", "text/html; charset=utf-8");
      return void response.end(blankDocument(title));
    }
    const found = findOrigin(request.url ?? "");
    const { "sec-fetch-site": site, "sec-fetch-dest": destination } = request.headers;
    const isOwn = site === "none" || site === "same-origin" || destination === "iframe";
    if (!found || !isOwn) {
      request.socket.destroy();
      return;
    }
    wasReached = true;
    const { origin, url } = found;
    if (url.pathname.startsWith(PARCEL_PATH)) {
      return parcels.answerFetch(url.pathname.slice(PARCEL_PATH.length), response);
    }
    const stopped = new AbortController();
    response.on("close", () => stopped.abort());
    const reply = await origin.handler({
      url: new URL(origin.logical + url.pathname + url.search),
      method: request.method ?? "GET",
      headers: request.headers,
      signal: stopped.signal,
      body: limit => readBody(request, limit),
    });
    response.statusCode = reply.status ?? 200;
    response.setHeader("Cache-Control", "no-store");
    const policies = destination === "document" ? [NO_POPUPS] : [];
    for (const [name, value] of Object.entries(reply.headers ?? {})) {
      if (/^content-security-policy$/i.test(name)) policies.push(translatePolicy(value, origin.partition));
      else response.setHeader(name, value);
    }
    if (policies.length) response.setHeader("Content-Security-Policy", policies);
    if (reply.body instanceof Readable) pipeline(reply.body, response, () => {});
    else response.end(request.method === "HEAD" ? undefined : reply.body);
  }

  return {
    blankPage({ home, partition }, name, title) {
      const address = new URL(`/${name}`, toPage(home, partition)).href;
      blankPages.set(address, title);
      return address;
    },
    handle(logical, handler, partition = "") {
      const host = hostOf(logical, partition);
      const origin = { logical, partition, handler };
      origins.set(host, origin);
      return () => {
        if (origins.get(host) === origin) origins.delete(host);
      };
    },
    toPage,
    toLogical,
    wasReached: () => wasReached,
    async listen() {
      await new Promise<void>((resolve, reject) => server.on("error", reject).listen(0, "127.0.0.1", resolve));
      return (server.address() as AddressInfo).port;
    },
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

/** Dark, so that no white window flashes up. */
export const blankDocument = (title: string): string =>
  `<title>${title.replace(/[&<]/g, sign => `&#${sign.charCodeAt(0)};`)}</title><link rel=icon href=data:,><body bgcolor=#15191c>`;

/** Fails with the member status 413 as soon as more bytes have come. */
export async function readBody(request: IncomingMessage, limit: number): Promise<Buffer> {
  const parts: Buffer[] = [];
  let length = 0;
  // Ending the request with the reading would also end the connection, and the page would get no answer.
  for await (const part of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    length += part.length;
    if (length > limit) break;
    parts.push(part);
  }
  if (length <= limit) return Buffer.concat(parts);
  // Only now does nobody read it any more. A rest that stays would keep the page, and whatever it asks next, waiting.
  request.resume();
  throw Object.assign(new Error("内容超过允许的大小。"), { status: 413 });
}
