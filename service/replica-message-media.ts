import type { MediaWish } from "../contract/bridge";
import { instructed, ROOM_FOR_THOUGHTS } from "../contract/chat";
import { cloneTree } from "../contract/clone-tree";
import { isBase64, readDataAddress } from "../contract/data-address";
import { mediumType, nameOfStoredMedium } from "../contract/guest";
import type { Book, Character, PlayRecord, ReplyMedia, Save, ScenePerson, Turn } from "../contract/library";
import { type Fields, fieldsOf, isRecord, pick, recordsOf, textOf } from "../contract/loose-values";
import { pictureTypes } from "../contract/media-path";
import {
  LARGEST_MEDIUM,
  longestOrder,
  longestPerson,
  type MediaAnswer,
  MOST_PEOPLE,
  STYLE_OF_WORK,
} from "../contract/play";
import type { Writes } from "../kit/page-context";
import { withoutEmphasis } from "../kit/reply-text";
import { peopleAsTold } from "../story/people";
import { listIn, startOf, withoutElements, withoutStates, withoutTags } from "../story/plain-text";
import { eventsIn } from "../story/reply-parts";
import { stamp } from "../story/world-engine";
import { tellingOf } from "../story/world-scene";
import type { FoundMessage } from "./replica-play-data";
import { isGenerating, jobsOf, whenIdle } from "./replica-play-jobs";
import { findPlayRecord, playRecordOf } from "./replica-play-records";
import { type PlayContext, type PlayScope, scopedMessage } from "./replica-play-saves";

export type MediaOperation = "media" | "characters" | "illustrate" | "narrate";

interface MediaRequest {
  ctx: PlayContext;
  scope: PlayScope;
  method: string;
  data: Fields;
  signal: AbortSignal;
}

/** A request about the pictures and sounds of one reply. */
interface ReplyRequest extends MediaRequest {
  found: FoundMessage;
  /** What the reply told when the request came. */
  scene: string;
}

type Kind = ReplyMedia["kind"];

const formats: Record<Kind, readonly string[]> = {
  image: pictureTypes,
  audio: ["audio/mpeg", "audio/wav", "audio/mp4", "audio/ogg"],
};

/** The content, and what stands before it. */
const MOST_CHARACTERS = 4 * Math.ceil(LARGEST_MEDIUM / 3) + 100;
const MOST_ITEMS = 12;
/** Of all scenes of a book. */
const MOST_SAVED = 100;

/** The type of a medium that may be kept with a reply. */
function cleanFile(kind: Kind, url: unknown): string {
  const type = isShort(url) ? typeOf(kind, url) : undefined;
  if (!type) throw new Error("请选择受支持的媒体文件，单个文件上限为 8 MiB。");
  return type;
}

const isShort = (url: unknown): url is string => typeof url === "string" && url.length <= MOST_CHARACTERS;

function typeOf(kind: Kind, url: unknown): string | undefined {
  const stored = nameOfStoredMedium(textOf(url)) && mediumType(url);
  if (stored) return formats[kind]?.includes(stored) ? stored : undefined;
  const file = readDataAddress(url);
  const isSound = file && formats[kind]?.includes(file.type) && file.base64.length % 4 === 0 && isBase64(file.base64);
  return isSound ? file.type : undefined;
}

/** The items of a reply that came from elsewhere, as far as they can be kept. */
export function readMedia(items: unknown): ReplyMedia[] {
  return recordsOf(items)
    .flatMap(one => {
      const { id, kind, url, name, createdAt, settings, illustration, backdrop } = one;
      if (!isItemId(id) || (kind !== "image" && kind !== "audio") || !isShort(url)) return [];
      const type = typeOf(kind, url);
      if (!type) return [];
      const item: ReplyMedia = { id, kind, type, url, name: shortText(name, 150) };
      if (typeof createdAt === "string") item.createdAt = createdAt;
      if (isRecord(settings)) item.settings = cloneTree(settings);
      if (kind === "image" && typeof illustration === "boolean") item.illustration = illustration;
      if (kind === "image" && typeof backdrop === "boolean") item.backdrop = backdrop;
      return [item];
    })
    .slice(0, MOST_ITEMS);
}

