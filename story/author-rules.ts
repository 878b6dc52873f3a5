import type { Book, Flags } from "../contract/library";
import {
  type Fields,
  haveDistinctIds,
  isFilledText,
  isFlagValue,
  isKey,
  isRecord,
  isText,
  isWhole,
  pick,
  recordsOf,
  textOf,
} from "../contract/loose-values";
import { keywordSearch } from "./keyword-search";
import { startOf } from "./plain-text";
import { MOST_TEXTS, publicSiteConfig, siteConfigErrors } from "./site-config-schema";

/** What a prompt or a page needs of a world entry. */
interface MatchedEntry {
  id: string;
  name: string;
  text: string;
  /** A note for the narrator; only for the audience "model". */
  hidden?: string;
}

/** The optional rule fields that a published or exported book keeps. They may still break the rules. */
export function publicRules(book: object): Fields {
  const source = book as Fields;
  const rules = pick(source, [
    "openingMode",
    "theme",
    "language",
    "instructions",
    "allowRemix",
    "releaseNotes",
    "licenseNotes",
    "catalogKind",
    "suggestedActions",
    "flagLabels",
  ]);
  const keepRows = (name: string, keep: (row: unknown) => Fields) => {
    const rows = source[name];
    if (Array.isArray(rows)) rules[name] = rows.map(keep);
  };
  if (source.siteConfig !== undefined) rules.siteConfig = publicSiteConfig(source.siteConfig);
  if (Array.isArray(source.publishedMods))
    rules.publishedMods = source.publishedMods
      .filter(mod => isRecord(mod) && mod.is_public)
      .map(mod => pick(mod, ["id", "name", "content", "css", "is_public", "creator_name", "created_at"]));
  Object.assign(rules, pick(source, ["sceneArt", "sceneArtMobile", "motionCover"]));
  keepRows("openings", row => pick(row, ["nodeId", "label"]));
  keepRows("identityFields", row => pick(row, ["id", "label", "options", "required", "sourceKey", "defaultValue"]));
  keepRows("worldEntries", row =>
    pick(row, ["id", "name", "text", "aliases", "keywords", "hidden", "priority", "visibility", "requires", "refs"]),
  );
  keepRows("panels", panel => {
    const items = isRecord(panel) && Array.isArray(panel.items) ? panel.items : [];
    return { ...pick(panel, ["title"]), items: items.map(item => pick(item, ["key", "label"])) };
  });
  if (source.narration !== undefined)
    rules.narration = pick(source.narration, ["mode", "perspective", "style", "structure", "memoryBudget"]);
  if (source.source !== undefined) rules.source = pick(source.source, ["id", "title", "author", "version"]);
  return rules;
}

