import type { RelationshipEvent } from "../contract/library";
import { nameIn } from "./person-names";
import { startOf, withoutElements, withoutTags } from "./plain-text";
import { findStoryTime, storyTime } from "./story-time";

export interface Persons {
  /** From a name as it stands in the text to the person it means. */
  aliases: ReadonlyMap<string, string>;
  /** A text with one sign in place of each name, or 李想 would only think of something and 向阳 speak to nobody. */
  mark(text: string): string;
  /** The person whom a piece of marked text names: at its end when it stands left of the verb, at its start when right. */
  person(span: string, side: Side): string | null;
}

type Side = "left" | "right";

export interface Narrative {
  text?: string;
  /** Names of the cast. */
  characters?: string[];
  /** Names of the characters whom the author placed in the scene. */
  encounters?: string[];
  playerName?: string;
  /** Rows that a model proposed: anything, until they are checked against the text. */
  modelEvents?: unknown;
}

export const PLAYER = "玩家";
/** What the player and whoever they meet have done at the least. */
export const MEETING = "相遇";

/** The relationship events of one narrative: what its sentences say, what a model found, whom the player met. */
export function extractRelationshipEvents(narrative: Narrative): RelationshipEvent[] {
  const { text, characters = [], encounters = [], playerName = "", modelEvents } = narrative;
  return readNarrative(text, persons(characters, playerName), encounters, modelEvents);
}

/** The same for a reader of many turns, who names the cast once. */
export function readNarrative(
  raw: string | undefined,
  people: Persons,
  encounters: string[] = [],
  modelEvents: unknown = [],
): RelationshipEvent[] {
  const text = relationshipText(raw);
  const sentences = cutSentences(text);
  const log = createLog();
  for (const sentence of sentences) if (isReliable(sentence)) readSentence(sentence, people, log);
  if (Array.isArray(modelEvents)) for (const row of modelEvents.slice(0, 24)) vetRow(row, text, people, log);
  addMeetings(encounters, sentences, people, log);
  return log.events;
}

/** The narrative as plain text, a line for each paragraph. Buttons and options are offers, not events. */
export function relationshipText(raw: string | undefined): string {
  const narrative = withoutElements(raw ?? "", ["script", "style", "template", "button", "option"]);
  const lines = narrative.replace(/<(?:\/(?:p|div|li|section)\s*|br(?:[\s/][^<>]*)?)>/gi, "\n");
  return withoutTags(lines).replaceAll("\u00a0", " ").trim();
}

interface EventLog {
  events: RelationshipEvent[];
  /** Each event once; nobody acts on themselves. */
  add(source: string, target: string, label: string, evidence: string, storyTime: string): void;
}

function createLog(): EventLog {
  const events: RelationshipEvent[] = [];
  const known = new Set<string>();
  return {
    events,
    add(source, target, label, evidence, storyTime) {
      if (source === target) return;
      const key = JSON.stringify([source, target, label, evidence]);
      if (known.has(key)) return;
      known.add(key);
      events.push({ source, target, label, evidence, storyTime });
    },
  };
}

const playerWords = ["你", PLAYER, "主角", "you", "You"];

const adverbs = "亲自 当即 终于 悄悄 立即 曾经 早已 当场 随后 再次 主动 一把 又 曾 已 便 也 却 正 则".split(" ");
const attributes = "了 过 着 的 那位 这位 著名的 名叫 名为".split(" ");

/** No name is so long that a time at the start of a longer piece could matter. */
const LONGEST_NAMED_PIECE = 200;

/** Where somebody does something can stand between them and the verb. With a word for doing in it, it is no place. */
const placeBeforeVerb = /在[^在的了着过看听说]{1,8}$/;