const isItemId = (id: unknown): id is string => typeof id === "string" && /^[\w-]{1,80}$/.test(id);

export async function messageMedia(request: MediaRequest, id: string, operation: MediaOperation): Promise<unknown> {
  const found = scopedMessage(request.scope, id);
  const scene = sceneText(found.save, latest(request, found).index);
  const reply: ReplyRequest = { ...request, found, scene };
  const { method, data } = request;
  if (method === "GET" && operation === "media") return data.image_id ? placedPicture(reply) : mediaOf(reply);
  if (method !== "POST") throw new Error("不支持该操作。");
  if (operation === "characters") return changePeople(reply);
  const kind = operation === "illustrate" ? "image" : operation === "narrate" ? "audio" : data.kind;
  if (kind !== "image" && kind !== "audio") throw new Error("不支持的媒体类型。");
  if (operation === "media" && data.action === "place") return placePicture(reply, kind);
  if (operation === "media" && data.action === "remove")
    return write(reply, { change: items => items.filter(item => item.id !== data.itemId || item.kind !== kind) });
  return addMedium(reply, kind, operation);
}

/** The reply as the save holds it now. */
function latest({ scope, data }: MediaRequest, { save, turn, kind }: FoundMessage): { index: number; turn: Turn } {
  const index = save.turns.findIndex(one => one.id === turn.id);
  const current = save.turns[index];
  const isOther =
    (scope.preview && save.replicaPreviewVersion !== scope.preview.version) ||
    (data.conversation_id && data.conversation_id !== save.id);
  if (!current || kind !== "answer" || save.replicaDeleted || current.replicaHideAnswer || isOther)
    throw new Error("这条回复已不存在或不属于当前会话。");
  return { index, turn: current };
}

/** What a reply tells, as it is painted and read aloud: without its tags, stars and figures, and without the choices under it. */
function sceneText(save: Save, index: number): string {
  const told = withoutElements(withoutElements(withoutStates(tellingOf(save, index)), ["script"]), ["style"]);
  const text = withoutTags(told.replace(/<br\b[^<>]*>|<\/(?:p|div)\s*>/gi, "\n"), "");
  return startOf(withoutEmphasis(text.trim()), 24_000);
}

const itemsOf = (turn: Turn): ReplyMedia[] => turn.replyMedia ?? [];

function placedPicture({ found, data }: ReplyRequest): { type: string; url: string } {
  const item = itemsOf(found.turn).find(one => one.kind === "image" && one.id === data.image_id);
  if (!item?.illustration && !item?.backdrop) throw new Error("这幅插图已撤下。");
  return { type: cleanFile("image", item.url), url: item.url };
}

const mediaOf = (request: ReplyRequest): MediaAnswer => ({
  items: itemsOf(request.found.turn).filter(item => typeOf(item.kind, item.url) === item.type),
  characters: savedPeople(request),
  scene: request.scene,
});

/** Those whom the player has described for all pictures of a work. */
const savedPeople = ({ ctx, scope }: ReplyRequest): ScenePerson[] =>
  (scope.preview?.draft ?? findPlayRecord(ctx, scope.book))?.sceneCharacters ?? [];

function changePeople(request: ReplyRequest): Promise<{ characters: ScenePerson[] }> {
  const { action } = request.data;
  if (action === "extract") return extractPeople(request);
  if (action === "save") return savePeople(request);
  throw new Error("未知的人物操作。");
}

const instruction =
  "从用户提供的故事摘录中识别在场人物。只返回 JSON 数组，最多 12 项，每项包含 name 和 appearance 两个字符串。只写原文提到的外貌，未知留空。没有人物时返回 []。";

