import type { Book, Draft, IdentityField, SiteConfig } from "../contract/library";
import { type Fields, fieldsOf, isRecord, recordsOf, textOf } from "../contract/loose-values";
import type { WorkConfig } from "../contract/site-config";
import { newDraft, updateMedia } from "./author-model";
import { parseJsonFile } from "./json-file";
import { safeImage } from "./package-world";
import { startOf } from "./plain-text";
import { publicSiteConfig, siteConfigErrors } from "./site-config-schema";
import { openingOf } from "./world-engine";

/** The longest configuration that is read, in characters. */
export const MAX_CONFIG_LENGTH = 32 * 1024 * 1024;

/** What a configuration says about its work, beside names, which are cut. */
const aboutKeys = ["summary", "description", "lang", "language", "audience", "collection"];

/** A page that draws a text of many millions of characters stands still for minutes. */
const MAX_TEXT_LENGTH = 350_000;

/** A new world with the settings that the web studio starts from; its story goes on as long as the player likes. */
export function ordinaryDraft(mode: Draft["mode"] = "simple"): Draft {
  const draft = newDraft();
  const { book } = draft;
  Object.assign(book, {
    catalogKind: "world",
    siteConfig: { source_mode: mode, memory_type: 1, memory_limit: 12, completion_params: {} },
    narration: { mode: "mixed", memoryBudget: 12 },
  });
  for (const node of book.nodes) node.ending = false;
  return { ...draft, mode };
}

/** A draft made from a work's configuration, as the web studio writes it. */
export function importWebsiteConfig(text: unknown): Draft {
  if (typeof text !== "string" || text.length > MAX_CONFIG_LENGTH) throw new Error("网站配置超过 32 MiB。");
  return draftOfConfig(parseJsonFile(text, "请输入有效的网站配置 JSON。"));
}

/** The same for a configuration that is parsed already. */
export function draftOfConfig(source: unknown): Draft {
  if (!isRecord(source) || !isRecord(source.config))
    throw new Error("请选择网站创作页导出的作品配置，需包含 config 对象。");
  if (source.char_card === true || source.char_card === 1 || source.catalogKind === "character")
    throw new Error("这是角色卡配置，请在独立角色卡入口使用。");
  const errors = siteConfigErrors(source.config);
  if (errors.length > 0) throw new Error(errors.join("\n"));
  const texts = [...aboutKeys.map(key => source[key]), ...(Array.isArray(source.tags) ? source.tags : [])];
  if (texts.some(text => textOf(text).length > MAX_TEXT_LENGTH)) throw new Error("作品的简介、说明或标签过长。");

  const draft = ordinaryDraft(source.mode === "advanced" ? "advanced" : "simple");
  const { book, mode } = draft;
  const config = publicSiteConfig(source.config);
  book.siteConfig = config;
  book.title = startOf([source.name, source.title].map(textOf).find(one => one.trim()) ?? "导入的作品", 250);
  book.summary = textOf(source.summary);
  book.language = textOf(source.lang) || textOf(source.language);
  if (source.author) book.author = startOf(textOf(source.author), 250);
  book.tags = tagsIn(source.tags);
  config.source_mode = mode;
  config.source_description = textOf(source.description) || textOf(config.source_description);
  if (source.audience) config.source_audience = textOf(source.audience);
  if (source.collection) config.source_collection = textOf(source.collection);
  updateMedia(book, "motionCover", source.cover);
  updateMedia(book, "sceneArt", config.bg_image);
  updateMedia(book, "sceneArtMobile", config.bg_mobile);
  if (safeImage(source.cover)) book.cover = textOf(source.cover);
  else if (!book.motionCover && typeof source.cover === "string" && source.cover.length <= 4000)
    config.source_cover = source.cover;

  const actions = Array.isArray(config.suggested_questions) ? config.suggested_questions : [];
  book.suggestedActions = actions.filter(action => action.trim());
  const opening = openingOf(book);
  if (opening) opening.text = openingText(config, book);
  syncSiteIdentity(book);
  return draft;
}

/** The tags that a file names. */
export const tagsIn = (tags: unknown): string[] =>
  Array.isArray(tags) ? tags.filter(tag => typeof tag === "string").slice(0, 100) : [];

interface StorySettings {
  opening_statement: string;
  pre_prompt: string;
  suggested_questions: string[];
}

/** What a hand-written story says itself of the web studio's settings. */
export const storySettings = (book: Book): StorySettings => ({
  opening_statement: ownOpening(book),
  pre_prompt: book.narration?.style || book.instructions || "",
  suggested_questions: [...(book.suggestedActions ?? [])],
});

/** Empty where a story has none and begins with its greeting. */
function ownOpening(book: Book): string {
  const { siteConfig } = book;
  const text = openingOf(book)?.text ?? "";
  return siteConfig && !siteConfig.opening_statement && text === openingText(siteConfig, {}) ? "" : text;
}

