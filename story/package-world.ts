import { compactJson } from "../contract/compact-json";
import { isBase64, readDataAddress } from "../contract/data-address";
import { mediumType, nameOfStoredMedium } from "../contract/guest";
import type { Book } from "../contract/library";
import {
  type Fields,
  fieldsOf,
  haveDistinctIds,
  isFilledText,
  isFlagValue,
  isKey,
  isRecord,
  isText,
  pick,
  textOf,
} from "../contract/loose-values";
import { pictureTypes } from "../contract/media-path";
import { checkRules, LONGEST_TEXT, publicRules } from "./author-rules";
import { type MediaLoader, withEmbeddedMedia, withoutStoredMedia } from "./embedded-media";
import { isReadableJson, parseFile } from "./json-file";
import { base64Decoder, createPause, sha256 } from "./media-bytes";
import { checksum, isSameJson, sizeOf, writePieces } from "./media-json";
import { startOf } from "./plain-text";
import { sceneEnded, sceneMode } from "./world-scene";

export const FORMAT = "ltworld";
const FILE_VERSION = 2;
const MIN_APP_VERSION = "0.1.0";
const SITE_WORLD_MIN_VERSION = "0.1.5";
const CURRENT_APP_VERSION = "0.3.0";
/** Bytes of UTF-8. */
const MAX_FILE_LENGTH = 64 * 1024 * 1024;

const MAX_ADDRESS_LENGTH = 16 * 1024 * 1024;
const MAX_ROWS = 10_000;

export const mimeTypes = [
  ...pictureTypes,
  "audio/mpeg",
  "audio/ogg",
  "audio/wav",
  "audio/mp4",
  "video/mp4",
  "video/webm",
];

/** The text of a world-book file. */
export async function packWorld(book: object, load?: MediaLoader): Promise<string> {
  const world = await withEmbeddedMedia(publicWorld(book), load);
  requireValid(world);
  const file = {
    format: FORMAT,
    formatVersion: FILE_VERSION,
    minAppVersion: usesSiteFeatures(world) ? SITE_WORLD_MIN_VERSION : MIN_APP_VERSION,
    media: await mediaManifest(world),
    world,
    sha256: await checksum(world),
  };
  const pieces = writePieces(file, value => JSON.stringify(value, null, 2));
  if (sizeOf(pieces) > MAX_FILE_LENGTH) throw new Error("作品包超过 64 MiB，请减少素材后重试。");
  return pieces.reduce((text, piece) => text + piece);
}

/** The public world of a world-book file. */
export async function unpackWorld(text: unknown, appVersion = CURRENT_APP_VERSION): Promise<Book> {
  const pause = createPause();
  if (!isReadable(text)) throw new Error("作品包过大或无法读取。");
  await pause();
  const file = parseFile(text, "无法解析世界书，请选择有效的 .ltworld 文件。");
  await pause();
  if (!isRecord(file) || file.format !== FORMAT) throw new Error("文件缺少世界书格式标识。");
  const { formatVersion, minAppVersion, media, world } = file;
  if (formatVersion !== 1 && formatVersion !== FILE_VERSION) throw new Error("当前应用不支持此世界书格式版本。");
  if (formatVersion === FILE_VERSION && !isSupported(minAppVersion, appVersion))
    throw new Error("此世界书需要更新版本的软件。");
  if (!isRecord(world) || (await checksum(world)) !== file.sha256) throw new Error("作品校验失败，文件可能已损坏。");
  await pause();
  const read = withoutStoredMedia(world);
  requireValid(read);
  if (formatVersion === FILE_VERSION && compactJson(await mediaManifest(read)) !== compactJson(media))
    throw new Error("媒体清单或素材校验值不匹配。");
  return publicWorld(read);
}

function requireValid(world: unknown): asserts world is Book {
  const { errors } = validateWorld(world);
  if (errors.length) throw new Error(errors.slice(0, 5).join("\n"));
}

function usesSiteFeatures(world: Book): boolean {
  const { catalogKind, suggestedActions, sceneArt, sceneArtMobile, motionCover, assets = [] } = world;
  return Boolean(
    catalogKind ||
      suggestedActions?.length ||
      sceneArt ||
      sceneArtMobile ||
      motionCover ||
      assets.some(({ type }) => type.startsWith("video/")),
  );
}

