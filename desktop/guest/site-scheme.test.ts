import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { afterAll, expect, test } from "vitest";
import { studioRouteId } from "../../contract/guest";
import type { SchemeRequest } from "../platform/types";
import { serveStoredMedia } from "./medium-reply";
import { readerPreferences } from "./reader-preferences";
import { createRelay, type Guest } from "./relay";
import { serveSite } from "./site-scheme";

const folder = mkdtempSync(join(tmpdir(), "ltxy-site-"));
afterAll(() => rmSync(folder, { recursive: true }));

const shipped = `assets/site-media/${"a".repeat(64)}.mp4`;
const files: [path: string, text: string][] = [
  ["app/assets/site-ui/index.html", "page"],
  ["app/assets/site-ui/application.js", "script"],
  ["app/assets/dunes.webp", "dunes"],
  ["app/assets/secret.webp", "secret"],
  ["app/assets/fonts/fonts.css", "fonts"],
  ["app/package.json", "package"],
  [`data/site-media/${"a".repeat(64)}.mp4`, "film"],
];
for (const [path, text] of files) {
  mkdirSync(join(folder, path, ".."), { recursive: true });
  writeFileSync(join(folder, path), text);
}

const picture = Buffer.from("picture");
const asked: unknown[] = [];

function openSite(sessionInfo: Guest["sessionInfo"] = {}) {
  const guest: Guest = { id: "window", sessionInfo, media: new Set(["b".repeat(64)]) };
  const relay = createRelay((channel, payload) => {
    const { id, req } = payload as { id: string; req: unknown };
    if (channel !== "replica:request") return;
    asked.push(req);
    queueMicrotask(() =>
      relay.complete({ id, data: { type: "image/png", url: `data:image/png;base64,${picture.toString("base64")}` } }),
    );
  });
  const dataFolder = join(folder, "data");
  const parts = { appRoot: join(folder, "app"), dataFolder, relay, settingsOf: readerPreferences(dataFolder) };
  const storedMedia = serveStoredMedia(() => `data:image/webp;base64,${picture.toString("base64")}`);
  const site = serveSite({ ...parts, storedMedia }, guest);
  return async (line: string, { body = "", headers = {} }: { body?: string | Buffer; headers?: object } = {}) => {
    const [method = "", path = ""] = line.split(" ");
    const request: SchemeRequest = {
      url: new URL(path, "ltxy-site://app"),
      method,
      headers: headers as SchemeRequest["headers"],
      signal: new AbortController().signal,
      async body(limit) {
        if (body.length > limit) throw Object.assign(new Error("too large"), { status: 413 });
        return Buffer.from(body);
      },
    };
    const reply = await site(request);
    const sent = reply.body as string | Buffer | Readable | undefined;
    const read = typeof sent === "string" || Buffer.isBuffer(sent) ? String(sent) : sent ? await text(sent) : "";
    return { status: reply.status ?? 200, headers: reply.headers ?? {}, text: read };
  };
}

const paths: [line: string, status: number, text: string][] = [
  ["GET /studio", 200, "page"],
  ["GET /studio/a", 200, "page"],
  ["GET /play/desktop-id-6Zu-/", 200, "page"],
  ["GET /application.js", 200, "script"],
  ["GET /assets/dunes.webp", 200, "dunes"],
  ["GET /assets/fonts/fonts.css", 200, "fonts"],
  [`GET /${shipped}`, 200, "film"],
  ["GET /assets/secret.webp", 404, "文件不存在。"],
  ["GET /package.json", 404, "文件不存在。"],
  ["GET /assets/fonts/%2e%2e/%2e%2e/package.json", 404, "文件不存在。"],
  ["GET /assets%2f..%2f..%2fpackage.json", 404, "页面不存在。"],
  ["GET /studio/a/b", 404, "文件不存在。"],
  ["GET /%E0%A4%A", 400, "请求无法处理。"],
  ["POST /application.js", 405, "不支持的请求。"],
  ["GET /__frames/none", 404, "互动页面已关闭。"],
  ["GET /__scene-image?message=m%7C1&item=one", 200, "picture"],
  ["GET /__scene-image?message=m&item=a/b", 400, "插图标识无效。"],
];
test.each(paths)("%s gives %i", async (line, status, text) => {
  const reply = await openSite()(line);
  expect([reply.status, reply.text]).toEqual([status, expect.stringContaining(text)]);
});

