import { flushSync } from "react-dom";

/**
 * Shows what another window has written. Whoever is in one of these texts goes on at the same place of it; the browser would
 * put them behind its end.
 */
export function keepCaret(show: () => void): void {
  const field = globalThis.document?.activeElement as HTMLTextAreaElement | null | undefined;
  const { value: before, selectionStart: start, selectionEnd: end } = field ?? {};
  flushSync(show);
  // Numbers and dates don't tell where it is.
  if (!field || before === undefined || start == null || end == null || field.value === before) return;
  const { value: after } = field;
  let same = 0;
  while (same < start && before[same] === after[same]) same++;
  // What was written before it pushes it on.
  const shift = same < start ? after.length - before.length : 0;
  field.setSelectionRange(Math.max(same, start + shift), Math.max(same, end + shift));
}
