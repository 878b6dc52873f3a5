import { MAX_TRANSCRIPT_BYTES } from "../contract/play";
import { sizeOf } from "../story/media-json";

/** Conversations as text files that people read and edit by hand. The format is exact to the byte. */

export interface TranscriptTurn {
  query: string;
  answer: string;
}

export interface Transcript {
  turns: TranscriptTurn[];
  /** The turns that lack one side, counted from 1. */
  incomplete: { round: number; missing: "玩家输入" | "AI 回复" }[];
}

const maxTranscriptTurns = 500;
export const roleDivider = `#${"-".repeat(43)}#`;
export const turnDivider = `#${"=".repeat(43)}#`;

const BYTE_ORDER_MARK = "\uFEFF";
const TOO_LARGE = "TXT 文件不能超过 10 MiB。";

const isReserved = (line: string): boolean =>
  line === roleDivider || line === turnDivider || /^\[(?:USER|AI)\]:/.test(line);

/** Marks with a backslash what would read as a marker or as such a mark. */
const escapeLine = (line: string): string => (line.startsWith("\\") || isReserved(line) ? `\\${line}` : line);

/** A single backslash before ordinary text was written by hand and stays. */
const unescapeLine = (line: string): string =>
  line.startsWith("\\\\") || (line.startsWith("\\") && isReserved(line.slice(1))) ? line.slice(1) : line;

const isTooLarge = (text: string): boolean =>
  text.length > MAX_TRANSCRIPT_BYTES || sizeOf([text]) > MAX_TRANSCRIPT_BYTES;

export function formatConversationTxt(turns: TranscriptTurn[]): string {
  if (turns.length === 0) throw new Error("当前会话没有可导出的问答。");
  if (turns.length > maxTranscriptTurns) throw new Error("当前会话超过 500 轮，请使用完整存档码导出。");
  const lines: string[] = [];
  let size = 3;
  const write = (line: string) => {
    size += sizeOf([line]) + 2;
    if (size > MAX_TRANSCRIPT_BYTES) throw new Error("TXT 超过 10 MiB，请使用完整存档码导出。");
    lines.push(line);
  };
  const writeBody = (text: string) => {
    if (isTooLarge(text)) throw new Error(TOO_LARGE);
    if (text) write(withLineFeeds(text).split("\n").map(escapeLine).join("\r\n"));
  };
  for (const { query, answer } of turns) {
    write("[USER]:");
    writeBody(query);
    write(roleDivider);
    write("[AI]:");
    writeBody(answer);
    write(turnDivider);
  }
  return `${BYTE_ORDER_MARK}${lines.map(line => `${line}\r\n`).join("")}`;
}

const withLineFeeds = (text: string): string => text.replace(/\r\n?/g, "\n");

/** Reads a file whole or not at all. */
export function parseConversationTxt(text: unknown): Transcript {
  if (typeof text !== "string" || isTooLarge(text)) throw new Error(TOO_LARGE);
  const lines = withLineFeeds(text.startsWith(BYTE_ORDER_MARK) ? text.slice(1) : text).split("\n");
  if (lines.at(-1) === "") lines.pop();

  const read: Transcript = { turns: [], incomplete: [] };
  let turn: (TranscriptTurn & { line: number }) | undefined;
  let part: keyof TranscriptTurn | "divided" | undefined;
  let body: string[] = [];

  function takeBody(): void {
    if (turn && (part === "query" || part === "answer")) turn[part] = body.map(unescapeLine).join("\n");
    body = [];
  }
  function finishTurn(): void {
    takeBody();
    part = undefined;
    if (!turn) return;
    const { query, answer, line } = turn;
    turn = undefined;
    if (!query.trim() && !answer.trim()) throw new Error(`第 ${line} 行所在回合没有正文。`);
    if (read.turns.length === maxTranscriptTurns) throw new Error("TXT 最多支持 500 轮。");
    read.turns.push({ query, answer });
    const missing = !query.trim() ? "玩家输入" : !answer.trim() ? "AI 回复" : undefined;
    if (missing) read.incomplete.push({ round: read.turns.length, missing });
  }

  for (const [index, line] of lines.entries()) {
    const refuse = (reason: string) => new Error(`第 ${index + 1} 行${reason}`);
    const [, role, told] = /^\[(USER|AI)\]: ?([\s\S]*)$/.exec(line) ?? [];
    if (line === turnDivider) finishTurn();
    else if (line === roleDivider) {
      if (part !== "query") throw refuse("的角色分隔线应放在玩家输入之后。");
      takeBody();
      part = "divided";
    } else if (role) {
      if (role === "USER" || part === "answer") finishTurn();
      else takeBody();
      turn ??= { query: "", answer: "", line: index + 1 };
      part = role === "USER" ? "query" : "answer";
      if (told) body.push(told);
    } else if (part === "query" || part === "answer") body.push(line);
    else if (line.trim())
      throw refuse(`缺少 ${part === "divided" ? "[AI]:" : "[USER]: 或 [AI]:"} 标记，未导入任何内容。`);
  }
  finishTurn();
  if (read.turns.length === 0) throw new Error("没有找到带 [USER]: 或 [AI]: 的对话。");
  return read;
}