const media: [who: string, session: Guest["sessionInfo"], known: number, other: number][] = [
  ["a window that plays a book loads the pictures that it was given", { bookId: "雾" }, 200, 404],
  ["an author's window loads those of drafts that an earlier one has kept, too", {}, 200, 200],
];
test.each(media)("%s", async (_who, session, known, other) => {
  const ask = openSite(session);
  const statusOf = async (sign: string) => (await ask(`GET /assets/stored/${sign.repeat(64)}.webp`)).status;
  expect([await statusOf("b"), await statusOf("c")]).toEqual([known, other]);
});

test("the oldest of too many frame documents goes, and none may be too large", async () => {
  const ask = openSite();
  const post = async (body: string) => JSON.parse((await ask("POST /__frames", { body })).text).url;
  const first = await post("<p>0");
  const second = await post("<p>1");
  for (let count = 2; count < 129; count++) await post("<p>");
  expect((await ask(`GET ${first}`)).status).toBe(404);
  const { text, headers } = await ask(`GET ${second}`);
  expect([text, headers["Content-Security-Policy"]]).toEqual([
    "<p>1",
    expect.stringContaining("sandbox allow-scripts allow-forms;"),
  ]);
  const limit = 4 * 1024 * 1024;
  expect((await ask("POST /__frames", { body: "x".repeat(limit) })).status).toBe(200);
  expect((await ask("POST /__frames", { body: "x".repeat(limit + 1) })).status).toBe(413);
});

test("forms and JSON reach the main window as values", async () => {
  const ask = openSite();
  const form = new FormData();
  form.set("name", "雾");
  form.set("__proto__", "x");
  form.set("file", new File(["port"], "港.png", { type: "image/png" }));
  const sent = new Response(form);
  const headers = { "content-type": sent.headers.get("content-type") };
  asked.length = 0;
  await ask("POST /api/upload?a=1&a=2", { body: Buffer.from(await sent.arrayBuffer()), headers });
  await ask("PUT /api/my/apps/%E9%9B%BE", { body: '{"name":"港"}' });
  expect(asked).toEqual([
    {
      method: "POST",
      path: "/upload",
      query: { a: "2" },
      body: {
        name: "雾",
        file: { name: "港.png", size: 4, type: "image/png", data: "data:image/png;base64,cG9ydA==" },
      },
    },
    { method: "PUT", path: "/my/apps/雾", query: {}, body: { name: "港" } },
  ]);
  expect((await ask("POST /api/upload", { body: "{" })).status).toBe(400);
});

test("the windows of one book share its reader settings, and a late change changes nothing", async () => {
  const windows = [openSite({ bookId: "雾", routeId: "r" }), openSite({ bookId: "雾", routeId: "r", saveId: "s" })];
  const [one, other] = windows as [(typeof windows)[0], (typeof windows)[0]];
  const client = "0".repeat(36);
  const patch = (change: object) => one("PATCH /__reader-settings/r", { body: JSON.stringify({ client, ...change }) });
  const command = { id: "look", name: "看", text: "看四周" };
  await patch({ order: 5, opacity: 40, put: command });
  await patch({ order: 4, opacity: 70, toolbar: true });
  await patch({ order: 6, opacity: 101, css: "p { color: red }" });
  expect(JSON.parse((await other("GET /__reader-settings/r")).text)).toEqual({
    opacity: 40,
    toolbar: true,
    css: "p { color: red }",
    commands: [command],
  });
  const preview = await openSite()(`GET /__reader-settings/${studioRouteId("雾")}`);
  expect(JSON.parse(preview.text)).toMatchObject({ opacity: 40 });
  const refused: [change: object, status: number][] = [
    [{ order: 0 }, 400],
    [{ order: 7, put: { ...command, id: "other" } }, 400],
    [{ order: 8, put: { ...command, text: "x".repeat(64_000) } }, 413],
  ];
  for (const [change, status] of refused) expect((await patch(change)).status).toBe(status);
  expect((await one("GET /__reader-settings/other")).status).toBe(403);
  await patch({ order: 9, remove: "look" });
  expect(JSON.parse((await one("GET /__reader-settings/r")).text).commands).toEqual([]);
});
