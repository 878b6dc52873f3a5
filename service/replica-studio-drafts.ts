import { cloneTree, isSameTree } from "../contract/clone-tree";
import { idOfRoute, nameOfStoredMedium } from "../contract/guest";
import type { Book, Draft, StudioRecord } from "../contract/library";
import { type Fields, isRecord, numberOf, textOf } from "../contract/loose-values";
import type { StudioConfig } from "../contract/studio";
import { unixNow } from "../contract/unix-time";
import type { PageContext, Writes } from "../kit/page-context";
import { takeOut } from "../library/take-out";
import { isImageReference, nativePath, updateMedia } from "../story/author-model";
import { LONGEST_TEXT } from "../story/author-rules";
import { isCharacterCard } from "../story/book-kind";
import { importCardConfig } from "../story/character-card";
import { uid, unpackWorld } from "../story/package-world";
import { startOf } from "../story/plain-text";
import {
  changeStory,
  followCover,
  keepStyle,
  openingText,
  ordinaryDraft,
  syncSiteIdentity,
  tagsIn,
} from "../story/site-config-draft";
import { publicSiteConfig, siteConfigErrors } from "../story/site-config-schema";
import { siteConfig } from "../story/site-story";
import { latestBooks, openingOf, stamp } from "../story/world-engine";
import {
  arrayFields,
  hasShortPrompt,
  readShelf,
  type StudioWork,
  studioDraftView,
  type TagContext,
  tagGroups,
} from "./replica-studio-views";
import { ServiceRefusal } from "./service-request";

type Context = Pick<PageContext, "db" | "writes">;

/** By its own id, else by that of its book. */
export const replicaDraft = ({ db }: Pick<Context, "db">, id: string): Draft | undefined =>
  db.drafts.find(draft => draft.id === id) ?? db.drafts.find(draft => draft.book.id === id);

/** The draft of a work, made from the shelf when there is none yet. */
export const ensureStudioDraft = (ctx: Context, id: string, { fromRoute = false } = {}): Promise<Draft> => {
  const draftId = fromRoute ? idOfRoute(id) : id;
  return ctx.writes.turn(writes => openDraft(ctx, writes, draftId));
};

/** The same for who is in a turn already. */
export async function openDraft({ db }: Pick<Context, "db">, writes: Writes, id: string): Promise<Draft> {
  const draft = replicaDraft({ db }, id);
  const edition = readShelf(db).editions.get(draft?.book.id ?? id);
  if (draft) {
    const synced = syncedDraft(draft, edition);
    if (synced !== draft) {
      const { book, mode, replicaStudio } = synced;
      await writes.change(draft, { book: cloneTree(book), mode, replicaStudio });
    }
    // What the main window's own editor goes on writing counts anew, or a save that rests on what is seen now would go over it.
    draft.replicaStudio &&= { ...draft.replicaStudio };
    return draft;
  }
  if (!edition || isCharacterCard(edition)) throw new ServiceRefusal("作品不存在或已删除。", 404);
  const entry = shelfEntry(edition);
  const made: Draft = {
    ...entry,
    book: cloneTree(edition),
    updatedAt: stamp(),
    replicaStudio: { createdAt: unixNow(), ...entry.replicaStudio },
  };
  await putFirst(db.drafts, made, writes);
  return made;
}

/**
 * Counts a change that another editor than the studio's has made, once for all changes of a burst: `counted` is what the
 * one before has given.
 */
export function countChange(draft: Draft, counted?: StudioRecord): StudioRecord | undefined {
  const { replicaStudio: studio } = draft;
  if (studio && studio !== counted) draft.replicaStudio = { ...studio, version: (studio.version ?? 1) + 1 };
  return draft.replicaStudio;
}

/** New works stand before the older ones. */
export async function putFirst(drafts: Draft[], draft: Draft, writes: Writes): Promise<void> {
  drafts.unshift(draft);
  await writes.saveOrUndo(() => takeOut(drafts, one => one === draft), [drafts, "length"]);
}

/** A book of the shelf as the studio sees it before anybody has changed it there. */
export const shelfEntry = (book: Book): StudioWork => ({
  id: book.id,
  book,
  ...traitsOf(book, { shelfBacked: true, version: 1, publishedVersion: 1 }),
});

function traitsOf(book: Book, studio: StudioRecord): Pick<Draft, "mode" | "replicaStudio"> {
  const config = siteConfig(book);
  const mode = !config || config.source_mode === "advanced" ? "advanced" : "simple";
  return {
    mode,
    replicaStudio: { ...studio, nativeGraph: !config, allowShortPrompt: !config || hasShortPrompt(book) },
  };
}

/** A work that nobody has changed since it was published follows newer versions that come onto the shelf. */
export function syncedDraft<Work extends StudioWork>(draft: Work, edition: Book | undefined): Work {
  const { version = 1, publishedVersion, scheduled } = draft.replicaStudio ?? {};
  const isUntouched = version === publishedVersion && !scheduled;
  const isNewer = edition && latestBooks([draft.book, edition])[0] === edition;
  if (!isUntouched || !isNewer) return draft;
  const next = { ...draft.replicaStudio, version: version + 1, publishedVersion: version + 1 };
  return { ...draft, book: edition, ...traitsOf(edition, next) };
}

