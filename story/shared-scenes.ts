import type { ModelMessage } from "../contract/bridge";
import { type Chat, inAnyRoom, instructed, ROOM_FOR_THOUGHTS } from "../contract/chat";
import { compactJson } from "../contract/compact-json";
import type { Character, Save, Turn } from "../contract/library";
import { recordsOf } from "../contract/loose-values";
import type { OfferedScene, ScenesRead } from "../contract/play";
import { aboutPerson, fullName, playerNameIn, playerOf } from "./people";
import { endOf, listIn, startOf, withoutMiddle } from "./plain-text";
import { eventsIn } from "./reply-parts";
import { sceneAsRead } from "./world-scene";

/** The scenes that somebody may have been in. Stories often call them only 他 or 她, also before their name is told. */
export const scenesOf = ({ turns }: Pick<Save, "turns">): Turn[] => turns.filter(turn => !turn.replicaHideAnswer);

export function offerScene(save: Save, turn: Turn): OfferedScene {
  const place = save.turns.indexOf(turn);
  const name = [`第 ${place + 1} 回合`, turn.title, turn.action].filter(Boolean).join(" · ");
  const told = eventsIn(sceneAsRead(save, place));
  // Chinese sentences follow each other without a gap.
  const beginning = told.replace(/(?<=[。！？」』])\s+/g, "").replace(/\s+/g, " ");
  return { turnId: turn.id, name: withoutMiddle(name, 80, 79, 0), beginning: startOf(beginning, 240) };
}

/**
 * A scene sentence by sentence. Of an action each says whose it is: players give something and keep a thought to
 * themselves in one breath.
 */
function linesOf(save: Save, turn: Turn): string[] {
  const told = eventsIn(sceneAsRead(save, save.turns.indexOf(turn)));
  return [...sentencesOf(turn.action).map(sentence => `你：${sentence.trim()}\n`), ...sentencesOf(told)];
}

/** A scene this long is a chapter. */
const LONGEST_SCENE = 6000;

const segmenter = new Intl.Segmenter("zh", { granularity: "sentence" });

/** The segmenter would leave the mark that opens 「走吧。」 with the sentence before it. */
const openings = /(?<=[。！？!?][\p{Pe}\p{Pf}]*)(?=[\p{Ps}\p{Pi}])/u;

/** Joined, they are the text again, or the most of a long one. */
function sentencesOf(text: string): string[] {
  const most = withoutMiddle(text, LONGEST_SCENE, 2000, 4000);
  return most
    .split(openings)
    .flatMap(part => Array.from(segmenter.segment(part), ({ segment }) => segment))
    .filter(sentence => sentence.trim());
}

/** A scene as somebody remembers it who was there: in the story's own words, without what they can't know. */
export const sceneAsKnown = (save: Save, turn: Turn, unseen: number[] = []): string =>
  linesOf(save, turn)
    .filter((_, place) => !unseen.includes(place))
    .join("")
    .trim();

/** Changes with the words of a story, in which sentences are counted. A picture leaves it as it is. */
export function wordsMark({ turns }: Pick<Save, "turns">): string {
  const words = turns.map(({ action, text }) => `${action}\n${text}`).join("\n");
  let mark = 0;
  for (let at = 0; at < words.length; at++) mark = (Math.imul(mark, 31) + words.charCodeAt(at)) | 0;
  return `${mark}`;
}

/** So much of a story is read at once, and less where a model's window is smaller. */
const MOST_READ = 6000;
/** With less of it nobody can say who was in a scene. */
const LEAST_READ = 1000;
/** Of what came before, so much tells who 他 and 她 are. */
const LEAD = 400;

const example = compactJson({ scenes: [{ scene: 12, unseen: [3, 4] }] });

interface Reading {
  chat: Chat;
  connectionId?: string;
  signal?: AbortSignal;
  /** So many turns, from the first, aren't read. */
  from?: number;
}

/**
 * Lets a model read the latest of the first `end` turns: in which of them somebody took part, and what of those they can't
 * know. Whoever wants all of a long story asks again with what is left.
 */
