import { type Chat, instructed, ROOM_FOR_THOUGHTS } from "../contract/chat";
import { compactJson } from "../contract/compact-json";
import type { Character, RelationshipEvent, Save, Turn } from "../contract/library";
import type { GraphEvent, RelationshipGraph } from "../contract/play";
import { fullName, narrativeId, otherNames, peopleAsTold, peopleOf, playerNameIn } from "./people";
import { listIn, startOf } from "./plain-text";
import { MEETING, type Persons, PLAYER, persons, readNarrative, relationshipText } from "./relationship-events";

/** A character whom the player has met. */
export interface Meeting {
  /** Someone who exists only in the narration has the id that `narrativeId` gives. */
  character: Character;
  /** Where they first met. */
  turn: Turn;
  /** The passages that show it, by turn, in story order; none where only the author's scene says so. */
  visits: Map<Turn, string[]>;
}

/** The characters whom the player has met, in the order of their first meetings. */
export function directMeetings(save: Save): Meeting[] {
  const cast = castOf(save);
  const characters = peopleAsTold(save);
  const byId = new Map(characters.map(character => [character.id, character]));
  const byName = new Map<string, Character[]>();
  for (const character of characters) {
    const name = character.name.trim();
    byName.set(name, [...(byName.get(name) ?? []), character]);
  }
  const meetings = new Map<string, Meeting>();

  function record(character: Character, turn: Turn, evidence?: string): void {
    let meeting = meetings.get(character.id);
    if (!meeting) meetings.set(character.id, (meeting = { character, turn, visits: new Map() }));
    let passages = meeting.visits.get(turn);
    if (!passages) meeting.visits.set(turn, (passages = []));
    if (evidence && !passages.includes(evidence)) passages.push(evidence);
  }

  save.turns.forEach((turn, index) => {
    if (turn.replicaHideAnswer) return;
    for (const id of turn.encounters) {
      const character = byId.get(id);
      if (character) record(character, turn);
    }
    for (const { source, target, evidence } of readTurn(save, turn, index, cast)) {
      if (source !== PLAYER && target !== PLAYER) continue;
      const name = source === PLAYER ? target : source;
      const namesakes = byName.get(name) ?? [{ id: narrativeId(name), name, description: "" }];
      const present = namesakes.length > 1 ? namesakes.filter(one => turn.encounters.includes(one.id)) : namesakes;
      if (present.length === 1 && present[0]) record(present[0], turn, evidence);
    }
  });
  return [...meetings.values()];
}

/** Who acted on whom in the whole save. `messageId` names the message in which the player reads a turn. */
export function relationshipGraph(
  save: Save,
  messageId: (save: Save, turn: Turn, kind: "answer") => string,
): RelationshipGraph {
  const cast = castOf(save);
  const nodes = new Map<string, RelationshipGraph["nodes"][number]>();
  const edges = new Map<string, RelationshipGraph["edges"][number]>();
  const events: GraphEvent[] = [];

  function nodeOf(name: string): string {
    let node = nodes.get(name);
    if (!node) {
      const isPlayer = name === PLAYER;
      nodes.set(name, (node = { id: isPlayer ? "player" : `person:${name}`, name, isPlayer }));
    }
    return node.id;
  }

  save.turns.forEach((turn, index) => {
    readTurn(save, turn, index, cast).forEach(({ label, evidence, storyTime, ...ends }, number) => {
      const source = nodeOf(ends.source);
      const target = nodeOf(ends.target);
      const pair = `${source.length}:${source}${target}`;
      const edge = edges.get(pair);
      if (edge) {
        edge.count++;
        edge.label = label;
      } else edges.set(pair, { source, target, count: 1, label });
      events.push({
        source,
        target,
        label,
        evidence,
        storyTime,
        id: `${turn.id}:${number}`,
        turn: index + 1,
        turnId: turn.id,
        messageId: messageId(save, turn, "answer"),
      });
    });
  });
  return { nodes: [...nodes.values()], edges: [...edges.values()], events };
}

/** The latest events as lines for a prompt, oldest first. */
export function relationshipPrompt(save: Save): string {
  const cast = castOf(save);
  const lines: string[] = [];
  for (let index = save.turns.length - 1; index >= 0; index--) {
    const turn = save.turns[index];
    if (!turn) continue;
    for (const { source, target, label, evidence, storyTime } of readTurn(save, turn, index, cast).toReversed()) {
      const facts = [storyTime, `${source} → ${target}（${label}）`, startOf(evidence, 160)];
      lines.push(`第 ${index + 1} 回合 · ${facts.filter(Boolean).join(" · ")}`);
      if (lines.length === 12) return lines.reverse().join("\n");
    }
  }
  return lines.reverse().join("\n");
}

