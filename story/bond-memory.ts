import type { Bond, BondMemory, BondMessage } from "../contract/library";
import { fullName } from "./people";
import { inShort, piecesOf, startOf, whatFits } from "./plain-text";
import { byWorth, rareTerms, whatMatters, whoKnowsAWord } from "./what-matters";

/** So much of what somebody went through with the player goes with every message, and so much of their letters and world. */
export const LONGEST_MEMORY = 12_000;

/** Memories that hold a scene: what the story tells, or what the player made of it. */
export const isScene = ({ source }: BondMemory): boolean => source === "相遇" || source === "存档回合";

/**
 * What somebody remembers when they are asked something, with what was said just before it. Of a long story as much is told
 * word for word as has room: what has to do with the question, and what is new. Of the rest the next are told in a line each.
 */
export function tellMemories(
  { character, memories, messages }: Pick<Bond, "character" | "memories" | "messages">,
  asked: string[],
  room: number,
): string {
  const { name } = character;
  const told = memories.filter(({ excluded }) => !excluded);
  const others = notesIn(
    told.filter(memory => !isScene(memory)),
    asked,
    room,
  );
  // Scenes of before may come along later, and pinned ones stand before all others.
  const scenes = told
    .filter(isScene)
    .toSorted((one, other) => turnOf(one) - turnOf(other))
    .flatMap(scene => (scene.text.length > room / 2 ? partsOf(scene) : scene));
  const letters = new Map(messages.map(message => [message.id, message]));
  // Stories call the player 你, and in a talk each calls the other so.
  const said = ({ messageId = "", text, at }: BondMemory) => {
    const letter = letters.get(messageId);
    const line = saidBy(letter?.role === "assistant" ? name : "对方", text, letter?.at ?? at);
    // Whoever corrects one word of a letter leaves its 明天 as it was.
    return letter?.at && at ? `${line}（对方在${momentOf(at)}更正过）` : line;
  };
  // What was agreed in a talk may have changed in a scene that was played after it, unless the player insists.
  const sceneAfter = (memory: BondMemory) => {
    const saidAt = !isKept(memory) && letters.get(memory.messageId ?? "")?.at;
    return saidAt ? scenes.find(({ at = "" }) => at > saidAt) : undefined;
  };
  const changedBy = new Map(others.map(one => [one, sceneAfter(one)]));
  const tellScene = tellScenes(scenes, asked, Math.min(room, LONGEST_MEMORY));
  const story = scenes.flatMap(scene => [
    ...others.filter(one => changedBy.get(one) === scene).map(one => `（这以后在聊天里，${said(one)}）`),
    ...tellScene(scene),
  ]);
  const latest = others.filter(one => !changedBy.get(one)).map(said);
  const experiences = `故事里的经历，照原文（其中的「你」是对方，${fullName(character)}是你自己；你只知道自己看见和听见的，别人没说出口的你不知道）：`;
  return [
    ...(scenes.length > 0 ? [experiences, ...story] : []),
    ...(latest.length > 0 ? [`后来说定的事，${HOLDS}：`, ...latest] : []),
  ].join("\n");
}

/** As many notes as have room. Of the others, parts take what is left: a single long one would hide all that are short. */
function notesIn(notes: BondMemory[], asked: string[], room: number): BondMemory[] {
  const whole = new Set(whatMatters(notes, asked, room, textOf, isKept));
  const pieces = notes.flatMap(note => (whole.has(note) ? note : partsOf(note)));
  const left = [...whole].reduce((rest, { text }) => rest - text.length, room);
  const parts = pieces.filter(piece => !whole.has(piece));
  const told = new Set(whatMatters(parts, asked, left, textOf, isKept));
  return pieces.filter(piece => whole.has(piece) || told.has(piece));
}

const partsOf = (memory: BondMemory): BondMemory[] => piecesOf(memory.text, 300).map(text => ({ ...memory, text }));

const textOf = ({ text }: Pick<BondMemory, "text">) => text;

/** What the player insists on. */
const isKept = ({ pinned, corrected }: BondMemory) => !!(pinned || corrected);

function saidBy(name: string, text: string, at?: string): string {
  const moment = momentOf(at);
  return `${name}${moment && `在${moment}`}说：${text}`;
}

/** However little room there is, so much of a long letter is recalled. */
const LEAST_PART = 70;

/** A day that a question names. */
const DAY = /(\d+)月(\d+)[日号]/g;

/**
 * Of letters that are too old to go along: what the question names and few letters speak of, with the answers, and what was
 * written on a day that it names. That a memory or a scene knows it is no reason to leave them out: they may have changed it.
 * So may those that speak of a note as the question does, though in other words.
 */
