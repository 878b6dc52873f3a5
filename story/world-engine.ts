import type { ModelMessage } from "../contract/bridge";
import { type ChatRequest, inAnyRoom } from "../contract/chat";
import { cloneTree } from "../contract/clone-tree";
import type {
  Bond,
  BondMemory,
  BondMessage,
  Book,
  Character,
  Choice,
  Effects,
  Flags,
  IdentityValue,
  Save,
  StoryNode,
  Turn,
} from "../contract/library";
import { type Fields, fieldsOf, isRecord } from "../contract/loose-values";
import type { GuestScenes, SharedScene } from "../contract/play";
import { isScene, knownLetters, LONGEST_MEMORY, recall, tellMemories, tellTimes } from "./bond-memory";
import { foreignLanguage, narratorMessages, type StoryPreferences, type TellingOptions, toldLore } from "./narrator";
import { aboutPerson, identityFiller, personOfCard, playerOf } from "./people";
import { interpolate } from "./placeholders";
import { latestOf, newest, startOf } from "./plain-text";
import { branchMemory } from "./replica-memory";
import { directMeetings, type Meeting } from "./replica-relationships";
import { actionMeant } from "./reply-parts";
import { sendableMessages } from "./sendable-messages";
import { offerScene, sceneAsKnown, scenesOf } from "./shared-scenes";
import { playedConfig, siteConfig } from "./site-settings";
import {
  generateSiteStory,
  type StoryRequest,
  siteAction,
  siteMessages,
  siteParams,
  tellingConnection,
} from "./site-story";
import { availableChoices, hasFreeAction, isGenerated, latestTurn, nodeAt } from "./world-scene";

export { availableChoices, choicesAt, nodeAt, permits } from "./world-scene";

/** A new playthrough with its opening turn. The caller adds it to the library. */
export function startSave(
  book: Book,
  name: string,
  identity: string,
  openingId?: string,
  identityFields: IdentityValue[] = [],
): Save {
  const node = book.nodes.find(({ id }) => id === openingId) ?? openingOf(book);
  if (!node) throw new Error("这部作品还没有可读章节");
  const now = stamp();
  const save: Save = {
    id: uid(),
    bookId: book.id,
    version: book.version,
    book: cloneTree(book),
    name,
    identity,
    createdAt: now,
    updatedAt: now,
    turns: [],
    checkpoints: [],
    input: "",
    identityFields: cloneTree(identityFields),
  };
  const isText = book.opening && !book.nodes.some(({ id }) => id === book.opening);
  const text = isText ? `${book.opening}\n\n${node.text}` : node.text;
  append(save, node, "", interpolate(text, openingInputs(save)), {}, node.encounters);
  return save;
}

/** The turns of a save whose player has said more of themselves since it began: the opening speaks of them now. */
export const withOpeningFilled = (save: Save): Turn[] =>
  save.turns.map((turn, index) => (index ? turn : { ...turn, text: interpolate(turn.text, openingInputs(save)) }));

/** The answers that the opening text may use. Without an answer its place stays as the author wrote it. */
function openingInputs(save: Save): Map<string, string> {
  const inputs = new Map<string, string>();
  for (const { id, value } of save.identityFields ?? []) {
    if (!id || !value) continue;
    inputs.set(id, value);
    const sourceKey = save.book.identityFields?.find(field => field.id === id)?.sourceKey;
    if (sourceKey) inputs.set(sourceKey, value);
  }
  return inputs;
}

export const openingOf = (book: Book): StoryNode | undefined =>
  book.nodes.find(({ id }) => id === book.opening) ?? book.nodes[0];

/** Plays a choice. With the id of the turn on which it was offered, a save that has moved on refuses it. */
export function advance(save: Save, choice: Choice, expectedTurnId?: string): Turn {
  const turn = latestTurn(save);
  if (expectedTurnId && turn.id !== expectedTurnId) throw new Error("存档已改变，请重新选择行动");
  if (!availableChoices(save).includes(choice)) throw new Error("此行动尚未开放");
  const node = save.book.nodes.find(({ id }) => id === choice.to);
  if (!node) throw new Error("这项行动缺少目标章节，请检查作品");
  return append(save, node, choice.label, node.text, applyEffects(turn.flags, choice.effects), node.encounters);
}

function applyEffects(flags: Flags, effects: Effects | undefined): Flags {
  const { set, add } = readEffects(effects);
  // Keys come from the book; a plain assignment would take "__proto__" for something else.
  const next = new Map<string, unknown>([...Object.entries(flags), ...Object.entries(set)]);
  for (const [key, delta] of Object.entries(add)) {
    const value = next.has(key) ? next.get(key) : 0;
    if (typeof delta !== "number" || typeof value !== "number" || !Number.isFinite(value + delta))
      throw new Error("这项行动包含无效的数值变化");
    next.set(key, value + delta);
  }
  return Object.fromEntries(next) as Flags;
}

