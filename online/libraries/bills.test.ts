import { afterAll, beforeEach, expect, test } from "vitest";
import type { SignedIn } from "../../contract/online";
import type { Conversation } from "../../contract/play";
import type { User } from "../readers/people";
import { startSite, type Visitor } from "../start";
import type { World } from "../worlds/worlds";
import { countFree, FREE_IN_WORLD, likelyCost } from "./bills";

const site = await startSite();
afterAll(() => site.close());
const app_id = "third-summer";

let user: User;
let reader: Visitor;
/** Somebody who has had their free replies for today. */
beforeEach(async () => {
  const account = { email: `${crypto.randomUUID()}@example.com`, password: "lantingxiyu", name: "读者" };
  const signedIn = await site.guest.post<SignedIn>("/auth/register", { ...account, age_verified: true });
  reader = site.visitor(signedIn.token);
  user = site.site.people.users.get(signedIn.user.id) as User;
  countFree(site.site, user.id, app_id, FREE_IN_WORLD);
  site.models.reply("灯亮了。");
});

const begin = async (id = app_id) => (await reader.post<Conversation>("/apps/conversations", { app_id: id })).id;
async function say(conversation_id: string, fields: object = {}): Promise<string> {
  const body = JSON.stringify({ conversation_id, query: "等一等", request_id: crypto.randomUUID(), ...fields });
  return (await reader.fetch("/api/apps/chat-messages", { method: "POST", body })).text();
}
const ownModel = async () => {
  await reader.post("/user/byok", { base_url: site.models.url, model: "own" });
  const { items } = await reader.get<{ items: { id: string }[] }>("/user/byok");
  return { provider: "byok", byok_id: items[0]?.id };
};

test("of ten replies at once only those are written that the points cover together", async () => {
  const conversations = await Promise.all(Array.from({ length: 10 }, () => begin()));
  user.points = 20;
  const answers = await Promise.all(conversations.map(id => say(id)));
  const written = answers.filter(text => text.includes("灯亮了。")).length;
  expect(written).toBeGreaterThan(0);
  expect(answers.filter(text => text.includes("积分不足。"))).toHaveLength(10 - written);
  expect(user.points).toBeGreaterThanOrEqual(0);
  expect(user.points).toBeLessThan(20);
});

test("of ten replies at once no more are free than are left", async () => {
  const world = "evening-bell";
  countFree(site.site, user.id, world, FREE_IN_WORLD - 2);
  user.points = 0;
  const conversations = await Promise.all(Array.from({ length: 10 }, () => begin(world)));
  const answers = await Promise.all(conversations.map(id => say(id)));
  expect(answers.filter(text => text.includes("灯亮了。"))).toHaveLength(2);
  expect(user.points).toBe(0);
});

test("a reply for which its author lets a model take a step is written only where the points cover both", async () => {
  const id = await begin("sword-inn");
  const cost = likelyCost(site.site, user, "sword-inn");
  countFree(site.site, user.id, "sword-inn", FREE_IN_WORLD);
  user.points = 2 * cost - 1;
  expect(await say(id)).toContain("积分不足。");
  user.points++;
  expect(await say(id)).toContain("灯亮了。");
});

test("a conversation costs the steps of its own edition, whatever its author has published since", async () => {
  const { worlds } = site.site;
  const world = worlds.get("evening-bell") as World;
  const id = await begin(world.id);
  const siteConfig = { source_mode: "advanced", workflow: [{ prompt: "先想一想。" }, { prompt: "再写。" }] };
  worlds.set(world.id, { ...world, book: { ...world.book, version: 2, siteConfig } });
  user.points = 0;
  expect(await say(id)).toContain("灯亮了。");
  worlds.set(world.id, world);
});

test("what a step has cost beside a free reply stands with the step, and with the model that took it", async () => {
  const before = user.points;
  expect(await say(await begin("sword-inn"))).toContain("灯亮了。");
  const own = site.site.ledger.calls.filter(one => one.user_id === user.id);
  expect(before - user.points).toBeGreaterThan(0);
  expect(own.map(one => one.points_cost)).toEqual([before - user.points, 0]);
});

test("points that a running reply needs can't be spent on something else", async () => {
  let finish = () => {};
  site.models.reply(async () => {
    await new Promise<void>(done => (finish = done));
    return "灯亮了。";
  });
  const id = await begin();
  user.points = 10;
  const count = site.models.requests.length;
  const said = say(id);
  await expect.poll(() => site.models.requests.length).toBeGreaterThan(count);
  const speech = { text: "灯", model: "speech-2.8-turbo", max_cost: 10 };
  await expect(reader.post("/tts", speech)).rejects.toThrow("积分不足。");
  finish();
  await said;
  expect(user.points).toBeGreaterThan(0);
});

test("an author's choice and a reader's own model need no points", async () => {
  user.points = 0;
  countFree(site.site, user.id, "mist-harbor", FREE_IN_WORLD);
  expect(await say(await begin("mist-harbor"), { query: "1" })).toContain('"finish_reason":"normal"');
  const own = await ownModel();
  expect(await say(await begin(), own)).toContain("灯亮了。");
  expect(await reader.post("/studio/ai-fill", { field: "summary", info: "雾港", ...own })).toBeTruthy();
  expect(user.points).toBe(0);
});

test("no model that speaks writes for nothing where those that write are off", async () => {
  const writers = site.site.models.filter(one => one.unit === "tokens");
  for (const one of writers) one.is_enabled = false;
  const answer = await say(await begin("evening-bell"));
  for (const one of writers) one.is_enabled = true;
  expect(answer).toContain("这个模型不能写文字，请重新选择。");
});

test("a reply that is read out costs what its page says, also where a unit costs a part of a point", async () => {
  const model = site.site.models.find(one => one.provider === "tts");
  const { price } = model ?? {};
  const [, id = ""] = /"message_id":"([^"]+)"/.exec(await say(await begin())) ?? [];
  const before = user.points;
  Object.assign(model ?? {}, { price: 0.07 });
  await reader.post(`/messages/${encodeURIComponent(id)}/narrate`, {
    text: "潮".repeat(50),
    request_id: crypto.randomUUID(),
  });
  Object.assign(model ?? {}, { price });
  expect(user.points).toBe(before - 7);
});

test("help in the studio that is broken off is given up and costs nothing", async () => {
  site.models.reply({ fault: "hang" });
  const before = user.points;
  const leaving = new AbortController();
  const body = JSON.stringify({ field: "summary", info: "雾港", request_id: crypto.randomUUID() });
  const ask = (signal?: AbortSignal) => reader.fetch("/api/studio/ai-fill", { method: "POST", body, signal });
  const count = site.models.requests.length;
  const asked = ask(leaving.signal);
  await expect.poll(() => site.models.requests.length).toBeGreaterThan(count);
  leaving.abort();
  await expect(asked).rejects.toThrow();
  await expect.poll(() => site.models.requests.at(-1)?.isDropped).toBe(true);
  await expect.poll(() => user.bills.size).toBe(0);
  expect(user.points).toBe(before);

  site.models.reply("灯亮了。");
  expect((await ask()).ok).toBe(true);
  expect(user.points).toBeLessThan(before);
});
