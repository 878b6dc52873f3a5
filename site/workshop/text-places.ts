import { type RefObject, useLayoutEffect, useRef } from "react";

interface Place {
  tops: number[];
  caret: number;
}

/** Where an author was in the texts of a novel when something else was shown, by the names of these texts. */
export type TextPlaces = Map<string, Place>;

/** Whoever comes back to a text goes on there. The reference is for the field, or for what scrolls around it. */
export function useTextPlace<Shown extends HTMLElement>(places: TextPlaces, name: string): RefObject<Shown | null> {
  const shown = useRef<Shown>(null);
  useLayoutEffect(() => {
    const sheet = shown.current as Shown;
    const isField = sheet instanceof HTMLTextAreaElement;
    const text = isField ? sheet : sheet.querySelector<HTMLTextAreaElement>(".lpb-text");
    // In a narrow window the whole desk scrolls.
    const scrollers = isField ? [sheet] : [sheet, sheet.closest(".lpb-desk")];
    const last = places.get(name);
    if (last) {
      text?.setSelectionRange(last.caret, last.caret);
      // In Safari the text only grows to its height once it is in the page.
      queueMicrotask(() => {
        for (const [at, top] of last.tops.entries()) scrollers[at]?.scrollTo({ top, behavior: "instant" });
      });
    }
    // Another tab may have deleted the text under its author's hands. A button would take what they type for presses.
    if (!isField && document.activeElement === document.body) sheet.focus({ preventScroll: true });
    return () => {
      const tops = scrollers.map(one => one?.scrollTop ?? 0);
      places.set(name, { tops, caret: text?.selectionStart ?? 0 });
    };
  }, [places, name]);
  return shown;
}
