import { type Chapter, type GenerationJob, MOST_CHAPTERS, type WorkContent } from "../../contract/works";
import { emptyWorkContent } from "../works/creative-work";
import {
  duplicateOrRemoveRows,
  productionRows,
  type RowedWork,
  rebuildContent,
  shiftRows,
  workRows,
} from "../works/work-rows";

/** What is left when chapters have been arranged anew. */
export interface Arranged {
  content: WorkContent;
  /** The chapter to show. */
  selected: number;
  /** The ticked ones. */
  rowSelection: number[];
}

/** What an operation is about: the ticked rows, or else the one that is open. */
export const targetRows = (rowSelection: number[], current: number): number[] =>
  rowSelection.length ? rowSelection : [current];

export const canAddRows = (work: RowedWork, count = 1): boolean => workRows(work).length + count <= MOST_CHAPTERS;

export function addRow(work: RowedWork): Arranged {
  const rows = productionRows(work);
  const added = workRows({ ...work, content: emptyWorkContent(work.kind) }).map(row => ({
    row,
    brief: "",
    origin: -1,
  }));
  return { content: rebuildContent(work, [...rows, ...added]), selected: rows.length, rowSelection: [] };
}

/** Each copy follows its row. The first one is shown. */
export const duplicateRows = (work: RowedWork, targets: number[]): Arranged => ({
  content: duplicateOrRemoveRows(work, targets, "duplicate"),
  selected: (targets[0] ?? 0) + 1,
  rowSelection: [],
});

export function removeRows(work: RowedWork, targets: number[], current: number): Arranged {
  const content = duplicateOrRemoveRows(work, targets, "remove");
  const left = workRows({ ...work, content }).length;
  return { content, selected: Math.max(0, Math.min(current, left - 1)), rowSelection: [] };
}

/** At the edge of the list nothing changes. */
export function shiftTargets(work: RowedWork, rowSelection: number[], current: number, direction: -1 | 1): Arranged {
  const targets = targetRows(rowSelection, current);
  const { content, indices } = shiftRows(work, targets, direction);
  return {
    content: indices.every((index, place) => index === targets[place]) ? work.content : content,
    selected: indices[0] ?? current,
    rowSelection: rowSelection.length ? indices : [],
  };
}

/** Where chapters stand now: another tab may have moved them meanwhile. One that reads otherwise by now isn't meant. */
export const findRows = (rows: Chapter[], sought: Chapter[]): number[] =>
  sought
    .map(one => (rows.includes(one) ? rows.indexOf(one) : rows.findIndex(row => isSameChapter(row, one))))
    .filter(place => place >= 0);

/** Where chapters stand after a change, whoever has made it. One that was written in is a new record in the same place. */
export const followRows = (places: number[], before: Chapter[], after: Chapter[]): number[] =>
  places
    .map(place => {
      const now = after.indexOf(before[place] as Chapter);
      const isWrittenIn = before.length === after.length && !before.includes(after[place] as Chapter);
      return now < 0 && isWrittenIn ? place : now;
    })
    .filter(place => place >= 0)
    .sort((a, b) => a - b);

/** Chapters from elsewhere, each as the record that is known here where it reads the same. */
export function asKnown(chapters: Chapter[], known: Chapter[]): Chapter[] {
  const left = [...known];
  return chapters.map(chapter => {
    const at = left.findIndex(one => isSameChapter(one, chapter));
    return at < 0 ? chapter : (left.splice(at, 1)[0] as Chapter);
  });
}

const isSameChapter = (a: Chapter, b: Chapter): boolean => a.title === b.title && a.text === b.text;

export const isUnderWay = ({ status }: GenerationJob): boolean => status === "queued" || status === "running";

/** A result that still fits the work and waits to be taken. */
export const pendingCandidate = (
  jobs: GenerationJob[],
  version: number,
  setAsideJobs: string[],
): GenerationJob | undefined =>
  jobs.find(
    job =>
      job.status === "succeeded" &&
      !job.applied_at &&
      Number(job.version) === Number(version) &&
      !setAsideJobs.includes(job.id),
  );
