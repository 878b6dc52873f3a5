import type { WorkContent } from "../../contract/works";

/** Earlier and undone states of a work's content. They share all records in which they don't differ. */
export interface DeskHistory {
  /** The newest. */
  content: WorkContent;
  /** The oldest first. */
  undoStack: WorkContent[];
  /** The one undone last comes first. */
  redoStack: WorkContent[];
  /** The one text or card that was changed last; empty after anything else. */
  place: string;
  /** In milliseconds. */
  changedAt: number;
}

const MOST_STEPS = 30;
const PAUSE_MS = 1000;

export const beginHistory = (content: WorkContent): DeskHistory => ({
  content,
  undoStack: [],
  redoStack: [],
  place: "",
  changedAt: 0,
});

const fromElsewhere = new WeakSet<WorkContent>();

/** What another tab has saved isn't taken back here, or the next save would take it from the work. */
export const beginAnewWith = (content: WorkContent): unknown => fromElsewhere.add(content);

/**
 * Takes in the content that the page shows now, whoever has changed it. Letters that follow each other in one field are one
 * step, or a few words would push out a deleted chapter; so is a word that is being composed, however long its author looks
 * for it. What says the same in new records is none.
 */
export function recordChange(
  history: DeskHistory,
  content: WorkContent,
  now: number,
  composingSince = Number.POSITIVE_INFINITY,
): DeskHistory {
  if (content === history.content) return history;
  if (fromElsewhere.has(content)) return beginHistory(content);
  const [place = "", ...others] = new Set(differences(history.content, content));
  if (!place) return { ...history, content };
  const isSoon = now - history.changedAt < PAUSE_MS || history.changedAt >= composingSince;
  const goesOn = isSoon && !others.length && place === history.place;
  // Nothing is left of the step, unless a plan has gone with it.
  if (goesOn && differences(content, history.undoStack.at(-1)).next().done)
    return { ...history, content, undoStack: history.undoStack.slice(0, -1), place: "" };
  return {
    content,
    undoStack: goesOn ? history.undoStack : withStep(history),
    redoStack: [],
    place: others.length ? "" : place,
    changedAt: now,
  };
}

/** Nothing when there is nothing to undo. */
export function undoChange(history: DeskHistory): DeskHistory | undefined {
  const content = history.undoStack.at(-1);
  return (
    content && {
      ...history,
      content,
      undoStack: history.undoStack.slice(0, -1),
      redoStack: [history.content, ...history.redoStack],
      place: "",
    }
  );
}

export function redoChange(history: DeskHistory): DeskHistory | undefined {
  const [content, ...redoStack] = history.redoStack;
  return content && { ...history, content, undoStack: withStep(history), redoStack, place: "" };
}

const withStep = ({ undoStack, content }: DeskHistory) => [...undoStack, content].slice(-MOST_STEPS);

/** The first chapter in which two states differ. */
export function changedRow(before: WorkContent, after: WorkContent): number | undefined {
  const rows = [...differences(before, after)].flatMap(
    place => /^\.(?:chapters|production\.chapter_briefs)\.(\d+)/.exec(place)?.[1] ?? [],
  );
  return rows.length ? Math.min(...rows.map(Number)) : undefined;
}

/** Where two contents differ, down to single texts. The two figures of a point are one place. */
function* differences(before: unknown, after: unknown, place = "", parent = ""): Generator<string> {
  if (before === after) return;
  // The plan goes by itself, with the change that it no longer fits.
  if (place === ".production.plan" && !after) return;
  const [old, now] = [membersOf(before), membersOf(after)];
  if (!old && !now) yield typeof (after ?? before) === "number" ? parent : place;
  else
    for (const name of new Set([...Object.keys(old ?? {}), ...Object.keys(now ?? {})]))
      yield* differences(old?.[name], now?.[name], `${place}.${name}`, place);
}

const membersOf = (value: unknown): Record<string, unknown> | undefined =>
  typeof value === "object" && value ? (value as Record<string, unknown>) : undefined;
