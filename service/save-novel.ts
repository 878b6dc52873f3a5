import type { Library, Save, Settings } from "../contract/library";
import { type Fields, fieldsOf, isRecord } from "../contract/loose-values";
import { pictureTypes } from "../contract/media-path";
import type { IllustrationPlace, Novel, NovelChapter, OpenedNovel } from "../contract/novel";
import type { PageApi } from "../kit/page-context";
import { isCharacterCard } from "../story/book-kind";
import { withEmbeddedMedia } from "../story/embedded-media";
import { validAssetURL } from "../story/package-world";
import { fileName, startOf } from "../story/plain-text";
import { sourceChapters } from "./novel-chapters";
import { novelPage, novelText } from "./novel-file";
import { polish, stopPolishing } from "./novel-polish";
import type { ServiceContext } from "./service-request";

/** A stored novel, with the pictures that it had when it was saved. */
interface Manuscript extends Novel {
  art?: Art;
}

interface Art {
  /** The novel's pictures, each once. */
  files: { type: string; url: string }[];
  /** `file` is the picture's place in that list. */
  placements: (IllustrationPlace & { name?: string; file: number })[];
}

interface Illustration {
  id: string;
  type: string;
  /** A data address. */
  url: string;
  name?: string;
}

/** By turn id. */
type Illustrations = Map<string, Illustration[]>;

type Context = Pick<ServiceContext, "db" | "writes" | "loadMedium"> & { api: Pick<PageApi, "chat" | "saveText"> };

interface Sources {
  ctx: Context;
  /** Whose the model calls are. */
  owner: Save | Manuscript;
  stored?: Manuscript;
  save?: Save;
}

const SOURCE_CHANGED = "章节来源已更新，请重新打开文稿。";

/** Runs one action of the novel editor for a save that is being played, or was when the editor opened. */
export async function novelRequest(
  ctx: Context,
  save: Save | undefined,
  data: unknown = {},
  signal?: AbortSignal,
): Promise<unknown> {
  const isOpening = !isRecord(data) || data.action === "open";
  const isThere = save && !save.replicaDeleted && ctx.db.saves.includes(save);
  if (!save || isCharacterCard(save.book) || (isOpening && !isThere))
    throw new Error("请选择汐屿轮回中的正式作品存档。");
  const stored = findManuscript(ctx.db, save.id);
  if (stored?.bookId && stored.bookId !== save.bookId) throw new Error("此稿的作品与存档不一致。");
  return answer({ ctx, owner: save, stored, save }, data, signal);
}

/** The same for a stored novel, whose save may be gone. */
export async function savedNovelRequest(
  ctx: Context,
  saveId: string,
  data: unknown = {},
  signal?: AbortSignal,
): Promise<unknown> {
  const stored = findManuscript(ctx.db, saveId);
  if (!stored) throw new Error("找不到这份已保存的书稿。");
  const save = ctx.db.saves.find(
    one => one.id === saveId && (!stored.bookId || one.bookId === stored.bookId) && !isCharacterCard(one.book),
  );
  return answer({ ctx, owner: save ?? stored, stored, save }, data, signal);
}

/** The novel of a save as it was played or, of a library, as it was last written on there, with what has been played since. */
export const novelOf = (save: Save, db?: Library): Novel =>
  assemble(db && findManuscript(db, save.id), save, { action: "open" });

const manuscriptsIn = ({ novelManuscripts }: Settings): Manuscript[] =>
  Array.isArray(novelManuscripts) ? novelManuscripts : [];

const findManuscript = (db: Library, saveId: string): Manuscript | undefined =>
  manuscriptsIn(db.settings).find(one => one.saveId === saveId);

