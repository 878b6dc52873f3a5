import { expect, test } from "vitest";
import type { ReplyMedia, Turn } from "../../contract/library";
import type { MessageRow } from "../../contract/play";
import { messageRows } from "../../service/replica-play-data";
import { smallBook } from "../../story/fixtures";
import { startSave } from "../../story/world-engine";
import { nameOf, transcriptName } from "../play/transcript-files";
import { soundName } from "./media-panel";
import { commitTurn, type SendAttempts, submitId, updateRows } from "./message-rows";
import { mergePeople } from "./scene-cast";

test("a send that is repeated unchanged keeps its id", () => {
  const attempts: SendAttempts = new Map();
  const send = (text: string, images: string[], inputs = {}) => submitId(attempts, "first", text, images, inputs);
  const id = send("看海", ["a", "b"]);
  expect(send("看海", ["a", "b"])).toBe(id);
  expect(send("看海", ["b", "a"])).not.toBe(id);
  expect(send("看海", ["b", "a"], { name: "程砚" })).not.toBe(id);
});

/** A conversation as the service tells it. */
function rowsOf(...told: [action: string, text: string][]): MessageRow[] {
  const save = startSave(smallBook(), "第一周目", "邮差");
  const turns = told.map(([action, text], place) => ({ ...(save.turns[0] as Turn), id: `t${place}`, action, text }));
  return messageRows({ ...save, id: "first", turns });
}

const [lamp, query, answer] = rowsOf(["", "灯亮着。"], ["看海", "潮退了。"]) as [MessageRow, never, never];

test("a turn is committed once", () => {
  const pending = { ...(query as object), id: "tmp" } as never;
  const end = { input_message_id: "first|t1|query" };
  const rows = commitTurn([pending], pending, answer, end);
  expect(rows.map(({ id, parent_id }) => [id, parent_id])).toEqual([
    ["first|t1|query", null],
    ["first|t1|answer", "first|t1|query"],
  ]);
  expect(commitTurn(rows, pending, answer, end)).toEqual(rows);
});

test("only one picture lies behind a conversation", () => {
  const before = [{ ...lamp, backdrop: "old" }];
  const picture = { id: "new", name: "场景插画", kind: "image", backdrop: true, illustration: true } as ReplyMedia;
  const rows = updateRows([...before, answer], "first|t1|answer", [picture], true);
  expect(rows.map(({ backdrop, illustrations }) => [backdrop, illustrations])).toEqual([
    ["", []],
    ["new", [{ id: "new", name: "场景插画" }]],
  ]);
});

test("who was typed stays when people are found, and twelve are enough", () => {
  const found = Array.from("甲乙丙丁戊己庚辛壬癸子丑", name => ({ name, appearance: "" }));
  const typed = [
    { name: "乙", appearance: "旧草帽" },
    { name: "乙", appearance: "新草帽" },
    { name: "", appearance: "撑伞" },
    { name: "", appearance: "提灯" },
  ];
  const merged = mergePeople(found, typed);
  expect(merged).toHaveLength(12);
  expect([merged[1], ...merged.slice(-3)]).toEqual(typed);
});

test("files get names that every system keeps", () => {
  expect(soundName({ id: "x-a1b2c3d4", name: "旅途.MP3", type: "audio/mpeg" })).toBe("旅途-a1b2c3d4.mp3");
  expect(transcriptName("a/b.")).toBe("a_b");
  expect(transcriptName("..")).toBe("游玩会话");
  expect(nameOf("旅行.TXT")).toBe("旅行");
  expect(nameOf(".txt")).toBe("导入的会话");
});
