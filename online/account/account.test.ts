import { afterAll, expect, test } from "vitest";
import type { RealNameCase } from "../../contract/administration";
import type {
  ApiConfiguration,
  Checkin,
  CheckinCalendar,
  DaySpending,
  Decor,
  Draw,
  MedalWall,
  ModelHealth,
  PointsEntry,
  Prize,
  Profile,
  Referral,
  SiteUser,
} from "../../contract/online";
import type { UploadAnswer } from "../../contract/studio";
import { startModelService } from "../../stand-in/model-service";
import { prizes } from "../content/account";
import { bookPoints } from "../readers/ledger";
import { startSite, type Visitor } from "../start";

const site = await startSite();
afterAll(() => site.close());
const reader = await site.signIn("reader@example.com");
const other = await site.signIn("new@example.com");

const me = async (visitor: Visitor) => (await visitor.get<{ user: SiteUser }>("/auth/me")).user;
const profileOf = async (visitor: Visitor) => (await visitor.get<{ profile: Profile }>("/user/profile")).profile;

test("there is something in every list at the start, and the balances add up", async () => {
  const { items } = await reader.get<{ items: PointsEntry[] }>("/user/points-logs");
  expect(items.length).toBeGreaterThanOrEqual(30);
  expect(new Set(items.map(one => one.source)).size).toBe(7);
  for (const [place, { balance_after, delta }] of items.entries())
    expect(balance_after - delta).toBe(items[place + 1]?.balance_after ?? 0);
  expect(items[0]?.balance_after).toBe((await me(reader)).points);
  const { all, medals } = await reader.get<MedalWall>("/user/medals");
  expect([all.length, medals.length]).toEqual([14, 9]);
  const { milestones } = await reader.get<Referral>("/user/referral");
  expect(milestones.map(one => one.awarded)).toEqual([true, false, false]);
  expect(prizes.reduce((sum, one) => sum + one.probability, 0)).toBe(100);
});

test("no day's spending is below nothing when points come back after midnight", async () => {
  const user = site.site.people.users.get((await me(other)).id);
  if (user) bookPoints(site.site.ledger, user, 24, "refund");
  const { items } = await other.get<{ items: DaySpending[] }>("/user/exp-stat");
  expect(items[0]?.chat).toBe(0);
});

test("a profile takes only what is sent, and all of that or nothing", async () => {
  const before = await profileOf(reader);
  await reader.put("/user/profile", { bio: "" });
  expect(await profileOf(reader)).toEqual({ ...before, bio: "" });
  await expect(reader.put("/user/profile", { bio: "新的", name: " " })).rejects.toThrow("名字需要 2 到 20 个字符。");
  await expect(reader.put("/user/profile", { avatar: "https://elsewhere.example/x.png" })).rejects.toThrow("头像");
  expect(await profileOf(reader)).toMatchObject({ bio: "", name: before.name, avatar: before.avatar });
  await expect(other.put("/user/profile", { bio: "新来的" })).rejects.toThrow("Lv.11");
  const data_url =
    "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";
  const { url } = await reader.post<UploadAnswer>("/upload", { data_url });
  await reader.put("/user/profile", { avatar: url });
  expect(await me(reader)).toMatchObject({ avatar: url });
});

test("an identity number is kept sealed, and given once", async () => {
  await expect(other.put("/user/profile", { real_name: "林溪", id_number: "12345" })).rejects.toThrow("18 位身份证号");
  const given = { real_name: "林溪", id_number: "11010519491231002x" };
  await other.put("/user/profile", given);
  expect(await profileOf(other)).toMatchObject({ has_realname: true, real_verified: false });
  const kept = [...site.site.realNames.given.values()].map(
    one => JSON.stringify(one) + one.sealed_id.toString("latin1"),
  );
  expect(kept.join()).not.toContain("19491231");
  await expect(other.put("/user/profile", given)).rejects.toThrow("等待管理员审核");

  // One keeper sends it back, and another still has it on the page when somebody gives the next one.
  const admin = await site.signIn("admin@example.com");
  const { items } = await admin.get<{ items: RealNameCase[] }>("/admin/realname");
  const { id: user_id, real_name, masked_id } = items.find(one => one.real_name === "林溪") ?? {};
  await admin.post("/admin/realname", { user_id, action: "reject" });
  await other.put("/user/profile", { real_name: "林溪", id_number: "110105194912310038" });
  const late = admin.post("/admin/realname", { user_id, action: "approve", real_name, masked_id });
  await expect(late).rejects.toMatchObject({ code: 409 });
  expect(await profileOf(other)).toMatchObject({ has_realname: true, real_verified: false });
});

