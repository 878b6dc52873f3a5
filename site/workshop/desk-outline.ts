import { type Chapter, MOST_CHAPTERS, MOST_OUTLINE_ENTRIES, type WorkContent } from "../../contract/works";
import { withoutNumber } from "../../story/plain-text";
import { productionRows, type RowedWork, rebuildContent } from "../works/work-rows";

interface Filled {
  content: WorkContent;
  /** Nothing is written yet, so the outline would replace all chapters. That needs `replaceBlank`. */
  needsConfirmation: boolean;
}

/** Makes chapters of what is planned. What is written stays, and a title that is there already is not added again. */
export function applyOutlineToChapters(work: RowedWork, replaceBlank = false): Filled {
  const planned = (work.content.production?.outline ?? [])
    .filter(({ title }) => title.trim())
    .slice(0, MOST_OUTLINE_ENTRIES)
    .map(({ title, brief }) => ({ row: { title: title.trim(), text: "" }, brief: brief ?? "", origin: -1 }));
  const rows = productionRows(work);
  const isBlank = !rows.some(({ row }) => (row as Chapter).text?.trim());
  if (isBlank) {
    const needsConfirmation = planned.length > 0 && rows.length > 0 && !replaceBlank;
    const content = planned.length === 0 || needsConfirmation ? work.content : rebuildContent(work, planned);
    return { content, needsConfirmation };
  }
  const titles = new Set(rows.map(({ row }) => nameOf(row as Chapter)));
  const added = planned
    .filter(({ row }) => !titles.has(nameOf(row)) && titles.add(nameOf(row)))
    .slice(0, Math.max(0, MOST_CHAPTERS - rows.length));
  return { content: added.length ? rebuildContent(work, [...rows, ...added]) : work.content, needsConfirmation: false };
}

/** Models number what they plan, whether or not the chapters that are there have numbers. */
const nameOf = ({ title = "" }: Chapter): string => (withoutNumber(title) || title.trim()).toLowerCase();
