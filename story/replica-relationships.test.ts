import { expect, test, vi } from "vitest";
import type { Chat } from "../contract/chat";
import type { RelationshipEvent, Save, Turn } from "../contract/library";
import { smallBook, smallSave } from "./fixtures";
import { peopleIn } from "./people";
import {
  directMeetings,
  extractModelRelationships,
  relationshipGraph,
  relationshipPrompt,
} from "./replica-relationships";
import { latestTurn } from "./world-scene";

const met = (save: Save) =>
  directMeetings(save).map(({ character, turn, visits }) => [character.id, turn.id, [...visits.values()]]);
const graphOf = (save: Save) => relationshipGraph(save, (_, turn, kind) => `${turn.id}/${kind}`);

test("a meeting comes from the scene or from the narration", () => {
  const save = smallSave([
    { text: "雾很大。", encounters: ["lin", "toString"] },
    "闻舟救下你。陆远山向你招手。",
    { text: "你遇见闻舟。闻舟递给你一盏灯。", encounters: ["wen"] },
    { text: "你遇见周宁。", replicaHideAnswer: true },
  ]);
  expect(met(save)).toEqual([
    ["lin", "turn-0", [["雾很大。"]]],
    ["wen", "turn-1", [["闻舟救下你。"], ["你遇见闻舟。", "闻舟递给你一盏灯。"]]],
    ["narrative:陆远山", "turn-1", [["陆远山向你招手。"]]],
  ]);
});

test("nobody is offered for an invitation from a scene that was deleted", () => {
  const save = smallSave([{ encounters: ["wen"], replicaHideAnswer: true }]);
  expect([met(save), peopleIn(save, latestTurn(save))]).toEqual([[], []]);
});

test("registering someone from the narration keeps one person", () => {
  const save = smallSave(["陆远山向你招手。", "陆远山救下你。"]);
  const [before] = directMeetings(save);
  save.localCharacters = [{ id: "narrative:陆远山", name: "陆远山", shared: "陆远山向你招手。" }];
  save.turns[1]?.encounters.push("narrative:陆远山");
  const after = directMeetings(save);
  expect(after).toHaveLength(1);
  expect(after[0]).toMatchObject({ character: { id: before?.character.id, shared: "陆远山向你招手。" } });
});

test("other names of the cast lead to them, unless they could mean somebody else", () => {
  const book = smallBook({
    characters: [
      { id: "wen", name: "闻舟", aliases: ["摆渡人"] },
      { id: "lin", name: "林苇" },
    ],
  });
  const save = smallSave(["摆渡人救下你。你终于见到林姑娘。"], { book });
  expect(met(save).map(([id]) => id)).toEqual(["wen", "lin"]);
  save.localCharacters = [{ id: "moss", name: "林苔" }];
  expect(met(save).map(([id]) => id)).toEqual(["wen", "narrative:林姑娘"]);
  const own = smallSave(["闻舟向沈姑娘道谢。林总救下你。"], { book, identity: "沈砚秋" });
  expect(met(own).map(([id]) => id)).toEqual(["wen", "lin"]);
  own.localCharacters = ["周婆婆", "白先生"].map(name => ({ id: name, name }));
  own.turns[0] = { ...latestTurn(own), text: "你遇见周先生。你遇见白夫人。" };
  expect(met(own).map(([id]) => id)).toEqual(["narrative:周先生", "narrative:白夫人"]);
});

test("a shared name means the one who is there", () => {
  const book = smallBook({
    characters: [
      { id: "elder", name: "闻舟" },
      { id: "younger", name: "闻舟" },
    ],
  });
  const text = "闻舟救下你。";
  expect(met(smallSave([text, { text, encounters: ["younger"] }], { book }))).toEqual([
    ["younger", "turn-1", [[text]]],
  ]);
  const both = met(smallSave([{ text, encounters: ["elder", "younger"] }], { book }));
  expect(both).toEqual([
    ["elder", "turn-0", [[]]],
    ["younger", "turn-0", [[]]],
  ]);
});

test("a turn that isn't tracked has meetings but no events", () => {
  const save = smallSave([{ text: "闻舟救下你。", encounters: ["wen"], relationshipTracking: false }]);
  expect(met(save)).toEqual([["wen", "turn-0", [[]]]]);
  expect(graphOf(save).events).toEqual([]);
});

test("the graph counts each direction and shows the latest label", () => {
  const save = smallSave(["第一轮的正文", "闻舟递给你一盏灯。闻舟救下你。你感谢闻舟。"], {
    replicaOpening: "你遇见闻舟。",
  });
  const graph = graphOf(save);
  expect(graph.nodes).toEqual([
    { id: "player", name: "玩家", isPlayer: true },
    { id: "person:闻舟", name: "闻舟", isPlayer: false },
  ]);
  expect(graph.edges).toEqual([
    { source: "player", target: "person:闻舟", count: 2, label: "感谢" },
    { source: "person:闻舟", target: "player", count: 2, label: "救下" },
  ]);
  expect(graph.events[2]).toEqual({
    source: "person:闻舟",
    target: "player",
    label: "救下",
    evidence: "闻舟救下你。",
    storyTime: "",
    id: "turn-1:1",
    turn: 2,
    turnId: "turn-1",
    messageId: "turn-1/answer",
  });
});