async function extractPeople(request: ReplyRequest): Promise<{ characters: ScenePerson[] }> {
  const { ctx, found, scene, signal } = request;
  const isNamed = ({ name, aliases }: Pick<Character, "name" | "aliases">) =>
    [name, ...(aliases ?? [])].some(one => one && scene.includes(one));
  // A scene may call its people "he" and "she", and their looks stand where their author or the player has described them.
  const known = [...savedPeople(request), ...peopleAsTold(found.save)]
    .toSorted((one, other) => Number(isNamed(other)) - Number(isNamed(one)))
    .map(one => pick(one, ["name", "appearance", "aliases", "identity", "description"]));
  const answer = await ctx.api.chat({
    purpose: "worlds",
    maxTokens: 1000 + ROOM_FOR_THOUGHTS,
    signal,
    messages: instructed(
      instruction,
      `作品人物介绍，只用来认出摘录中的人并补上外貌：\n${startOf(JSON.stringify(known), 12_000)}`,
      `故事摘录：\n${eventsIn(scene)}`,
    ),
  });
  const people = listIn(answer);
  if (!people) throw new Error("文本模型未返回有效的人物列表，可手动添加或重试。");
  const named = recordsOf(people).filter(({ name }) => textOf(name).trim());
  return { characters: readPeople(named.slice(0, MOST_PEOPLE)) };
}

function readPeople(people: unknown): ScenePerson[] {
  if (!Array.isArray(people) || people.length > MOST_PEOPLE) throw new Error(`单次最多选择 ${MOST_PEOPLE} 个人物。`);
  return people.map(one => {
    const { name, appearance } = fieldsOf(one);
    const person = {
      name: shortText(name, longestPerson.name),
      appearance: shortText(appearance, longestPerson.appearance),
    };
    if (!person.name) throw new Error("请填写人物姓名。");
    return person;
  });
}

const shortText = (value: unknown, units: number): string => startOf(textOf(value).trim(), units);

function savePeople(request: ReplyRequest): Promise<{ characters: ScenePerson[] }> {
  const { ctx, scope, found } = request;
  const given = readPeople(request.data.characters);
  return ctx.writes.turn(async writes => {
    latest(request, found);
    const owner: Pick<PlayRecord, "sceneCharacters"> = scope.preview?.draft ?? playRecordOf(ctx, scope.book);
    const people = new Map([...(owner.sceneCharacters ?? []), ...given].map(person => [person.name, person]));
    if (people.size > MOST_SAVED) throw new Error(`每部作品最多保存 ${MOST_SAVED} 个人物。`);
    const sceneCharacters = [...people.values()];
    await writes.change(owner, { sceneCharacters });
    return { characters: sceneCharacters };
  });
}

interface Change {
  /** Gives the new list for the one that the reply has. */
  change(items: ReplyMedia[]): ReplyMedia[];
  /** A model made the item from what the reply told. */
  isMade?: boolean;
  setsBackdrop?: boolean;
}

/**
 * Changes the media of a reply, between two turns: one that is being played builds on the list of turns. What a model
 * has made waits for its end, everything else can be asked for again.
 */
async function write(request: ReplyRequest, change: Change): Promise<{ items: ReplyMedia[] }> {
  const { save } = request.found;
  for (;;) {
    if (change.isMade) await whenIdle(save);
    const answer = await request.ctx.writes.turn(async writes => {
      if (!isGenerating(save)) return writeNow(writes, request, change);
      if (!change.isMade) throw new Error("本会话正在生成回复，请稍后重试。");
      return undefined;
    });
    if (answer) return answer;
  }
}

async function writeNow(
  writes: Writes,
  request: ReplyRequest,
  { change, isMade, setsBackdrop }: Change,
): Promise<{ items: ReplyMedia[] }> {
  const { save } = request.found;
  const { index, turn } = latest(request, request.found);
  if (request.signal.aborted) throw new Error("操作已停止。");
  if (isMade && sceneText(save, index) !== request.scene) throw new Error("这条剧情已被编辑，请重新打开后再生成。");
  const items = change(itemsOf(turn));
  const turns = save.turns.map(one => {
    if (one === turn) return { ...turn, replyMedia: items };
    return setsBackdrop && itemsOf(one).some(item => item.backdrop) ? withoutBackdrop(one) : one;
  });
  await writes.change(save, { turns, updatedAt: stamp() });
  return { items };
}

const withoutBackdrop = (turn: Turn): Turn => ({
  ...turn,
  replyMedia: itemsOf(turn).map(item => (item.backdrop ? { ...item, backdrop: false } : item)),
});