async function answer(
  { ctx, owner, stored, save }: Sources,
  data: unknown,
  signal: AbortSignal | undefined,
): Promise<unknown> {
  const fields = fieldsOf(data);
  const { action } = fields;
  if (action === "stop") {
    stopPolishing(owner, fields.job);
    return {};
  }
  const novel = assemble(stored, save, fields);
  const turnIds = novel.chapters.flatMap(chapter => chapter.turnIds);
  const imagesOf = (ids: string[]) => manuscriptImages(ids, stored?.art, save);
  if (action === "open") return opened(novel, imagesOf(turnIds), ctx.db.settings.connections.length > 0);
  if (action === "image") {
    const ids = turnIds.filter(id => id === fields.turnId);
    const found = [...imagesOf(ids).values()].flat().find(image => image.id === fields.id);
    if (!found) throw new Error("这幅插图已从当前存档撤下。");
    return { url: found.url };
  }
  if (fields.revision !== novel.revision) throw new Error("文稿已在另一窗口更新，请复制本次修改并重新打开。");
  if (action === "polish") return { text: await polish(ctx.api.chat, owner, novel, fields, signal) };
  if (action !== "save" && action !== "export") throw new Error("未知小说操作。");

  const images = imagesOf(turnIds);
  const edited = withEdits(novel, images, fields);
  if (action === "save") return { revision: await commit(ctx, { ...edited, art: snapshotArt(images) }) };
  return { saved: await exportManuscript(ctx, edited, images, fields.format) };
}

/**
 * The novel as it stands now: what was stored, then chapters for the turns that came since. Those of a deleted save are
 * only for an editor that was open before.
 */
function assemble(stored: Manuscript | undefined, save: Save | undefined, { action, chapters: sent }: Fields): Novel {
  const written = stored?.chapters ?? [];
  const isOpen = action !== "open" && !(Array.isArray(sent) && sent.length === written.length);
  const fresh = save && (isOpen || !save.replicaDeleted) ? sourceChapters(save, written) : [];
  const chapters = [...written, ...fresh];
  if (chapters.length === 0) throw new Error("这个存档还没有可整理的剧情。");
  return {
    saveId: stored?.saveId ?? save?.id ?? "",
    bookId: stored?.bookId ?? save?.bookId ?? "",
    source: save?.name || stored?.source || "已保存书稿",
    title: stored?.title ?? save?.book.title ?? "",
    revision: stored?.revision ?? 0,
    chapters,
    excluded: stored?.excluded ?? [],
  };
}

/** The illustrations of these turns: those that the novel was saved with, then those placed in the save since. */
function manuscriptImages(turnIds: string[], art: Art | undefined, save: Save | undefined): Illustrations {
  const images: Illustrations = new Map(turnIds.map(id => [id, []]));
  const add = (turnId: string, { id, type, url, name }: Illustration) => {
    const list = images.get(turnId);
    // Looking through a picture's whole address takes a while, so that comes last.
    if (!list || list.some(one => one.id === id) || !pictureTypes.includes(type) || !validAssetURL(url, type)) return;
    list.push({ id, type, url, name });
  };
  if (Array.isArray(art?.files) && Array.isArray(art.placements))
    for (const { turnId, id, name, file } of art.placements) {
      const picture = Number.isInteger(file) && typeof id === "string" && art.files[file];
      if (picture) add(turnId, { ...picture, id, name });
    }
  for (const turn of save?.turns ?? [])
    for (const item of (!turn.replicaHideAnswer && turn.replyMedia) || [])
      if (item.kind === "image" && item.illustration === true) add(turn.id, item);
  return images;
}

function snapshotArt(images: Illustrations): Art {
  const files = new Map<string, { type: string; url: string; at: number }>();
  const placements: Art["placements"] = [];
  for (const [turnId, list] of images)
    for (const { id, type, url, name } of list) {
      const file = files.get(url) ?? { type, url, at: files.size };
      files.set(url, file);
      placements.push({ turnId, id, name, file: file.at });
    }
  return { files: Array.from(files.values(), ({ type, url }) => ({ type, url })), placements };
}

/** The illustrations of a chapter in reading order, with whether they go into the book. */
function chapterImages({ turnIds }: NovelChapter, images: Illustrations, excluded: IllustrationPlace[]) {
  return turnIds.flatMap(turnId =>
    (images.get(turnId) ?? []).map(({ id, url, name }) => ({
      turnId,
      id,
      url,
      name: name || "章节插图",
      included: !excluded.some(one => one.turnId === turnId && one.id === id),
    })),
  );
}

