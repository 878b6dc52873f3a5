import { type Chat, instructed, ROOM_FOR_THOUGHTS } from "../contract/chat";
import type { MemoryRecord, Save, Turn } from "../contract/library";
import { fieldsOf, numberOf, textOf } from "../contract/loose-values";
import { longestMemory, type SaveMemory } from "../contract/play";
import { unixNow } from "../contract/unix-time";
import { peopleIn, personOfCard, playerOf } from "./people";
import { endOf, isRefusal, startOf, withoutElements, withoutStates, withoutTags } from "./plain-text";
import { relationshipPrompt } from "./replica-relationships";
import { eventsIn } from "./reply-parts";
import { whatMatters } from "./what-matters";

type Switch = 0 | 1;

export const memoryOf = (save: Save): SaveMemory => readMemory(save, save.replicaMemory);

/** The memory after an edit by the player; parts that the data leaves out stay. */
export function manualMemory(save: Save, data: MemoryRecord): SaveMemory {
  const memory = memoryOf(save);
  const given = Object.entries(data).filter(([, value]) => value !== null && value !== undefined);
  const edited = readMemory(save, { ...memory, ...Object.fromEntries(given) });
  return { ...edited, revision: memory.revision + 1, updated_at: unixNow() };
}

/** The memory without what was noted by itself, which may speak of a text that has changed. What the player wrote stays. */
export function withoutNotes(save: Save): SaveMemory {
  const { summary, world } = memoryOf(save);
  const without = (text: string, note: RegExp) =>
    text
      .split("\n")
      .filter(line => !note.test(line))
      .join("\n")
      .trim();
  return manualMemory(save, {
    summary: without(summary, /^(?:\d+\.(?!\d)|玩家：|作品：)/),
    world: without(world, /^第 \d+ 次行动 · /),
  });
}

/** The memory as a part of the prompt that tells what comes of an action; empty when there is nothing to remember. */
export function memoryPrompt(save: Save, action = "", room = Infinity): string {
  const { summary, summary_on, world, world_on } = memoryOf(save);
  const tell = (heading: string, text: string) => {
    const lines = text.split("\n").map(line => startOf(line, room));
    const told = whatMatters(lines, [action], room, String).join("\n");
    return told.trim() && `${heading}\n${told}`;
  };
  const blocks = [
    summary_on && tell("【记忆总结】", summary),
    world_on && tell("【人物关系网】", [world, relationshipPrompt(save)].filter(Boolean).join("\n")),
  ];
  return blocks.filter(Boolean).join("\n\n");
}

/** The memory with the facts of a turn, whether the save has the turn already or gets it in the same write. */
export function recordedMemory(save: Save, turn: Turn, source: MemoryRecord = memoryOf(save)): SaveMemory {
  const memory = { ...readMemory(save, source), revision: memoryOf(save).revision + 1, updated_at: unixNow() };
  const title = excerptOf(turn.title, 60);
  const action = excerptOf(turn.action, 120);
  const text = excerptOf(turn.text, 170);

  if (memory.summary_on) memory.summary = addLine(memory.summary, [title, action, text].filter(Boolean).join(" · "));

  if (memory.world_on && turn.encounters.length) {
    const position = save.turns.findIndex(one => one.id === turn.id);
    const number = position === -1 ? save.turns.length : position;
    const met = peopleIn(save, turn).map(({ name }) => name);
    const facts = [title, action, met.length && `相遇：${met.join("、")}`, text].filter(Boolean).join("。");
    const entry = `第 ${number} 次行动 · ${facts}`;
    memory.world = endOf([memory.world.trim(), entry].filter(Boolean).join("\n"), longestMemory.world);
  }
  return memory;
}

/** A branch remembers its last exchanges; what the parent noted may speak of turns that the branch never had. */
export function branchMemory(save: Save): void {
  if (!save.replicaMemory) return;
  const lines: string[] = [];
  for (const turn of save.turns.toReversed()) {
    lines.unshift(...exchangeOf(turn));
    if (lines.length >= 20) break;
  }
  save.replicaMemory = {
    ...memoryOf(save),
    summary: endOf(lines.slice(-20).join("\n"), longestMemory.summary),
    world: "",
    revision: 0,
    updated_at: unixNow(),
  };
  delete save.replicaMemoryAnchor;
}

/** What was said in a turn, as a branch remembers it. */
function exchangeOf({ action, text, replicaHideQuery, replicaHideAnswer }: Turn): string[] {
  const said = replicaHideQuery ? "" : excerptOf(action, 450);
  const told = replicaHideAnswer ? "" : excerptOf(eventsIn(text), 700);
  return [...(said ? [`玩家：${said}`] : []), ...(told ? [`作品：${told}`] : [])];
}

