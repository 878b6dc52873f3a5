import { type Fields, numberOf, textOf } from "../../contract/loose-values";
import type { CreativeWork, PublicWork } from "../../contract/works";
import { recall, recordIn, remember } from "../requests/page-memory";

export type ReadWork = Pick<CreativeWork, "id" | "content"> &
  Partial<Pick<PublicWork, "revision_id">> &
  Partial<Pick<CreativeWork, "published_revision_id">>;

const keyOf = (work: ReadWork): string => `ltxy-reading-v1:${work.id}`;

/** `read` says how far down the chapter, from 0 to 1. */
export function saveReadingPosition(work: ReadWork, chapter: number, read = 0): void {
  const revision = work.revision_id ?? work.published_revision_id ?? "";
  const title = work.content.chapters?.[chapter]?.title;
  remember(keyOf(work), JSON.stringify({ work: work.id, revision, chapter, ...(read > 0 && { read, title }) }));
}

/** How far down this chapter the reader stopped; 0 in any other. */
export function readSoFar(work: ReadWork, chapter: number): number {
  const stored = storedPosition(work);
  return stored.chapter === chapter ? Math.min(numberOf(stored.read), 1) : 0;
}

/** The chapter to open: the one that the address names, counted from 1, or else the one in which the reader stopped. */
export function readingChapterIndex(work: ReadWork, search: string): number {
  const last = Math.max((work.content.chapters?.length ?? 0) - 1, 0);
  const named = new URLSearchParams(search).get("chapter");
  const index = named === null ? numberOf(storedPosition(work).chapter) : Number(named || Number.NaN) - 1;
  return Number.isInteger(index) ? Math.min(Math.max(index, 0), last) : 0;
}

/** Its author may have put other chapters before the one in which the reader stopped. */
function storedPosition(work: ReadWork): Fields {
  const stored = recordIn(recall(keyOf(work)));
  if (stored?.work !== work.id) return {};
  const titles = work.content.chapters?.map(({ title }) => title) ?? [];
  const isThere = !stored.title || titles[numberOf(stored.chapter)] === stored.title;
  const place = isThere ? -1 : titles.indexOf(textOf(stored.title));
  return place < 0 ? stored : { ...stored, chapter: place };
}