function isReadable(text: unknown): text is string {
  if (typeof text !== "string" || text.length > MAX_FILE_LENGTH) return false;
  if (text.length * 3 > MAX_FILE_LENGTH && sizeOf([text]) > MAX_FILE_LENGTH) return false;
  return isReadableJson(text);
}

/** Compared as texts of digits: a hostile file may name a number with millions of them. */
function isSupported(minimum: unknown, version: string): boolean {
  if (typeof minimum !== "string" || !/^\d+\.\d+\.\d+$/.test(minimum)) return false;
  const own = version.split(".");
  for (const [index, part] of minimum.split(".").entries()) {
    const needed = part.replace(/^0+/, "");
    const given = (own[index] ?? "").replace(/^0+/, "");
    if (needed !== given) return needed.length === given.length ? needed < given : needed.length < given.length;
  }
  return true;
}

export type ConflictClass = "new" | "version" | "identical" | "collision";

/** How an incoming book stands to those on the shelf. */
export function conflictOf(books: Book[], book: Book): ConflictClass {
  const editions = books.filter(({ id }) => id === book.id);
  if (!editions.length) return "new";
  const same = editions.find(({ version }) => String(version) === String(book.version));
  if (!same) return "version";
  return isSameJson(publicWorld(same), publicWorld(book)) ? "identical" : "collision";
}

/**
 * A copy of the book with its public fields only, in the order that checksums rely on. What the engine reads in
 * several forms, it writes in the one that validation accepts.
 */
export function publicWorld(book: object): Book {
  const source = book as Fields;
  const world: Fields = {
    ...pick(source, [
      "id",
      "version",
      "title",
      "author",
      "summary",
      "cover",
      "tags",
      "opening",
      "art",
      "playerIdentity",
    ]),
    ...publicRules(source),
    nodes: listOf(source.nodes).map(publicNode),
    characters: listOf(source.characters).map(publicCharacter),
    assets: listOf(source.assets).map(asset => pick(asset, ["id", "name", "type", "data"])),
  };
  return world as unknown as Book;
}

function publicNode(value: unknown): Fields {
  const node = pick(value, ["id", "title", "text", "encounters", "ending", "media", "narration"]);
  if (isRecord(node.narration)) node.narration = node.narration.mode;
  if (node.narration === null || node.narration === undefined) delete node.narration;
  node.choices = listOf(fieldsOf(value).choices).map(publicChoice);
  return node;
}

function publicChoice(value: unknown): Fields {
  const choice = pick(value, ["label", "to", "requires", "effects"]);
  if (typeof choice.requires === "string" && choice.requires) choice.requires = [choice.requires];
  if (!choice.requires) delete choice.requires;
  if (choice.effects) choice.effects = publicEffects(choice.effects);
  else delete choice.effects;
  return choice;
}

function publicEffects(effects: unknown): unknown {
  if (Array.isArray(effects)) return { set: Object.fromEntries(effects.map(flag => [flag, true])) };
  if (!isRecord(effects)) return { set: effects };
  const { add, set } = effects;
  return { ...(add ? { add } : {}), set: set ?? (add === undefined ? effects : {}) };
}