/** The sentences that tell an author which rule fields are wrong, each once. */
export function checkRules(value: object): string[] {
  const book = value as Fields;
  const errors = new Set(siteConfigErrors(book.siteConfig));
  const check = (passes: boolean, message: string) => {
    if (!passes) errors.add(message);
  };
  const checkField = (name: string, test: (value: unknown) => boolean, message: string) =>
    check(book[name] === undefined || test(book[name]), message);
  /** The rows of a list field; a field that is no such list counts as empty. */
  const readRows = (name: string): Fields[] => {
    const rows = book[name];
    const passes = rows === undefined || (Array.isArray(rows) && rows.length <= 2000 && rows.every(isRecord));
    check(passes, `${name} 的配置格式有误。`);
    return passes && Array.isArray(rows) ? rows : [];
  };

  checkField("flagLabels", areFlagLabels, "状态变量的显示名称无效。");
  for (const [name, kind] of Object.entries({ sceneArt: "image/", sceneArtMobile: "image/", motionCover: "video/" }))
    checkField(name, id => hasAsset(book.assets, id, kind), "作品场景图或动态封面引用无效。");
  checkField("catalogKind", isOneOf("world", "character"), "作品分类无效。");
  checkField("suggestedActions", areSuggestedActions, "建议行动内容无效。");
  checkField("openingMode", isOneOf("fixed", "select", "random"), "开场模式无效。");
  checkField("theme", isOneOf("inherit", "paper", "night"), "正文主题无效。");

  const openings = readRows("openings");
  for (const mod of readRows("publishedMods")) check(isMod(mod), "作品 MOD 配置有误。");
  const nodes = recordsOf(book.nodes);
  const nodeIds = new Set(nodes.map(node => node.id));
  for (const opening of openings)
    check(nodeIds.has(opening.nodeId) && isFilledText(opening.label), "多开场需要有效的名称与节点。");
  check(openings.length > 0 || !isOneOf("select", "random")(book.openingMode), "当前开场模式需要至少一个候选开场。");

  const identityFields = readRows("identityFields");
  check(haveDistinctIds(identityFields), "身份字段标识重复。");
  for (const field of identityFields) check(isIdentityField(field), "身份表单的标识、字段名或选项有误。");

  for (const panel of readRows("panels")) check(isPanel(panel), "状态面板需要标题和有效的变量行。");

  const entries = readRows("worldEntries");
  const entryIds = new Set(entries.map(entry => entry.id));
  check(haveDistinctIds(entries), "世界条目标识重复。");
  for (const entry of entries) {
    const { aliases, keywords, refs, priority, visibility, hidden, requires } = entry;
    check(
      isKey(entry.id) && isFilledText(entry.name) && isFilledText(entry.text, LONG),
      "世界条目需要标识、名称和正文。",
    );
    check(isAbsentOr(isWordList)(aliases) && isAbsentOr(isWordList)(keywords), "世界条目关键词或别名格式有误。");
    check(
      refs === undefined || (Array.isArray(refs) && refs.every(id => entryIds.has(id))),
      "世界条目引用了缺失的条目。",
    );
    check(isAbsentOr(Number.isFinite)(priority), "世界条目优先级须为数字。");
    check(isAbsentOr(isOneOf("public", "narrator", "private"))(visibility), "世界条目可见范围无效。");
    check(isAbsentOr(isLongText)(hidden), "世界条目隐藏信息格式有误。");
    check(isAbsentOr(isFlagCondition)(requires), "世界条目触发条件格式有误。");
  }

  for (const name of ["instructions", "language", "releaseNotes", "licenseNotes"])
    checkField(name, isLongText, "作品说明或语言格式有误。");
  checkField("allowRemix", allowed => typeof allowed === "boolean", "改编授权格式无效。");
  checkField("source", isSource, "来源作品信息格式有误。");
  checkField("narration", isNarration, "叙事设置格式有误，记忆预算应在 1 到 100 轮内。");
  return [...errors];
}

/** Which parts of a work are too long, where the rules say only that something is wrong. */
export function oversized(book: Book): string[] {
  const { nodes, worldEntries = [], identityFields = [], suggestedActions = [], narration, siteConfig } = book;
  const quoted = (name: unknown) => `「${startOf(textOf(name), 20)}」`;
  const named = identityFields.filter(({ label }) => textOf(label).trim());
  const names = named.filter(field => !isIdentityField({ ...field })).map(({ label }) => quoted(label));
  const room = `的名称最多 ${LONGEST_LABEL} 字，每个选项最多 ${LONGEST_WORD} 字，默认内容最多 ${LONGEST_DEFAULT} 字。`;
  return [
    ...nodes.flatMap(({ title, text }) => beyond(LONGEST_TEXT, `${quoted(title)}的正文`, text)),
    ...worldEntries.flatMap(({ name, text, hidden }) => [
      ...beyond(LONG, `${quoted(name)}的已知信息`, text),
      ...beyond(LONG, `${quoted(name)}的隐藏信息`, hidden),
    ]),
    ...names.map(name => `${name}${room}`),
    ...beyond(MOST_ACTIONS, "建议", suggestedActions),
    ...beyond(MOST_TEXTS, "屏蔽词", siteConfig?.banned_words),
    ...beyond(LONG, "提示词", narration?.style),
  ];
}

/** What there is to say of a text or list that may hold so much at most. */
function beyond(most: number, what: string, content: unknown): string[] {
  const isList = Array.isArray(content);
  const { length } = isList ? content : textOf(content);
  const unit = isList ? "条" : "字";
  return length > most ? [`${what}最多 ${most} ${unit}，现在有 ${length} ${unit}。`] : [];
}

