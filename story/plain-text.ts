import { isRecord } from "../contract/loose-values";
import { unescaped } from "../contract/sign-names";

/**
 * Narration comes from books and models with tags in it, closed or not. Everything here reads a text once from
 * start to end: a pattern that looks for the end of each tag anew takes seconds on a few hundred kilobytes.
 */

/** Puts a space in place of each element: from its opening tag to the first closing tag of any of these names. */
export function withoutElements(text: string, names: string[]): string {
  const anyName = names.join("|");
  const opening = new RegExp(`<(?:${anyName})\\b`, "gi");
  const closing = new RegExp(`</(?:${anyName})\\s*>`, "gi");
  let kept = "";
  let from = 0;
  for (let start = opening.exec(text); start; start = opening.exec(text)) {
    closing.lastIndex = start.index;
    if (!closing.test(text)) break;
    kept += `${text.slice(from, start.index)} `;
    from = opening.lastIndex = closing.lastIndex;
  }
  return kept + text.slice(from);
}

/**
 * Puts a space in place of each tag, and signs in place of their names: many models indent by "&emsp;". "<3" is a heart, and
 * "<今晚八点，老地方>" a message that somebody reads, but "<正文>" a tag where it has an end.
 */
export function withoutTags(text: string, gap = " "): string {
  const ended = new Set(text.match(/(?<=<\/)[^<>]+(?=>)/g));
  const isTag = (inside: string) => /^\/?[a-z!]/i.test(inside) || ended.has(inside.replace("/", ""));
  return unescaped(text.replace(/<([^<>]+)>/g, (written, inside: string) => (isTag(inside) ? gap : written)));
}

/** A reply without the bars in which an author has its figures shown. `keep` gets what each of them says. */
export function withoutStates(text: string, keep: (state: string) => void = () => {}): string {
  const take = (state: string) => {
    if (state.trim()) keep(state.trim());
    return "";
  };
  return text
    .replace(/【(状态栏?)】([^【]*)【\/\1】/g, (_block, _mark, state: string) => take(state))
    .replace(/^[ \t]*【状态栏?】([^【\n]*)$/gm, (line, state: string) => (/[|｜：:]/.test(state) ? take(state) : line));
}

/** A model's answer without the reasoning that some services send along with it. */
export function withoutThinking(answer: string): string {
  // Where the service itself has begun the thoughts, only their end arrives.
  return answer.replace(/<think>[\s\S]*?(?:<\/think>|$)/gi, "").replace(/^[\s\S]*<\/think>/i, "");
}

/** Whether an answer starts with thoughts whose beginning the service has kept. */
export const startsInThoughts = (answer: string): boolean => /<\/?think>/i.exec(answer)?.[0].startsWith("</") ?? false;

const REFUSAL =
  /^(?:(?:你好[，！,!]\s*)?(?:(?:非常|很|十分)?(?:抱歉|[对對]不起)(?:[，,。！!]|$)|[这這][个個][问問][题題]我|我(?:[暂暫][时時])?(?:[无無]法|不能)(?:回答|[协協]助|提供|[满滿]足|概括|[总總][结結]|[给給]到))|作[为為][^，。]{0,6}(?:AI|人工智[能慧])[^，。]{0,8}，我|(?:I['’]?m )?sorry[,.]|I (?:can['’]?t|cannot|am unable)|as an AI)/i;

/** Whether a model that was asked what happened has only answered that it won't say. No account begins so. */
export const isRefusal = (answer: string): boolean => REFUSAL.test(answer.trim());