/** The flags that a choice sets and adds to, whichever form its book has. */
export function readEffects(effects: unknown): { set: Fields; add: Fields } {
  if (Array.isArray(effects)) return { set: Object.fromEntries(effects.map(key => [key, true])), add: {} };
  if (!isRecord(effects)) return { set: {}, add: {} };
  const { set, add } = effects;
  // Older books write the values to set without a member around them.
  if (set === undefined && add === undefined) return { set: effects, add: {} };
  return { set: fieldsOf(set), add: fieldsOf(add) };
}

/** Appends what came of a free action. A save that has moved on since `expectedTurnId` refuses it. */
export function extend(
  save: Save,
  action: string,
  text: string,
  kind: Turn["kind"],
  expectedTurnId: string | undefined,
): Turn {
  const node = nodeAt(save);
  const turn = latestTurn(save);
  if (!hasFreeAction(save.book, node)) throw new Error("此场景不支持自由行动");
  if (turn.id !== expectedTurnId) throw new Error("存档已改变，本次续写未提交");
  if (!action.trim() || !text.trim()) throw new Error("请填写行动与结果");
  const config = playedConfig(save.book);
  const played = config ? siteAction(config, action) : action.trim();
  const next = append(save, node, actionMeant(played, turn.text), text.trim(), turn.flags, [], kind);
  // A choice leaves what its player is writing.
  save.input = "";
  return next;
}

function append(
  save: Save,
  node: StoryNode,
  action: string,
  text: string,
  flags: Flags,
  encounters: string[] = [],
  kind: Turn["kind"] = "story",
): Turn {
  const turn: Turn = {
    id: uid(),
    nodeId: node.id,
    title: node.title,
    action,
    text,
    flags: cloneTree(flags),
    encounters: [...encounters],
    kind,
    createdAt: stamp(),
  };
  const tracking = save.replicaMemory?.world_on;
  if (tracking === 0 || tracking === false || tracking === "0") turn.relationshipTracking = false;
  save.turns.push(turn);
  save.updatedAt = turn.createdAt;
  return turn;
}

/** A new save that goes on from an earlier turn. The caller adds it to the library. */
export function branchFrom(save: Save, turnId: string, name: string): Save {
  const index = save.turns.findIndex(({ id }) => id === turnId);
  if (index < 0) throw new Error("找不到这段经历");
  const branch = cloneTree({ ...save, turns: save.turns.slice(0, index + 1) });
  dropUnfinishedTalk(branch);
  const keptIds = new Set(branch.turns.map(({ id }) => id));
  branch.id = uid();
  branch.name = name;
  branch.parent = { saveId: save.id, turnId, name: save.name };
  delete branch.responseDraft;
  delete branch.handwritten;
  branch.checkpoints = (branch.checkpoints ?? []).filter(checkpoint => keptIds.has(checkpoint.turnId));
  branch.widgetStates &&= Object.fromEntries(
    Object.entries(branch.widgetStates).filter(
      ([key]) => key === "opening" || keptIds.has(key.slice(0, key.lastIndexOf(":"))),
    ),
  );
  branch.createdAt = branch.updatedAt = stamp();
  branch.input = "";
  branch.archived = false;
  // Whoever was writing its first action goes on there, though its source has been deleted meanwhile.
  delete branch.replicaDeleted;
  forgetLater(branch);
  return branch;
}

/** A save that has lost its last turns knows neither the people met in them nor what was noted of them. */
export function forgetLater(save: Save): void {
  const metIds = new Set(save.turns.flatMap(({ encounters }) => encounters));
  save.localCharacters &&= save.localCharacters.filter(({ id }) => metIds.has(id));
  branchMemory(save);
}

/** Takes out of a copy what has been begun in the conversation and belongs to the save alone. */
export function dropUnfinishedTalk(copy: Save): void {
  delete copy.replicaLines;
  delete copy.replicaInput;
  delete copy.replicaIntroPassed;
  const isOfTalk = (key: string) => key.startsWith(`${encodeURIComponent(copy.id)}|`);
  copy.widgetStates &&= Object.fromEntries(Object.entries(copy.widgetStates).filter(([key]) => !isOfTalk(key)));
}

/** The people met in a save, with the turns and passages that show it. */
export const encountersIn = directMeetings;

export function meetingWith(save: Save, characterId: unknown): Meeting {
  const meeting = encountersIn(save).find(({ character }) => character.id === characterId);
  if (!meeting) throw new Error("这个存档里还没有遇见该角色");
  return meeting;
}

/** What the author made of a first meeting, for the scene as the author has written it. */
const sharedIn = ({ id, shared }: Character, turn: Turn): string =>
  (turn.encounters.includes(id) && !isGenerated(turn) && !turn.replicaEditedAnswer && shared) || "";

