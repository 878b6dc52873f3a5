import { afterAll, expect, test } from "vitest";
import type { SignedIn } from "../contract/online";
import type { Conversation, MessagesAnswer } from "../contract/play";
import type { UploadAnswer } from "../contract/studio";
import { startModelService } from "../stand-in/model-service";
import { startSite } from "./start";
import { tables } from "./tables";

const site = await startSite();
afterAll(() => site.close());
const reader = await site.signIn("reader@example.com");
const other = await site.signIn("new@example.com");

const linesFor = (who: "everybody" | "users" | "administrators") =>
  tables.flatMap(table => Object.keys({ ...table[who], ...(who === "users" && table.writers) }));

test("a guest writes nothing", async () => {
  const writing = linesFor("everybody").filter(line => !line.startsWith("GET "));
  expect(writing).toEqual(["POST /auth/login", "POST /auth/register"]);
  for (const line of [...linesFor("users"), ...linesFor("administrators")]) {
    const [method, path = ""] = line.split(" ");
    const { status } = await site.guest.fetch(`/api${path.replaceAll(":", "")}`, { method });
    expect([line, status]).toEqual([line, 401]);
  }
});

test("only an administrator's token opens what administrators do", async () => {
  for (const line of [...linesFor("everybody"), ...linesFor("users")]) expect(line).not.toMatch(/ \/admin\/|reviews/);
  for (const line of linesFor("administrators")) {
    const [method, path = ""] = line.split(" ");
    const { status } = await reader.fetch(`/api${path.replaceAll(":", "")}`, { method });
    expect([line, status]).toEqual([line, 403]);
  }
});

/** What somebody who is banned may still change: nothing of it shows to others, and nothing asks a model before it is theirs. */
const ownMatters = [
  "PUT /user/settings",
  "POST /user/blacklist",
  "DELETE /user/blacklist",
  "DELETE /user/friends",
  "POST /user/notifications/read",
  "POST /user/byok",
  "DELETE /user/byok",
  "POST /user/byok/test",
  "POST /user/byok/models",
  "POST /experiences/events",
  "POST /comments/delete",
  "POST /forum/posts/:id/delete",
  // stories that they have begun
  "POST /apps/conversations",
  "POST /apps/branch",
  "POST /apps/chat-stop",
  "POST /apps/chat-refund",
  "POST /conversations/delete",
  "POST /conversations/export",
  "POST /conversations/import",
  "POST /conversations/memory",
  "POST /conversations/unfinished",
  "POST /conversations/novel",
  "POST /conversations/invite",
  "POST /messages/delete",
  "POST /messages/:id/widget",
  "POST /messages/:id/media",
  "POST /messages/:id/characters",
  "POST /messages/:id/illustrate",
  "POST /messages/:id/narrate",
  "POST /tts/quote",
  // works that they write
  "POST /my/apps",
  "POST /my/encounter-template",
  "PUT /my/apps/:id",
  "DELETE /my/apps/:id",
  "POST /my/apps/:id/mods",
  "POST /my/apps/:id/open-chapters",
  "POST /my/voices/delete",
  "POST /voice-design",
  "POST /voice-clone",
  "POST /image/library",
  "POST /uploads/image",
  "PUT /ip/works/:id",
  "POST /ip/import-file",
  "POST /ip/assets/migrate",
  "POST /ip/generation/quote",
  "POST /ip/generation/jobs/:id/cancel",
  "POST /ip/generation/jobs/:id/apply",
];

test("somebody who is banned changes only what is theirs", async () => {
  const account = { email: "gone@example.com", password: "lantingxiyu", name: "走了的人", age_verified: true };
  const { token, user } = await site.guest.post<SignedIn>("/auth/register", account);
  const banned = site.visitor(token);
  Object.assign(site.site.people.users.get(user.id) ?? {}, { ban: {} });
  const writing = linesFor("users").filter(line => !line.startsWith("GET "));
  const refused = await Promise.all(
    writing.map(async line => {
      const [method, path = ""] = line.split(" ");
      const answer = await banned.fetch(`/api${path.replaceAll(":", "")}`, { method });
      return (await answer.text()).includes("账号已被永久封禁。");
    }),
  );
  expect(writing.filter((_, place) => !refused[place]).sort()).toEqual(ownMatters.toSorted());
});

