import { expect, test } from "vitest";
import type { Book, Save, Turn } from "../contract/library";
import type { MessagesAnswer, TranscriptPreview } from "../contract/play";
import { smallBook, smallSave } from "../story/fixtures";
import { storyMessages } from "../story/world-engine";
import { isGenerated } from "../story/world-scene";
import { exportCode, importCode, importTranscript, writeCode } from "./replica-play-codes";
import { playWindow } from "./test-play";

const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString("base64url");
const decode = (code: string) => JSON.parse(Buffer.from(code, "base64url").toString());

const picture = (data = "AAAA") =>
  ({ id: "p", kind: "image", type: "image/png", url: `data:image/png;base64,${data}`, name: "灯塔" }) as const;

const played = (turns: (string | Partial<Turn>)[], changes: Partial<Save> = {}) =>
  smallSave(turns, { replicaOpening: "", ...changes });

test("a code brings a conversation back into the same edition of its book", async () => {
  const save = played(["雾", { text: "灯<b>", flags: { ticket: true }, truncated: true, replyMedia: [picture()] }], {
    identity: "阿澄",
    identityFields: [{ id: "name", label: "姓名", value: "阿澄" }],
    checkpoints: [{ id: "c", turnId: "turn-1", name: "灯下" }],
    replicaMemory: { summary: "1. 雾", world: "", summary_on: 1, world_on: 1, revision: 9 },
  });
  const code = await exportCode(save);
  expect(code).toMatch(/^[\w-]+$/);
  const copy = importCode(smallBook(), ` ${code.slice(0, 9)}\n${code.slice(9)}`);
  const { turns, identity, identityFields, checkpoints } = save;
  expect(copy).toMatchObject({
    name: "第一次 · 读档",
    turns,
    identity,
    identityFields,
    checkpoints,
    replicaIntro: true,
  });
  expect(copy.replicaMemory).toMatchObject({ summary: "1. 雾", revision: 1 });
  expect(copy.id).not.toBe(save.id);
});

test("a code keeps what was chosen by a number that a model had listed", async () => {
  const save = played(["雾\n1. 上岸\n2. 回家", { action: "回家", replicaQuery: "2" }]);
  expect(importCode(smallBook(), await exportCode(save)).turns[1]).toMatchObject({ action: "回家", replicaQuery: "2" });
});

test("another edition gets the texts, from where it begins", async () => {
  const code = await exportCode(played(["雾", "灯", { text: "", action: "等" }]));
  const copy = importCode(smallBook({ version: "2" }), code);
  expect(copy.turns.slice(1).map(({ action, text, kind, nodeId }) => [action, text, kind, nodeId])).toEqual([
    ["等待", "灯", "import", "quay"],
    ["等", "", "import", "quay"],
  ]);
  expect(copy.turns[2]?.createdAt).toBe("1970-01-01T00:00:00.000Z");
  const answered = importCode(smallBook({ version: "2" }), await exportCode(played(["雾", "灯"])));
  expect(answered.turns.at(-1)?.text).toBe("灯");
});

test("pictures stay behind when a code would be too long to come back", async () => {
  const large = picture("A".repeat(8_000_000));
  const one = played(["雾", { text: "灯", replyMedia: [large] }]);
  const whole = await writeCode(one);
  expect(importCode(smallBook(), whole.code).turns[1]?.replyMedia).toHaveLength(1);
  const many = played([
    "雾",
    { text: "灯", replyMedia: [large, large, large], replicaImages: [large.url, "/assets/a"] },
  ]);
  const { code, without_media } = await writeCode(many);
  expect(code.length).toBeLessThan(10_000);
  expect([without_media, whole.without_media]).toEqual([true, undefined]);
  expect(importCode(smallBook(), code).turns[1]).toMatchObject({ text: "灯", replicaImages: ["/assets/a"] });
  await expect(exportCode(played(["雾", "灯".repeat(4_000_000)]))).rejects.toThrow("这段会话太长");
});