/** What else they are called leads from a name in the text to one of the characters'. */
export function persons(
  characterNames: string[],
  playerName = "",
  otherNames: ReadonlyMap<string, string> = new Map(),
): Persons {
  const aliases = new Map<string, string>(otherNames);
  for (const characterName of characterNames) {
    const name = characterName.trim();
    if (name && name.length <= 60) aliases.set(name, name);
  }
  for (const word of [...playerWords, playerName.trim()]) if (word) aliases.set(word, PLAYER);
  // The player's own come last.
  const names = [...aliases.keys()].slice(-MOST_MARKS);
  const marks = new Map(names.map((name, at) => [name, String.fromCharCode(FIRST_MARK + at)]));
  const marked = new Map(Array.from(marks, ([name, mark]) => [mark, name]));
  // Nobody called 安 is in 安慰.
  const words = [...names, ...usualWords].sort((one, other) => other.length - one.length);
  const anyWord = new RegExp(words.map(wholeWord).join("|"), "g");

  function person(span: string, side: Side): string | null {
    const bare = trimSpan(span);
    if (side === "right") return named(withoutAttributes(bare), side);
    const piece = withoutAdverbs(withoutTime(bare));
    return named(piece, side) ?? named(withoutAdverbs(piece.replace(placeBeforeVerb, "")), side);
  }

  function named(piece: string, side: Side): string | null {
    const name = marked.get(piece.at(side === "left" ? -1 : 0) ?? "");
    if (name) return side === "right" && piece[1] === "的" ? null : (aliases.get(name) ?? null);
    // 安 may be a part of a stranger's name. 周野 in "周野刚告诉你" isn't.
    const written = Array.from(piece, sign => (marked.get(sign)?.length === 1 ? marked.get(sign) : sign)).join("");
    return nameIn(written, side === "left" ? "whole" : "start");
  }

  return { aliases, mark: text => text.replace(anyWord, word => marks.get(word) ?? word), person };
}

/** No text uses these signs. */
const FIRST_MARK = 0xe000;
const MOST_MARKS = 6400;

/** No Ann is meant by "Annie". */
const wholeWord = (name: string): string =>
  name
    .replace(/[.*+?^${}()|[\]\\]/g, "\\$&")
    .replace(/^(?=[a-z])/i, "(?<![A-Za-z])")
    .replace(/(?<=[a-z])$/i, "(?![A-Za-z])");

function trimSpan(span: string): string {
  let end = span.length;
  while (end > 0 && /[\s*”」』。！？.!?]/.test(span.charAt(end - 1))) end--;
  return span.slice(0, end).replace(/^[\s*“「『]+/, "");
}

function withoutTime(piece: string): string {
  if (piece.length > LONGEST_NAMED_PIECE) return piece;
  const time = findStoryTime(piece);
  const isAtStart = time && (time.start === 0 || (time.start === 1 && piece.startsWith("在")));
  return isAtStart ? piece.slice(time.end) : piece;
}

function withoutAdverbs(piece: string): string {
  for (;;) {
    const adverb = adverbs.find(word => piece.endsWith(word));
    if (!adverb) return piece;
    piece = trimSpan(piece.slice(0, -adverb.length));
  }
}

function withoutAttributes(piece: string): string {
  for (;;) {
    const attribute = attributes.find(word => piece.startsWith(word));
    if (!attribute) return piece;
    piece = trimSpan(piece.slice(attribute.length));
  }
}

const verbs =
  "救下 救出 救了 救助 营救 保护 庇护 帮助 帮了 扶起 照顾 治疗 医治 交给 递给 送给 托付给 交还给 告诉 告知 警告 询问 安慰 邀请 感谢 指引 带领 跟随 跟踪 追捕 逮捕 刺伤 攻击 袭击 击败 背叛 欺骗 威胁 指控 委托 指派 任命 拜访 拜见 见到 遇见 遇到 碰到 认识 认出 拥抱 亲吻 教导 收养 雇佣 雇用 结识 rescued saved helped warned met betrayed attacked invited";
const roles =
  "师父 师傅 师兄 师姐 师弟 师妹 导师 老师 学生 徒弟 弟子 师尊 哥哥 兄长 弟弟 姐姐 妹妹 父亲 母亲 儿子 女儿 丈夫 妻子 搭档 伙伴 同伴 盟友 同盟 恋人 朋友 同事 上司 部下 队长 队员 对手 敌人 仇人";
