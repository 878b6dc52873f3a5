import { afterAll, expect, test } from "vitest";
import type {
  KeptModel,
  KeptTicket,
  ModelUse,
  ReportEntry,
  ReportedArchive,
  ReviewEntry,
  Violator,
  WeeklyRecord,
} from "../../contract/administration";
import type { Announcement, Experience, Notice, SiteModel, SiteUser, WorldSummary } from "../../contract/online";
import type { Conversation } from "../../contract/play";
import type { CatalogueWork } from "../../contract/studio";
import type { WorkSources } from "../../contract/works";
import { startModelService } from "../../stand-in/model-service";
import { noteModelCall } from "../readers/ledger";
import { startSite, type Visitor } from "../start";
import { handInWork, type StoredWork } from "../works/work-records";

const site = await startSite();
afterAll(() => site.close());
const admin = await site.signIn("admin@example.com");
const reader = await site.signIn("reader@example.com");

const turn = async (visitor: Visitor, query: string, more: object = {}) => {
  const { id } = await visitor.post<Conversation>("/apps/conversations", { app_id: "night-baker" });
  const body = JSON.stringify({ app_id: "night-baker", conversation_id: id, query, ...more });
  return visitor.fetch("/api/apps/chat-messages", { method: "POST", body });
};

test("readers find the points, replies, announcements and colours that a keeper has given", async () => {
  const { user: before } = await reader.get<{ user: SiteUser }>("/auth/me");
  const grant = { user_ids: ["reader", "reader"], points: -200, request_id: crypto.randomUUID() };
  await Promise.all([admin.post("/admin/users/points", grant), admin.post("/admin/users/points", grant)]);
  await expect(admin.post("/admin/users/points", { user_ids: ["reader"], points: 1.5 })).rejects.toThrow("非 0 的整数");
  const { items } = await admin.get<{ items: KeptTicket[] }>("/admin/feedback?status=pending");
  const { id } = items.find(one => one.user_name === "林舟") ?? {};
  await admin.post("/admin/feedback", { id, reply: "下个月就能分章。", status: "resolved", seen: "" });
  await admin.post("/admin/feedback", { id, reply: "", status: "resolved" });
  const late = admin.post("/admin/feedback", { id, reply: "不行。", status: "resolved", seen: "" });
  await expect(late).rejects.toMatchObject({ code: 409 });
  await admin.post("/admin/announcements", { title: "灯塔今晚检修", content: "", is_important: true });
  await expect(admin.post("/admin/announcements", { title: " ", content: "没有题目" })).rejects.toThrow("请填写内容");
  await admin.post("/admin/ui", { ui: { title: "澜庭", theme: { gold: "#112233" } }, contact: {}, peers: [] });

  expect(await reader.get("/auth/me")).toMatchObject({ user: { points: before.points - 200 } });
  const { items: notices } = await reader.get<{ items: Notice[] }>("/user/notifications");
  expect(notices.slice(0, 2).map(({ title }) => title)).toEqual(["你的反馈有了回复", "管理员扣除了你 200 积分"]);
  expect(await reader.get(`/feedback/${id}`)).toMatchObject({
    feedback: { reply: "下个月就能分章。", status: "resolved" },
  });
  const { items: told } = await site.guest.get<{ items: Announcement[] }>("/system/announcements");
  expect(told[0]).toMatchObject({ title: "灯塔今晚检修", is_important: true });
  expect(await site.guest.get("/site/ui")).toMatchObject({
    ui: { title: "澜庭", theme: { gold: "#112233", primary: "#e3b873" }, icp: expect.stringContaining("备案") },
  });
});

const harmful: [what: string, ui: object][] = [
  ["a colour that is more than one", { theme: { gold: "red;background:url(//e.example)" } }],
  ["a picture from elsewhere", { logo: { type: "image", url: "https://e.example/logo.png" } }],
  ["a script in place of a picture", { favicon: "javascript:alert(1)" }],
];
for (const [what, ui] of harmful)
  test(`the site's look never holds ${what}`, async () => {
    const before = await site.guest.get("/site/ui");
    await expect(admin.post("/admin/ui", { ui, contact: {}, peers: [] })).rejects.toMatchObject({ code: 400 });
    expect(await site.guest.get("/site/ui")).toEqual(before);
  });