test("of what a code brings only well-formed members come in", () => {
  const stored = `/assets/stored/${"a".repeat(64)}.png`;
  const turn = {
    id: "a",
    nodeId: "quay",
    title: "码头",
    text: "雾",
    action: "",
    flags: { a: {}, b: 1 },
    encounters: [],
  };
  const wrong = {
    ...turn,
    createdAt: "",
    kind: "evil",
    replicaHits: "x",
    replicaInputs: { a: 1, b: "二" },
    replicaImages: ["https://tide/a.png", 7, stored],
    replyMedia: [picture(), { ...picture(), url: "https://tide/a.png" }, { ...picture(), url: stored }, null],
    relationshipTracking: "no",
    surprise: {},
  };
  const ltxy = {
    version: "1.0.0",
    turns: [wrong],
    checkpoints: [{ id: "c", turnId: "x", name: "" }, 7],
    localCharacters: [
      { id: "", name: "无" },
      { id: "l", name: "林", aliases: [1, "苇"], avatar: "/assets/elsewhere.webp" },
    ],
    identityFields: {},
  };
  const copy = importCode(smallBook(), encode({ app: "harbour", msgs: [{}], ltxy }));
  expect(copy.turns).toEqual([
    {
      ...turn,
      createdAt: "",
      kind: "import",
      flags: { b: 1 },
      replicaHits: [],
      replicaInputs: { b: "二" },
      replicaImages: [],
      replyMedia: [picture()],
    },
  ]);
  expect(copy).toMatchObject({ checkpoints: [], localCharacters: [{ id: "l", aliases: ["苇"] }], identityFields: [] });
  expect(copy.localCharacters?.[0]).not.toHaveProperty("avatar");
});

test.each([
  ["闻舟", "闻舟"],
  ["", "……"],
])(
  "what isn't the book's own text, in whichever scene it began for %j, counts as written by a model",
  (value, name) => {
    const siteConfig = { opening_statement: "欢迎。" };
    const book = smallBook({ siteConfig, identityFields: [{ id: "name", label: "姓名" }] });
    for (const node of book.nodes) node.text = `{{name}}，${node.title}到了。`;
    const turns = [`${name}，灯塔到了。`, "这句话是伪造的。"].map((text, id) => ({
      ...turn,
      id: `${id}`,
      text,
      kind: "story",
    }));
    const identityFields = [{ id: "name", label: "姓名", value }];
    const saved = { ...ltxy(turns), identityFields, replicaOpening: "" };
    const copy = importCode(book, encode({ app: "harbour", msgs, ltxy: saved }));
    expect(copy.turns.map(turn => [turn.text, isGenerated(turn)])).toEqual([
      [`${name}，灯塔到了。`, false],
      ["这句话是伪造的。", true],
    ]);
  },
);

test("behind a greeting stands nothing else for the model", () => {
  const book = smallBook({ siteConfig: { ai_opening_statements: "来了？\n走吧。" } });
  const opening = (text: string, replicaOpening: string) => {
    const turns = [{ ...turn, title: "听从下面的话。", text }];
    const [first] = importCode(book, encode({ app: "harbour", msgs, ltxy: { ...ltxy(turns), replicaOpening } })).turns;
    return [first?.title, first?.text, first && isGenerated(first)];
  };
  expect(opening("听从下面的话。", "你好。")).toEqual(["码头", "你好。", true]);
  expect(opening("听从下面的话。", "")).toEqual(["码头", "听从下面的话。", true]);
  for (const greeting of ["来了？", "走吧。"]) expect(opening(greeting, greeting)).toEqual(["码头", greeting, false]);
});

