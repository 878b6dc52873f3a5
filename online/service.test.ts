import { type RequestOptions, request } from "node:http";
import { afterAll, expect, test, vi } from "vitest";
import { startSite } from "./start";

const site = await startSite();
afterAll(() => site.close());
const reader = await site.signIn("reader@example.com");
const admin = await site.signIn("admin@example.com");

const refusals: [what: string, path: string, init: RequestInit, status: number, msg: string][] = [
  ["a guest who asks for what needs a user", "/api/auth/me", {}, 401, "请先登录。"],
  ["an unknown token", "/api/site/ui", { headers: { authorization: "Bearer gone" } }, 401, "登录已失效，请重新登录。"],
  ["an unknown path", "/api/nothing/here", {}, 404, "没有这个地址。"],
  ["an unknown method", "/api/auth/me", { method: "PATCH" }, 404, "没有这个地址。"],
  ["a search for a whole page", `/api/explore/search?keywords=${"x".repeat(500_000)}`, {}, 431, "内容太长了。"],
  ["a body that can't be read", "/api/auth/login", { method: "POST", body: "{" }, 400, "请求内容无法识别。"],
];
for (const [what, path, init, status, msg] of refusals)
  test(`refuses ${what} in one sentence`, async () => {
    const answer = await site.guest.fetch(path, { ...init, headers: { ...init.headers } });
    expect(answer.status).toBe(status);
    expect(await answer.json()).toEqual({ code: status, error: msg, message: msg, msg });
  });

const tiring: [what: string, type: string, body: string, status: number][] = [
  ["millions of lists", "application/json", `{"a":[${"[],".repeat(2_000_000)}1]}`, 400],
  ["lists in lists", "application/json", `{"a":${"[".repeat(2_000_000)}${"]".repeat(2_000_000)}}`, 400],
  ["a line of millions of fields", "application/x-www-form-urlencoded", "a&".repeat(2_000_000), 413],
];
test.each(tiring)("a body with %s is refused before it holds everybody up", async (_what, type, body, status) => {
  const answer = await reader.fetch("/api/apps/like", { method: "POST", headers: { "content-type": type }, body });
  expect(answer.status).toBe(status);
});

test("many who sign in at once leave threads for those who read", async () => {
  const account = { account: "reader@example.com", password: "wrong" };
  let waiting = 40;
  const signIns = Array.from({ length: waiting }, () =>
    site.guest
      .post("/auth/login", account)
      .catch(() => {})
      .finally(() => waiting--),
  );
  await expect.poll(() => waiting).toBeLessThan(40);
  await site.guest.fetch("/api/explore/search", { headers: { "accept-encoding": "gzip" } });
  expect(waiting).toBeGreaterThan(20);
  await Promise.all(signIns);
});

test("a long text is read, whatever stands in it", async () => {
  const chapters = Array.from({ length: 500 }, () => ({ title: '"一"', text: "a, [b], {c}; ".repeat(300) }));
  const novel = { kind: "novel", title: "长卷", language: "zh-Hans", rights_confirmed: true, content: { chapters } };
  expect(await reader.post("/ip/workshop", novel)).toMatchObject({ work: { title: "长卷" } });
});

const tooLong: [path: string, fields: object][] = [
  ["/reports", { target_type: "app", target_id: "night-baker", reason: "抄袭", detail: "字".repeat(2001) }],
  ["/user/byok", { base_url: "https://models.example.com/v1", model: "m", name: "名".repeat(101) }],
  ["/feedback", { category: "建议", content: "想要夜间海图。", contact: "号".repeat(121) }],
];
test.each(tooLong)("%s refuses what is too long, and keeps no part of it", async (path, fields) => {
  await expect(reader.post(path, fields)).rejects.toThrow("内容太长了。");
});

test("what a page asks again is done once, also while the first is still running", async () => {
  const { total } = await reader.get("/feedback");
  const body = { category: "建议", content: "想要夜间海图。", request_id: crypto.randomUUID() };
  const [first, second] = await Promise.all([reader.post("/feedback", body), reader.post("/feedback", body)]);
  expect(second).toEqual(first);
  expect(await reader.post("/feedback", body)).toEqual(first);
  expect(await reader.get("/feedback")).toMatchObject({ total: Number(total) + 1 });
  expect(await reader.post("/feedback", { ...body, request_id: crypto.randomUUID() })).not.toEqual(first);

  const { state, status, body: text } = await reader.get<Record<string, unknown>>(`/operations/${body.request_id}`);
  expect([state, status, JSON.parse(String(text)).data]).toEqual(["completed", 200, first]);
  await expect(admin.get(`/operations/${body.request_id}`)).rejects.toMatchObject({ code: 404 });
});

test("what was asked long ago is done once more, though nobody has asked for anything since", async () => {
  const body = { category: "建议", content: "想要夜间海图。", request_id: crypto.randomUUID() };
  const first = await reader.post("/feedback", body);
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 16 * 60_000 });
  const later = await reader.post("/feedback", body);
  vi.useRealTimers();
  expect(later).not.toEqual(first);
});

test("what was refused is tried anew, and the refusal is kept for recovery", async () => {
  const body = { category: "建议", content: "短", request_id: crypto.randomUUID() };
  await expect(reader.post("/feedback", body)).rejects.toMatchObject({ code: 400 });
  expect(await reader.get(`/operations/${body.request_id}`)).toMatchObject({ state: "completed", status: 400 });
  expect(await reader.post("/feedback", { ...body, content: "说清楚一些。" })).toHaveProperty("feedback.id");
});

test("takes orders: a refusal, a late answer, and one that is lost after all was done", async () => {
  const { total } = await reader.get("/feedback");
  const ticket = (content: string) => ({ category: "其他", content, request_id: crypto.randomUUID() });
  site.order("POST /feedback", { refuse: [503, "稍后再试。"], times: 1 });
  await expect(reader.post("/feedback", ticket("第一次。"))).rejects.toMatchObject({
    code: 503,
    message: "稍后再试。",
  });
  const end = site.order("POST /feedback", { breakAfter: 0 });
  const lost = ticket("第二次。");
  await expect(reader.post("/feedback", lost)).rejects.toThrow("fetch failed");
  end();
  await reader.post("/feedback", lost);
  expect(await reader.get("/feedback")).toMatchObject({ total: Number(total) + 1 });
});

test("keeps requests without what is secret in them, from the moment a test asks", async () => {
  const requests = site.record();
  await site.signIn("new@example.com");
  expect(requests).toEqual([{ method: "POST", path: "/auth/login", query: {}, body: { account: "new@example.com" } }]);
});

test("answers under this machine's own name only, and takes nothing from other sites' pages", async () => {
  const ask = (path: string, options: RequestOptions) =>
    new Promise(done => {
      request(`${site.address}${path}`, options, answer => {
        answer.resume();
        done(answer.statusCode);
      }).end();
    });
  expect(await ask("/api/site/ui", { headers: { host: "elsewhere.example" } })).toBe(403);
  const send = (origin: string) => ask("/__frames", { method: "POST", headers: { origin } });
  expect(await Promise.all(["https://elsewhere.example", "null", site.address].map(send))).toEqual([403, 403, 200]);
});
