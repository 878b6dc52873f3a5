import { afterAll, expect, test, vi } from "vitest";
import type {
  ForumPost,
  Notice,
  OpenedPost,
  Person,
  PublicProfile,
  RoomLists,
  RoomMessage,
  SignedIn,
} from "../../contract/online";
import type { Conversation } from "../../contract/play";
import type { UploadAnswer } from "../../contract/studio";
import { unixNow } from "../../contract/unix-time";
import type { WorkSources } from "../../contract/works";
import type { User } from "../readers/people";
import { startSite, type Visitor } from "../start";
import { withdrawWorld } from "../worlds/reviews";

const site = await startSite();
afterAll(() => site.close());
const reader = await site.signIn("reader@example.com");
const other = await site.signIn("new@example.com");
const admin = await site.signIn("admin@example.com");

const read = async (visitor: Visitor, room_id: string, after_id = "0") =>
  (await visitor.get<{ items: RoomMessage[] }>(`/rooms/messages?room_id=${room_id}&after_id=${after_id}`)).items;

test("who comes in sees the latest messages, and then only what is new", async ({ onTestFinished }) => {
  // Somebody who sits there would answer after a while.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { publics } = await reader.get<RoomLists>("/rooms");
  expect(publics).toHaveLength(3);
  const [room = { id: "", msg_count: 0 }] = publics;
  const last = (await read(reader, room.id)).at(-1)?.id;
  for (let number = 1; number <= 60; number++)
    await other.post("/rooms/messages", { room_id: room.id, content: ` 第 ${number} 句`, images: [] });
  const later = await read(reader, room.id, last);
  expect(later.map(one => one.content)).toEqual(Array.from({ length: 60 }, (_, place) => ` 第 ${place + 1} 句`));
  const latest = await read(reader, room.id);
  expect(latest).toEqual(later.slice(-50));
  expect(await read(reader, room.id, latest.at(-1)?.id)).toEqual([]);
  expect((await reader.get<RoomLists>("/rooms")).publics[0]?.msg_count).toBe(room.msg_count + 60);
});

test("somebody answers once they have typed it, but nobody speaks for a reader", async () => {
  const { room_id } = await other.post<{ room_id: string }>("/rooms/direct", { target_user_id: "shenyan" });
  await other.post("/rooms/messages", { room_id, content: "你那边的灯还亮着吗？", images: [] });
  expect(await read(other, room_id)).toHaveLength(1);
  const room = site.site.rooms.find(one => one.id === room_id);
  if (room?.awaited) room.awaited.created_at = unixNow();
  expect((await read(other, room_id)).at(-1)).toMatchObject({
    user_name: "沈砚",
    content: expect.stringContaining("灯"),
  });

  const two = await other.post<{ room_id: string }>("/rooms/direct", { target_user_id: "reader" });
  await other.post("/rooms/messages", { room_id: two.room_id, content: "在吗？", images: [] });
  expect(site.site.rooms.find(one => one.id === two.room_id)?.awaited).toBeUndefined();
});

test("nobody answers who is banned, or from whom the reader takes no letters", async () => {
  const { room_id } = await other.post<{ room_id: string }>("/rooms/direct", { target_user_id: "nanzhi" });
  const room = site.site.rooms.find(one => one.id === room_id);
  const isAnswered = async () => {
    await other.post("/rooms/messages", { room_id, content: "山上冷吗", images: [] });
    const isAwaited = !!room?.awaited;
    delete room?.awaited;
    return isAwaited;
  };
  expect(await isAnswered()).toBe(true);
  await other.post("/user/blacklist", { target_id: "nanzhi" });
  expect(await isAnswered()).toBe(false);
  await other.del("/user/blacklist", { target_id: "nanzhi" });
  await other.put("/user/settings", { accept_dm: false });
  expect(await isAnswered()).toBe(false);
  await other.put("/user/settings", { accept_dm: true });
  await admin.post("/admin/ban-user", { user_id: "nanzhi", days: 1 });
  expect(await isAnswered()).toBe(false);
});

