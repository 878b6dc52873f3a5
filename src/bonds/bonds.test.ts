import { expect, test, vi } from "vitest";
import { type ChatRequest, MODEL_LOADING } from "../../contract/chat";
import type { Bond, Book, LetterSchedule, Library, Save, Turn } from "../../contract/library";
import type { PageContext } from "../../kit/page-context";
import { createWrites } from "../../library/writes";
import { importCardConfig } from "../../story/character-card";
import { seedBooks } from "../../story/seed";
import { advance, availableChoices, bondMessages, invite, startSave } from "../../story/world-engine";
import {
  availableReunion,
  correctMemory,
  dateScenes,
  keepMessage,
  keepTrait,
  removeMemory,
  sharedText,
  toggleCitation,
  togglePin,
} from "./bond-memories";
import { companionChat, replyTo, sendDraft } from "./bond-replies";
import { cardConfig, cardOf, edition } from "./card-studio";
import { connectCompanion } from "./companion-host";
import { speechWatch } from "./companion-voice";
import { checkLetters, due, newSchedule, watchLetters } from "./letters";

function met(): Bond {
  const save = startSave(seedBooks[0] as Book, "一", "旅人", "post");
  const choice = availableChoices(save).find(({ to }) => to === "boat");
  if (choice) advance(save, choice);
  return invite([], save, "wen");
}

function contextOf(bonds: Bond[], save = async () => {}) {
  const db = { bonds, settings: { connections: [{}] } } as unknown as Library;
  const chat = vi.fn<(request: ChatRequest) => Promise<string>>();
  const toast = vi.fn();
  return {
    db,
    chat,
    toast,
    ctx: { db, save, writes: createWrites(db, save), toast, api: { chat } } as unknown as PageContext,
  };
}

const prompt = (bond: Bond) => JSON.stringify(bondMessages(bond, "你好"));

test("a reply lands with the person it was written to, and words dictated meanwhile stay", async () => {
  const bond = met();
  const { ctx, chat } = contextOf([bond]);
  bond.draft = "潮几点？";
  chat.mockImplementation(async ({ onChunk }) => {
    onChunk?.("五点");
    expect([replyTo(bond)?.text, bond.replyDraft]).toEqual(["五点", "五点"]);
    await expect(companionChat(ctx, bond, "在吗", new AbortController())).rejects.toThrow("这位角色正在回复，请稍候。");
    bond.draft += "带灯吗？";
    return "五点四十。";
  });
  await sendDraft(ctx, bond);
  expect(bond.messages.map(({ text }) => text)).toEqual(["潮几点？", "五点四十。"]);
  expect([bond.draft, bond.replyDraft, replyTo(bond)]).toEqual(["带灯吗？", undefined, undefined]);
});

test("a reply that broke off stays, and the reader hears that it did", async () => {
  const bond = met();
  const { ctx, chat, toast } = contextOf([bond]);
  bond.draft = "海鸥能吃面包吗？";
  chat.mockImplementation(async ({ onCut }) => {
    onCut?.("limit");
    return "面包可以";
  });
  await sendDraft(ctx, bond);
  expect(bond.messages.at(-1)?.text).toBe("面包可以");
  expect(toast).toHaveBeenCalledWith(expect.stringContaining("在中途结束"));
});

test("a reply that fails or can't be saved leaves the letter and what has come", async () => {
  const bond = met();
  let canSave = true;
  const { ctx, chat } = contextOf([bond], async () => {
    if (!canSave) throw new Error("磁盘已满。");
  });
  bond.draft = "潮几点？";
  chat.mockImplementationOnce(async ({ onChunk }) => {
    onChunk?.("\n\n");
    expect(bond.replyDraft).toBe("");
    onChunk?.("五点");
    throw new Error("连接断开。");
  });
  await expect(sendDraft(ctx, bond)).rejects.toThrow("连接断开。");
  expect([bond.draft, bond.replyDraft, bond.messages]).toEqual(["潮几点？", "五点", []]);
  chat.mockResolvedValue("五点四十。");
  canSave = false;
  await expect(sendDraft(ctx, bond)).rejects.toThrow("磁盘已满。");
  expect([bond.draft, bond.replyDraft, bond.messages]).toEqual(["潮几点？", "五点四十。", []]);
  await expect(companionChat(ctx, bond, "在吗", new AbortController())).rejects.toThrow("磁盘已满。");
  expect(bond.messages).toEqual([]);
});