/** The pictures behind a story, as settings of the web studio. */
export function picturesOf({
  assets = [],
  sceneArt,
  sceneArtMobile,
}: Book): Pick<WorkConfig, "bg_image" | "bg_mobile"> {
  const [wide, narrow] = [sceneArt, sceneArtMobile].map(id => assets.find(asset => asset.id === id)?.data);
  return { ...(wide && { bg_image: wide }), ...(narrow && { bg_mobile: narrow }) };
}

/** The settings into which a change goes. Behind a story that has had none yet lies its cover, which stays there. */
export function openSettings(book: Book): SiteConfig {
  const { siteConfig, cover } = book;
  return (book.siteConfig = isRecord(siteConfig) ? siteConfig : { ...(cover && { bg_image: cover }) });
}

/** Where a cover lies behind a story, the one that takes its place does too. */
export function followCover(book: Book, before: string | undefined): void {
  const { cover, siteConfig, sceneArt } = book;
  // A configuration that has been read is known by its identity.
  if (before && siteConfig?.bg_image === before && !sceneArt) book.siteConfig = { ...siteConfig, bg_image: cover };
}

/** Changes them in the story. With settings of the web studio it would have another narrator. */
export function changeStory(book: Book, change: Partial<StorySettings>): void {
  const { opening_statement: text, pre_prompt: style, suggested_questions: actions } = change;
  const opening = openingOf(book);
  if (text !== undefined && opening) opening.text = text;
  if (style !== undefined) book.narration = { ...book.narration, mode: book.narration?.mode || "mixed", style };
  if (actions) book.suggestedActions = [...actions];
}

/** The narrator is told the style beside the settings' prompt. Where that was the style, it still is. */
export function keepStyle(book: Book, before: unknown): void {
  const { narration, siteConfig } = book;
  if (narration?.style && narration.style === before)
    book.narration = { ...narration, style: textOf(siteConfig?.pre_prompt) };
}

/** What a reader sees first: the greeting, else the first of several, else the summary. */
export function openingText(config: SiteConfig, { summary = "" }: Pick<Book, "summary">): string {
  const [first] = textOf(config.ai_opening_statements)
    .split(/[\n|]/)
    .filter(line => line.trim());
  return textOf(config.opening_statement) || first?.trim() || summary;
}

/**
 * Puts the rows of the opening form in place of the identity fields that stem from it. `previous` names the rows of
 * before, whose fields go when their row has gone. The studio shows a native story's own fields as rows under their ids.
 */
export function syncSiteIdentity(book: Book, previous: string[] = []): void {
  const form = fieldsOf(book.siteConfig).pre_chat_form;
  const rows = recordsOf(form).filter(row => textOf(row.key).trim() && textOf(row.label).trim());
  const managed = new Set([...previous, ...rows.map(row => textOf(row.key))]);
  const fields = book.identityFields ?? [];
  const ids = new Map(fields.map(({ id, sourceKey }) => [sourceKey || id, id]));
  book.identityFields = fields.filter(({ id, sourceKey }) => !managed.has(sourceKey || id));
  for (const row of rows) {
    book.identityFields.push(identityField(row, ids.get(textOf(row.key))));
    // A second row of that name is a field of its own.
    ids.delete(textOf(row.key));
  }
}

/** Changes the identity fields, and the rows of the opening form in which the site's readers see them. */
export function changeIdentity(book: Book, fields: IdentityField[]): void {
  const { identityFields = [], siteConfig } = book;
  book.identityFields = fields;
  if (!isRecord(siteConfig) || !Array.isArray(siteConfig.pre_chat_form)) return;
  const waiting = new Set(identityFields);
  siteConfig.pre_chat_form = recordsOf(siteConfig.pre_chat_form).flatMap(row => {
    const before = [...waiting].find(({ id, sourceKey }) => row.key === (sourceKey || id));
    // A second row of that name is a field of its own.
    if (before) waiting.delete(before);
    const now = fields.find(({ id }) => id === before?.id);
    if (before === now) return [row];
    if (!now) return [];
    const { label, required, options } = now;
    const type = options?.length ? "select" : row.type === "select" ? "input" : row.type;
    return [{ ...row, label, required, options, type }];
  });
}

function identityField(row: Fields, id: string = crypto.randomUUID()): IdentityField {
  // Forms from files hold numbers too, and the library takes texts only.
  const value = Array.isArray(row.default) ? row.default.map(textOf).join("\n") : textOf(row.default);
  const options = Array.isArray(row.options) ? row.options.map(textOf) : [];
  return {
    id,
    sourceKey: textOf(row.key),
    label: textOf(row.label),
    required: !!row.required,
    ...(value && { defaultValue: value }),
    ...(options.length > 0 && { options }),
  };
}