test("nobody reaches another's conversations, works, pictures and keys", async () => {
  const app_id = "third-summer";
  const { id } = await reader.post<Conversation>("/apps/conversations", { app_id });
  const work = await reader.post<{ id: string }>("/my/apps", { name: "只给自己看的岛" });
  await reader.post("/user/byok", { base_url: "http://127.0.0.1:9/v1", model: "own", api_key: "sk-secret-4711" });
  const { items } = await reader.get<{ items: { id: string }[] }>("/user/byok");
  await reader.post("/upload", { data_url: picture });
  const conversation = { app_id, conversation_id: id };
  const attempts: [string, object?][] = [
    [`GET /conversations/messages?conversation_id=${id}`],
    [`GET /conversations/messages?conversation_id=${id}&app_id=${app_id}`],
    [`GET /conversations/messages?conversation_id=${id}&preview=draft`],
    ["POST /conversations/export", conversation],
    ["POST /conversations/delete", conversation],
    ["POST /apps/chat-messages", { ...conversation, query: "让我看看" }],
    [`GET /my/apps/${work.id}`],
    [`PUT /my/apps/${work.id}`, { name: "我的了" }],
    [`DELETE /my/apps/${work.id}`],
    [`GET /my/apps/${app_id}/stats`],
    [`GET /apps/${work.id}?preview=draft`],
    [`GET /apps/${work.id}`],
    [`DELETE /user/byok?id=${items[0]?.id}`],
    ["POST /apps/chat-messages", { ...conversation, provider: "byok", byok_id: items[0]?.id, query: "替我付" }],
  ];
  for (const [line, body] of attempts) {
    const [method = "", path = ""] = line.split(" ");
    const answer = await other.fetch(`/api${path}`, { method, ...(body && { body: JSON.stringify(body) }) });
    expect([line, answer.ok]).toEqual([line, false]);
  }
  expect(await other.get("/image/library")).toEqual({ items: [] });
  expect(await other.get("/my/apps")).toEqual({ apps: [] });
  expect(await other.get("/user/byok")).toEqual({ items: [], configured: false });
  expect(await (await reader.fetch("/api/user/byok")).text()).not.toContain("secret");
  expect(await reader.get(`/conversations/messages?conversation_id=${id}`)).toHaveProperty("items");
});

test("a reader never receives what an author has written for the model", async () => {
  const app_id = "evening-bell";
  const { id } = await reader.post<Conversation>("/apps/conversations", { app_id });
  const query = { app_id, conversation_id: id };
  const said = await reader.fetch("/api/apps/chat-messages", {
    method: "POST",
    body: JSON.stringify({ ...query, query: "我去看井里的水" }),
  });
  const events = await said.text();
  // The entry was called up all the same.
  expect(JSON.stringify(site.models.requests.at(-1)?.body)).toContain("通往东市的暗渠");
  const search = new URLSearchParams(query);
  const { items } = await reader.get<MessagesAnswer>(`/conversations/messages?${search}`);
  const { code } = await reader.post<{ code: string }>("/conversations/export", query);
  const novel = await reader.post("/conversations/novel", { ...query, action: "open" });
  const answers = [
    events,
    Buffer.from(code, "base64url").toString(),
    JSON.stringify([items, novel]),
    ...(await Promise.all(
      [
        `/apps/${app_id}`,
        `/apps/config?${search}`,
        `/conversations/memory?${search}`,
        "/explore/search?keywords=永宁",
      ].map(async path => (await reader.fetch(`/api${path}`)).text()),
    )),
  ].join("\n");
  expect(answers).toContain("永宁坊");
  for (const secret of ["通往东市的暗渠", "不替玩家作决定", "pre_prompt", "world_book"])
    expect(answers).not.toContain(secret);
});

