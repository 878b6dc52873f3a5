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
  const placeOf = (at: number) => placeAmongSame(before, field.value, at);
  field.setSelectionRange(placeOf(start), placeOf(end));
}

/** Where the same words stand around it, or as many of them as are left. */
function placeAmongSame(before: string, after: string, at: number): number {
  for (let length = before.length; length > 1; length >>= 1)
    for (const [from, to] of [
      [at - length, at + length],
      [at - length, at],
      [at, at + length],
    ] as const) {
      const words = before.slice(Math.max(0, from), to);
      // A short end of the text may stand anywhere.
      const place = words.length < length ? -1 : after.indexOf(words);
      if (place >= 0) return place + at - Math.max(0, from);
    }
  return Math.min(at, after.length);
}