function publicCharacter(value: unknown): Fields {
  const character = pick(value, [
    "id",
    "name",
    "description",
    "avatar",
    "aliases",
    "shared",
    "identity",
    "hidden",
    "voiceURI",
  ]);
  if (character.aliases === null) delete character.aliases;
  return character;
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export interface ValidationReport {
  /** Mistakes that block publishing, writing and reading. */
  errors: string[];
  warnings: string[];
}

type Check = (passes: boolean, message: string) => void;

export function validateWorld(book: unknown): ValidationReport {
  if (!isRecord(book)) return { errors: ["作品数据应为对象。"], warnings: [] };
  const errors = new Set(checkRules(book));
  const check: Check = (passes, message) => {
    if (!passes) errors.add(message);
  };

  checkBook(book, check);
  const { characters: people = [], assets: media = [] } = book;
  const nodes = readRows("剧情节点", book.nodes, check);
  const characters = readRows("角色", people, check);
  const assets = readRows("素材", media, check);
  const opening = nodes.find(node => node.id === book.opening);
  check(opening !== undefined, "请选择存在的开场节点。");
  for (const character of characters) checkCharacter(character, check);
  for (const { name, data, type } of assets)
    check(isFileName(name) && validAssetURL(data, type), `素材「${labelOf(name)}」的名称、文件类型或数据有误。`);
  const ids = { nodes: idsOf(nodes), characters: idsOf(characters), assets: idsOf(assets) };
  for (const node of nodes)
    checkNode(book, node, ids, (passes, message) => {
      if (!passes) check(false, `「${labelOf(node.title)}」${message}`);
    });

  return { errors: [...errors], warnings: opening ? findDeadEnds(nodes, opening) : [] };
}

function checkBook(book: Fields, check: Check): void {
  const { version } = book;
  check(isSafeName(book.id), "缺少有效的作品标识。");
  check(
    (typeof version === "string" || Number.isFinite(version)) && isFilledText(String(version), 60),
    "请填写版本号。",
  );
  check(isFilledText(book.title), "请填写作品名称（最多 250 字）。");
  check(isOptionalText(book.author, 250), "作者名称过长或格式有误。");
  check(isOptionalText(book.summary, LONGEST_TEXT), "简介超过长度限制或格式有误。");
  check(isOptionalTextList(book.tags), "标签格式有误。");
  check(isOptionalText(book.playerIdentity, 250), "玩家身份过长。");
  check(isOptionalText(book.art, 100), "作品封面样式无效。");
  check(safeImage(book.cover), "封面需要使用嵌入作品的图片。");
}

/** The records of a list; a list that breaks the limits counts as empty. */
function readRows(label: string, rows: unknown, check: Check): Fields[] {
  const isList = Array.isArray(rows) && rows.length <= MAX_ROWS;
  check(isList, `${label}格式不正确或数量超过限制。`);
  if (!isList) return [];
  const records = rows.filter(isRecord);
  check(records.length === rows.length, `${label}包含无效记录。`);
  check(records.every(record => isSafeName(record.id)) && haveDistinctIds(records), `${label}的标识缺失或重复。`);
  return records;
}

const idsOf = (records: Fields[]): Set<unknown> => new Set(records.map(record => record.id));

function checkCharacter(character: Fields, check: Check): void {
  const isProfile = (value: unknown) => isText(value ?? "", LONGEST_TEXT);
  check(isFilledText(character.name), "角色缺少有效姓名。");
  check(isProfile(character.description), "角色设定格式有误。");
  check(isProfile(character.shared), "共同经历格式有误。");
  check(isOptionalText(character.voiceURI, 1024), "角色音色标识无效。");
  check(isProfile(character.identity) && isProfile(character.hidden), "人物身份或隐藏设定格式有误。");
  check(safeImage(character.avatar), "角色头像需要使用嵌入作品的图片。");
  check(isOptionalTextList(character.aliases), "角色别名格式有误。");
}

function checkNode(
  book: Fields,
  node: Fields,
  ids: Record<"nodes" | "characters" | "assets", Set<unknown>>,
  check: Check,
): void {
  const { ending, narration, encounters, media, choices } = node;
  const areAmong = (value: unknown, known: Set<unknown>) =>
    value === undefined || (Array.isArray(value) && value.every(id => known.has(id)));
  check(isFilledText(node.title) && isFilledText(node.text, LONGEST_TEXT), "需要标题和正文。");
  check(ending === undefined || typeof ending === "boolean", "的结局标记有误。");
  check(
    narration === undefined || ["choice", "free", "mixed", ""].some(mode => mode === narration),
    "的叙事模式无效。",
  );
  check(areAmong(encounters, ids.characters), "引用了不存在的角色。");
  check(areAmong(media, ids.assets), "引用了不存在的素材。");
  check(Array.isArray(choices), "的选项格式有误。");
  if (!Array.isArray(choices)) return;
  const isStuck = !sceneEnded(node) && choices.length === 0 && sceneMode(book, node) === "choice";
  check(!isStuck, "需要至少一个选项、自由叙事或结局。");
  check(!sceneEnded(node) || choices.length === 0, "是结局，请移除选项或取消结局标记。");
  for (const choice of choices) {
    const leadsOn = isRecord(choice) && isFilledText(choice.label, 500) && ids.nodes.has(choice.to);
    check(leadsOn, "有缺少文字或目标的选项。");
    if (!leadsOn) continue;
    const { requires, effects } = choice;
    check(
      requires === undefined || isFlagMap(requires) || (Array.isArray(requires) && requires.every(isSafeName)),
      "的前置条件格式有误。",
    );
    check(effects === undefined || areEffects(effects), "的变量效果格式有误。");
  }
}

function findDeadEnds(nodes: Fields[], opening: Fields): string[] {
  const byId = new Map(nodes.map(node => [node.id, node]));
  const sources = new Map<Fields, Fields[]>(nodes.map(node => [node, []]));
  const targets = new Map<Fields, Fields[]>(nodes.map(node => [node, []]));
  for (const node of nodes)
    for (const choice of listOf(node.choices)) {
      const target = isRecord(choice) && byId.get(choice.to);
      if (!target) continue;
      targets.get(node)?.push(target);
      sources.get(target)?.push(node);
    }

  const warnings: string[] = [];
  const reached = walk([opening], targets);
  if (reached.size < nodes.length) warnings.push(`有 ${nodes.length - reached.size} 个节点从开场无法到达。`);
  if (![...reached].some(sceneEnded)) return [...warnings, "从开场未找到结局。循环叙事可以继续发布。"];
  const leadingOut = walk(nodes.filter(sceneEnded), sources);
  const trapped = nodes.filter(node => reached.has(node) && !leadingOut.has(node));
  const titles = trapped.slice(0, 5).map(node => labelOf(node.title));
  if (titles.length) warnings.push(`以下分支未连接到结局，可检查是否有意设计为循环：${titles.join("、")}。`);
  return warnings;
}

/** Everything that can be reached; a set's loop goes on through what is added meanwhile. */
function walk(starts: Fields[], next: Map<Fields, Fields[]>): Set<Fields> {
  const reached = new Set(starts);
  for (const node of reached) for (const neighbour of next.get(node) ?? []) reached.add(neighbour);
  return reached;
}

/** What a message calls a thing: a hostile title may have millions of characters. */
const labelOf = (name: unknown): string => startOf(textOf(name), 500);

const isOptionalText = (value: unknown, most: number): boolean => value === undefined || isText(value, most);
const isOptionalTextList = (value: unknown): boolean =>
  value === undefined || (Array.isArray(value) && value.every(text => isText(text, 250)));

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what a name must not hold
const controlCharacter = /[\0-\x1f]/;
const isSafeName = (value: unknown): boolean => isKey(value) && !controlCharacter.test(value);

const isFileName = (value: unknown): boolean =>
  isFilledText(value, 500) && !controlCharacter.test(value) && !/[\\/]/.test(value) && value !== "." && value !== "..";

const isMapOf = (value: unknown, test: (value: unknown) => boolean): boolean =>
  isRecord(value) && Object.entries(value).every(([name, item]) => isSafeName(name) && test(item));
const isFlagMap = (value: unknown): boolean => isMapOf(value, isFlagValue);
const areEffects = (value: unknown): boolean =>
  isRecord(value) && isFlagMap(value.set) && (value.add === undefined || isMapOf(value.add, Number.isFinite));

interface MediaRow {
  id: string;
  name: string;
  type: string;
  /** Bytes. */
  size: number;
  sha256: string;
}

/** One row for each embedded medium of a valid book: assets, cover, avatars. */
export async function mediaManifest(book: Book): Promise<MediaRow[]> {
  const { assets = [], cover, characters = [] } = book;
  const media = assets.map(({ id, name, data }) => ({ id, name, data }));
  if (cover) media.push({ id: "cover", name: "cover", data: cover });
  for (const { id, name, avatar } of characters) if (avatar) media.push({ id: `avatar:${id}`, name, data: avatar });
  const decode = base64Decoder();
  const pause = createPause();
  const rows: MediaRow[] = [];
  for (const { id, name, data } of media) {
    const { type, base64 } = readDataAddress(data) ?? { type: "", base64: "" };
    const bytes = decode(base64);
    rows.push({ id, name, type, size: bytes.length, sha256: await sha256(bytes) });
    await pause();
  }
  return rows;
}

/** Whether the text is a stored medium of that type, or a data address with well-formed base64 in it. */
export function validAssetURL(data: unknown, type: unknown): data is string {
  if (typeof data !== "string" || data.length > MAX_ADDRESS_LENGTH) return false;
  if (nameOfStoredMedium(data)) return mediumType(data) === type;
  const medium = readDataAddress(data);
  return (
    !!medium &&
    medium.type === type &&
    mimeTypes.includes(type) &&
    medium.base64.length % 4 === 0 &&
    isBase64(medium.base64)
  );
}

/** Whether a picture may be shown: none at all, or one that is embedded. */
export const safeImage = (url: unknown): boolean => !url || pictureTypes.some(type => validAssetURL(url, type));

export const uid = (prefix: string): string => `${prefix}-${crypto.randomUUID()}`;
