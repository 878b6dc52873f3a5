import { studioRouteId } from "../contract/guest";
import type { Book, Draft, Library, Save, StudioRecord } from "../contract/library";
import { textOf } from "../contract/loose-values";
import {
  type CatalogueWork,
  type DraftView,
  SHORTEST_PROMPT,
  type StudioApp,
  type StudioConfig,
  type StudioList,
  type StudioTag,
  type TagGroup,
} from "../contract/studio";
import { unixSeconds } from "../contract/unix-time";
import { jacketStyle } from "../kit/world-atmosphere";
import { isBundledImage, isBundledVideo } from "../story/author-model";
import { isCharacterCard } from "../story/book-kind";
import { picturesOf, storySettings } from "../story/site-config-draft";
import { publicSiteConfig } from "../story/site-config-schema";
import { siteConfig } from "../story/site-story";
import { latestBooks } from "../story/world-engine";
import { formOf } from "./replica-play-data";

// What the studio's pages see of a draft. It is made anew with each request, and nothing of it is stored.

/** The shelf as the studio needs it, read once for each request. */
export interface Shelf {
  /** The latest version of each book, by id. */
  editions: Map<string, Book>;
  saves: Map<string, Save[]>;
  versions: Set<string>;
}

export function readShelf({ books, saves }: Pick<Library, "books" | "saves">): Shelf {
  const byBook = new Map<string, Save[]>();
  for (const save of saves) {
    const list = byBook.get(save.bookId);
    if (list) list.push(save);
    else byBook.set(save.bookId, [save]);
  }
  return {
    editions: new Map(latestBooks(books).map(book => [book.id, book])),
    saves: byBook,
    versions: new Set(books.map(editionKey)),
  };
}

const editionKey = ({ id, version }: Book): string => JSON.stringify([id, String(version)]);

/** A draft, or a book of the shelf that would become one. */
export type StudioWork = Pick<Draft, "id" | "mode" | "book" | "replicaStudio"> & { updatedAt?: string };

export function studioDraftView(
  { db }: { db: Pick<Library, "books" | "saves"> },
  draft: StudioWork,
  routeId = studioRouteId(draft.id),
): DraftView {
  const config = originalConfig(draft.book);
  return { app: studioApp(readShelf(db), draft, config, routeId), config };
}

/** `config` is what tells of the work beyond its book: the studio's own settings, as far as they are known. */
function studioApp(
  shelf: Shelf,
  draft: StudioWork,
  config: Partial<StudioConfig>,
  id = studioRouteId(draft.id),
): StudioApp {
  const { book, mode, replicaStudio: studio = {} } = draft;
  const edition = shelf.editions.get(book.id);
  const saves = shelf.saves.get(book.id) ?? [];
  const version = studio.version ?? 1;
  // A published version isn't out any more when it has left the shelf.
  const publishedVersion = edition
    ? (studio.publishedVersion ?? (shelf.versions.has(editionKey(book)) ? 1 : null))
    : null;
  const isBooked = studio.scheduled?.version === version;
  const [lead] = book.characters;
  const cover = book.assets?.find(asset => asset.id === book.motionCover)?.data || book.cover || config.source_cover;
  return {
    id,
    creator_id: "local",
    name: book.title,
    summary: book.summary ?? "",
    description: config.source_description ?? "",
    author: book.author ?? "",
    shelf_backed: !!studio.shelfBacked && edition !== undefined,
    on_shelf: edition !== undefined,
    shelf_title: edition?.title ?? "",
    has_story_nodes: hasStoryNodes(book, studio),
    requires_prompt: requiresPrompt(studio, edition),
    mode: mode === "advanced" ? "advanced" : "chat",
    char_card: isCharacterCard(book) ? 1 : 0,
    ...(isCharacterCard(book) && lead && { char_name: lead.name, initial_memory: lead.shared ?? "" }),
    cover: webPath(cover),
    lang: book.language || "简体中文",
    audience: config.source_audience || "通用",
    collection: config.source_collection ?? "",
    is_anonymous: config.source_is_anonymous ? 1 : 0,
    disable_css_mod: config.disable_css_mod ? 1 : 0,
    mod_permission: config.source_mod_permission ?? 3,
    tags: (book.tags ?? []).map(tagRecord),
    tip_goal: studio.tipGoal ?? 0,
    age_rating: 0,
    draft_version: version,
    published_version: publishedVersion,
    status: isBooked ? "approved_scheduled" : publishedVersion === version ? "published" : "draft",
    public_status: publishedVersion === null ? "draft" : "published",
    pending_version: null,
    review_revision_id: null,
    review_note: "",
    scheduled_at: studio.scheduled?.at ?? 0,
    scheduled_revision_id: studio.scheduled?.id ?? null,
    created_at: studio.createdAt ?? unixSeconds(draft.updatedAt ?? ""),
    updated_at: unixSeconds(draft.updatedAt ?? ""),
    play_count: saves.length,
    message_count: saves.reduce((sum, save) => sum + save.turns.filter(turn => turn.action).length, 0),
  };
}