test("who is banned sends nothing more, keepers included, and nobody bans themselves", async () => {
  const other = await site.signIn("new@example.com");
  const { id } = other.user ?? {};
  await expect(admin.post("/admin/ban-user", { user_id: "admin", days: 1 })).rejects.toThrow("不能选择自己。");
  expect(await admin.post("/admin/ban-user", { user_id: id, days: 3 })).toEqual({ label: "封禁 3 天" });
  await expect(admin.post("/admin/ban-user", { user_id: id, days: 1 })).rejects.toMatchObject({ code: 409 });
  expect((await turn(other, "早。")).status).toBe(403);
  await expect(site.signIn("new@example.com")).rejects.toThrow("解封时间");
  const user = site.site.people.users.get(id ?? "");
  Object.assign(user ?? {}, { is_admin: true });
  await expect(other.post("/admin/ban-user", { user_id: "reader", days: 0 })).rejects.toMatchObject({ code: 403 });
  await expect(other.get("/admin/reports")).rejects.toMatchObject({ code: 403 });
  await expect(other.post("/forum/posts/post-1/delete")).rejects.toMatchObject({ code: 403 });
});

test("forced words are refused from the next message on", async () => {
  await admin.post("/admin/force-words", { items: ["雾号代敲", " "] });
  const refused = await turn(reader, "有人做雾号代敲吗");
  expect(await refused.json()).toMatchObject({ code: 400, msg: "消息含有强制违规词，已被拦截。" });
});

test("a world is read by others once it is approved, and not when it is taken down", async () => {
  const queue = await admin.get<{ apps: ReviewEntry[]; total: number }>("/admin/review");
  const [first] = queue.apps;
  const decide = (action: string, status?: string) =>
    admin.post("/admin/review", {
      app_id: first?.id,
      revision_id: first?.review_revision_id,
      action,
      note: "",
      status,
    });
  const find = async () =>
    (await site.guest.get<{ apps: WorldSummary[] }>(`/explore/search?keywords=${first?.name}`)).apps.map(one => one.id);
  expect([first?.status, await find()]).toEqual(["pending", []]);
  expect(await admin.get(`/admin/review/app?id=${first?.id}`)).toMatchObject({
    app: { status: "pending" },
    config: { pre_prompt: expect.stringContaining("写") },
  });
  await decide("approve");
  expect(await find()).toEqual([first?.id]);
  // However long it has waited, nobody has read it before.
  const latest = await site.guest.get<{ apps: WorldSummary[] }>("/explore/search?ranking=latest");
  expect(latest.apps[0]?.id).toBe(first?.id);
  await expect(decide("approve")).rejects.toMatchObject({ code: 409 });
  // Another keeper still sees it waiting, and would take it from its readers.
  await expect(decide("reject", "pending")).rejects.toMatchObject({ code: 409 });
  await decide("reject", "published");
  expect(await find()).toEqual([]);
});

test("a world that is taken down stays with its author and its readers, also when they come only then", async () => {
  const fresh = await startSite();
  const keeper = await fresh.signIn("admin@example.com");
  const author = await fresh.signIn("reader@example.com");
  const works = async () => (await author.get<{ apps: CatalogueWork[] }>("/my/apps")).apps;
  const played = (await works())[0]?.play_count;
  expect(played).toBeGreaterThan(0);
  for (const title of ["外婆的收音机", "雾港来信"]) {
    const found = await keeper.get<{ apps: ReviewEntry[] }>(`/admin/review?keywords=${title}`);
    const revision_id = found.apps[0]?.review_revision_id;
    await keeper.post("/admin/review", { revision_id, action: "reject", note: "少一章。" });
  }
  expect(await works()).toMatchObject([{ status: "rejected", review_note: "少一章。", play_count: played }]);
  const { byApp } = await keeper.get<ModelUse>("/admin/api-stats");
  expect(byApp.map(one => one.name)).toContain("雾港来信");
  const recent = await author.get<{ items: Experience[] }>("/experiences/recent");
  expect(recent.items.map(one => one.title)).toContain("雾港来信");

  // Its keeper finds it in the queue with its readers, and isn't told that it is gone when it has been handed in anew.
  const id = (await works())[0]?.id;
  const handIn = async (summary: string) => {
    await author.put(`/my/apps/${id}`, { summary });
    await author.post(`/my/apps/${id}/publish`);
    const { apps } = await keeper.get<{ apps: ReviewEntry[] }>("/admin/review?keywords=外婆的收音机");
    return apps[0]?.review_revision_id;
  };
  const earlier = await handIn("夏天。");
  expect(await keeper.get(`/admin/review/app?id=${id}`)).toMatchObject({ app: { play_count: played } });
  await handIn("冬天。");
  await expect(keeper.post("/admin/review", { revision_id: earlier, action: "approve" })).rejects.toThrow("作者已更新");
  await fresh.close();
});