function opened(novel: Novel, images: Illustrations, model: boolean): OpenedNovel {
  const chapters = novel.chapters.map(chapter => {
    const illustrations = chapterImages(chapter, images, novel.excluded).map(({ url: _, ...rest }) => rest);
    return { ...chapter, illustrations, imageCount: illustrations.filter(one => one.included).length };
  });
  return { ...novel, chapters, model };
}

/** The novel with what the editor sent, once that is checked. */
function withEdits(novel: Novel, images: Illustrations, { title: name, chapters, excluded }: Fields): Novel {
  if (!Array.isArray(chapters) || chapters.length < novel.chapters.length)
    throw new Error("存档已有新章节，请复制本次修改后重新打开。");
  // Turns have been taken back.
  if (chapters.length > novel.chapters.length) throw new Error(SOURCE_CHANGED);
  const title = String(name ?? "").trim();
  if (!title || title.length > 200) throw new Error("请填写不超过 200 字的书名。");
  return {
    ...novel,
    title,
    chapters: novel.chapters.map((chapter, at) => withEditedText(chapter, chapters[at])),
    excluded: excluded === undefined ? novel.excluded : readExcluded(excluded, images),
  };
}

function withEditedText({ id, turnIds }: NovelChapter, edited: unknown): NovelChapter {
  const { id: sentId, turnIds: sentTurns, title, text } = fieldsOf(edited);
  const isSame =
    sentId === id &&
    Array.isArray(sentTurns) &&
    sentTurns.length === turnIds.length &&
    turnIds.every((turnId, at) => turnId === sentTurns[at]);
  if (!isSame) throw new Error(SOURCE_CHANGED);
  if (typeof title !== "string" || !title.trim() || typeof text !== "string")
    throw new Error("请填写章节标题和有效正文。");
  return { id, title: title.trim(), text, turnIds };
}

function readExcluded(excluded: unknown, images: Illustrations): IllustrationPlace[] {
  if (!Array.isArray(excluded)) throw new Error("插图选择无效。");
  return excluded.filter(isRecord).flatMap(({ turnId, id }) => {
    const image = images.get(String(turnId))?.find(one => one.id === id);
    return image ? [{ turnId: String(turnId), id: image.id }] : [];
  });
}

/** Stores the novel unless another window was faster, and gives its new revision. */
function commit({ db, writes }: Context, novel: Manuscript): Promise<number> {
  return writes.turn(async writes => {
    const manuscripts = manuscriptsIn(db.settings);
    const stored = manuscripts.find(one => one.saveId === novel.saveId);
    if ((stored?.revision ?? 0) !== novel.revision)
      throw new Error("另一窗口已保存新版本，请复制本次修改并重新打开小说。");
    const revision = novel.revision + 1;
    const others = manuscripts.filter(one => one !== stored);
    await writes.setSetting("novelManuscripts", [...others, { ...novel, revision }]);
    return revision;
  });
}

/** Writes the novel to a file of the user's choice. False when the user chose none. */
async function exportManuscript(
  { api, loadMedium }: Context,
  novel: Novel,
  images: Illustrations,
  format: unknown,
): Promise<boolean> {
  if (format !== "txt" && format !== "html") throw new Error("不支持的小说格式。");
  const chapters = novel.chapters.map(chapter => ({
    ...chapter,
    pictures: chapterImages(chapter, images, novel.excluded).filter(image => image.included),
  }));
  const bound = { title: novel.title, chapters };
  const text = format === "txt" ? novelText(bound) : novelPage(await withEmbeddedMedia(bound, loadMedium));
  const path = await api.saveText({ name: `${nameOf(novel)}.${format}`, text, extensions: [format] });
  return path !== null;
}

const nameOf = ({ title }: Novel): string => startOf(fileName(title).replace(/[.\s]+$/, ""), 80) || "小说";