test("one checks in once a day, and what that gives can be spent once", async () => {
  const before = await me(other);
  const results = await Promise.allSettled([other.post<Checkin>("/user/checkin"), other.post("/user/checkin")]);
  expect(results.map(one => one.status).sort()).toEqual(["fulfilled", "rejected"]);
  const calendar = await other.get<CheckinCalendar>("/user/checkin/calendar");
  expect(calendar).toMatchObject({ consecutive: 1, can_today: false, signed: [new Date().toISOString().slice(0, 10)] });
  expect(await me(other)).toMatchObject({ points: before.points + 20, stardust: 1 });

  // Before the draw, which may bring some.
  await expect(other.post("/user/stardust/exchange", { item: "retroactive_sign" })).rejects.toThrow("紫晶不足。");

  const { prizes: offered } = await other.get<{ prizes: Prize[] }>("/user/lottery/probability");
  const { prize } = await other.post<Draw>("/user/lottery/draw");
  expect(offered.map(one => one.key)).toContain(prize.key);
  site.site.props.get("new")?.set("lottery_ticket", 0);
  await expect(other.post("/user/lottery/draw")).rejects.toThrow("今天没有抽奖机会了。");
  await expect(other.post("/user/stardust/exchange", { item: "constructor" })).rejects.toThrow();
});

test("a streak reaches over the turn of the month, and a month that is asked for is answered", async () => {
  const { month, signed, consecutive, can_today } = await reader.get<CheckinCalendar>("/user/checkin/calendar");
  expect([consecutive, can_today]).toEqual([signed.length + 4, true]);
  const last = new Date(Date.parse(`${month}-01`) - 1).toISOString().slice(0, 7);
  const before = await reader.get<CheckinCalendar>(`/user/checkin/calendar?month=${last}`);
  expect([before.month, before.signed.length]).toEqual([last, 12]);
});

const wishes: [wish: object, answer: object | string][] = [
  [{ title: "t2" }, { title: "t2" }],
  [{ title: "t6" }, "还没有解锁这件装扮。"],
  [{ title: "tshare" }, { title: "tshare" }],
  [{ frame: "fsuper" }, "还没有解锁这件装扮。"],
  [{ name_effect: "fx_4" }, { name_effect: "fx_4" }],
  [{ name_effect: "fx_9" }, "还没有解锁这件装扮。"],
  [{ name_effect: "t1" }, "没有这件装扮。"],
];
test.each(wishes)("who wants to wear %o gets %o", async (wish, answer) => {
  const worn = await reader.get<Decor>("/user/decor");
  if (typeof answer === "string") {
    await expect(reader.post("/user/decor/equip", wish)).rejects.toThrow(answer);
    expect(await reader.get("/user/decor")).toEqual(worn);
  } else expect(await reader.post("/user/decor/equip", wish)).toEqual(answer);
});

test("a medal that was put on in another tab stays on", async () => {
  const isWorn = async () => (await reader.get<MedalWall>("/user/medals")).medals[0]?.worn;
  const [{ medal_key = "" } = {}] = (await reader.get<MedalWall>("/user/medals")).medals;
  for (const seen of [false, false, true]) {
    await reader.post("/user/medals/wear", { medal_key, seen });
    expect(await isWorn()).toBe(!seen);
  }
});

test("whoever brings a model learns whether it answers and what else there is, and never sees the key again", async () => {
  const own = await startModelService();
  try {
    const api_key = "sk-4711-secret-key-0815";
    await reader.post("/user/byok", { base_url: own.url, model: "stand-in", api_key });
    const { items } = await reader.get<{ items: ApiConfiguration[] }>("/user/byok");
    expect(items[0]).toMatchObject({ api_key_masked: "sk-…0815" });
    const id = items[0]?.id;
    expect(await reader.post<ModelHealth>("/user/byok/test", { id })).toMatchObject({ health: "ok", hint: "" });
    expect(own.requests[0]).toMatchObject({ key: api_key, body: { model: "stand-in" } });
    expect(await reader.post("/user/byok/models", { id })).toMatchObject({
      classified: { text: ["stand-in", "stand-in-mini"], image: ["stand-in-image"], tts: ["stand-in-tts"] },
      total: 5,
    });
    own.reply({ status: 401 });
    const failed = await reader.post<ModelHealth>("/user/byok/test", { id });
    expect([failed.health, failed.hint]).toEqual(["failed", expect.stringContaining("密钥无效")]);
    for (const path of ["test", "models"])
      await expect(other.post(`/user/byok/${path}`, { id })).rejects.toMatchObject({ code: 404 });
  } finally {
    await own.close();
  }
});
