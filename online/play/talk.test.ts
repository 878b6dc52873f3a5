import { afterAll, expect, test } from "vitest";
import type { DaySpending, SiteUser } from "../../contract/online";
import type { Conversation, MessagesAnswer } from "../../contract/play";
import { startModelService } from "../../stand-in/model-service";
import { startSite, type Visitor } from "../start";

const site = await startSite();
afterAll(() => site.close());
const reader = await site.signIn("reader@example.com");
const other = await site.signIn("new@example.com");

const pointsOf = async (visitor: Visitor) => (await visitor.get<{ user: { points: number } }>("/auth/me")).user.points;

test("speaks for its price, once for the same words, and with a reader's own model at its own address", async () => {
  const speech = { text: "船在。", voice_id: "male-qn-qingse", model: "speech-2.8-hd" };
  const before = await pointsOf(other);
  expect(await other.post("/tts/quote", speech)).toMatchObject({ cost: 40, voice_fee: 0 });
  await expect(other.post("/tts", { ...speech, max_cost: 39 })).rejects.toMatchObject({ code: 400 });
  const { url } = await other.post<{ url: string }>("/tts", { ...speech, max_cost: 40 });
  expect((await other.fetch(url)).headers.get("content-type")).toBe("audio/wav");
  expect(await other.post("/tts/quote", speech)).toMatchObject({ cost: 0 });
  expect(await other.post("/tts", { ...speech, max_cost: 0 })).toEqual({ url });
  expect(await pointsOf(other)).toBe(before - 40);
  // What one reader has heard is no business of another.
  expect(await reader.post("/tts/quote", speech)).toMatchObject({ cost: 40 });
  await expect(other.post("/tts", { ...speech, text: "长".repeat(100), max_cost: 9999 })).rejects.toThrow("积分不足。");

  const own = await startModelService();
  await reader.post("/user/byok", { type: "tts", name: "嗓音", model: "mine", base_url: own.url, api_key: "k" });
  const { items } = await reader.get<{ items: { id: string }[] }>("/user/byok");
  const byok = { ...speech, provider: "byok", byok_id: items[0]?.id };
  await reader.post("/tts", byok);
  expect(own.requests).toMatchObject([{ key: "k", body: { model: "mine", input: "船在。" } }]);
  await expect(other.post("/tts", byok)).rejects.toMatchObject({ code: 400 });
  await own.close();
});

test("what is asked for twice at once is paid once, and nothing is spoken on credit", async () => {
  const { user } = await other.get<{ user: SiteUser }>("/auth/me");
  Object.assign(site.site.people.users.get(user.id) ?? {}, { points: 50 });
  const speech = { text: "船来。", voice_id: "male-qn-qingse", model: "speech-2.8-hd", max_cost: 40 };
  const asked = [speech, speech, { ...speech, text: "船去。" }].map(one => other.post("/tts", one));
  expect((await Promise.allSettled(asked)).map(one => one.status)).toEqual(["fulfilled", "fulfilled", "rejected"]);
  expect(await pointsOf(other)).toBe(10);
});

test("speech for a part of a point a unit costs whole points, as it says before", async () => {
  const model = site.site.models.find(one => one.model === "speech-2.8-turbo");
  Object.assign(model ?? {}, { price: 0.07 });
  const speech = { text: "潮".repeat(50), voice_id: "male-qn-qingse", model: "speech-2.8-turbo" };
  const before = await pointsOf(reader);
  expect(await reader.post("/tts/quote", speech)).toMatchObject({ cost: 7 });
  await reader.post("/tts", { ...speech, max_cost: 7 });
  expect(await pointsOf(reader)).toBe(before - 7);
});

test("speech that fails costs nothing, and isn't counted among the day's spending", async () => {
  const spentToday = async () => (await reader.get<{ items: DaySpending[] }>("/user/exp-stat")).items[0]?.chat;
  const before = [await pointsOf(reader), await spentToday()];
  site.models.reply({ status: 500 });
  const speech = { text: "船没有来。", voice_id: "male-qn-qingse", model: "speech-2.8-hd", max_cost: 9999 };
  await expect(reader.post("/tts", speech)).rejects.toThrow();
  site.models.reply();
  expect([await pointsOf(reader), await spentToday()]).toEqual(before);
});

test("writes down what was said", async () => {
  const say = async (...bytes: number[]) => {
    const body = new FormData();
    body.set("file", new File([new Uint8Array(bytes)], "rec.webm", { type: "audio/webm" }));
    return (await other.fetch("/api/asr", { method: "POST", body })).json();
  };
  expect(await say(1, 2, 3)).toMatchObject({ code: 0, data: { text: "我想沿着河边再走一段。" } });
  expect(await say()).toMatchObject({ code: 400, msg: "没有听清，请再说一次。" });
});

test("the reader's account has talked before, and can go on", async () => {
  const list = "/apps/conversations?app_id=ferryman";
  const { items } = await reader.get<{ items: Conversation[] }>(list);
  expect(items.map(one => one.name)).toEqual(["白礁的灯", "旧鞋与新苔", "一个关于盐的问题", "没有上船的那一夜"]);
  const { items: rows } = await reader.get<MessagesAnswer>(`/conversations/messages?conversation_id=${items[0]?.id}`);
  expect(rows.filter(row => row.query || row.generated)).toHaveLength(40);
  expect(rows.at(-1)).toMatchObject({ refreshable: true, model: "MiniMax-M2.1" });
  expect(await other.get(list)).toEqual({ items: [] });
});