test("the assistant's window is told in a sentence why nothing came, also where nobody says why", async () => {
  const bond = met();
  const { ctx, chat } = contextOf([bond]);
  const answerCompanion = vi.fn(async (_reply: unknown) => {});
  const onCompanion = vi.fn<PageContext["api"]["onCompanion"]>();
  Object.assign(ctx.api, { onCompanion, onCompanionAbort: vi.fn(), answerCompanion });
  connectCompanion(ctx, () => {});
  for (const [reason, told] of [
    ["连接断开。", "连接断开。"],
    ["", "操作失败，请重试。"],
  ]) {
    chat.mockRejectedValueOnce(new Error(reason));
    onCompanion.mock.lastCall?.[0]({ id: "job", bondId: bond.id, op: "chat", input: "在吗" });
    await expect.poll(() => answerCompanion.mock.lastCall?.[0]).toEqual({ id: "job", value: null, error: told });
  }
});

test("the system speaks where the service that did has been removed", async () => {
  const bond = met();
  const { ctx, db } = contextOf([bond]);
  const answerCompanion = vi.fn(async (_reply: { value: unknown }) => {});
  const onCompanion = vi.fn<PageContext["api"]["onCompanion"]>();
  Object.assign(ctx.api, { onCompanion, onCompanionAbort: vi.fn(), answerCompanion });
  connectCompanion(ctx, () => {});
  db.settings.mediaModels = { audio: { connectionId: "voice", model: "speaker" } };
  for (const id of ["voice", "other"]) {
    db.settings.connections = [{ id, name: "", baseUrl: "", model: "" }];
    onCompanion.mock.lastCall?.[0]({ id, bondId: bond.id, op: "voiceOptions", input: "" });
    const value = expect.objectContaining({ modelVoice: id === "voice" });
    await expect.poll(() => answerCompanion.mock.lastCall?.[0]).toEqual({ id, value });
  }
});

test("the assistant's window knows from the start who only writes", async () => {
  const bond: Bond = { ...met(), speechMode: "text" };
  const { ctx } = contextOf([bond]);
  const openCompanion = vi.fn(async (_profile: object) => {});
  Object.assign(ctx.api, { onCompanion: vi.fn(), onCompanionAbort: vi.fn(), openCompanion });
  connectCompanion(ctx, () => {});
  await ctx.openCompanion?.(bond.id);
  expect(openCompanion.mock.lastCall?.[0]).toMatchObject({ muted: true });
});

test("a memory and the message that it was kept from go out together, and a corrected one stays corrected", () => {
  const bond = met();
  const message = { id: "m", role: "user" as const, text: "下次我带绿灯来。" };
  const answer = { id: "n", role: "assistant" as const, text: "绿灯，记下了。" };
  bond.messages = [message, answer];
  Object.assign(bond, keepMessage(bond, message, message.text));
  const id = bond.memories.at(-1)?.id ?? "";
  expect(bond.memories.at(-1)?.source).toBe("聊天约定 · 玩家确认");
  expect(keepMessage(bond, message, "又一次")).toEqual({});
  Object.assign(bond, toggleCitation(bond, id));
  expect(prompt(bond)).not.toContain("绿灯");
  Object.assign(bond, toggleCitation(bond, id));
  expect(prompt(bond).match(/绿灯/g)).toHaveLength(3);
  Object.assign(bond, correctMemory(bond, id, "下次带红灯。"));
  for (let times = 0; times < 2; times++) Object.assign(bond, toggleCitation(bond, id));
  expect(prompt(bond)).toContain("红灯");
  expect(prompt(bond)).not.toContain("绿灯");
  Object.assign(bond, togglePin(bond, id));
  expect(bond.memories.map(({ pinned }) => !!pinned)).toEqual([true, true]);
  Object.assign(bond, removeMemory(bond, id, true));
  expect([bond.messages, bond.memories.length]).toEqual([[{ ...answer, excluded: true }], 1]);
});

test("an answer whose question an earlier version has deleted isn't told", () => {
  const bond = met();
  bond.messages = [
    { id: "m", role: "user", text: "灯会在初八。" },
    ...["好。", "丢了的信会回来。"].map(text => ({ id: text, role: "assistant" as const, text })),
  ];
  expect(prompt(bond)).toContain("好。");
  expect(prompt(bond)).not.toContain("丢了的信");
});