const isCard = (value: unknown): boolean => value === true || value === 1;

export function makeDraft(body: Fields): Draft {
  const mode = body.mode === "advanced" ? "advanced" : "simple";
  const isCharacter = isCard(body.char_card);
  const name = startOf(textOf(body.name).trim() || (isCharacter ? "未命名角色卡" : "未命名作品"), 50);
  const draft = isCharacter
    ? importCardConfig(
        JSON.stringify({ name, char_card: true, config: {}, ...textsIn(body, ["char_name", "initial_memory"]) }),
      )
    : ordinaryDraft(mode);
  const { book } = draft;
  book.title = name;
  book.siteConfig = {
    ...book.siteConfig,
    source_mode: mode,
    source_audience: startOf(textOf(body.audience) || "通用", 60),
    ...textsIn(body, ["char_avatar", "char_voice_id"]),
  };
  return { ...draft, mode, replicaStudio: { createdAt: unixNow(), version: 1, publishedVersion: null } };
}

/** A work of its own that goes on from a world-book file. Its author may have kept that to themselves. */
export async function draftOfFile(text: string): Promise<Draft> {
  const book = await unpackWorld(text);
  if (book.allowRemix === false) throw new Error("此作品未开放普通作品改编。");
  book.id = uid("world");
  const traits = traitsOf(book, { createdAt: unixNow(), version: 1, publishedVersion: null });
  return { id: book.id, updatedAt: stamp(), book, ...traits };
}

const textsIn = (body: Fields, keys: string[]): Fields =>
  Object.fromEntries(keys.filter(key => typeof body[key] === "string").map(key => [key, body[key]]));

/** The work after a save of the studio's editor; nothing when it would look the same as before. */
export function updateDraft(ctx: Pick<Context, "db"> & TagContext, draft: Draft, body: Fields): Draft | undefined {
  const previous = studioDraftView(ctx, draft);
  if (body.expected_version !== undefined && body.expected_version !== previous.app.draft_version)
    throw new Error("另一窗口已保存修改，请重新打开作品后继续。");
  if (body.char_card !== undefined && isCard(body.char_card) !== isCard(previous.app.char_card))
    throw new Error("作品类型不能切换，请新建对应类型的作品。");
  const book = cloneTree(draft.book);
  const config: StudioConfig = { ...previous.config, ...readConfig(body.config) };
  // Whoever sends a whole work back sends the records of its tags, which `tag_ids` stands for.
  const tagNames = Array.isArray(body.tags) && !body.tags.some(isRecord) ? body.tags : undefined;
  /** What comes from elsewhere may say more than its author could write here. */
  const roomFor = (name: "summary" | "description", most: number) =>
    tagNames ? LONGEST_TEXT : Math.max(most, previous.app[name].length);
  /** Runs for a member that was sent with another value than the page has seen. */
  const take = (name: keyof typeof previous.app, apply: (value: unknown) => void) => {
    if (body[name] !== undefined && body[name] !== previous.app[name]) apply(body[name]);
  };

  take("name", name => {
    book.title = textWithin("作品名称", 250, name) || book.title;
  });
  take("summary", summary => {
    book.summary = textWithin("简介", roomFor("summary", 500), summary);
  });
  take("lang", lang => {
    book.language = textWithin("语言", 50, lang);
  });
  take("description", text => {
    config.source_description = textWithin("详细介绍", roomFor("description", 20_000), text);
  });
  take("audience", text => {
    config.source_audience = textWithin("作品面向群体", 60, text);
  });
  take("collection", text => {
    config.source_collection = textWithin("作品集", 30, text);
  });
  take("is_anonymous", on => {
    if (!!on !== !!previous.app.is_anonymous) config.source_is_anonymous = !!on;
  });
  take("disable_css_mod", on => {
    if (!!on !== !!previous.app.disable_css_mod) config.disable_css_mod = !!on;
  });
  take("mod_permission", level => {
    config.source_mod_permission = Math.min(Math.max(numberOf(level), 0), 3);
  });
  take("cover", cover => changeCover(book, config, cover));
  if (Array.isArray(body.tag_ids)) changeTags(ctx, book, body.tag_ids);
  if (tagNames) book.tags = tagsIn(tagNames);

  checkConfig(config);
  const keys = Object.keys({ ...previous.config, ...config });
  const changed = new Set(keys.filter(key => !isSameTree(config[key], previous.config[key])));
  applyConfig(book, { ...config, source_mode: draft.mode }, changed, previous.config);
  followCover(book, draft.book.cover);
  if (isCharacterCard(book)) changeLead(book, config, draft.book.title);

  const { created_at, draft_version, published_version } = previous.app;
  const replicaStudio: StudioRecord = {
    ...draft.replicaStudio,
    createdAt: created_at,
    version: draft_version,
    publishedVersion: published_version,
    ...(body.tip_goal !== undefined && { tipGoal: Math.max(numberOf(body.tip_goal), 0) }),
  };
  const candidate: Draft = { ...draft, book, replicaStudio };
  if (isSameTree(studioDraftView(ctx, candidate), previous)) return undefined;
  replicaStudio.version = draft_version + 1;
  return { ...candidate, updatedAt: stamp() };
}

