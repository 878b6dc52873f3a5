import { expect, test } from "vitest";
import type { Save, Turn } from "../contract/library";
import type { Conversation, EditAnswer } from "../contract/play";
import { smallBook, smallSave } from "../story/fixtures";
import { messageRows } from "./replica-play-data";
import { playWindow } from "./test-play";

const picture = { id: "p", kind: "image", type: "image/png", url: "data:image/png;base64,AAAA", name: "灯塔" } as const;

function edited(turns: (string | Partial<Turn>)[] = ["雾", "一", "二", "三"], changes: Partial<Save> = {}) {
  const save = smallSave(turns, { replicaOpening: "", replicaIntro: true, ...changes });
  const window = playWindow({ saves: [save] });
  const id = (turn: number, kind: string) => `save|turn-${turn}|${kind}`;
  const edit = (turn: number, kind: string, content: string) =>
    window.post<EditAnswer>("/messages/edit", { id: id(turn, kind), content });
  return { save, window, id, edit };
}

test("an earlier action in new words is played in a branch", async () => {
  const { save, window, edit } = edited();
  await expect(edit(2, "query", "敲钟")).rejects.toThrow("请先在澜庭汐屿的设置中连接文本模型");
  window.connect();
  const before = structuredClone(save);
  const answer = await edit(2, "query", " 敲钟 ");
  const branch = window.db.saves[1];
  expect(save).toEqual(before);
  expect(branch).toMatchObject({ name: "改写-2", parent: { saveId: "save", turnId: "turn-1" } });
  expect(branch?.turns.map(turn => [turn.action, turn.text])).toEqual([
    ["", "雾"],
    ["等待", "一"],
    ["敲钟", "雾散了。"],
  ]);
  const last = branch?.turns.at(-1);
  expect(last).toMatchObject({ replicaEditedQuery: true, replicaEditedAnswer: true });
  expect(answer).toEqual({ branch_id: branch?.id, message_id: `${branch?.id}|${last?.id}|query` });
});

test("a branch whose source has moved on is not kept", async () => {
  const { save, window, edit } = edited();
  window.connect();
  window.answer = async () => {
    await expect(edit(2, "query", "快")).rejects.toThrow("正在为这条行动生成新分支。");
    save.turns = save.turns.slice(0, 2);
    return "晚了。";
  };
  await expect(edit(2, "query", "敲钟")).rejects.toThrow("原消息已改变，改写未提交。");
  expect(window.db.saves).toEqual([save]);
});

test("the latest action is played again where it stands", async () => {
  const { save, window, edit } = edited(["雾", "一", { text: "二", replyMedia: [picture] }]);
  window.connect();
  const { createdAt, id } = save.turns[2] as Turn;
  expect(await edit(2, "query", "敲钟")).toEqual({
    message_id: "save|turn-2|query",
    refreshed: "雾散了。",
    suggested_questions: ["上船"],
  });
  expect(save.turns).toHaveLength(3);
  expect(save.turns[2]).toMatchObject({ id, createdAt, action: "敲钟", text: "雾散了。", replyMedia: [picture] });
  const isByHand = () => messageRows(save).at(-1)?.by_hand;
  expect(isByHand()).toBeUndefined();
  await edit(2, "answer", "雾没有散。");
  expect(isByHand()).toBe(true);
});

test("a name that is corrected in the first action is the player's from then on", async () => {
  for (const later of [[], ["二"]])
    for (const words of [{ content: "走", inputs: { 姓名: "顾晓" } }, { content: "姓名：顾晓\n走" }]) {
      const identityFields = [{ id: "f", label: "姓名", value: "顾晚" }];
      const first = { action: "姓名：顾晚\n走", text: "一", replicaInputs: { f: "顾晚" } };
      const book = smallBook({ identityFields: [{ id: "f", label: "姓名" }] });
      for (const node of book.nodes) node.text = `{{f}}，${node.text}`;
      const opening = book.nodes[0]?.text.replace("{{f}}", "顾晚") ?? "";
      const { window, id } = edited([opening, first, ...later], { book, identity: "顾晚", identityFields });
      window.connect();
      await window.post("/messages/edit", { id: id(1, "query"), ...words });
      expect(window.db.saves.at(-1)).toMatchObject({ identity: "顾晓", identityFields: [{ value: "顾晓" }] });
      expect(JSON.stringify(window.calls[0]?.messages)).not.toContain("顾晚");
    }
});