test("what was agreed before a scene doesn't hold over it where an earlier version didn't say when that was played", () => {
  const bond = met();
  const [meeting] = bond.memories;
  const agreed = { id: "m", role: "user" as const, text: "灯会在初八。", at: "2020-01-01T00:00:00.000Z" };
  bond.messages = [agreed];
  Object.assign(bond, keepMessage(bond, agreed, agreed.text));
  delete meeting?.at;
  const turns = [{ id: meeting?.turnId, createdAt: "2020-01-02T00:00:00.000Z" }] as Turn[];
  dateScenes({ bonds: [bond], saves: [{ id: bond.saveId, turns } as Save] });
  expect(prompt(bond)).toMatch(/（这以后在聊天里，.*灯会在初八。）.*第2回合「北堤的摆渡人」/);
});

test("an answer that was taken out stays out when its question comes back", () => {
  const bond = met();
  const question = { id: "m", role: "user" as const, text: "下次我带灯来。" };
  const answer = { id: "n", role: "assistant" as const, text: "我怕绿灯。" };
  bond.messages = [question, answer];
  for (const message of bond.messages) Object.assign(bond, keepMessage(bond, message, message.text));
  const [asked = "", answered = ""] = bond.memories.slice(-2).map(({ id }) => id);
  Object.assign(bond, removeMemory(bond, answered, false));
  for (let times = 0; times < 2; times++) Object.assign(bond, toggleCitation(bond, asked));
  expect(prompt(bond)).toContain("带灯来");
  expect(prompt(bond)).not.toContain("绿灯");
});

test("the author's lines hold as long as the meeting is remembered, and a trait quotes it word for word", () => {
  const bond = met();
  expect(availableReunion(bond)).toHaveLength(2);
  expect(availableReunion({ ...bond, ...toggleCitation(bond, bond.memories[0]?.id ?? "") })).toEqual([]);
  expect(() => keepTrait(bond, "只看字迹，不看名宇", "细心")).toThrow("请引用上方原文，并填写你观察到的特点。");
  expect(keepTrait(bond, "只看字迹，不看名字", "细心").memories?.at(-1)).toMatchObject({ text: "细心" });
});

const schedule: LetterSchedule = { enabled: true, days: 7, quietStart: 22, quietEnd: 8, limit: 1, tokens: 256 };
const at = (hour: number, minute = 0) => new Date(2026, 6, 3, hour, minute);
const times: [what: string, mail: Partial<LetterSchedule>, date: Date, isDue: boolean][] = [
  ["late in the evening", {}, at(23), false],
  ["before the quiet ends", {}, at(7, 59), false],
  ["when it has ended", {}, at(8), true],
  ["in quiet hours of the day", { quietStart: 8, quietEnd: 22 }, at(12), false],
  ["without quiet hours", { quietStart: 5, quietEnd: 5 }, at(5), true],
  ["before its time", { next: at(13).getTime() }, at(12), false],
  ["whose time was set by a clock that went ahead", { next: Date.UTC(2036, 0) }, at(12), true],
  ["planned just before the clock was set back", { next: +at(12) + 7.01 * 86_400_000 }, at(12), false],
  ["when the month's letters are written", { period: "2026-7", used: 1 }, at(12), false],
  ["in a new month", { period: "2026-6", used: 1 }, at(12), true],
  ["switched off", { enabled: false }, at(12), false],
];
test.each(times)("a letter %s", (_what, mail, date, isDue) => {
  expect(due({ ...schedule, ...mail }, date)).toBe(isDue);
});

test("one letter comes at a time, counted before it is asked for", async () => {
  const bonds = [met(), met()].map(bond => ({ ...bond, mail: schedule }));
  const { ctx, db, chat, toast } = contextOf([]);
  vi.useFakeTimers();
  watchLetters(ctx);
  db.bonds = bonds;
  chat.mockRejectedValueOnce(new Error(MODEL_LOADING));
  await checkLetters(db, at(11));
  expect([bonds[0]?.mail, toast.mock.lastCall]).toEqual([schedule, undefined]);
  chat.mockRejectedValueOnce(new Error("连接断开。")).mockResolvedValue(" 北堤今早没有雾。 ");
  await checkLetters(db, at(12));
  expect([bonds[0]?.mail.used, bonds[0]?.messages.length, toast.mock.lastCall?.[0]]).toEqual([
    1,
    0,
    "角色来信未完成：连接断开。",
  ]);
  await checkLetters(db, at(13));
  expect(bonds[1]?.messages).toMatchObject([{ text: "北堤今早没有雾。", kind: "letter" }]);
  const days = bonds.map(({ mail }, index) => (Number(mail.next) - at(12 + index).getTime()) / 86_400_000);
  expect(days, "what didn't come is tried again a day later").toEqual([1, 7]);
  Object.assign(bonds[1] ?? {}, { mail: schedule, messages: [] });
  chat.mockImplementation(async ({ onCut }) => {
    onCut?.("limit");
    return "他说：“雾散了。”我在北堤等";
  });
  await checkLetters(db, at(14));
  expect(bonds[1]?.messages).toMatchObject([{ text: "他说：“雾散了。”" }]);
  vi.useRealTimers();
  const later = newSchedule(bonds[1]?.mail, { limit: 3 }, true, 0);
  expect(later).toMatchObject({ used: 1, limit: 3, next: bonds[1]?.mail.next });
  expect(newSchedule(later, { days: 1 }, true, 0).next).toBe(86_400_000);
});