/** An author would find only the beginning of a longer text. */
function textWithin(name: string, most: number, value: unknown): string {
  const text = textOf(value);
  if (text.length <= most) return text;
  throw new Error(`「${name}」最多 ${most} 字，现在有 ${text.length} 字，请缩短后再保存。`);
}

/** What a page has sent as settings. A list of another kind would be dropped in silence, so it is refused first. */
function readConfig(config: unknown): Partial<StudioConfig> {
  if (config === undefined) return {};
  if (!isRecord(config)) throw new Error("作品配置应为对象。");
  checkConfig(
    Object.fromEntries(arrayFields.filter(key => !Array.isArray(config[key])).map(key => [key, config[key]])),
  );
  return publicSiteConfig(config);
}

function checkConfig(config: Fields): void {
  const errors = siteConfigErrors(config);
  if (errors.length > 0) throw new Error(errors.join("\n"));
}

function changeCover(book: Book, config: StudioConfig, cover: unknown): void {
  if (typeof cover !== "string") throw new Error("封面地址有误。");
  const address = nativePath(cover);
  delete config.source_cover;
  updateMedia(book, "motionCover", address);
  if (book.motionCover) return;
  book.cover = isImageReference(address) ? address : "";
  if (book.cover || !address) return;
  if (address.startsWith("data:") || nameOfStoredMedium(address))
    throw new Error("封面文件无法嵌入作品，请选择 3 MiB 以内的图片或视频。");
  config.source_cover = startOf(address, 4000);
}

const MAX_TAGS = 10;

function changeTags(ctx: TagContext, book: Book, ids: unknown[]): void {
  const known = new Map(tagGroups(ctx).flatMap(group => group.children.map(tag => [tag.id, tag.name])));
  const current = (book.tags ?? []).map(name => `tag-${name}`);
  if (isSameTree(ids, current)) return;
  const names = new Set(ids.flatMap(id => known.get(textOf(id)) ?? []));
  // A work from elsewhere may come with more.
  if (names.size > Math.max(MAX_TAGS, current.length))
    throw new Error(`「管理标签」最多 ${MAX_TAGS} 个，现在选了 ${names.size} 个，请减少后再保存。`);
  book.tags = [...names];
}

/** These a native story has too, so that it needs no settings of the studio to change them. */
const nativeKeys = ["opening_statement", "suggested_questions", "pre_prompt"];

function applyConfig(book: Book, config: StudioConfig, changed: Set<string>, previous: StudioConfig): void {
  const isConfigured = siteConfig(book) !== null;
  if ([...changed].some(key => isConfigured || !nativeKeys.includes(key))) {
    book.siteConfig = { ...config, ...mediaInLibraryForm(config) };
    keepStyle(book, previous.pre_prompt);
  } else if (changed.has("pre_prompt")) changeStory(book, { pre_prompt: config.pre_prompt });

  if (changed.has("suggested_questions"))
    book.suggestedActions = config.suggested_questions.filter(text => textOf(text).trim());
  const opening = openingOf(book);
  if (opening && (changed.has("opening_statement") || changed.has("ai_opening_statements")))
    opening.text = openingText(config, book);
  if (changed.has("pre_chat_form"))
    syncSiteIdentity(
      book,
      previous.pre_chat_form.map(row => textOf(row.key)),
    );
  if (changed.has("bg_image")) updateMedia(book, "sceneArt", config.bg_image);
  if (changed.has("bg_mobile")) updateMedia(book, "sceneArtMobile", config.bg_mobile);
}

const mediaInLibraryForm = (config: StudioConfig): Fields =>
  Object.fromEntries(
    ["bg_image", "bg_mobile", "char_avatar"]
      .filter(key => config[key] !== undefined)
      .map(key => [key, nativePath(textOf(config[key]))]),
  );

/** The person of a character card follows what the studio says of the card. */
function changeLead(book: Book, config: StudioConfig, oldTitle: string): void {
  const [lead] = book.characters;
  if (!lead) return;
  if (["", oldTitle, "未命名角色"].includes(lead.name)) lead.name = book.title;
  lead.description = config.pre_prompt || config.source_description || book.summary || "";
  // The narrator is told the style.
  book.narration = { ...book.narration, style: lead.description };
  const avatar = nativePath(textOf(config.char_avatar));
  if (isImageReference(avatar)) lead.avatar = avatar;
  else delete lead.avatar;
  if (config.char_voice_id) lead.voiceURI = startOf(config.char_voice_id, 1024);
  else delete lead.voiceURI;
}