test("everything else changes in place, and the memory forgets what it noted", async () => {
  const events = [{ source: "玩家", target: "闻舟", label: "见到", evidence: "", storyTime: "" }];
  const { save, window, id, edit } = edited([
    "雾",
    { text: "一", flags: { ticket: true }, replyMedia: [picture], relationshipEvents: events },
    "二",
  ]);
  save.replicaMemory = {
    summary: "1. 雾\n闻舟怕水\n玩家：走\n1.5 米深",
    world: "闻舟守灯\n第 1 次行动 · 雾。闻舟",
    summary_on: 1,
    world_on: 0,
    revision: 4,
  };
  expect(await edit(1, "answer", "改过")).toEqual({ message_id: id(1, "answer"), refreshed: "" });
  expect(save.turns[1]).toMatchObject({ text: "改过", replicaEditedAnswer: true, replyMedia: [picture] });
  expect(save.turns[1]).not.toHaveProperty("relationshipEvents");
  expect(save.replicaMemory).toMatchObject({
    summary: "闻舟怕水\n1.5 米深",
    world: "闻舟守灯",
    summary_on: 1,
    world_on: 0,
    revision: 5,
  });

  await window.post("/messages/delete", { id: id(1, "answer") });
  expect(save.turns[1]).toMatchObject({ text: "", replicaHideAnswer: true, flags: { ticket: true } });
  expect(save.turns[1]).not.toHaveProperty("replyMedia");
  await window.post("/messages/delete", { id: id(2, "answer") });
  await edit(2, "query", "坐下");
  expect(save.turns[2]).toMatchObject({ action: "坐下", text: "", replicaEditedQuery: true });
  await edit(0, "answer", "新的开场");
  expect(save.replicaOpening).toBe("新的开场");

  window.failSaves("磁盘已满");
  const before = structuredClone(save);
  await expect(edit(1, "query", "走")).rejects.toThrow();
  await expect(edit(0, "answer", "又一个")).rejects.toThrow("磁盘已满");
  expect(save).toEqual(before);
});

test("a correction replaces no other one", async () => {
  const { save, window, id } = edited();
  const correct = (before: string, content: string) =>
    window.post("/messages/edit", { id: id(3, "answer"), before, content });
  const corrections = await Promise.allSettled([correct("三", "灯灭了。"), correct("三", "灯亮着。")]);
  expect(corrections.map(({ status }) => status)).toEqual(["fulfilled", "rejected"]);
  await expect(correct("三", "灯亮着。")).rejects.toThrow("消息已改变，请重试。");
  expect(save.turns[3]?.text).toBe("灯灭了。");
  await correct("灯灭了。", "灯亮着。");
  expect(save.turns[3]?.text).toBe("灯亮着。");
});

test("a story branches from a reply, or from an action whose reply is still to come", async () => {
  const { window, id } = edited(["雾", { text: "灯", nodeId: "lamp", replyMedia: [picture] }, "二"]);
  const branch = async (kind: string) => {
    const { id: made } = await window.post<Conversation>("/apps/branch", { message_id: id(1, kind) });
    return window.db.saves.find(save => save.id === made);
  };
  expect(await branch("answer")).toMatchObject({ name: "分支-2", turns: [{}, { text: "灯", replyMedia: [picture] }] });
  const pending = await branch("query");
  expect(pending?.turns[1]).toMatchObject({ action: "等待", text: "", nodeId: "quay", kind: "pending" });
  expect(pending?.turns).toHaveLength(2);
  window.connect();
  await window.play({ conversation_id: pending?.id, query: "再敲" });
  expect(window.calls[0]?.messages.slice(1).map(({ content }) => content)).toEqual(["雾", "等待", "再敲"]);
});

test("a message is left alone while a reply is written", async () => {
  const { window, edit } = edited();
  window.connect();
  window.answer = async () => {
    await expect(edit(1, "answer", "改")).rejects.toThrow("请先停止生成，再编辑历史消息。");
    return "好。";
  };
  await window.play({ conversation_id: "save", query: "走" });
  await expect(edit(1, "answer", " ")).rejects.toThrow("请填写有效的消息内容。");
});