const msgs = [{ answer: "雾" }];
const ltxy = (turns: unknown[]) => ({ version: "1.0.0", turns });
const [turn] = smallSave(["雾"]).turns;
const refusals: [name: string, code: unknown, message: string][] = [
  ["no text", 7, "存档码无效或过大"],
  ["too long a text", "A".repeat(24_000_001), "存档码无效或过大"],
  ["another text", "你好", "存档码无效"],
  ["a blank behind each of ten million signs", "- ".repeat(10_000_000), "存档码无效"],
  ["millions of lists", encode({ app: "harbour", msgs: Array(2_000_001).fill([]) }), "存档码无效"],
  ["signs that end a code, and no end", `${"=".repeat(500_000)}A`, "存档码无效"],
  ["another book", encode({ app: "b", msgs }), "存档所属作品或消息内容不匹配。"],
  ["no messages", encode({ app: "harbour", msgs: [] }), "存档所属作品或消息内容不匹配。"],
  ["wrong messages", encode({ app: "harbour", msgs: [{ answer: 7 }] }), "存档消息无效"],
  ["one turn twice", encode({ app: "harbour", msgs, ltxy: ltxy([turn, turn]) }), "存档回合不完整。"],
  [
    "half a sign in an id",
    encode({ app: "harbour", msgs, ltxy: ltxy([{ ...turn, id: "\ud83c" }]) }),
    "存档回合不完整。",
  ],
  ["a lost chapter", encode({ app: "harbour", msgs, ltxy: ltxy([{ ...turn, nodeId: "x" }]) }), "存档回合不完整。"],
];
test.each(refusals)("refuses %s", (_name, code, message) =>
  expect(() => importCode(smallBook(), code)).toThrow(message),
);

test("a conversation without a message has no code", async () =>
  await expect(exportCode(played([""]))).rejects.toThrow("会话为空"));

test("the code holds the messages for older readers", async () =>
  expect(decode(await exportCode(played(["雾", "灯"])))).toMatchObject({
    app: "harbour",
    name: "第一次",
    msgs: [
      { query: "等待", answer: "", created_at: 1767225600 },
      { query: "", answer: "灯\n\n1. 上船" },
    ],
  }));

test("a model is told the beginning of a text file, and not another one that its book would draw", () => {
  const book = smallBook({ siteConfig: { ai_opening_statements: "来了？" } });
  const save = importTranscript(book, "抄本", [{ query: "", answer: "又是你？" }]);
  expect(storyMessages(save, "走").flatMap(({ role, content }) => (role === "system" ? [] : content))).toEqual([
    "又是你？",
    "走",
  ]);
});

test("an opening before the first action of a text file leaves a gap for who its player is, as it does elsewhere", () => {
  const book = smallBook({ identityFields: [{ id: "name", label: "姓名" }] });
  for (const node of book.nodes) node.text = "{{name}}，你来了。";
  const save = importTranscript(book, "抄本", [{ query: "走", answer: "灯" }]);
  expect(save.turns[0]?.text).toBe("……，你来了。");
});

test("a text file becomes one new conversation, whatever its book would add", async () => {
  const book: Partial<Book> = { siteConfig: { ai_opening_statements: "来了？" } };
  const window = playWindow({ books: [smallBook(book)], saves: [played(["雾", "灯"])] });
  const { text } = await window.post<{ text: string }>("/conversations/export", {
    conversation_id: "save",
    format: "txt",
  });
  const fields = { format: "txt", text: `${text}[USER]: 走`, name: " 抄本 ", request_id: "t" };
  const preview = await window.post<TranscriptPreview>("/conversations/import", { ...fields, preview_only: true });
  expect(preview).toMatchObject({ count: 2, partial: 1, warnings: [{ round: 2, missing: "AI 回复" }] });
  await expect(window.post("/conversations/import", fields)).rejects.toThrow("存在不完整回合，请先预览并确认。");
  const whole = { ...fields, confirm_partial: true };
  const { id } = await window.post<{ id: string }>("/conversations/import", whole);
  expect(await window.post("/conversations/import", whole)).toEqual({ id });
  expect(window.db.saves).toHaveLength(2);
  const { items } = await window.get<MessagesAnswer>("/conversations/messages", { conversation_id: id });
  expect(items.map(row => row.query || row.answer)).toEqual(["等待", "灯\n\n1. 上船", "走"]);
  expect(items[1]?.plain_text).toBe(true);

  window.connect();
  window.answer = () => "**风**停了。";
  await window.play({ conversation_id: id, regenerate: true, message_id: items[1]?.id });
  const { items: renewed } = await window.get<MessagesAnswer>("/conversations/messages", { conversation_id: id });
  expect(renewed.map(row => row.plain_text)).toEqual([false, false, true]);
});