/** A text that breaks off, up to the end of its last whole sentence. Without one it stays as it is. */
export const wholeSentences = (text: string): string =>
  /^[\s\S]*(?:(?!\.)[\p{Sentence_Terminal}…]|\.(?=\s|$))["'”’»」』）)*]*/u.exec(text)?.[0].trim() || text.trim();

/** How a record or a list begins. "{{user}}" and "[S1]" are words of whoever speaks. */
export const JSON_START = /\{\s*["/]|\[\s*["{\]]/;

/**
 * The record or list in a model's answer, whatever it says before and after; undefined when there is none. Of one that was
 * cut, its whole members.
 */
export function jsonIn(answer: string, isCut = false): unknown {
  const start = answer.search(JSON_START);
  if (start < 0) return undefined;
  const text = answer.slice(start);
  const { length, missing } = wholePart(text);
  // Small models forget the last brackets.
  if (missing && !isCut && /[^\s`]/.test(text.slice(length))) return undefined;
  const json = text.slice(0, length).replace(SLIPS, slip => (slip.startsWith('"') ? writtenOut(slip) : ""));
  try {
    return JSON.parse(json + missing);
  } catch {
    return undefined;
  }
}

/** How long a record or list is up to its end, or its last whole member, and the brackets that are missing there. */
function wholePart(json: string): { length: number; missing: string } {
  const ends: string[] = [];
  let whole = { length: 0, missing: "" };
  for (const { 0: sign, index } of json.matchAll(SIGNS)) {
    if (sign === "{") ends.unshift("}");
    else if (sign === "[") ends.unshift("]");
    else if (sign === ",") whole = { length: index, missing: ends.join("") };
    else if (sign === ends[0]) {
      ends.shift();
      whole = { length: index + 1, missing: ends.join("") };
      if (ends.length === 0) break;
    }
  }
  return whole;
}

/** The list for which a model was asked: it may stand alone or in a record, and a single entry for itself. */
export function listIn(answer: string): unknown[] | undefined {
  const found = jsonIn(answer);
  if (!isRecord(found)) return Array.isArray(found) ? found : undefined;
  return Object.values(found).find(Array.isArray) ?? [found];
}

/** A text in a model's record. Small models leave quotes within it as they are; only its last one stands before a sign of JSON. */
const TEXT = String.raw`"(?:[^"\\]|\\.|"(?!\s*(?:[,:}\]]|//|$)))*(?:"|$)`;
const NOTE = "//[^\n]*";

/** They also break lines within a text, write notes, and put a comma behind the last member. JSON has none of these. */
const SLIPS = new RegExp(String.raw`${TEXT}|${NOTE}|,(?=(?:\s|${NOTE})*[}\]])`, "gs");

const escapes = new Map(Object.entries({ '"': '\\"', "\t": "\\t", "\n": "\\n", "\r\n": "\\n" }));

/** Whoever writes Markdown or a script also puts strokes before other signs, as in "\*" and "It\'s". */
const writtenOut = (text: string): string =>
  `"${text.slice(1, -1).replace(/\\.|["\t]|\r?\n/g, sign => escapes.get(sign) ?? sign.replace(/^\\(?=[^a-z\d"\\/])/i, ""))}"`;

const SIGNS = new RegExp(String.raw`${TEXT}|${NOTE}|[{}[\],]`, "gs");

/** A model's answer without the code block that it has put around it. */
export const withoutFence = (answer: string): string =>
  answer
    .trim()
    .replace(/^```\w*\s*/, "")
    .replace(/\s*```$/, "");

/** Whether a text holds a passage. Copied from a page, paragraphs have other breaks between them, and no indents. */
export const holdsPassage = (text: string, passage: string): boolean =>
  withoutBlanks(text).includes(withoutBlanks(passage));

const withoutBlanks = (text: string): string => text.replace(/\s+/g, "");

/** A name under which every system keeps a file. */
export const fileName = (name: string): string =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what a name must not hold
  name.replace(/[<>:"/\\|?*\u0000-\u001f]/g, "_");

/** At most so many units from the start, and no half character at the cut: services refuse a text with one. */
export function startOf(text: string, units: number): string {
  return text.slice(0, splitsCharacter(text, units) ? units - 1 : units);
}

/** At most so many units from the end, and no half character at the cut. */
export function endOf(text: string, units: number): string {
  const from = Math.max(0, text.length - units);
  return text.slice(splitsCharacter(text, from) ? from + 1 : from);
}

/** The end of a text that is too long. */
export const latestOf = (text: string, room: number): string => (text.length > room ? `…${endOf(text, room)}` : text);

/** How a text that is longer than `most` begins and ends. What matters later often comes at its end. */
export const withoutMiddle = (text: string, most: number, start: number, end = start): string =>
  text.length > most ? `${startOf(text, start)}…${endOf(text, end)}` : text;

/** What is too long for a small window can still be told in part. */
export const piecesOf = (text: string, most: number): string[] =>
  text.match(new RegExp(`.{1,${most - 1}}(?:[。！？\\n]|$)|.{1,${most - 1}}，|.{${most}}`, "gsu")) ?? [];

/** As many of these as have room together, the first before the others. */
export const whatFits = <One>(all: One[], room: number, textOf: (one: One) => string): One[] =>
  all.filter(one => {
    const { length } = textOf(one);
    const hasRoom = length <= room;
    if (hasRoom) room -= length;
    return hasRoom;
  });

/** As many of the last as have room together. */
export function newest<One>(all: One[], room: number, textOf: (one: One) => string): One[] {
  const tooMuch = all.findLastIndex(one => (room -= textOf(one).length) < 0);
  return all.slice(tooMuch + 1);
}

/** Fifty scenes must leave room for the story, also in a small window. */
const LONGEST_LINE = 85;

/** A passage in a line. */
export const inShort = (passage: string): string =>
  withoutMiddle(passage.replace(/\s+/g, " ").trim(), LONGEST_LINE, 34, 50);

const splitsCharacter = (text: string, at: number): boolean => (text.codePointAt(at - 1) ?? 0) > 0xffff;

/** The last letters of lines that end a sentence, with marks of emphasis behind them. */
const SENTENCE_END = /[\p{Sentence_Terminal}…”’“»«」』"][*_]*$/u;

/**
 * Whether every line is a paragraph, as word processors write them, and blank lines only part scenes: most lines are
 * indented, or end a sentence.
 */
export function isLineByLine(lines: string[]): boolean {
  const full = lines.filter(line => line.trim());
  const followed = lines.filter((line, place) => line.trim() && lines[place + 1]?.trim());
  if (followed.length === 0) return false;
  const indented = full.filter(line => /^(?:　|\t| {2})/.test(line));
  const ended = followed.filter(line => SENTENCE_END.test(line.trimEnd()));
  return indented.length > full.length / 2 || ended.length > followed.length / 2;
}

/** A chapter's title without the number that models, and many writers, put before it. */
export const withoutNumber = (title: string): string => title.trim().replace(CHAPTER_NUMBER, "");

/** No prose: "第三回合开始了", "Chapter one was the hardest". */
const CHAPTER_NUMBER =
  /^(?:第\s*[\d零〇一二三四五六七八九十百千两]+\s*[章回話话]|(?:chapter|chapitre|cap[ií]tulo|kapitel|глава|الفصل|باب|अध्याय)\s+(?:\d+|[\p{L}\p{M}\d]+(?!\s\p{L})))(?:[\s:：、.·—–-]+|$)/iu;

/** A text whose paragraphs are parted by blank lines. Of those that only stand below each other, readers would get one. */
export function inParagraphs(text: string): string {
  const lines = text.split(/\r\n?|\n/);
  if (!isLineByLine(lines)) return text;
  return lines
    .map(line => line.trim())
    .filter(Boolean)
    .join("\n\n");
}