const row: RelationshipEvent = { source: "闻舟", target: "你", label: "点头", evidence: "闻舟冲你点头", storyTime: "" };
const changes: [what: string, change: (save: Save, turn: Turn) => void, labels: string[]][] = [
  ["nothing", () => {}, ["救下", "相遇"]],
  ["the text", (_, turn) => (turn.text = "林苇递给你一盏灯。"), ["递给", "相遇"]],
  ["a model's rows", (_, turn) => (turn.relationshipEvents = [row]), ["救下", "点头", "相遇"]],
  ["the scene's characters", (_, turn) => turn.encounters.pop(), ["救下"]],
  ["an edit by the player", (_, turn) => (turn.replicaEditedAnswer = true), ["救下"]],
  ["the player's name", save => (save.identityFields = [{ label: "姓名", value: "林苇" }]), ["救下"]],
  [
    "the player's name, whatever its author calls that",
    save => {
      save.book.identityFields = [{ id: "f", sourceKey: "name", label: "称呼" }];
      save.identityFields = [{ id: "f", label: "称呼", value: "林苇" }];
    },
    ["救下"],
  ],
  [
    "the player's name, for which a newer edition asks",
    save => {
      save.book.identityFields = [{ id: "f", label: "姓名", defaultValue: "旅人" }];
      save.identity = "林苇";
    },
    ["救下"],
  ],
];
for (const [what, change, labels] of changes)
  test(`a turn is read again after a change of ${what}`, () => {
    const save = smallSave([{ text: "闻舟救下林苇。闻舟冲你点头。", encounters: ["lin"] }]);
    graphOf(save);
    change(save, save.turns[0] as Turn);
    expect(graphOf(save).events.map(event => event.label)).toEqual(labels);
  });

test("a prompt shows the latest twelve events, oldest first", () => {
  const save = smallSave([
    "闻舟救下你。",
    "次日清晨，闻舟把蓑衣递给你。你感谢闻舟。",
    ..."一二三四五六七八九十".split("").map(n => `你遇见${n}。你遇见沈${n}。`),
  ]);
  const lines = relationshipPrompt(save).split("\n");
  expect(lines).toHaveLength(12);
  expect(lines[0]).toBe("第 2 回合 · 次日清晨 · 闻舟 → 玩家（递给） · 次日清晨，闻舟把蓑衣递给你。");
  expect(lines[11]).toBe("第 12 回合 · 玩家 → 沈十（遇见） · 你遇见沈十。");
});

test("a save of 2,000 turns is read once", () => {
  const save = smallSave(
    Array.from({ length: 2000 }, (_, i) => `次日清晨，闻舟把第${i}封信递给你。${"雾很大，灯还亮着。".repeat(20)}`),
  );
  const measure = () => {
    const start = performance.now();
    expect(graphOf(save).events).toHaveLength(2000);
    return performance.now() - start;
  };
  const first = measure();
  expect(Math.min(measure(), measure(), measure())).toBeLessThan(first / 5);
});

const answers: [name: string, answer: string, found: boolean][] = [
  ["plain", JSON.stringify({ events: [row, { ...row, label: "救下" }] }), true],
  ["fenced, after other words", `好的，以下是关系：\n\`\`\`JSON\n${JSON.stringify({ events: [row] })}\n\`\`\``, true],
  ["a list alone", JSON.stringify([row]), true],
  ["no JSON", "没有人物关系。", false],
  ["null", "null", false],
  ["no list", '{"events":{}}', false],
];
for (const [name, answer, found] of answers)
  test(`a model's answer: ${name}`, async () => {
    const save = smallSave(["闻舟救下林苇。闻舟冲你点头。"]);
    const chat = vi.fn<Chat>(async () => answer);
    const events = await extractModelRelationships(save, save.turns[0] as Turn, { chat, connectionId: "local" });
    expect(events).toEqual(found ? [{ ...row, target: "玩家" }] : []);
    expect(chat.mock.calls[0]?.[0]).toMatchObject({ purpose: "worlds", connectionId: "local", maxTokens: 3848 });
    expect(chat.mock.calls[0]?.[0].messages[1]?.content).toBe(
      "已知人物：闻舟、林苇\n玩家身份：旅人\n剧情正文：\n闻舟救下林苇。闻舟冲你点头。",
    );
  });

test("a model tells once that the player met somebody, and not with each turn that names them", async () => {
  const save = smallSave(["林苇推门进来。", "林苇把灯吹灭了。"]);
  for (const turn of save.turns) {
    const events = [{ source: "玩家", target: "林苇", label: "相遇", evidence: turn.text }];
    const chat = async () => JSON.stringify({ events });
    // A turn that is told anew isn't known yet.
    for (const _ of [1, 2]) turn.relationshipEvents = await extractModelRelationships(save, turn, { chat });
  }
  expect(relationshipPrompt(save)).toBe("第 1 回合 · 玩家 → 林苇（相遇） · 林苇推门进来。");
});

test("a short narrative needs no model", async () => {
  const save = smallSave(["<p>雾很大</p>"]);
  const chat = vi.fn<Chat>();
  expect(await extractModelRelationships(save, save.turns[0] as Turn, { chat })).toEqual([]);
  expect(chat).not.toHaveBeenCalled();
});
