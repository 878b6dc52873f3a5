import { request } from "node:http";
import { connect } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createParcels, PARCEL_PATH } from "./parcels";
import { createSchemes } from "./schemes";

const schemes = createSchemes("secret", createParcels());
let port = 0;

beforeAll(async () => {
  port = await schemes.listen();
  schemes.handle("ltxy://app", ({ url, method }) => ({ body: `${method} ${url}` }));
  schemes.handle("ltxy-widget://view", () => ({
    headers: {
      "content-security-policy": "img-src data:; frame-src ltxy-widget: ltxy://app; frame-ancestors ltxy://app",
    },
  }));
  schemes.handle("ltxy://app", () => ({ body: "partition" }), "other");
});
afterAll(() => schemes.close());

interface Heard {
  body: string;
  policy?: string | string[];
}

/** As a browser asks its proxy; null when the listener hangs up. */
function ask(path: string, headers: Record<string, string> = {}): Promise<Heard | null> {
  return new Promise(resolve => {
    const asked = request({ port, path, headers: { "Sec-Fetch-Site": "same-origin", ...headers } }, reply => {
      let body = "";
      reply.setEncoding("utf8").on("data", text => (body += text));
      reply.on("end", () => resolve({ body, policy: reply.headers["content-security-policy"] }));
    });
    asked.on("error", () => resolve(null)).end();
  });
}

test("an address is answered under its mapped name, for each partition its own", async () => {
  const page = schemes.toPage("ltxy://app/a/b.html?c=1");
  expect(await ask(page)).toMatchObject({ body: "GET ltxy://app/a/b.html?c=1" });
  expect(schemes.toLogical(`${page}#d`)).toBe("ltxy://app/a/b.html?c=1#d");
  const other = schemes.toPage("ltxy://app/", "other");
  expect(new URL(other).host).not.toBe(new URL(page).host);
  expect(await ask(other)).toMatchObject({ body: "partition" });
});

test("a blank page is answered before its origin is, and is none of the application's", async () => {
  const blank = schemes.blankPage({ home: "ltxy://later/a?b" }, "one", "<i>雾");
  expect(blank).toBe(new URL("/one", schemes.toPage("ltxy://later/")).href);
  expect((await ask(blank, { "Sec-Fetch-Site": "none" }))?.body).toContain("<title>&#60;i>雾</title>");
  schemes.handle("ltxy://later", () => ({ body: "" }));
  expect(schemes.toLogical(blank)).toBeNull();
});

test("who knows the port but not the name gets no answer", async () => {
  const { host, hostname } = new URL(schemes.toPage("ltxy://app/"));
  const refused: [path: string, headers?: Record<string, string>][] = [
    ["/index.html"],
    ["/index.html", { Host: host }],
    ["http://127.0.0.1/"],
    ["http://app.localhost/"],
    [`http://${hostname}:81/`],
    [`https://${hostname}/`],
    ["http://example.com/"],
    // A page of another origin, which may have learnt the name.
    [`http://${hostname}/`, { "Sec-Fetch-Site": "cross-site", "Sec-Fetch-Dest": "image" }],
  ];
  for (const [path, headers] of refused) expect(await ask(path, headers), path).toBeNull();
});

test("a tunnel leads to our own pages' uploads only, and only from their own origin", async () => {
  const { hostname } = new URL(schemes.toPage("ltxy://app/"));
  const tunnel = (target: string, origin: string) =>
    new Promise<string>(resolve => {
      let heard = "";
      const socket = connect(port, "127.0.0.1", () =>
        socket.write(`CONNECT ${target} HTTP/1.1\r\nHost: ${target}\r\n\r\n`),
      );
      socket.on("error", () => {}).on("close", () => resolve(heard));
      socket.setEncoding("utf8").on("data", (text: string) => {
        heard += text.split("\r\n")[0];
        if (!text.includes("Connected")) return void socket.end();
        const upgrade = ["Upgrade: websocket", "Connection: Upgrade", "Sec-WebSocket-Key: x", `Origin: ${origin}`];
        socket.write([`GET ${PARCEL_PATH} HTTP/1.1`, `Host: ${hostname}`, ...upgrade, "", ""].join("\r\n"));
      });
    });
  expect(await tunnel("example.com:80", "")).toBe("");
  expect(await tunnel(`${hostname}:80`, "null")).toBe("HTTP/1.1 200 Connected");
  expect(await tunnel(`${hostname}:80`, `http://${hostname}`)).toContain("101 Switching Protocols");
});

test("a policy names origins as pages know them", async () => {
  const app = new URL(schemes.toPage("ltxy://app/")).origin;
  const widget = schemes.toPage("ltxy-widget://view/1");
  const reply = await ask(widget, { "Sec-Fetch-Site": "cross-site", "Sec-Fetch-Dest": "iframe" });
  expect(reply?.policy).toBe(`img-src data:; frame-src ${new URL(widget).origin} ${app}; frame-ancestors ${app}`);
});

test("a body over its limit is refused while it is read, and the page hears of it", async () => {
  schemes.handle("ltxy://posts", async ({ body }) => ({
    status: await body(1000).then(
      () => 200,
      ({ status }) => status,
    ),
  }));
  const post = (size: number) =>
    new Promise<number | undefined>((done, fail) => {
      const headers = { "Sec-Fetch-Site": "same-origin" };
      const asked = request({ port, path: schemes.toPage("ltxy://posts/"), method: "POST", headers }, reply => {
        done(reply.resume().statusCode);
      });
      asked.on("error", fail).end(Buffer.alloc(size));
    });
  expect([await post(1000), await post(3_000_000)]).toEqual([200, 413]);
});
