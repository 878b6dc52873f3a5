import { expect, test } from "vitest";
import { formatConversationTxt, parseConversationTxt, roleDivider, turnDivider } from "./conversation-txt";

const oneTurn = (query: string, answer: string) =>
  `\uFEFF[USER]:\r\n${query}${roleDivider}\r\n[AI]:\r\n${answer}${turnDivider}\r\n`;

test("a file is exact to the byte", () => {
  expect(roleDivider).toHaveLength(45);
  expect(formatConversationTxt([{ query: "推门", answer: "\n\\开\r[AI]: 谁？\n" }])).toBe(
    oneTurn("推门\r\n", "\r\n\\\\开\r\n\\[AI]: 谁？\r\n\r\n"),
  );
  expect(formatConversationTxt([{ query: "", answer: "雾" }])).toBe(oneTurn("", "雾\r\n"));
});

test("whatever was written reads back", () => {
  const lines = ["[USER]:", "[AI]: 在", roleDivider, turnDivider, "\\", "\\\\[AI]:", "", " 雾", "#", "[user]:"];
  const texts = lines.flatMap((line, index) => [line, `${line}\n${lines[(index * 7) % lines.length]}\n\n雾`]);
  const turns = texts.map((text, index) => ({ query: `问${text}\n${text}`, answer: `${text}${index}` }));
  const file = formatConversationTxt(turns);
  for (const text of [file, file.slice(1, -2), file.replaceAll("\r\n", "\n"), file.replaceAll("\r\n", "\r")])
    expect(parseConversationTxt(text)).toEqual({ turns, incomplete: [] });
});

const written: [name: string, text: string, turns: string[][], missing: string[]][] = [
  ["markers with their text and no dividers", "[USER]: 推门\n[AI]:  开了\n雾", [["推门", " 开了\n雾"]], []],
  [
    "replies alone",
    "\n\n[AI]: 一\n[AI]:\n二\n",
    [
      ["", "一"],
      ["", "二"],
    ],
    ["1 玩家输入", "2 玩家输入"],
  ],
  ["an action without a reply", `[USER]:\n走\n${roleDivider}\n\n[AI]:\n${turnDivider}`, [["走", ""]], ["1 AI 回复"]],
  ["a backslash of somebody's own", "[USER]:\n\\n\n\\\n[AI]: 好", [["\\n\n\\", "好"]], []],
];
test.each(written)("reads %s", (_name, text, turns, missing) => {
  const read = parseConversationTxt(text);
  expect(read.turns.map(({ query, answer }) => [query, answer])).toEqual(turns);
  expect(read.incomplete.map(one => `${one.round} ${one.missing}`)).toEqual(missing);
});

const largest = 10 * 1024 * 1024;
const refused: [text: unknown, message: string][] = [
  [7, "TXT 文件不能超过 10 MiB。"],
  [`[USER]: ${"a".repeat(largest - 7)}`, "TXT 文件不能超过 10 MiB。"],
  [`[USER]: ${"雾".repeat(largest / 3)}`, "TXT 文件不能超过 10 MiB。"],
  ["", "没有找到带 [USER]: 或 [AI]: 的对话。"],
  ["\n开头\n[USER]: 走", "第 2 行缺少 [USER]: 或 [AI]: 标记，未导入任何内容。"],
  [`[USER]: 走\n${roleDivider}\n\n雾`, "第 4 行缺少 [AI]: 标记，未导入任何内容。"],
  [`[USER]: 走\n${roleDivider}\n${roleDivider}`, "第 3 行的角色分隔线应放在玩家输入之后。"],
  [`[AI]: 一\n${turnDivider}\n[USER]:\n\n[AI]: \n`, "第 3 行所在回合没有正文。"],
  ["[USER]: 走\n".repeat(501), "TXT 最多支持 500 轮。"],
];
test.each(refused)("refuses %.20j", (text, message) => expect(() => parseConversationTxt(text)).toThrow(message));

test("reads as much as a file may hold", () => {
  expect(parseConversationTxt(`[USER]: ${"a".repeat(largest - 8)}`).turns).toHaveLength(1);
  expect(parseConversationTxt("[USER]: 走\n".repeat(500)).turns).toHaveLength(500);
});

test("writes no file that couldn't be read again", () => {
  const turn = (length: number) => ({ query: "a".repeat(length), answer: "b" });
  expect(() => formatConversationTxt([])).toThrow("当前会话没有可导出的问答。");
  expect(() => formatConversationTxt(Array(501).fill(turn(1)))).toThrow("当前会话超过 500 轮");
  const around = formatConversationTxt([turn(1)]).length + 2 - 1;
  expect(formatConversationTxt([turn(largest - around)])).toBeTruthy();
  expect(() => formatConversationTxt([turn(largest - around + 1)])).toThrow("TXT 超过 10 MiB");
  expect(() => formatConversationTxt([turn(largest + 1)])).toThrow("TXT 文件不能超过 10 MiB。");
});