export async function readScenes(
  save: Save,
  character: Character,
  end: number,
  { chat, connectionId, signal, from = 0 }: Reading,
): Promise<ScenesRead> {
  let read: ReturnType<typeof latestPassages> = { passages: [], left: end };
  const { name } = character;
  const about = aboutPerson(character);
  const system = [
    `你为互动故事整理回忆：读下面的场景，找出「${name}」与玩家同场、亲身经历的那些。只依据正文。`,
    `${fullName(character)}：${about || "没有更多资料"}`,
    `玩家是${playerOf(save)}，正文里的「你」和「${playerNameIn(save)}」也是玩家；${name}常常只写作「他」或「她」，请按上下文判断。`,
    `每句前面是编号。同场的每个场景写一项：scene 是场景号，unseen 是其中${name}不可能知道的句子编号，即玩家或别人没有说出口的心思、瞒着${name}做的事、${name}不在时发生的事、还没有发生的选项、面板与数值。没有就写空列表。${name}不在场的场景不要写。`,
    `只返回 JSON：${example}`,
  ].join("\n");
  const tell = (room: number): ModelMessage[] => {
    // The answer will be about what was told last.
    read = latestPassages(save, from, end, Math.max(room, LEAST_READ));
    const before = save.turns[read.left - 1];
    const lead = before && `（此前：…${endOf(eventsIn(before.text), LEAD)}）`;
    const scenes = read.passages.map(({ turn, number, lines, told }) =>
      [`场景 ${number}「${turn.title}」`, ...told.map(place => `${place} ${lines[place]?.trim()}`)].join("\n"),
    );
    return instructed(system, [lead, ...scenes].filter(Boolean).join("\n\n"));
  };
  const question = inAnyRoom(tell);
  if (read.passages.length === 0) return { scenes: [], left: read.left };
  const maxTokens = 1500 + ROOM_FOR_THOUGHTS;
  const answer = await chat({ purpose: "bonds", connectionId, signal, maxTokens, ...question });
  const found = listIn(answer);
  const rows = new Map(recordsOf(found).map(row => [Number(row.scene), row]));
  const shared = read.passages.filter(({ number }) => rows.has(number));
  // Some models count the scenes anew, or name them in other ways.
  if (!found || (shared.length === 0 && found.length > 0))
    throw new Error("模型没有读出同场的场景，请重试，或自己勾选。");
  return {
    left: read.left,
    scenes: shared.flatMap(({ turn, number, lines, told }) => {
      const unseen = placesIn(lines, rows.get(number)?.unseen, told);
      return unseen.length < lines.length ? [{ turnId: turn.id, unseen }] : [];
    }),
  };
}

/** The lines that a model names, and those that it wasn't told. Some write 无, all numbers in one text, or "3-5". */
function placesIn(lines: string[], named: unknown, told: number[]): number[] {
  const spans = [...String(named).matchAll(/(\d+)(?:\s*[-–—~～至到]\s*(\d+))?/g)];
  const isNamed = (place: number) =>
    spans.some(([, first, last = first]) => Number(first) <= place && place <= Number(last));
  return [...lines.keys()].filter(place => isNamed(place) || !told.includes(place));
}

interface Passage {
  turn: Turn;
  number: number;
  lines: string[];
  /** The lines that a model reads, by their place. */
  told: number[];
}

/** The latest of the first `end` turns that have room together, at least one, and how many are left before them. */
function latestPassages(save: Save, from: number, end: number, most: number): { passages: Passage[]; left: number } {
  const passages: Passage[] = [];
  let left = Math.min(end, save.turns.length);
  let room = Math.min(most, MOST_READ);
  for (; left > from; left--) {
    const turn = save.turns[left - 1];
    if (!turn || turn.replicaHideAnswer) continue;
    const lines = linesOf(save, turn);
    room -= lines.join("").length;
    if (room < 0 && passages.length > 0) break;
    passages.unshift({ turn, number: left, lines, told: toldOf(lines, most) });
  }
  return { passages, left };
}

/** All lines, or those with which a scene begins and ends. */
function toldOf(lines: string[], room: number): number[] {
  const length = lines.join("").length;
  let read = 0;
  return lines.flatMap((line, place) => {
    read += line.length;
    return read <= room / 2 || read > length - room / 2 ? place : [];
  });
}