export function recall(
  name: string,
  older: BondMessage[],
  latest: BondMessage[],
  question: string,
  room: number,
  notes: BondMemory[] = [],
): string {
  const all = [...older, ...latest];
  const terms = [...rareTerms(question, all, textOf).keys()];
  const meantNotes = notes.filter(({ text }) => terms.some(term => text.includes(term)));
  const ofNotes = rareTerms(meantNotes.map(textOf).join("\n"), all, textOf);
  const speakOfNotes = whoKnowsAWord(ofNotes);
  const days = Array.from(question.matchAll(DAY), ([, month, day]) => `年${month}月${day}日 `);
  const isOfDay = ({ at }: BondMessage) => days.some(day => momentOf(at).includes(day));
  const isMeant = (letter: BondMessage) =>
    isOfDay(letter) || speakOfNotes.has(letter) || terms.some(term => letter.text.includes(term));
  const exchanges: BondMessage[][] = [];
  for (const [at, letter] of older.entries())
    if (letter.role === "assistant" && older[at - 1]?.role === "user") exchanges.at(-1)?.push(letter);
    else exchanges.push([letter]);
  const wordsOf = (letters: BondMessage[]) => letters.map(textOf).join("\n");
  const named = [[...ofNotes.keys()].join("，"), terms.join("，")];
  const meant = exchanges.filter(letters => letters.some(isMeant));
  const [best] = byWorth(meant, named, wordsOf);
  // A long letter would have no room, or take that of all others. A recipe that is asked about is wanted whole.
  const inPart = (letters: BondMessage[]) => {
    const most = Math.max(room / (letters === best ? 3 : 6), LEAST_PART);
    const partOf = (text: string) => whatMatters(piecesOf(text, LEAST_PART), named, most, String).join("…");
    return letters.map(letter => (letter.text.length > most ? { ...letter, text: partOf(letter.text) } : letter));
  };
  const lines = whatMatters(meant.map(inPart), named, room, wordsOf, letters => letters.some(isOfDay))
    .flat()
    .map(({ role, text, at }) => saidBy(role === "assistant" ? name : "对方", text, at));
  return lines.length > 0 ? `（${name}想起以前聊天时说过的，后来可能又改了：\n${lines.join("\n")}）` : "";
}

/** The turn by whose number a scene is called. Older memories name none: they are of the first meeting, or came along early. */
const turnOf = ({ scene = "" }: BondMemory): number => Number(/\d+/.exec(scene)?.[0] ?? 0);

/** Whether a message only repeats the one before it, and isn't a memory of its own. */
export const isMereAnswer = ({ memories }: Bond, { id, role, kind }: BondMessage): boolean =>
  role === "assistant" && kind !== "letter" && !memories.some(({ messageId }) => messageId === id);

/** An answer is told only with its question. Earlier versions have left it where that was deleted. */
export const knownLetters = (bond: Bond): BondMessage[] =>
  bond.messages.filter((letter, at) => {
    const question = bond.messages[at - 1];
    const hasQuestion = question?.role === "user" && !question.excluded;
    return !letter.excluded && (hasQuestion || !isMereAnswer(bond, letter));
  });

const DAY_MS = 86_400_000;
/** For so many signs that are told, one time is. */
const SIGNS_FOR_A_TIME = 200;

/**
 * A model has no clock: without the day, what was 明天 last week would still be to come. Nor does it see whether a talk has
 * changed a scene, or a scene the talk. Of the last day the hours are told, before it the days.
 */
export function tellTimes(letters: BondMessage[], scenes: BondMemory[], now: Date, room: number): string {
  const told = [
    ...letters.map(({ text, at = "" }) => ({ what: `「${startOf(text, 12)}」`, verb: "说于", time: Date.parse(at) })),
    ...scenes.map(({ scene, at = "" }) => ({ what: scene, verb: "经历于", time: Date.parse(at) })),
  ];
  let before = "";
  const times = told
    .filter(({ time }) => time)
    .sort((one, other) => one.time - other.time)
    .flatMap(({ what, verb, time }) => {
      const moment = momentOf(new Date(time));
      const last = before;
      before = verb + moment.slice(0, now.getTime() - time < DAY_MS ? -":00".length : -" 00:00".length);
      return before === last ? [] : `；${what}${verb}${moment}`;
    });
  const latest = times.slice(-Math.ceil(room / SIGNS_FOR_A_TIME));
  // A service that still knows what it has read needn't read it anew within the hour.
  return `现在是${momentOf(now).replace(/:.*/, "点多")}${latest.join("").replace(/\s+/g, " ")}。`;
}

/** Empty where it isn't known. */
function momentOf(time: Date | string = ""): string {
  const moment = new Date(time);
  if (Number.isNaN(moment.getTime())) return "";
  const [hour, minute] = [moment.getHours(), moment.getMinutes()].map(number => String(number).padStart(2, "0"));
  const day = `${moment.getFullYear()}年${moment.getMonth() + 1}月${moment.getDate()}日`;
  return `${day} 星期${"日一二三四五六"[moment.getDay()]} ${hour}:${minute}`;
}

/** What was kept or corrected once may have been agreed anew in a later scene, or in letters that nobody kept. */
const HOLDS = "与别处不同时以此为准，除非后来又改了";
const CORRECTED = `（这一段由对方更正过，${HOLDS}）`;

/** A line for each of so many signs that are told word for word. */
const SIGNS_FOR_A_LINE = 240;

/** Of a scene that has no room, nothing is told. */
function tellScenes(scenes: BondMemory[], asked: string[], room: number): (scene: BondMemory) => string[] {
  const ordered = byWorth(scenes, asked, textOf, isKept);
  const inFull = new Set(whatFits(ordered, room, textOf));
  const rest = ordered.filter(scene => !inFull.has(scene));
  const inALine = new Set(rest.slice(0, room / SIGNS_FOR_A_LINE));
  return scene => {
    const text = inFull.has(scene) ? scene.text : inALine.has(scene) && inShort(scene.text);
    return text ? [[headingOf(scene), text + (scene.corrected ? CORRECTED : "")].filter(Boolean).join("\n")] : [];
  };
}

/** Older memories of a scene don't name it, and may hold what the player wrote of it. */
const headingOf = ({ scene, text, excerpt = text }: BondMemory): string =>
  scene ?? (excerpt.includes(text) ? "" : "对方写的：");
