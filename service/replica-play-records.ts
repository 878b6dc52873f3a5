import { cloneTree } from "../contract/clone-tree";
import type { ArchiveItem, Book, PlayRecord, Save } from "../contract/library";
import { type Fields, isRecord, textOf } from "../contract/loose-values";
import { type ArchiveEntry, LONGEST_NAME, type MessageRow } from "../contract/play";
import { unixSeconds } from "../contract/unix-time";
import { startOf } from "../story/plain-text";
import { dropUnfinishedTalk, stamp, uid } from "../story/world-engine";
import { messageRows, webId } from "./replica-play-data";
import { isGenerating } from "./replica-play-jobs";
import type { ServiceContext } from "./service-request";

/** What conversational play keeps for a book beside its saves: a rating, the people on stage, and archives. */

type Context = Pick<ServiceContext, "db" | "writes">;

const keyOf = (book: Book): string => `book:${encodeURIComponent(book.id)}`;

export const findPlayRecord = ({ db }: Pick<Context, "db">, book: Book): PlayRecord | undefined =>
  db.settings.replicaPlayRecords?.[keyOf(book)];

/** The record of a book, made on first use. It is stored with whatever is written into it. */
export function playRecordOf({ db }: Pick<Context, "db">, book: Book): PlayRecord {
  const records = (db.settings.replicaPlayRecords ??= {});
  return (records[keyOf(book)] ??= { archives: [], rating: 0 });
}

export async function rate(ctx: Context, book: Book, { rating }: Fields): Promise<{ rating: number; avg: number }> {
  const given = Number(rating);
  if (!Number.isInteger(given) || given < 1 || given > 10) throw new Error("评分范围为 1 到 10。");
  await ctx.writes.change(playRecordOf(ctx, book), { rating: given });
  return { rating: given, avg: given };
}

export async function archiveSave(ctx: Context, book: Book, save: Save, { title }: Fields): Promise<{ id: string }> {
  if (isGenerating(save)) throw new Error("请等待当前回复完成后再存档。");
  const snapshot = cloneTree(save);
  dropUnfinishedTalk(snapshot);
  const item: ArchiveItem = {
    id: uid(),
    app_id: webId(book),
    conversation_id: save.id,
    title: startOf(textOf(title).trim(), LONGEST_NAME) || save.name,
    created_at: unixSeconds(stamp()),
    author_name: "本地玩家",
    views: 0,
    like_count: 0,
    char_card: 0,
    source_type: "interactive",
    snapshot,
  };
  await ctx.writes.insert(playRecordOf(ctx, book).archives, item);
  return { id: item.id };
}

export function listArchives(ctx: Context, book: Book, { order }: Fields): { items: ArchiveEntry[] } {
  const newest = (a: ArchiveItem, b: ArchiveItem) => b.created_at - a.created_at;
  const liked = (a: ArchiveItem, b: ArchiveItem) => b.like_count - a.like_count || newest(a, b);
  const archives = findPlayRecord(ctx, book)?.archives ?? [];
  return { items: archives.toSorted(order === "time" ? newest : liked).map(entryOf) };
}

const entryOf = ({ snapshot: _, messages: __, ...entry }: ArchiveItem): ArchiveEntry => entry;

export function findArchive(ctx: Context, book: Book, id: unknown): ArchiveItem {
  const item = findPlayRecord(ctx, book)?.archives.find(one => one.id === id);
  if (!item) throw new Error("本地存档不存在。");
  return item;
}

export async function likeArchive(ctx: Context, book: Book, { id }: Fields): Promise<{ liked: boolean }> {
  const item = findArchive(ctx, book, id);
  await ctx.writes.change(item, ({ like_count }): Partial<ArchiveItem> => ({ like_count: like_count ? 0 : 1 }));
  return { liked: item.like_count === 1 };
}

interface OpenedArchive {
  archive: ArchiveEntry & { text_only: boolean };
  messages: (MessageRow | { query?: string; answer?: string })[];
}

export async function openArchive(ctx: Context, book: Book, id: string): Promise<OpenedArchive> {
  const item = findArchive(ctx, book, id);
  await ctx.writes.change(item, ({ views }) => ({ views: views + 1 }));
  const { snapshot, messages = [] } = item;
  const archive = { ...entryOf(item), text_only: !snapshot };
  return { archive, messages: snapshot ? messageRows(snapshot) : messages.filter(isRecord) };
}
