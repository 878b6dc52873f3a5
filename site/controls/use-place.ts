import { useLayoutEffect, useRef } from "react";
import { listen } from "../requests/listen";

/** How a page was left. */
export interface Place {
  /** In pixels. */
  top: number;
  /** What had the focus: its id, or where it leads. */
  focus: string;
}

export const createPlace = (): Place => ({ top: 0, focus: "" });

/** Whoever comes back to a page, or to a part of one that was hidden, goes on where they left it, as soon as everything is there. */
export function usePlace(place: Place, isComplete = true): void {
  const isAwaited = useRef(true);
  useLayoutEffect(() => {
    if (!isAwaited.current) return undefined;
    isAwaited.current = !isComplete && (place.top > 0 || place.focus !== "");
    if (isComplete) {
      scrollTo({ top: place.top, behavior: "instant" });
      find(place.focus)?.focus({ preventScroll: true });
    }
    if (!isAwaited.current) return undefined;
    // Whoever goes on meanwhile isn't called back. The browser moves the page, too, so its place doesn't tell.
    const goOn = () => {
      isAwaited.current = false;
    };
    return listen({ wheel: goOn, touchmove: goOn, pointerdown: goOn, keydown: goOn });
  }, [place, isComplete]);
  // As a layout effect it ends before the next page is there, whose height moves the window.
  useLayoutEffect(() => {
    const note = () => {
      // Whoever leaves before they stand there again means the same place the next time.
      if (!isAwaited.current) Object.assign(place, { top: scrollY, focus: nameOf(document.activeElement) });
    };
    const leave = listen({ scroll: note });
    return () => {
      leave();
      note();
      isAwaited.current = true;
    };
  }, [place]);
}

const nameOf = (one: Element | null): string => one?.id || one?.getAttribute("href") || "";

/** Of several links to one place it is the one that the reader sees. */
function find(name: string): HTMLElement | undefined {
  const links = [...document.querySelectorAll<HTMLElement>(`main a[href="${CSS.escape(name)}"]`)];
  const isSeen = (link: HTMLElement) => {
    const { top, bottom } = link.getBoundingClientRect();
    return bottom > 0 && top < innerHeight;
  };
  return document.getElementById(name) ?? links.find(isSeen) ?? links[0];
}
