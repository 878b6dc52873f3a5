/** One change to a text. What was taken back is kept the other way round. */
interface Step {
  at: number;
  added: string;
  removed: string;
  /** Typed: what is typed right behind it belongs to it. */
  isOpen: boolean;
}

/** What a writer has done to a text, and what they have taken back of that. The last stands last. */
export interface TextSteps {
  done: Step[];
  undone: Step[];
}

/** Letters that are typed or deleted one by one. Anything else is a step of its own, as a word of an input method. */
export const isTyping = ({ inputType = "" }: Partial<InputEvent>): boolean =>
  /^(insertText|insertLineBreak|deleteContent)/.test(inputType);

/**
 * Notes how a text has changed. What stands behind the caret is as it was. What came in begins at `start`, even where it
 * looks like the beginning of what went.
 */
export function noteStep(
  steps: TextSteps,
  before: string,
  after: string,
  caret: number,
  isTyped: boolean,
  start = after.length,
): void {
  const from = (text: string, end: number) => text.charCodeAt(text.length - 1 - end);
  let end = 0;
  while (end < after.length - caret && from(before, end) === from(after, end)) end++;
  const most = Math.min(before.length - end, after.length - end, start);
  let at = 0;
  while (at < most && before.charCodeAt(at) === after.charCodeAt(at)) at++;
  // As mere slices they would each hold the whole text in memory.
  const added = structuredClone(after.slice(at, after.length - end));
  const removed = structuredClone(before.slice(at, before.length - end));
  steps.undone = [];
  const last = steps.done.at(-1);
  if (!isTyped || !last?.isOpen || !join(last, at, added, removed))
    steps.done.push({ at, added, removed, isOpen: isTyped });
}

/** Letters typed in a row are one step up to the end of their paragraph, and so are letters deleted in a row. */
function join(last: Step, at: number, added: string, removed: string): boolean {
  if (last.added && !removed && at === last.at + last.added.length && !last.added.endsWith("\n")) {
    last.added += added;
    return true;
  }
  const isForwards = at === last.at;
  if (last.added || added || !(isForwards || at + removed.length === last.at)) return false;
  last.removed = isForwards ? last.removed + removed : removed + last.removed;
  last.at = at;
  return true;
}

/** Takes the last change back, or makes the one again that was taken back last. Gives the text then, and where it changed. */
export function goStep(
  { done, undone }: TextSteps,
  isForth: boolean,
  text: string,
): { text: string; caret: number } | undefined {
  const [from, to] = isForth ? [undone, done] : [done, undone];
  const step = from.pop();
  if (!step) return undefined;
  const { at, added, removed } = step;
  to.push({ at, added: removed, removed: added, isOpen: false });
  return { text: text.slice(0, at) + removed + text.slice(at + added.length), caret: at + removed.length };
}