/** The world entries that a text and the current flags call up, most important first. */
export function matchedEntries(
  book: Pick<Book, "worldEntries">,
  text: string,
  flags: Flags = {},
  options: { audience?: "player" | "model" } = {},
): MatchedEntry[] {
  const isForModel = options.audience === "model";
  const searched = text.toLowerCase();
  const occurs = keywordSearch();
  const isMentioned = (keyword: string) => keyword.trim() !== "" && occurs(searched, keyword.toLowerCase());
  return (book.worldEntries ?? [])
    .filter(
      ({ visibility, requires, keywords }) =>
        visibility !== "private" &&
        (visibility !== "narrator" || isForModel) &&
        Object.entries(requires ?? {}).every(([key, value]) => Object.hasOwn(flags, key) && flags[key] === value) &&
        (!keywords?.length || keywords.some(isMentioned)),
    )
    .sort((a, b) => (Number(b.priority) || 0) - (Number(a.priority) || 0))
    .map(({ hidden, ...entry }) => ({
      id: entry.id,
      name: entry.name,
      text: entry.text,
      ...(isForModel && hidden ? { hidden } : {}),
    }));
}

const isAbsentOr = (test: (value: unknown) => boolean) => (value: unknown) => value === undefined || test(value);
const isOneOf =
  (...names: string[]) =>
  (value: unknown) =>
    typeof value === "string" && names.includes(value);

const LONG = 40_000;
/** Of a summary or a scene, in a file that others can read. */
export const LONGEST_TEXT = 100_000;
const isLongText = (value: unknown): boolean => isText(value, LONG);
const LONGEST_WORD = 500;
const isWordList = (value: unknown): boolean => Array.isArray(value) && value.every(word => isText(word, LONGEST_WORD));

const isFlagCondition = (value: unknown): boolean =>
  isRecord(value) && Object.entries(value).every(([key, wanted]) => isKey(key) && isFlagValue(wanted));

const areFlagLabels = (value: unknown): boolean =>
  isRecord(value) && Object.entries(value).every(([key, label]) => isKey(key) && isText(label, 250));

const MOST_ACTIONS = 100;
const areSuggestedActions = (value: unknown): boolean =>
  Array.isArray(value) && value.length <= MOST_ACTIONS && value.every(action => isFilledText(action, 12_000));

const hasAsset = (assets: unknown, id: unknown, kind: string): boolean =>
  typeof id === "string" &&
  Array.isArray(assets) &&
  assets.some(
    asset => isRecord(asset) && asset.id === id && typeof asset.type === "string" && asset.type.startsWith(kind),
  );

const isMod = (mod: Fields): boolean =>
  isKey(mod.id) && isFilledText(mod.name, 50) && isText(mod.content, 20_000) && isText(mod.css, 20_000);

const LONGEST_LABEL = 250;
const LONGEST_DEFAULT = 4000;
const isIdentityField = ({ id, label, options, required, sourceKey, defaultValue }: Fields): boolean =>
  isKey(id) &&
  isFilledText(label, LONGEST_LABEL) &&
  isAbsentOr(isWordList)(options) &&
  (required === undefined || typeof required === "boolean") &&
  isAbsentOr(isKey)(sourceKey) &&
  (defaultValue === undefined || isText(defaultValue, LONGEST_DEFAULT));

const isPanel = ({ title, items }: Fields): boolean =>
  isFilledText(title) &&
  Array.isArray(items) &&
  items.every(item => isRecord(item) && isKey(item.key) && isFilledText(item.label));

const isSource = (source: unknown): boolean =>
  isRecord(source) &&
  isKey(source.id) &&
  isText(source.title, 250) &&
  isText(source.author ?? "", 250) &&
  (Number.isFinite(source.version) || isText(source.version ?? "", 60));

const isNarration = (narration: unknown): boolean =>
  isRecord(narration) &&
  isOneOf("mixed", "choice", "free")(narration.mode) &&
  ["perspective", "style", "structure"].every(name => isAbsentOr(isLongText)(narration[name])) &&
  isAbsentOr(budget => isWhole(budget, 1, 100))(narration.memoryBudget);