/** What somebody remembers of the first meeting, in short. */
export const meetingText = ({ identity }: Save, { character, turn, visits }: Meeting): string =>
  sharedIn(character, turn) ||
  startOf((visits.get(turn) ?? []).slice(0, 8).join("\n"), 2400) ||
  `${identity || "你"}与${character.name}在「${turn.title}」相遇。`;

/** The scenes in which the story says by itself that somebody meets the player. */
const certainScenes = ({ visits }: Meeting): SharedScene[] => Array.from(visits.keys(), ({ id }) => ({ turnId: id }));

/** What somebody could remember whom the player has met. */
export const scenesWith = (save: Save, meeting: Meeting, connections: unknown[]): GuestScenes => ({
  scenes: scenesOf(save).map(turn => offerScene(save, turn)),
  certain: certainScenes(meeting),
  left: connections.length > 0 ? save.turns.length : 0,
});

/** What somebody remembers of scenes that they were in, in the order of the story. */
export function sceneMemories(save: Save, character: Character, scenes: SharedScene[]): BondMemory[] {
  const ofAuthor = save.turns.find(turn => sharedIn(character, turn));
  const chosen = new Map(scenes.map(scene => [scene.turnId, scene]));
  return scenesOf(save).flatMap(turn => {
    const scene = chosen.get(turn.id);
    const known = scene && sceneAsKnown(save, turn, scene.unseen);
    if (!known) return [];
    const text = turn === ofAuthor ? `${character.shared}\n${known}` : known;
    const where = `第${save.turns.indexOf(turn) + 1}回合「${turn.title}」`;
    const { id: turnId, createdAt: at, text: excerpt } = turn;
    return { id: uid(), text, pinned: false, source: "存档回合", turnId, scene: where, at, excerpt };
  });
}

/**
 * A scene takes the place of what was remembered of it: that may have been written anew since, or be only what an earlier
 * version had noted. What the user wrote or corrected stays.
 */
export function withScenes(memories: BondMemory[], scenes: BondMemory[]): BondMemory[] {
  const taken = new Map(scenes.map(scene => [scene.turnId, scene]));
  const known = memories.map(memory => {
    const { id, scene, corrected, pinned, source, text, excerpt = text } = memory;
    const isAsTold = isScene(memory) && !corrected && (scene || excerpt === text);
    const anew = isAsTold ? taken.get(memory.turnId) : undefined;
    if (!anew) return memory;
    taken.delete(memory.turnId);
    return { ...memory, ...anew, id, pinned, source };
  });
  return [...known, ...taken.values()];
}

/**
 * The bond with someone met in a save: the one that exists, or a new one at the end of the list, who remembers the scenes
 * that come along. An independent invitation makes a bond of its own for every turn on which the story stands.
 */
export function invite(
  bonds: Bond[],
  save: Save,
  characterId: string,
  independent = false,
  scenes?: SharedScene[],
): Bond {
  const meeting = meetingWith(save, characterId);
  const anchor = latestTurn(save);
  const known = knownBond(bonds, save, characterId, independent);
  if (known) {
    known.archived = false;
    return known;
  }
  const { character } = meeting;
  const memories = sceneMemories(save, character, scenes ?? certainScenes(meeting));
  // Novels name somebody long after they have come; an author says where that is.
  const came = meeting.turn.encounters.includes(characterId) ? undefined : memories[0]?.turnId;
  const turn = save.turns.find(({ id }) => id === came || id === meeting.turn.id) ?? meeting.turn;
  const encounter = meetingText(save, { ...meeting, turn });
  const first = memories.find(({ turnId }) => turnId === turn.id);
  const now = stamp();
  const bond: Bond = {
    id: uid(),
    saveId: save.id,
    bookId: save.bookId,
    version: save.version,
    title: save.book.title,
    saveName: save.name,
    identity: playerOf(save),
    character: cloneTree(character),
    inviteTurn: anchor.id,
    inviteTitle: anchor.title,
    language: save.book.language,
    world: worldOfCard(save, character),
    identityFields: cloneTree(save.identityFields ?? []),
    origin: { turnId: turn.id, title: turn.title, encounter, excerpt: turn.text },
    memories: [
      { ...first, id: uid(), text: first?.text ?? encounter, pinned: true, source: "相遇", turnId: turn.id },
      ...memories.filter(memory => memory !== first),
    ],
    messages: [],
    draft: "",
    createdAt: now,
    updatedAt: now,
  };
  bonds.push(bond);
  return bond;
}

/** What the person of a card knows of their world. It may hold what others don't know, as that of a story may. */
function worldOfCard(save: Save, { id }: Character): string {
  if (personOfCard(save.book)?.id !== id) return "";
  const entries = toldLore(siteConfig(save.book)?.world_book, identityFiller(save));
  return startOf(entries.join("\n"), LONGEST_MEMORY);
}

