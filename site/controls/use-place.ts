import { useLayoutEffect, useRef } from "react";

/** How a page was left. */
export interface Place {
  /** In pixels. */
  top: number;
  /** The id of what had the focus. */
  focus: string;
}

export const createPlace = (): Place => ({ top: 0, focus: "" });

/** Whoever comes back to a page goes on where they left it, as soon as everything on it is there. */
export function usePlace(place: Place, isComplete = true): void {
  const isAwaited = useRef(true);
  useLayoutEffect(() => void scrollTo({ top: 0, behavior: "instant" }), []);
  useLayoutEffect(() => {
    if (!isAwaited.current || !isComplete) return;
    isAwaited.current = false;
    // Whoever has gone on meanwhile isn't called back.
    if (scrollY > 0) return;
    scrollTo({ top: place.top, behavior: "instant" });
    document.getElementById(place.focus)?.focus({ preventScroll: true });
  }, [place, isComplete]);
  // As a layout effect it ends before the next page is there, whose height moves the window.
  useLayoutEffect(
    () => () => {
      // Whoever leaves before they stand there again means the same place the next time.
      if (isAwaited.current && scrollY === 0) return;
      Object.assign(place, { top: scrollY, focus: document.activeElement?.id ?? "" });
    },
    [place],
  );
}
