import { type GenerationJob, MOST_CHAPTERS, type WorkContent } from "../../contract/works";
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

/** The open chapter stays open. One that is deleted itself leaves its place to the next. */
export function removeRows(work: RowedWork, targets: number[], current: number): Arranged {
  const content = duplicateOrRemoveRows(work, targets, "remove");
  const left = workRows({ ...work, content }).length;
  const now = current - targets.filter(place => place < current).length;
  return { content, selected: Math.max(0, Math.min(now, left - 1)), rowSelection: [] };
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
