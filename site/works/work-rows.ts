import type {
  CanvasPoint,
  Chapter,
  ComicPage,
  CreativeWork,
  Production,
  Scene,
  WorkContent,
  WorkKind,
  WorkRow,
} from "../../contract/works";
import { withRow } from "../../kit/row-keys";
import { workshopText } from "../languages/site-texts";

/**
 * The rows of a work: a novel's chapters, a comic's pages, a motion comic's scenes. Nothing here changes a work; what
 * changes rows gives new content, in which untouched rows are the same records as before.
 */

/** Of a work, only what its rows are about. */
export type RowedWork = Pick<CreativeWork, "kind" | "content">;

/** A row with what is planned for it. */
export interface ProductionRow {
  row: WorkRow;
  brief: string;
  /** The row's place before the operation. */
  origin: number;
}

type RowChanges = Partial<Chapter & ComicPage & Scene>;

export const rowListKey = ({ kind }: Pick<CreativeWork, "kind">): "chapters" | "pages" | "scenes" =>
  kind === "novel" ? "chapters" : kind === "comic" ? "pages" : "scenes";

export const workRows = (work: RowedWork): WorkRow[] => work.content?.[rowListKey(work)] ?? [];

const rowWords: Record<WorkKind, string> = { novel: "章节", comic: "画面", motion_comic: "镜头" };

/** A row's own title, or its number: "章节 03". */
export function rowTitle(row: WorkRow, index: number, kind: WorkKind): string {
  const title = "title" in row ? row.title : "";
  return title || `${workshopText(rowWords[kind])} ${String(index + 1).padStart(2, "0")}`;
}

const lengths = new WeakMap<WorkRow, number>();

/** In characters. Each record is counted once, so a row that is edited must be replaced, never changed. */
export function rowTextLength(row: WorkRow | undefined): number {
  if (!row || typeof row !== "object") return 0;
  let length = lengths.get(row);
  if (length === undefined) {
    length = 0;
    for (const _ of ("text" in row && row.text) || "") length++;
    lengths.set(row, length);
  }
  return length;
}

const CANVAS_COLUMNS = 4;

/** Where the row's card was put, or its place in the grid. */
export const canvasPosition = ({ content }: Pick<CreativeWork, "content">, index: number): CanvasPoint =>
  content.production?.positions?.[index] ?? {
    x: 80 + (index % CANVAS_COLUMNS) * 340,
    y: 90 + Math.floor(index / CANVAS_COLUMNS) * 350,
  };

export const productionRows = (work: RowedWork): ProductionRow[] =>
  workRows(work).map((row, origin) => ({
    row,
    brief: work.content.production?.chapter_briefs?.[origin] ?? "",
    origin,
  }));

/**
 * The work's content with these rows in this order. What each chapter is to tell goes with it. Cards that were put
 * somewhere go back into the grid, which then shows the new order.
 */
export function rebuildContent(work: RowedWork, rows: ProductionRow[]): WorkContent {
  const production: Production = { ...work.content.production, positions: {} };
  if (work.kind === "novel")
    production.chapter_briefs = Object.fromEntries(
      rows.flatMap(({ brief }, index) => (brief ? [[String(index), brief]] : [])),
    );
  return {
    ...withRows(
      work,
      rows.map(({ row }) => row),
    ),
    production,
  };
}

/** A film that was made of other scenes no longer fits. */
const withRows = (work: RowedWork, rows: WorkRow[]): WorkContent => ({
  ...work.content,
  [rowListKey(work)]: rows,
  ...(work.kind === "motion_comic" && { rendered_video_url: "", subtitle_url: "" }),
});

/** `to` is the place in the list without the row. Outside the list nothing changes. */
export function moveRow(work: RowedWork, from: number, to: number): WorkContent {
  const rows = productionRows(work);
  const [moved] = rows.slice(from, from + 1);
  if (from < 0 || to < 0 || !moved || to >= rows.length) return work.content;
  return rebuildContent(work, rows.toSpliced(from, 1).toSpliced(to, 0, moved));
}

/** A copy follows its row. */
export function duplicateOrRemoveRows(work: RowedWork, indices: number[], mode: "duplicate" | "remove"): WorkContent {
  const chosen = new Set(indices);
  const rows = productionRows(work).flatMap(one => {
    if (!chosen.has(one.origin)) return [one];
    return mode === "remove" ? [] : [one, { ...one, row: { ...one.row } }];
  });
  return rebuildContent(work, rows);
}

/** Moves the chosen rows one place up or down, as one block, and tells where they are then. */
export function shiftRows(
  work: RowedWork,
  indices: number[],
  step: -1 | 1,
): { content: WorkContent; indices: number[] } {
  const chosen = new Set(indices);
  const rows = productionRows(work);
  const isChosen = (place: number) => chosen.has(rows[place]?.origin ?? -1);
  const places = rows.map((_, place) => place);
  for (const place of step < 0 ? places : places.toReversed()) {
    const [here, there] = [rows[place], rows[place + step]];
    if (!here || !there || !isChosen(place) || isChosen(place + step)) continue;
    rows[place] = there;
    rows[place + step] = here;
  }
  return { content: rebuildContent(work, rows), indices: places.filter(isChosen) };
}

/** Cards stay where they are. A scene that says something else needs another voice. */
export function updateRow(work: RowedWork, index: number, changes: RowChanges): WorkContent {
  const rows = workRows(work);
  const row = rows[index];
  if (!row) return work.content;
  const isSaidAnew =
    work.kind === "motion_comic" && changes.caption !== undefined && changes.caption !== (row as Scene).caption;
  const written: RowChanges = { ...changes, ...(isSaidAnew && { audio_url: "" }) };
  return withRows(work, withRow(rows, row, written));
}

export function updateRows(work: RowedWork, indices: number[], changes: RowChanges): WorkContent {
  const chosen = new Set(indices);
  return withRows(
    work,
    workRows(work).map((row, index) => (chosen.has(index) ? { ...row, ...changes } : row)),
  );
}