function placePicture(request: ReplyRequest, kind: Kind): Promise<{ items: ReplyMedia[] }> {
  const { itemId, placement, enabled } = request.data;
  const isPlace = placement === "illustration" || placement === "backdrop";
  if (kind !== "image" || !isPlace || typeof enabled !== "boolean") throw new Error("请选择插图或阅读背景。");
  const setsBackdrop = placement === "backdrop" && enabled;
  const change = (items: ReplyMedia[]) => {
    const item = items.find(one => one.kind === "image" && one.id === itemId);
    if (!item) throw new Error("没有找到这张图，请重新打开图片列表。");
    cleanFile("image", item.url);
    return items.map(one => {
      if (one === item) return { ...one, [placement]: enabled };
      return setsBackdrop && one.backdrop ? { ...one, backdrop: false } : one;
    });
  };
  return write(request, { change, setsBackdrop });
}

type Made = Pick<ReplyMedia, "url" | "name" | "settings">;

/** Makes or imports an item. A request that is repeated is answered with what the first one made or is making. */
function addMedium(request: ReplyRequest, kind: Kind, operation: MediaOperation): Promise<{ items: ReplyMedia[] }> {
  const { found, data } = request;
  const id = startOf(textOf(data.request_id).trim(), 80);
  if (!isItemId(id)) throw new Error("无效的请求编号。");
  const items = itemsOf(found.turn);
  if (items.some(item => item.id === id)) return Promise.resolve({ items });
  if (items.length >= MOST_ITEMS) throw new Error("这条消息已有 12 个媒体，请先移除不再需要的文件。");
  const { media } = jobsOf(found.save);
  const job = `${found.turn.id}|${id}`;
  let work = media.get(job);
  if (!work) {
    work = make(request, operation)
      .then(made => keep(request, id, kind, made))
      .finally(() => media.delete(job));
    media.set(job, work);
  }
  return work;
}

async function make(request: ReplyRequest, operation: MediaOperation): Promise<Made> {
  const { ctx, scope, data, scene, signal } = request;
  if (operation === "media") {
    if (data.action !== "attach") throw new Error("未知的附件操作。");
    return { url: textOf(data.url), name: shortText(data.name, 150) };
  }
  const [wish, name] = operation === "illustrate" ? [pictureWish(data), "场景插画"] : [soundWish(data), "剧情配音"];
  const source =
    wish.kind === "image" ? { ...wish, sourceText: eventsIn(scene), style: styleOf(scope.book, wish.style) } : wish;
  const { dataUrl } = await ctx.api.generateMessageMedia({ ...source, signal });
  const { kind: _, ...settings } = wish;
  return { url: dataUrl, name, settings };
}

const pictureWish = ({ prompt, style, characters }: Fields): MediaWish => ({
  kind: "image",
  prompt: shortText(prompt, longestOrder.prompt),
  style: shortText(style, 100),
  characters: characters === undefined ? [] : readPeople(characters),
});

/** Whoever paints doesn't know the work, but its kind. */
const styleOf = ({ tags = [] }: Book, style?: string): string | undefined =>
  style === STYLE_OF_WORK ? startOf(tags.join("、"), 100) : style;

function soundWish(data: Fields): MediaWish {
  const text = shortText(data.text, longestOrder.text);
  const speed = data.speed === undefined ? 1 : Number(data.speed);
  if (!text || !(speed >= 0.25 && speed <= 4)) throw new Error("请填写朗读正文并选择有效语速。");
  return { kind: "audio", text, voice: shortText(data.voice, longestOrder.voice), speed };
}

function keep(request: ReplyRequest, id: string, kind: Kind, made: Made): Promise<{ items: ReplyMedia[] }> {
  const { url, name, settings } = made;
  const item: ReplyMedia = { id, kind, type: cleanFile(kind, url), url, name, createdAt: stamp() };
  const change = (items: ReplyMedia[]) => {
    if (items.some(one => one.id === id)) return items;
    if (items.length >= MOST_ITEMS) throw new Error("本条消息的媒体已满。");
    return [...items, settings ? { ...item, settings } : item];
  };
  return write(request, { change, isMade: settings !== undefined });
}