test("a decision about an archive settles every report of it, and counts once for its owner", async () => {
  const reports = async () => (await admin.get<{ items: ReportEntry[] }>("/admin/reports?status=pending")).items;
  const [report, ...others] = (await reports()).filter(one => one.archive_title === "第五班船");
  expect(others.length).toBeGreaterThan(0);
  const { messages } = await admin.get<ReportedArchive>(`/admin/reports/archive?report_id=${report?.id}`);
  expect(messages.at(-1)).toMatchObject({ query: expect.stringContaining("闻舟"), answer: expect.any(String) });
  const titles = async () => (await reader.get<WorkSources>("/ip/sources")).archives.map(one => one.title);
  expect(await titles()).toContain("第五班船");
  const violations = () => site.site.violations.filter(one => one.user_id === "reader").length;
  const before = violations();
  await admin.post("/admin/reports", { report_id: report?.id, action: "confirm" });
  expect(await titles()).not.toContain("第五班船");
  expect((await reports()).some(one => one.archive_title === "第五班船")).toBe(false);
  expect(violations()).toBe(before + 1);
  await expect(admin.post("/admin/reports", { report_id: others[0]?.id })).rejects.toMatchObject({ code: 409 });
  const { items: violators } = await admin.get<{ items: Violator[] }>("/admin/violations");
  expect(violators.map(one => one.c)).toEqual([14, 12, 11, 10]);
});

test("the picks of a week stand on the explore page, and two keepers don't overwrite each other unseen", async () => {
  const record = await admin.get<WeeklyRecord>("/admin/weekly");
  const app_ids = ["second-best", "gone", "mist-harbor"];
  const save = { week: record.week, app_ids, note: "", updated_at: record.updated_at };
  expect(await admin.post("/admin/weekly", save)).toEqual({
    week: record.week,
    app_ids: ["second-best", "mist-harbor"],
  });
  await expect(admin.post("/admin/weekly", { ...save, note: "旧的" })).rejects.toMatchObject({ code: 409 });
  const { apps } = await site.guest.get<{ apps: WorldSummary[] }>("/explore/weekly");
  expect(apps.map(one => one.id)).toEqual(["second-best", "mist-harbor"]);
});

test("a model that was found elsewhere writes there, at its price, and its key stays in the service", async () => {
  const elsewhere = await startModelService();
  try {
    const found = await admin.post<{ items: object[] }>("/admin/models/scan", {
      base_url: elsewhere.url,
      api_key: "sk-scan",
    });
    expect(JSON.stringify(found)).not.toContain("sk-scan");
    await expect(admin.post("/admin/models/batch", { models: found.items, price: "" })).rejects.toThrow("请填写单价");
    const models = [{ ...found.items[0], model: "tide-1", label: "潮汐" }];
    expect(await admin.post("/admin/models/batch", { models, price: 1000 })).toEqual({ added: 1 });
    expect(await admin.post("/admin/models/batch", { models, price: 1000 })).toEqual({ added: 0 });
    expect(await (await admin.fetch("/api/admin/models")).text()).not.toContain("sk-scan");

    site.site.freeReplies.clear();
    const used = await admin.get<ModelUse>("/admin/api-stats");
    await (await turn(reader, "换一个人说话", { model: "tide-1", refresh_mode: "points" })).text();
    expect(elsewhere.requests.at(-1)).toMatchObject({ key: "sk-scan", body: { model: "tide-1" } });
    const { all, recent, recentTotal } = await admin.get<ModelUse>("/admin/api-stats");
    expect([all.c > used.all.c, recentTotal > used.recentTotal]).toEqual([true, true]);
    expect(recent.find(one => one.model === "tide-1")).toMatchObject({ user_name: "林舟", app_id: "night-baker" });

    const { models: kept } = await admin.get<{ models: KeptModel[] }>("/admin/models");
    const own = kept.find(one => one.model === "tide-1");
    const offered = async () =>
      (await site.guest.get<{ models: SiteModel[] }>("/system/models")).models.find(one => one.model === "tide-1");
    await admin.put("/admin/models", { id: own?.id, price: 0, is_enabled: 1 });
    expect(await offered()).toMatchObject({ price: 0 });
    await expect(admin.put("/admin/models", { id: own?.id, price: -1 })).rejects.toMatchObject({ code: 400 });
    await admin.put("/admin/models", { id: own?.id, price: 0, is_enabled: 0 });
    expect(await offered()).toBeUndefined();
  } finally {
    await elsewhere.close();
  }
});

test("what was asked for a work stands under its newest title", async () => {
  const { works, ledger } = site.site;
  const work = [...works.drafts.values()].find(one => one.published_revision_id) as StoredWork;
  handInWork({ works }, { ...work, title: "潮汐表 · 修订" });
  noteModelCall(ledger, { user_id: "reader", app_id: work.id, model: "tide", provider: "custom", kind: "text" });
  const { recent } = await admin.get<ModelUse>("/admin/api-stats");
  expect(recent[0]).toMatchObject({ app_name: "潮汐表 · 修订" });
});