const jointActions = "结盟 联手 同行 合作 结伴 决裂 反目 交战 相认 重逢 相遇 相识 成为朋友 成亲 交换信物 交换了信物";
const directedActions =
  "招手 行礼 致意 道谢 道歉 致谢 示警 求助 请教 求援 传信 解释 传讯 说 问道 介绍 疗伤 包扎 挡下 保密";
const usualWords = [...adverbs, ...[verbs, roles, jointActions, directedActions].flatMap(words => words.split(" "))];
const anyOf = (words: string): string => `(${words.replaceAll(" ", "|")})`;

/** A clause without any of these tells of no event. */
const anyLabel = new RegExp([verbs, roles, jointActions, directedActions].map(anyOf).join("|"), "i");
const verb = new RegExp(anyOf(verbs), "gi");
const blockedBeforeVerb = "不 未 要 去 想 将会".split(" ");
const objectMarker = /(?<!一)把|将|刚[把将]/;
const roleAfterName = new RegExp(`的${anyOf(roles)}(?:就是|正是|是)`);
const copula = /就是|正是|曾是|是/;
const nameWithRole = new RegExp(`^(.{1,48}?)的${anyOf(roles)}`);
const jointAction = new RegExp(`[与和跟同](.{1,48}?)(?:一起|一同|共同|正式|终于)?${anyOf(jointActions)}`);
const directedAction = new RegExp(`[向朝对替为](.{1,48}?)(?:轻轻|当面|主动|亲自)?${anyOf(directedActions)}`);

/** Who is only spoken of so isn't there. */
const imagined = /如果|假如|倘若|据说|传闻|想象|梦见/;
const hypothetical =
  /也许|可能会|打算|计划|想要|试图|希望|是否|并未|未曾|未能|尚未|并没有|没有|并非|并非是|不曾|似乎|并不是|不再是|并不|\b(?:might|would|could|did not|never)\b/i;
const isDoubtful = (text: string): boolean => /[?？]/.test(text) || imagined.test(text) || hypothetical.test(text);
const isReliable = (sentence: string): boolean => sentence.length <= 2000 && !isDoubtful(sentence);

/**
 * A sentence keeps its marks, and has words beside them. A numbered line is an offer to the player; its number's full stop
 * ends no sentence.
 */
function cutSentences(text: string): string[] {
  return text
    .split(/[\r\n\u2028\u2029；;]/)
    .flatMap(line => line.match(/\s*(?:\d+\.(?!\d))?[^。！？.!?]*(?:[。！？.!?][”」』]*)?/g) ?? [])
    .map(sentence => sentence.trim())
    .filter(sentence => /[^。！？.!?]/.test(sentence) && !/^\d+[.、]/.test(sentence));
}

function readSentence(sentence: string, people: Persons, log: EventLog): void {
  let end = -1;
  let time = "";
  let timed = 0;
  // Most clauses hold no event, and looking for times is what takes longest.
  function timeSoFar(): string {
    time = storyTime(sentence.slice(timed, end)) || time;
    timed = end;
    return time;
  }
  for (const clause of sentence.split(/[，,：]|(?<!\d):|:(?!\d)/)) {
    end += clause.length + 1;
    if (!anyLabel.test(clause)) continue;
    readClause(people.mark(clause), people, (source, target, label) => {
      if (source && target)
        log.add(source, target, label, sentence.length <= 300 ? sentence : clause.trim(), timeSoFar());
    });
  }
}

type Found = (source: string | null, target: string | null, label: string) => void;