/** What a save remembered before its last turn; nothing where that can't be told any more. */
export function memoryBefore(save: Save, turn: Turn): MemoryRecord | undefined {
  const { replicaMemoryAnchor: anchor } = save;
  const memory = memoryOf(save);
  if (anchor?.turnId === turn.id && anchor.revision === memory.revision) return anchor.base;
  // A branch begins with what was said in it.
  const { summary } = memory;
  const exchange = exchangeOf(turn).join("\n");
  const at = exchange ? summary.lastIndexOf(exchange) : -1;
  return at < 0 ? undefined : { ...memory, summary: summary.slice(0, at) + summary.slice(at + exchange.length) };
}

/** When the latest turn is told anew after the player has edited the memory, what was noted of it goes, and their words stay. */
export function anchorAfterEdit(save: Save, edited: SaveMemory): Save["replicaMemoryAnchor"] {
  const { replicaMemoryAnchor: anchor } = save;
  const memory = memoryOf(save);
  if (anchor?.revision !== memory.revision) return null;
  const before = readMemory(save, anchor.base);
  const withoutNote = (name: "summary" | "world") => {
    const known = before[name].split("\n");
    const noted = memory[name].split("\n").filter(line => !known.includes(line));
    const lines = edited[name].split("\n");
    return lines.filter(line => !noted.includes(line)).join("\n");
  };
  const base = { ...edited, summary: withoutNote("summary"), world: withoutNote("world") };
  return { ...anchor, base, revision: edited.revision };
}

interface Improvement {
  chat: Chat;
  connectionId?: string;
  signal?: AbortSignal;
  /** Whether the caller still wants the result. */
  valid(): boolean;
}

/** The recorded memory with a model's summary of the turn in place of the facts, or as it was when that fails. */
export async function improveMemory(
  save: Save,
  turn: Turn,
  base: MemoryRecord,
  factual: MemoryRecord,
  { chat, connectionId, signal, valid }: Improvement,
): Promise<SaveMemory> {
  const memory = readMemory(save, factual);
  const { summary, summary_on } = readMemory(save, base);
  if (!summary_on || !valid()) return memory;
  const before = save.turns[save.turns.findIndex(({ id }) => id === turn.id) - 1];
  const exchange = [
    // The player reads it, too. In words as many as 字 would be cut off.
    `玩家是${playerOf(save)}。沿用正文的语言；若是外文，不超过 40 个词。`,
    before && `（此前：…${endOf(eventsIn(before.text), 300)}）`,
    `玩家：${excerptOf(turn.action, 2000)}`,
    `${personOfCard(save.book)?.name ?? "作品"}：${excerptOf(eventsIn(turn.text), 3000)}`,
  ]
    .filter(Boolean)
    .join("\n");
  let answer = "";
  try {
    answer = await chat({
      purpose: "worlds",
      connectionId,
      signal,
      maxTokens: 420 + ROOM_FOR_THOUGHTS,
      messages: instructed(
        "只归纳给定回合的时间、地点、人物和事件，不添加未出现的情节。",
        `概括最新一轮，不超过 150 字，输出单段正文，不编号。\n${exchange}`,
      ),
    });
  } catch {
    // The facts are recorded; only a better wording is missing.
  }
  const latest = excerptOf(answer, 300).replace(/^\d+\.(?!\d)\s*/, "");
  return latest && !isRefusal(latest) ? { ...memory, summary: addLine(summary, latest) } : memory;
}

function readMemory(save: Save, stored: unknown): SaveMemory {
  const memory = fieldsOf(stored);
  return {
    conversation_id: save.id,
    summary: startOf(textOf(memory.summary), longestMemory.summary),
    world: startOf(textOf(memory.world), longestMemory.world),
    summary_on: readSwitch(memory.summary_on),
    world_on: readSwitch(memory.world_on ?? 1),
    revision: numberOf(memory.revision),
    updated_at: numberOf(memory.updated_at),
  };
}

const readSwitch = (value: unknown): Switch => (value === 1 || value === "1" || value === true ? 1 : 0);

/** Numbers go on from the last numbered line, also after lines were dropped or edited by hand. */
function addLine(summary: string, latest: string): string {
  const last = summary.split("\n").findLast(line => /^\d+\.\s/.test(line));
  const number = BigInt(last?.split(".")[0] ?? 0) + 1n;
  const lines = [summary.trim(), `${number}. ${latest}`].filter(Boolean).join("\n").split("\n");
  return endOf(lines.slice(-30).join("\n"), longestMemory.summary);
}

/** A turn's text in one plain line, without its figures, which are others by the time they are remembered. */
function excerptOf(raw: string, units: number): string {
  // One after the other: a script may hold the text of a style element.
  const text = withoutElements(withoutElements(withoutStates(startOf(raw, 16_000)), ["script"]), ["style"]);
  return startOf(withoutTags(text).replace(/\s+/g, " ").trim(), units);
}