const instruction = [
  "你是严谨的人物关系记录员。只从给定剧情正文提取已经发生的人物互动。只在原文明确两端时记录，方向按实际行动者→对象；",
  "不得从同场、选项、假设、愿望、否定推断。不要把物品或地点当人物。返回 JSON ",
  compactJson({
    events: [
      {
        source: "角色原名或玩家",
        target: "角色原名或玩家",
        label: "逐字引用正文中的动作或关系称谓",
        evidence: "逐字引用同时包含双方和动作的完整原句",
      },
    ],
  }),
  "。无证据时返回空数组。",
  "玩家与某人当面交谈或互动、原句却没有同时写出双方时，也记录一项：source 为玩家，target 为对方原名，label 固定为相遇，evidence 逐字引用写出对方名字的一句。",
  "正文用外文写已知人物的名字时，source 和 target 仍写原名。",
].join("");

/** The events that a model finds in a turn beyond those found without it, each checked against the text. */
export async function extractModelRelationships(
  save: Save,
  turn: Turn,
  { chat, connectionId, signal }: { chat: Chat; connectionId?: string; signal?: AbortSignal },
): Promise<RelationshipEvent[]> {
  const text = startOf(relationshipText(turn.text), 16_000);
  if (text.length < 5) return [];
  const cast = castOf(save);
  const names = peopleOf(save).filter(({ name }) => name.trim());
  const before = { ...save, turns: save.turns.filter(({ id }) => id !== turn.id) };
  const met = new Set(directMeetings(before).map(({ character }) => character.name.trim()));
  const question = `已知人物：${names.slice(0, 120).map(fullName).join("、")}\n玩家身份：${cast.playerName}\n剧情正文：\n${text}`;
  const answer = await chat({
    purpose: "worlds",
    connectionId,
    signal,
    maxTokens: 1800 + ROOM_FOR_THOUGHTS,
    messages: instructed(instruction, question),
  });
  const known = readNarrative(text, cast.people()).length;
  const events = readNarrative(text, cast.people(), [], listIn(answer)).slice(known);
  // Told anew with each turn, it would soon stand in the place of all else that they have done.
  return events.filter(({ label, target }) => label !== MEETING || !met.has(target));
}

interface Cast {
  /** Trimmed names by character id. */
  names: Map<string, string>;
  playerName: string;
  /** Changes with every name that the extraction uses. */
  signature: string;
  people(): Persons;
}

function castOf(save: Save): Cast {
  const names = new Map<string, string>();
  const characters = peopleOf(save);
  for (const { id, name } of characters) if (name.trim()) names.set(id, name.trim());
  const playerName = playerNameIn(save);
  let people: Persons | undefined;
  return {
    names,
    playerName,
    signature: compactJson([playerName, ...names, characters.map(({ aliases }) => aliases)]),
    people: () => (people ??= persons([...names.values()], playerName, otherNames(characters, playerName))),
  };
}

interface Reading {
  text: string;
  signature: string;
  /** Everything beside the text on which the events depend. */
  marks: string;
  events: RelationshipEvent[];
}

const readings = new WeakMap<Turn, Reading>();

/** Remembered for as long as the turn lives: a prompt reads the whole save again for every action. */
function readTurn(save: Save, turn: Turn, index: number, cast: Cast): RelationshipEvent[] {
  if (turn.replicaHideAnswer || turn.relationshipTracking === false) return [];
  const text = (index === 0 && save.replicaOpening) || turn.text;
  const { signature } = cast;
  const marks = compactJson([turn.replicaEditedAnswer, turn.encounters, turn.relationshipEvents]);
  const known = readings.get(turn);
  if (known && known.text === text && known.signature === signature && known.marks === marks) return known.events;
  const placed = turn.replicaEditedAnswer ? [] : turn.encounters.map(id => cast.names.get(id) ?? "").filter(Boolean);
  const events = readNarrative(text, cast.people(), placed, turn.relationshipEvents);
  readings.set(turn, { text, signature, marks, events });
  return events;
}
