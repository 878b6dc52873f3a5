import { isRecord } from "../../contract/loose-values";
import type { CreativeWork, PublicWork } from "../../contract/works";
import { recall, remember } from "../requests/page-memory";

export type ReadWork = Pick<CreativeWork, "id" | "content"> &
  Partial<Pick<PublicWork, "revision_id">> &
  Partial<Pick<CreativeWork, "published_revision_id">>;

const keyOf = (work: ReadWork): string => `ltxy-reading-v1:${work.id}`;

export function saveReadingPosition(work: ReadWork, chapter: number): void {
  const revision = work.revision_id ?? work.published_revision_id ?? "";
  remember(keyOf(work), JSON.stringify({ work: work.id, revision, chapter }));
}

/** The chapter to open: the one that the address names, counted from 1, or else the one in which the reader stopped. */
export function readingChapterIndex(work: ReadWork, search: string): number {
  const last = Math.max((work.content.chapters?.length ?? 0) - 1, 0);
  const named = new URLSearchParams(search).get("chapter");
  const index = named === null ? storedChapter(work) : Number(named || Number.NaN) - 1;
  return Number.isInteger(index) ? Math.min(Math.max(index, 0), last) : 0;
}

function storedChapter(work: ReadWork): number {
  try {
    const stored: unknown = JSON.parse(recall(keyOf(work)) ?? "null");
    return isRecord(stored) && stored.work === work.id && typeof stored.chapter === "number" ? stored.chapter : 0;
  } catch {
    return 0;
  }
}