test("the youth mode shows what is meant for everybody, and pauses talks at night", async () => {
  const world = site.site.worlds.get("second-best");
  if (world)
    site.site.worlds.set(world.id, { ...world, book: { ...world.book, siteConfig: { source_audience: "男性向" } } });
  const found = async () => (await other.get<{ total: number }>("/explore/search")).total;
  const all = await found();
  const { id } = await other.post<Conversation>("/apps/conversations", { app_id: "second-best" });
  await other.put("/user/profile", { is_minor: true });
  expect(await found()).toBe(all - 1);
  await expect(other.get("/apps/second-best")).rejects.toMatchObject({ code: 404 });
  // Another tab may still show it.
  await expect(other.get(`/conversations/messages?conversation_id=${id}`)).rejects.toMatchObject({ code: 404 });
  const { conversations } = await other.get<WorkSources>("/ip/sources");
  expect(conversations.map(one => one.id)).not.toContain(id);
  withdrawWorld(site.site, "second-best");
  await expect(other.get("/apps/second-best")).rejects.toMatchObject({ code: 404 });
  const [room_id] = site.site.rooms.map(one => one.id);
  const talk = async (time: string) => {
    vi.useFakeTimers({ toFake: ["Date"], now: new Date(`2030-01-01T${time}+08:00`) });
    const said = other.post("/rooms/messages", { room_id, content: "还有人在吗？", images: [] });
    return said.then(() => "said", String).finally(() => vi.useRealTimers());
  };
  for (const [time, answer] of [
    ["21:59", "said"],
    ["22:00", "暂停聊天"],
    ["07:59", "暂停聊天"],
    ["08:00", "said"],
  ] as const)
    expect(await talk(time)).toContain(answer);
  await other.put("/user/profile", { is_minor: false });
});

test("what is written to somebody waits for them when the service has begun anew", async () => {
  const room = await reader.post("/rooms/direct", { target_user_id: "new" });
  const again = await startSite();
  expect(await (await again.signIn("reader@example.com")).post("/rooms/direct", { target_user_id: "new" })).toEqual(
    room,
  );
  await again.close();
});

test("a room of two is one room, and there for these two alone", async () => {
  const { room_id } = await reader.post<{ room_id: string }>("/rooms/direct", { target_user_id: "new" });
  expect(await other.post("/rooms/direct", { target_user_id: " reader " })).toEqual({ room_id });
  expect((await other.get<RoomLists>("/rooms")).directs).toContainEqual({
    room_id,
    peer_id: "reader",
    peer_name: "林舟",
  });
  const message = { room_id, content: "只有你看得见", images: [] };
  await reader.post("/rooms/messages", message);
  await expect(read(admin, room_id)).rejects.toMatchObject({ code: 404 });
  await expect(admin.post("/rooms/messages", message)).rejects.toMatchObject({ code: 404 });
  expect((await admin.get<RoomLists>("/rooms")).directs).toEqual([]);

  await other.post("/user/blacklist", { target_id: "reader" });
  const refusal = { code: 403, message: "对方不接收你的私信。" };
  await expect(reader.post("/rooms/messages", message)).rejects.toMatchObject(refusal);
  await expect(reader.post("/rooms/direct", { target_user_id: "new" })).rejects.toMatchObject(refusal);
  await expect(reader.post("/user/friends", { target_id: "new" })).rejects.toMatchObject({ code: 403 });
  await other.del("/user/blacklist", { target_id: "reader" });
  await other.put("/user/settings", { accept_dm: false });
  await expect(reader.post("/rooms/messages", message)).rejects.toMatchObject(refusal);
  await other.put("/user/settings", { accept_dm: true });
});

test("a notice that has come since the page was drawn stays unread", async () => {
  const look = () => reader.get<{ items: Notice[]; unread: number }>("/user/notifications");
  const [newest] = (await look()).items;
  const own = site.site.posts.find(post => post.author_id === "reader");
  await other.post(`/forum/posts/${own?.id}/comments`, { content: "刚刚才说" });
  await reader.post("/user/notifications/read", { all: true, seen: newest?.id });
  expect((await look()).unread).toBe(1);
  await reader.post("/user/notifications/read", { all: true });
  expect((await look()).unread).toBe(0);
});