export function catalogueWork(shelf: Shelf, work: StudioWork): CatalogueWork {
  const { book } = work;
  return {
    ...studioApp(shelf, work, siteConfig(book) ?? {}),
    jacket_poster: webPath(book.cover),
    jacket: jacketStyle(book),
  };
}

/** A native story's nodes are worth a look, and so are those of a work that has more than its opening. */
function hasStoryNodes(book: Book, { nativeGraph }: StudioRecord): boolean {
  if (isCharacterCard(book)) return false;
  const hasGraph = book.nodes.length > 1 || book.nodes.some(node => node.choices.length > 0);
  return !siteConfig(book) || hasGraph || !!nativeGraph;
}

function requiresPrompt({ allowShortPrompt }: StudioRecord, edition: Book | undefined): boolean {
  if (allowShortPrompt !== undefined) return !allowShortPrompt;
  return !edition || !hasShortPrompt(edition);
}

export const hasShortPrompt = (book: Book): boolean =>
  textOf(siteConfig(book)?.pre_prompt).trim().length < SHORTEST_PROMPT;

/** The settings of a book as the studio edits them. What they don't say is taken from the story, as its readers get it. */
export function originalConfig(book: Book): StudioConfig {
  const stored = siteConfig(book);
  const own: Partial<StudioConfig> = stored ? publicSiteConfig(stored) : { bg_image: book.cover || "", bg_mobile: "" };
  const config: StudioConfig = {
    ...emptyLists(),
    completion_params: {},
    memory_limit: book.narration?.memoryBudget || 6,
    memory_type: 1,
    preset_type: 1,
    ...storySettings(book),
    ...own,
    ...picturesOf(book),
    pre_chat_form: formOf(book, own),
  };
  const lead = isCharacterCard(book) ? book.characters[0] : undefined;
  if (lead) {
    config.char_avatar ??= lead.avatar ?? "";
    config.char_voice_id ??= lead.voiceURI ?? "";
  }
  for (const key of ["bg_image", "bg_mobile", "char_avatar"] as const)
    if (config[key]) config[key] = webPath(config[key]);
  return config;
}

/** A page finds each of them, whatever the work has. */
export const arrayFields = [
  "world_book",
  "regex_replaces",
  "pre_chat_form",
  "suggested_questions",
  "workflow",
  "knowledge_base",
  "banned_words",
  "quick_commands",
  "preset_chats",
  "cg_images",
] satisfies StudioList[];

const emptyLists = () =>
  Object.fromEntries(arrayFields.map(key => [key, []])) as unknown as Pick<StudioConfig, StudioList>;

// the two forms of a picture's address

/** How a page loads what comes with the application, or with the site. Everything else keeps its address. */
export function webPath(address: unknown): string {
  const text = textOf(address);
  const isOurs = isBundledImage(text) || isBundledVideo(text) || text.startsWith("./assets/");
  return isOurs ? `/${text.replace(/^\.\//, "")}` : text;
}

// tags

const fixedTags: [group: string, names: string][] = [
  ["通用", "通用助手 闲聊陪伴 学习辅导"],
  ["角色扮演", "古风 现代都市 校园 奇幻世界 科幻未来 武侠江湖 悬疑推理 历史人物"],
  ["创作工具", "写作助手 故事大纲 文风模仿 润色改写 头脑风暴"],
  ["生活助手", "心理咨询 职场顾问 情感陪伴 生活妙招 旅行规划"],
  ["游戏娱乐", "文字冒险 互动小说 角色扮演游戏 解谜游戏 模拟养成"],
  ["学习成长", "语言学习 编程教学 考试辅导 知识科普 读书笔记"],
];
const OWN_GROUP = "馆藏";
const groupOfTag = new Map(fixedTags.flatMap(([group, names]) => names.split(" ").map(name => [name, group])));

const tagRecord = (name: string): StudioTag => ({
  id: `tag-${name}`,
  name,
  group_id: `group-${groupOfTag.get(name) ?? OWN_GROUP}`,
});

export interface TagContext {
  db: Pick<Library, "books" | "drafts">;
  knownTags?: readonly string[];
}

const tagGroup = (name: string, tags: Iterable<string>): TagGroup => ({
  id: `group-${name}`,
  name,
  children: Array.from(tags, tagRecord),
});

/** The fixed groups, and in a last one what is always known beside them and what the user's own books are tagged with. */
export function tagGroups({ db: { books, drafts }, knownTags = [] }: TagContext): TagGroup[] {
  const tags = [...knownTags, ...[...books, ...drafts.map(draft => draft.book)].flatMap(book => book.tags ?? [])];
  const own = new Set(tags.filter(name => !groupOfTag.has(name)));
  const groups = fixedTags.map(([group, names]) => tagGroup(group, names.split(" ")));
  return own.size > 0 ? [...groups, tagGroup(OWN_GROUP, own)] : groups;
}
