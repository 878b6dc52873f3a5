import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline, Readable } from "node:stream";
import { failure } from "../desktop/guest/envelope";
import { readBody } from "../desktop/platform/schemes";
import type { SchemeHandler } from "../desktop/platform/types";

export interface Server {
  /** Such as "http://127.0.0.1:8030". */
  address: string;
  close(): Promise<void>;
}

/** Only this machine is answered, and only under its own name: another site's name could be made to lead here too. */
const ownName = /^(?:127\.0\.0\.1|localhost|\[::1\])(?::\d+)?$/;

export async function listen(handler: SchemeHandler, port: number): Promise<Server> {
  const server = createServer((request, response) => {
    answer(handler, request, response).catch(error => {
      console.error(error);
      response.destroy();
    });
  });
  // Of its own accord Node refuses it without a word.
  server.on("clientError", (error: NodeJS.ErrnoException, socket) => {
    // What still comes of it must be let in, or the answer is cut off.
    if (socket.writableEnded) return;
    if (error.code !== "HPE_HEADER_OVERFLOW") return void socket.destroy();
    const { headers, body } = failure(431, "内容太长了。");
    const lines = Object.entries({ ...headers, Connection: "close" }).map(line => line.join(": "));
    socket.end(["HTTP/1.1 431 Request Header Fields Too Large", ...lines, "", body].join("\r\n"));
  });
  // A connection that closes while a page reuses it would fail the request.
  Object.assign(server, { keepAliveTimeout: 0, requestTimeout: 0 });
  await new Promise<void>((listening, failed) => {
    server.once("error", failed).listen(port, "127.0.0.1", listening);
  });
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise(closed => {
        server.close(() => closed());
        server.closeAllConnections();
      }),
  };
}

async function answer(handler: SchemeHandler, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { method = "GET", headers, url = "/" } = request;
  const leaving = new AbortController();
  response.once("close", () => leaving.abort());
  const { host = "", origin = "" } = headers;
  // A page of another site may send something without being let read the answer.
  const isFromHere = !origin || method === "GET" || ownName.test(origin.replace("http://", ""));
  const reply =
    ownName.test(host) && isFromHere
      ? await handler({
          url: new URL(`http://site${url.startsWith("/") ? url : "/"}`),
          method,
          headers,
          signal: leaving.signal,
          body: limit => readBody(request, limit),
        })
      : failure(403, "这个服务只回应本机地址。");
  response.writeHead(reply.status ?? 200, reply.headers);
  if (reply.body instanceof Readable) {
    if (method === "HEAD") reply.body.destroy();
    else return void pipeline(reply.body, response, () => {});
  }
  response.end(method === "HEAD" ? undefined : reply.body);
}