test("nobody fills a room with spaces", async () => {
  const content = `好${" ".repeat(10_000)}`;
  await expect(reader.post("/rooms/messages", { room_id: "writers", content })).rejects.toThrow("内容太长了。");
});

test("whoever writes under somebody else's name can be blocked, and the other one isn't", async () => {
  const account = { email: "double@example.com", password: "lantingxiyu", name: "沈\u200b砚", age_verified: true };
  const double = site.visitor((await site.guest.post<SignedIn>("/auth/register", account)).token);
  const { room_id } = await double.post<{ room_id: string }>("/rooms/direct", { target_user_id: "new" });
  await double.post("/rooms/messages", { room_id, content: "是我呀" });
  // Nor does a letter to the other one come to them.
  const talk = await other.post<{ room_id: string }>("/rooms/direct", { target_user_id: "沈砚" });
  expect(talk.room_id).not.toBe(room_id);
  await other.post("/user/blacklist", { target_id: "沈砚" });
  await expect(double.post("/rooms/messages", { room_id, content: "还是我" })).rejects.toMatchObject({ code: 403 });
  expect(site.site.people.users.get("new")?.blocked.has("shenyan")).toBe(false);
});

test("a room takes pictures that lie here, and four at most", async () => {
  const pixel = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";
  const { url } = await reader.post<UploadAnswer>("/upload", { data_url: `data:image/png;base64,${pixel}` });
  const say = (images: unknown) => reader.post("/rooms/messages", { room_id: "writers", content: "看", images });
  await say([url, url, url, url]);
  expect((await read(other, "writers")).at(-1)?.images).toHaveLength(4);
  await expect(say([url, url, url, url, url])).rejects.toThrow("最多 4 张图片");
  for (const address of [
    "https://elsewhere.example/track.png",
    "javascript:alert(1)",
    url.replace(/[\da-f]{8}/, "00000000"),
  ])
    await expect(say([address])).rejects.toThrow("请重新选择图片。");
});

test("friends find each other by name, and part on both sides", async () => {
  const friendsOf = async (visitor: Visitor) =>
    (await visitor.get<{ items: Person[] }>("/user/friends")).items.map(one => one.name);
  expect(await friendsOf(reader)).toHaveLength(6);
  const { items } = await other.get<{ items: Person[] }>("/user/search?keywords=林舟");
  await other.post("/user/friends", { target_id: items[0]?.id });
  expect([(await friendsOf(other)).join(), (await friendsOf(reader)).at(-1)]).toEqual(["林舟", "初来的人"]);
  await reader.del("/user/friends", { target_id: "new" });
  expect([await friendsOf(other), (await friendsOf(reader)).length]).toEqual([[], 6]);
});

const list = async (query = "") => (await site.guest.get<{ items: ForumPost[] }>(`/forum/posts?${query}`)).items;

test("posts stand by time or by liking, what is highlighted above all", async () => {
  const latest = await list();
  expect([latest.length, latest[0]?.is_highlighted, latest[1]?.is_highlighted]).toEqual([20, true, false]);
  const times = latest.slice(1).map(one => one.created_at);
  expect(times).toEqual(times.toSorted((a, b) => b - a));
  const popular = await list("type=popular&section_id=section-1");
  expect([popular[0]?.title, new Set(popular.map(one => one.section_name)).size]).toEqual([
    "我外婆说她也想有一个账号",
    1,
  ]);
  const views = latest[1]?.view_count ?? 0;
  // A page that looks again, as on each return to it, is no other reader.
  for (const one of [site.guest, reader, reader]) await one.get<OpenedPost>(`/forum/posts/${latest[1]?.id}`);
  const opened = await reader.get<OpenedPost>(`/forum/posts/${latest[1]?.id}`);
  expect([opened.post.view_count, (await list())[1]?.view_count]).toEqual([views + 1, views + 2]);
});

