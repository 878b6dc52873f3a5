import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { describeRequestError, onSpent } from "./site-api";
import { streamWithRecovery } from "./stream-recovery";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const events = [
  { event: "start", data: { task_id: "t" } },
  { event: "text", data: { delta: "雾里有灯。" } },
  { event: "message_end", data: { message_id: "m", answer: "雾里有灯。" } },
];
const wholeAnswer = events.map(event => `data: ${JSON.stringify(event)}\n\n`).join("");

const offline = {};

/** A stream that breaks after its second event, and then what the service says of the request, the last one for ever. */
function breakStream(...operations: (object | null)[]): string[] {
  const asked: string[] = [];
  vi.stubGlobal("localStorage", { getItem: () => null });
  vi.stubGlobal("fetch", async (address: string) => {
    asked.push(address);
    if (address === "/api/apps/chat-messages") {
      const start = events.slice(0, 2).map(event => `data: ${JSON.stringify(event)}\n\n`);
      return new Response(
        new ReadableStream({
          pull(stream) {
            const next = start.shift();
            if (next) stream.enqueue(new TextEncoder().encode(next));
            else stream.error(new TypeError("network error"));
          },
        }),
      );
    }
    const data = operations.length > 1 ? operations.shift() : operations[0];
    if (data === offline) throw new TypeError("Failed to fetch");
    return Response.json(data ? { code: 0, data } : { code: 404, msg: "没有找到这项内容，它可能已被删除。" });
  });
  return asked;
}

async function receive(signal?: AbortSignal) {
  const seen: string[] = [];
  const done = streamWithRecovery(
    "/apps/chat-messages",
    { request_id: "r 1" },
    ({ event }) => void seen.push(event),
    signal,
  );
  const end = done.then(() => "", describeRequestError);
  await vi.runAllTimersAsync();
  return { seen, failure: await end };
}

test("a reply that is still being written is waited for, and each event comes once", async () => {
  const running = Array.from({ length: 30 }, () => ({ state: "running", status: 0, body: "" }));
  const asked = breakStream(null, ...running, { state: "completed", status: 200, body: wholeAnswer });
  expect(await receive()).toEqual({ seen: ["start", "text", "message_end"], failure: "" });
  expect(asked.slice(1)).toEqual(Array(32).fill("/api/operations/r%201"));
});

test("a reply that has begun is waited for until the connection is back", async () => {
  breakStream(...Array(60).fill(offline), { state: "completed", status: 200, body: wholeAnswer });
  expect(await receive()).toEqual({ seen: ["start", "text", "message_end"], failure: "" });
});

test("a reply that came while the machine slept is there when it wakes", async () => {
  const untilNextDay = {
    get state() {
      vi.setSystemTime(Date.now() + 86_400_000);
      return "running";
    },
  };
  breakStream(untilNextDay, { state: "completed", status: 200, body: wholeAnswer });
  expect(await receive()).toEqual({ seen: ["start", "text", "message_end"], failure: "" });
});

test.each([
  [{ state: "completed", status: 400, body: JSON.stringify({ code: 400, msg: "积分不足。" }) }, "积分不足。", 1],
  [{ state: "completed", status: 502, body: "<html>" }, "原请求未完成，请刷新记录", 1],
  [{ state: "interrupted" }, "连接已断开，请刷新会话确认原请求结果后再发送，避免重复操作", 1],
  [null, "连接已断开，请刷新会话确认原请求结果后再发送，避免重复操作", 10],
  [{ state: "running" }, "连接已断开，请刷新会话确认原请求结果后再发送，避免重复操作", 121],
])("%j ends with a sentence", async (operation, sentence, times) => {
  const asked = breakStream(operation);
  expect(await receive()).toEqual({ seen: ["start", "text"], failure: sentence });
  expect(asked).toHaveLength(1 + times);
});

test("whoever leaves hears no more of the reply, but may have paid for it", async () => {
  const running = { state: "running" };
  const asked = breakStream(running, running, { state: "completed", status: 200, body: wholeAnswer });
  const look = vi.fn();
  const forget = onSpent(look);
  const leaving = new AbortController();
  setTimeout(() => leaving.abort(), 3000);
  expect(await receive(leaving.signal)).toEqual({ seen: ["start", "text"], failure: "已取消" });
  expect([asked.length, look.mock.calls.length]).toEqual([4, 1]);
  forget();
});