test("a letter that is due while its settings are still being saved brings no earlier ones back", async () => {
  const bond = { ...met(), mail: schedule };
  let write = () => {};
  const written = new Promise<void>(done => (write = done));
  const { ctx, db, chat } = contextOf([], () => written);
  watchLetters(ctx);
  db.bonds = [bond];
  void ctx.writes.change(met(), { saveName: "二" });
  void ctx.writes.change(bond, { mail: { ...schedule, enabled: false } });
  const check = checkLetters(db, at(12));
  write();
  await check;
  expect([bond.mail.enabled, chat.mock.calls]).toEqual([false, []]);
});

test("an utterance ends after a pause, or when it is too long", () => {
  const say = (loudness: (ms: number) => number, standsStill = (_ms: number) => false) => {
    const hasEnded = speechWatch(0);
    let now = 100;
    while (standsStill(now) || !hasEnded(loudness(now), now)) now += 100;
    return now;
  };
  expect(say(ms => (ms > 2000 && ms < 5000 ? 0.1 : 0))).toBe(6000);
  const withBreath = (ms: number) => (ms > 2000 && ms < 5000 && ms !== 4000 ? 0.1 : 0);
  expect(
    say(withBreath, ms => ms > 2500 && ms < 4000),
    "the machine stands still",
  ).toBe(6000);
  expect(say(() => 0)).toBe(60_100);
  expect(say(ms => (ms > 2000 ? 0.1 : 0))).toBe(42_200);
});

test("of every scene that is chosen for a card something is on it", () => {
  const [first, promise, last] = [`灯亮了。${"雾".repeat(2500)}`, "约在初四。", `${"潮".repeat(2500)}船开了。`];
  const shared = sharedText([first, promise, last].map(text => ({ id: text, text })));
  expect(shared).toMatch(/^灯亮了。雾+…雾+\n约在初四。\n潮+…潮+船开了。$/);
  expect(shared.length).toBeGreaterThan(3980);
  expect(shared.length).toBeLessThanOrEqual(4000);
});

test("the person of a card, and nobody else, knows their world also in a private chat", () => {
  const config = { pre_prompt: "旧书摊主", world_book: [{ name: "沈棠", content: "沈砚的妹妹。" }] };
  const { book } = importCardConfig(JSON.stringify({ name: "沈砚", char_card: true, config }));
  const save = startSave(book, "一", "旅人");
  expect(prompt(invite([], save, "lead"))).toContain("旧书摊主\\n「沈棠」：沈砚的妹妹。");
  save.localCharacters = [{ id: "li", name: "李四", description: "" }];
  save.turns[0]?.encounters.push("li");
  expect(prompt(invite([], save, "li"))).not.toContain("妹妹");
});

test("a changed card gets the first free version, and comes back from its own file", () => {
  const draft = cardOf({ ...met(), avatar: "data:image/png;base64,iVBORw0KGgo=" }, "第一句\n第二句");
  const first = edition([], draft.book).world;
  expect(edition([first], draft.book)).toEqual({ world: first, isOnShelf: true });
  draft.book.summary = "改过";
  const second = { ...first, version: "1.0.1", summary: "别的" };
  expect(edition([second, first], draft.book).world.version).toBe("1.0.2");
  const { book } = importCardConfig(JSON.stringify(cardConfig(draft)));
  expect(book.characters).toMatchObject([
    { id: "lead", name: "闻舟", shared: "第一句\n第二句", avatar: draft.book.cover },
  ]);
  expect(book.nodes[0]?.text).toBe("「你好，又见面了。」");
  book.narration = { ...book.narration, style: "雾".repeat(40_001) };
  expect(() => edition([], book)).toThrow("提示词最多 40000 字，现在有 40001 字。");
});
