import { afterEach, expect, test, vi } from "vitest";
import { apiRequest, describeRequestError, siteApi, streamPost } from "./site-api";

afterEach(() => vi.unstubAllGlobals());

/** Answers requests one after the other; an error breaks the connection. */
function serve(...answers: (object | string | Error)[]) {
  const ids: unknown[] = [];
  vi.stubGlobal("localStorage", { getItem: () => null });
  vi.stubGlobal("fetch", async (_address: string, { body }: RequestInit) => {
    ids.push(JSON.parse(String(body ?? "{}")).request_id);
    const answer = answers.shift() ?? { code: 0, data: null };
    if (answer instanceof Error) throw answer;
    return new Response(typeof answer === "string" ? answer : JSON.stringify(answer));
  });
  return ids;
}

const refusal = { code: 400, error: "", message: "", msg: "网络小说还没有标题。" };
const failures: [what: string, path: string, answer: object | string, sentence: string][] = [
  ["a refusal", "/ip/works", refusal, refusal.msg],
  ["a broken connection", "/ip/works", new TypeError("Failed to fetch"), "网络连接中断，请恢复连接后重试。"],
  ["half an answer", "/ip/works", '{"code":0,"da', "网络连接中断，请恢复连接后重试。"],
  [
    "a broken conversation",
    "/conversations/delete",
    new TypeError("Failed to fetch"),
    "网络连接中断，已保留当前对话。请恢复连接后重试。",
  ],
];
test.each(failures)("%s is one Chinese sentence", async (_what, path, answer, sentence) => {
  serve(answer);
  await expect(siteApi.post(path, {}).catch(describeRequestError)).resolves.toBe(sentence);
});

test.each([
  new TypeError("Failed to fetch dynamically imported module: https://example.com/static/auth-dialog.js"),
  new TypeError("error loading dynamically imported module: https://example.com/static/auth-dialog.js"),
  new TypeError("Importing a module script failed."),
  new Error("Unable to preload CSS for /static/support-panel.css"),
])("a part of the page that can't be fetched is a broken connection: %s", error => {
  expect(describeRequestError(error)).toBe("网络连接中断，请恢复连接后重试。");
});

test("what was posted and not answered keeps its id until the service has answered", async () => {
  const ids = serve(new TypeError("Failed to fetch"), refusal);
  const send = (content: string) => siteApi.post("/apps/comments", { content }).catch(() => {});
  await send("好看");
  await send("好看");
  await send("好看");
  await send("真好看");
  expect(ids[1]).toBe(ids[0]);
  expect(new Set(ids).size).toBe(3);
});

test("a request that should also reach the service from a page that ends gets there however long it is", async () => {
  serve();
  const { fetch } = globalThis;
  vi.stubGlobal("fetch", (address: string, request: RequestInit) =>
    request.keepalive && new Blob([String(request.body)]).size > 65_536
      ? Promise.reject(new TypeError("Failed to fetch"))
      : fetch(address, request),
  );
  const body = { inputs: { story: "雾".repeat(30_000) } };
  await apiRequest("/conversations/unfinished", { method: "POST", body, keepalive: true });
});

test("words whose answer was lost can be said again once something else has been said", async () => {
  const lost = serve(new TypeError("Failed to fetch"));
  await siteApi.post("/rooms/messages", { content: "早" }).catch(() => {});
  const ids = serve({ code: 0, data: {} });
  for (const content of ["有人吗", "早"]) await siteApi.post("/rooms/messages", { content });
  expect(ids).not.toContain(lost[0]);
});

test("a stream that breaks off is a lost answer, and one that is given up is not", async () => {
  const event = 'data: {"event":"text","data":{"delta":"潮"}}\n\n';
  const broken = new ReadableStream({
    start(controller) {
      controller.enqueue(new TextEncoder().encode(event));
    },
    pull(controller) {
      controller.error(new TypeError("network error"));
    },
  });
  const seen: unknown[] = [];
  vi.stubGlobal("localStorage", { getItem: () => null });
  vi.stubGlobal("fetch", async (_: string, { signal }: RequestInit) => {
    signal?.throwIfAborted();
    return new Response(broken);
  });
  const stream = (signal?: AbortSignal) =>
    streamPost("/apps/chat-messages", {}, one => void seen.push(one), signal).catch(describeRequestError);
  expect(await stream()).toBe("网络连接中断，已保留当前对话。请恢复连接后重试。");
  expect(seen).toHaveLength(1);
  expect(await stream(AbortSignal.abort())).toBe("已取消");
});