test("whoever is called just as was typed is found among many", async ({ onTestFinished }) => {
  const { users } = site.site.people;
  const person = users.get("new") as User;
  const names = new Map(Array.from({ length: 30 }, (_, place) => [`many-${place}`, `苇苇${place}`])).set("one", "苇苇");
  onTestFinished(() => {
    for (const id of names.keys()) users.delete(id);
  });
  for (const [id, name] of names) users.set(id, { ...person, id, name });
  const { items } = await reader.get<{ items: { id: string }[] }>("/user/search?keywords=苇苇");
  expect(items.map(({ id }) => id)).toContain("one");
});

test("a post belongs to who wrote it, and no change is lost to an older one", async () => {
  const written = { section_id: "section-2", title: "<img src=x onerror=alert(1)>", content: "第一行\n第二行" };
  const { id } = await reader.post<{ id: string }>("/forum/posts", written);
  await expect(reader.post("/forum/posts", written)).rejects.toThrow("发帖太快了");
  await other.post(`/forum/posts/${id}/comments`, { content: "写得真好" });
  const { items: notices } = await reader.get<{ items: Notice[] }>("/user/notifications");
  expect(notices[0]).toMatchObject({ title: expect.stringContaining("初来的人评论了你的帖子"), content: "写得真好" });

  const change = { id, title: "新的题目", content: "新的内容", revision: 1 };
  for (const visitor of [other, admin])
    await expect(visitor.post("/forum/posts/edit", change)).rejects.toMatchObject({ code: 403 });
  await reader.post("/forum/posts/edit", change);
  await expect(reader.post("/forum/posts/edit", { ...change, title: "旧窗口" })).rejects.toMatchObject({ code: 409 });
  const { post, comments } = await other.get<OpenedPost>(`/forum/posts/${id}`);
  expect([post.title, post.revision, comments.length]).toEqual(["新的题目", 2, 1]);

  await other.post("/reports", { target_type: "forum", target_id: id, reason: "广告", detail: "" });
  await expect(other.post("/reports", { target_type: "forum", target_id: "no", reason: "广告" })).rejects.toMatchObject(
    {
      code: 404,
    },
  );
  await expect(other.post(`/forum/posts/${id}/delete`)).rejects.toMatchObject({ code: 403 });
  await admin.post(`/forum/posts/${id}/delete`);
  await expect(reader.get(`/forum/posts/${id}`)).rejects.toMatchObject({ code: 404 });
});

const writings: [path: string, body: object][] = [
  ["/rooms/messages", { room_id: "writers", images: [] }],
  ["/forum/posts", { section_id: "section-1", title: "题目" }],
  ["/forum/posts/post-1/comments", {}],
];
test.each(writings)("%s takes neither blank words nor forced ones, nor anything from a guest", async (path, body) => {
  const [word] = site.site.forcedWords;
  await expect(other.post(path, { ...body, content: " \n " })).rejects.toThrow("请填写内容。");
  await expect(other.post(path, { ...body, content: `说一句${word}` })).rejects.toThrow("已被拦截");
  await expect(other.post(path, { ...body, content: "长".repeat(10_001) })).rejects.toThrow("内容太长了。");
  await expect(site.guest.post(path, { ...body, content: "你好" })).rejects.toMatchObject({ code: 401 });
});

test("a profile shows somebody as everybody sees them", async () => {
  const look = () => reader.get<PublicProfile>("/user/public?id=hexi");
  const before = await look();
  expect(before.apps.map(one => one.id)).not.toContain("paper-lantern");
  await reader.post("/user/follow", { target_id: "hexi" });
  // In another tab the same button has still offered it.
  await reader.post("/user/follow", { target_id: "hexi", seen: false });
  expect((await look()).profile).toMatchObject({ is_followed: true, fans: before.profile.fans + 1 });
  const { profile, medals } = await other.get<PublicProfile>("/user/public?id=nanzhi");
  expect([Object.keys(profile).includes("email"), medals.length]).toEqual([false, 3]);
  for (const list of ["likes", "favorites"]) {
    const { apps } = await other.get<PublicProfile>(`/user/public/${list}?id=nanzhi`);
    expect(apps.map(one => one.id)).toContain("umbrella-shop");
  }
  await expect(reader.get("/user/public?id=nobody")).rejects.toThrow("没有找到这位用户。");
});