/** The bond that an invitation leads to, if there is one. */
export const knownBond = (bonds: Bond[], save: Save, characterId: string, independent = false): Bond | undefined =>
  bonds.find(
    ({ saveId, character, inviteTurn }) =>
      saveId === save.id && character.id === characterId && (!independent || inviteTurn === latestTurn(save).id),
  );

/** The prompt that continues a story after a free action. */
export const storyMessages = (
  save: Save,
  action: string,
  preferences: StoryPreferences = {},
  options: TellingOptions = {},
): ModelMessage[] =>
  siteMessages(save, action, preferences, options) ?? narratorMessages(null, save, action, preferences, options);

/** However long letters are, one goes along for each so many characters. */
const ROOM_OF_LETTER = 300;

/** Of all letters that somebody may know, the first of the latest ones that go with every message. */
function firstTold(letters: BondMessage[], room: number): number {
  const least = Math.max(1, Math.floor(room / ROOM_OF_LETTER));
  // It moves in steps: a service on this machine needn't read anew with each message what it has just read.
  const step = Math.ceil(least / 2);
  const first = letters.length - newest(letters, room, ({ text }) => text).length;
  return Math.max(0, Math.min(Math.ceil(first / step) * step, letters.length - least));
}

/** The prompt that goes on with a private chat: who somebody is to be, and what they remember when they are asked this. */
export function bondMessages(bond: Bond, text: string, now = new Date(), room = Infinity): ModelMessage[] {
  const { character, identity, identityFields = [], world = "" } = bond;
  const about = [aboutPerson(character), startOf(world, room)].filter(Boolean).join("\n");
  const most = Math.min(room, LONGEST_MEMORY);
  const known = knownLetters(bond);
  const first = firstTold(known, most);
  const letters = known.slice(first);
  const texts = letters.map(letter => letter.text);
  const shared = tellMemories(bond, [...texts.slice(-2), text], room);
  const memories = bond.memories.filter(({ excluded }) => !excluded);
  const scenes = memories.filter(isScene);
  const notes = memories.filter(memory => !isScene(memory));
  const older = recall(character.name, known.slice(0, first), letters, text, most / 5, notes);
  const details = identityFields.map(({ label, value }) => `${label}=${value}`).join("、");
  const role = `请用${foreignLanguage(bond) || "中文"}扮演${character.name}和对方私下交谈。人物资料：${about || "无"}。对方在故事里的身份：${identity || "旅人"}。仅可使用以下共同记忆和本聊天消息，未知的事情请坦言不知。${tellTimes(letters, scenes, now, most)}共同记忆：\n${shared || "无"}。身份细节：${details}`;
  return sendableMessages([
    { role: "system", content: role },
    ...letters.map(({ role, text }) => ({ role, content: latestOf(text, room) })),
    // Changes with each question. Before the talk, it would make a service on this machine read all of that anew.
    { role: "user", content: [older, text].filter(Boolean).join("\n\n") },
  ]);
}

/** What asks a model for somebody's answer. */
export const bondRequest = (bond: Bond, text: string): ChatRequest => ({
  purpose: "bonds",
  ...inAnyRoom(room => bondMessages(bond, text, undefined, room)),
});

/**
 * Lets the model continue a story after a free action. The save stays as it is: the caller appends the answer with
 * `extend`, against the turn on which it asked.
 */
export async function generateStory(
  save: Save,
  action: string,
  preferences: StoryPreferences,
  request: StoryRequest,
): Promise<string> {
  if (playedConfig(save.book)) return generateSiteStory(save, action, preferences, request);
  const { chat, signal, directive, onChunk, onCut } = request;
  const config = siteConfig(save.book) ?? {};
  const connectionId = tellingConnection(config, request);
  const chance = Math.random();
  const options = { random: () => chance, directive };
  const params = siteParams(config, preferences);
  return chat({
    purpose: "worlds",
    connectionId,
    signal,
    onChunk,
    onCut,
    params,
    maxTokens: params.max_tokens,
    ...inAnyRoom(room => storyMessages(save, action, preferences, { ...options, room })),
  });
}

/** One book per id, its highest version, in the order in which the ids first appear. */
export function latestBooks(books: Book[]): Book[] {
  const versions = new Intl.Collator(undefined, { numeric: true });
  const latest = new Map<string, Book>();
  for (const book of books) {
    const kept = latest.get(book.id);
    if (!kept || versions.compare(String(book.version), String(kept.version)) > 0) latest.set(book.id, book);
  }
  return [...latest.values()];
}

export const stamp = (): string => new Date().toISOString();
export const uid = (): string => crypto.randomUUID();
