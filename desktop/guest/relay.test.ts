import type { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ReplicaRequest } from "../../contract/bridge";
import { createRelay, type Guest } from "./relay";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function openRelay() {
  const told: [channel: string, payload: unknown][] = [];
  const relay = createRelay((channel, payload) => void told.push([channel, payload]));
  const guest: Guest = { id: "window", sessionInfo: {}, media: new Set() };
  const leaving = new AbortController();
  const ask = (method: string, path: string) =>
    relay.dispatch(guest, { method, path, query: {}, body: {} }, leaving.signal);
  const ids = () =>
    told.filter(([channel]) => channel === "replica:request").map(([, asked]) => (asked as ReplicaRequest).id);
  const cancelled = () => told.filter(([channel]) => channel === "replica:cancel").map(([, id]) => id);
  return { relay, guest, leaving, ask, ids, cancelled, told };
}

const failed = (text: string) => ({ event: "error", data: { message: text, error: text, msg: text } });
const line = (event: unknown) => `data: ${JSON.stringify(event)}\n\n`;

test("answers in the envelope that the reply calls for", async () => {
  const { relay, ask, ids, guest } = openRelay();
  const replies = [ask("GET", "/a"), ask("GET", "/b"), ask("GET", "/apps/chat-messages")];
  const [first, second, third] = ids();
  relay.complete({ id: first, event: { event: "text", data: {} } });
  relay.complete({ id: first, media: ["hash"] });
  relay.complete({ id: second, error: "不行。" });
  relay.complete({ id: third, error: "没有。", status: 404 });
  const [a, b, c] = await Promise.all(replies);
  expect([a?.status, a?.body]).toEqual([200, '{"code":0,"data":null}']);
  expect([b?.status, b?.body]).toEqual([400, '{"code":400,"error":"不行。","message":"不行。","msg":"不行。"}']);
  expect(c?.status).toBe(404);
  expect(guest.media).toEqual(new Set(["hash"]));
});

test("a streamed answer holds what was written, and its failure", async () => {
  const { relay, ask, ids } = openRelay();
  const { body } = await ask("POST", "/apps/chat-messages/");
  const [id] = ids();
  const event = { event: "text", data: { delta: "雾\n散了" } };
  relay.complete({ id, event });
  relay.complete({ id, error: "停了。" });
  relay.complete({ id, event });
  expect(await text(body as Readable)).toBe(line(event) + line(failed("停了。")));
});

test("what nobody answers ends after a quarter of an hour", async () => {
  const { ask, ids, cancelled } = openRelay();
  const stream = await ask("POST", "/my/apps/x/preview");
  const plain = ask("GET", "/a");
  vi.advanceTimersByTime(15 * 60_000);
  expect((await plain).status).toBe(499);
  expect(await text(stream.body as Readable)).toBe(line(failed("请求超时。")));
  expect(cancelled()).toEqual(ids());
});

test("the main window learns when a page stops reading, or its window closes", async () => {
  const { relay, guest, leaving, ask, ids, cancelled } = openRelay();
  await ask("POST", "/apps/chat-messages");
  // One of the studio's windows closes, and others of them stay.
  const assistance = ask("POST", "/studio/ai-fill");
  leaving.abort();
  expect((await assistance).status).toBe(499);
  expect(cancelled()).toEqual(ids());
  const plain = ask("GET", "/a");
  relay.abandon(guest);
  expect((await plain).body).toContain("作品窗口已关闭。");
  expect(cancelled()).toEqual(ids());
});

test("a new page of the main window fails what the old one was asked, and answers what came meanwhile", async () => {
  const { relay, ask, ids } = openRelay();
  const old = ask("GET", "/old");
  relay.suspend();
  expect((await old).status).toBe(499);
  const next = ask("GET", "/next");
  expect(ids()).toHaveLength(1);
  relay.resume();
  relay.complete({ id: ids()[1], data: 1 });
  expect((await next).body).toBe('{"code":0,"data":1}');
});