test("who wrote an anonymous world stays untold, also to whoever follows them", async () => {
  await other.post("/user/follow", { target_id: "hexi" });
  const [page, ...lists] = await Promise.all(
    [
      "/apps/paper-lantern",
      "/explore/search?keywords=何栖",
      "/explore/search?ranking=following",
      "/explore/search?ranking=latest",
    ].map(async path => (await other.fetch(`/api${path}`)).text()),
  );
  expect(JSON.parse(page ?? "").data.app).toMatchObject({ is_anonymous: true, is_follow: false });
  expect(lists.map(list => list.includes("纸灯渡"))).toEqual([false, false, true]);
  expect([page, ...lists].join()).not.toMatch(/hexi|何栖/);
});

test("a reader's own model gets the request and the key, and no other does", async () => {
  const own = await startModelService();
  try {
    const connection = { base_url: own.url, model: "my-model", api_key: "sk-own" };
    await other.post("/user/byok", connection);
    const { items } = await other.get<{ items: { id: string }[] }>("/user/byok");
    const { id } = await other.post<Conversation>("/apps/conversations", { app_id: "night-baker" });
    const asked = site.models.requests.length;
    const turn = { app_id: "night-baker", conversation_id: id, query: "早。", provider: "byok", byok_id: items[0]?.id };
    await (await other.fetch("/api/apps/chat-messages", { method: "POST", body: JSON.stringify(turn) })).text();
    expect(own.requests[0]).toMatchObject({ key: "sk-own", body: { model: "my-model" } });
    expect(site.models.requests).toHaveLength(asked);
  } finally {
    await own.close();
  }
});

const picture =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";

test("an uploaded file runs nothing, whatever it says of itself", async () => {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg"><script>alert(1)</script></svg>`;
  const upload = (type: string, text: string) =>
    reader.post<UploadAnswer>("/upload", { data_url: `data:${type};base64,${Buffer.from(text).toString("base64")}` });
  const { url } = await upload("text/html", svg);
  expect(url).toMatch(/^\/assets\/stored\/[\da-f]{64}\.svg$/);
  const { headers } = await site.guest.fetch(url);
  expect(headers.get("content-type")).toBe("image/svg+xml");
  expect(headers.get("content-security-policy")).toContain("sandbox");
  expect(headers.get("x-content-type-options")).toBe("nosniff");
  await expect(upload("image/png", "<!doctype html><script>alert(1)</script>")).rejects.toMatchObject({ code: 415 });
  // Nor does it keep the service busy for ever.
  await expect(upload("image/svg+xml", "<!---->".repeat(500))).rejects.toMatchObject({ code: 415 });
});

test("what is nested too deeply is refused, and the service goes on", async () => {
  const deep = `${'{"a":'.repeat(20_000)}1${"}".repeat(20_000)}`;
  const body = `{"kind":"novel","title":"很深","rights_confirmed":true,"content":{"chapters":[],"production":${deep}}}`;
  expect((await reader.fetch("/api/ip/workshop", { method: "POST", body })).status).toBe(400);
  expect(await reader.get("/auth/me")).toHaveProperty("user");
});

test("a framed document has no part in the site, and only its ticket opens it", async () => {
  const document = "<script>localStorage.brightmoor_token</script>";
  const { url } = await (await reader.fetch("/__frames", { method: "POST", body: document })).json();
  const shown = await site.guest.fetch(url);
  expect(await shown.text()).toBe(document);
  expect(shown.headers.get("content-security-policy")).toMatch(/^sandbox allow-scripts allow-forms;/);
  expect((await site.guest.fetch("/__frames/other")).status).toBe(404);
});