function readClause(clause: string, people: Persons, found: Found): void {
  const left = (text: string) => people.person(text, "left");
  const right = (text: string) => people.person(text, "right");

  const passive = clause.indexOf("被");
  const object = clause.search(objectMarker);
  for (const { 0: label, index } of clause.matchAll(verb)) {
    const before = clause.slice(0, index);
    if (blockedBeforeVerb.some(word => before.endsWith(word))) continue;
    if (passive !== -1 && passive < index)
      found(left(before.slice(passive + 1)), left(clause.slice(0, passive)), label);
    else {
      const actor = object !== -1 && object < index ? clause.slice(0, object) : before;
      found(left(actor), right(clause.slice(index + label.length)), label);
    }
  }

  const role = roleAfterName.exec(clause);
  if (role?.[1]) found(right(clause.slice(role.index + role[0].length)), left(clause.slice(0, role.index)), role[1]);

  const link = copula.exec(clause);
  const named = link && nameWithRole.exec(clause.slice(link.index + link[0].length));
  if (named?.[1] && named[2]) found(left(clause.slice(0, link?.index)), right(named[1]), named[2]);

  for (const action of [jointAction.exec(clause), directedAction.exec(clause)])
    if (action?.[1] && action[2]) found(left(clause.slice(0, action.index)), right(action[1]), action[2]);
}

const weakLabels = new Set(
  "和 与 在 有 是 同场 同在 同处 一起 路过 同时 共同 之间 提到 出现 存在 均在 都在 旁边 在场".split(" "),
);

/**
 * A model invents and embellishes: only what the text says word for word is taken. That the player met somebody is told by
 * any sentence that names them: novels call both of them by no name for long.
 */
function vetRow(row: unknown, text: string, people: Persons, log: EventLog): void {
  const [source, target, label, evidence] = readRow(row);
  if (!evidence || evidence.length > 350 || !text.includes(evidence)) return;
  if (!source || source.length > 48 || !target || target.length > 48) return;
  const from = people.aliases.get(source) ?? source;
  const to = people.aliases.get(target) ?? target;
  if (!isNamed(target, to, evidence, people)) return;
  const isMeeting = from === PLAYER && label === MEETING;
  if (isMeeting ? imagined.test(evidence) : isDoubtful(evidence) || !isNamed(source, from, evidence, people)) return;
  if (!label || label.length > 22 || weakLabels.has(label) || !(isMeeting || evidence.includes(label))) return;
  const isKnown = log.events.some(
    known =>
      (known.evidence.includes(evidence) || evidence.includes(known.evidence)) &&
      ((known.source === from && known.target === to) ||
        (known.source === to && known.target === from && known.label === label)),
  );
  if (!isKnown) log.add(from, to, label, evidence, storyTime(evidence));
}

function readRow(row: unknown): string[] {
  const { source, target, label, evidence }: Record<string, unknown> = typeof row === "object" && row ? { ...row } : {};
  return [source, target, label, evidence].map(value => (typeof value === "string" ? value.trim() : ""));
}

/** These mean somebody else in every scene. */
const pronouns = new Set("我 他 她 它 我们 他们 她们 它们 咱们 自己 对方 i we he she they him her them".split(" "));

const han = /\p{Script=Han}/u;

/** A story that is told in another language than its author's writes their names in other signs. There the model knows who is meant. */
const isNamed = (name: string, person: string, evidence: string, people: Persons): boolean =>
  !pronouns.has(name.toLowerCase()) &&
  (evidence.includes(name) ||
    (people.aliases.has(name) && han.test(name) && !han.test(evidence)) ||
    [...people.aliases].some(([alias, meant]) => meant === person && evidence.includes(alias)));

const meetingLabels = new Set("遇见 遇到 碰到 相遇 见到 结识 重逢".split(" "));

function addMeetings(names: string[], sentences: string[], people: Persons, log: EventLog): void {
  const met = new Set([PLAYER]);
  for (const { source, target, label } of log.events)
    if (meetingLabels.has(label) && (source === PLAYER || target === PLAYER)) met.add(source).add(target);
  for (const name of names) {
    // A character with the player's name is the player.
    const person = people.aliases.get(name) ?? name;
    if (met.has(person)) continue;
    met.add(person);
    // The first sentence that names them, and not 沈砚秋 where 沈砚 is meant, else the first of all.
    const mark = people.mark(name);
    const named = sentences.find(sentence => people.mark(sentence).includes(mark));
    const evidence = startOf(named ?? sentences[0] ?? "", 300);
    if (evidence) log.add(PLAYER, person, MEETING, evidence, storyTime(evidence));
  }
}
