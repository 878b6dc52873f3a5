import { onceAFrame } from "../../kit/once-a-frame";

/** Draws, and leaves the text that is being read where it stands. */
export function keepInView(area: Element | null, draw: () => void): void {
  const topOf = (element: Element) => element.getBoundingClientRect().top;
  const text = area && readingLine(area);
  const marks = [text, text?.closest(".wr-turn")].flatMap(mark => (mark ? { mark, top: topOf(mark) } : []));
  draw();
  const kept = marks.find(({ mark }) => mark.isConnected);
  if (area && kept) area.scrollTop += topOf(kept.mark) - kept.top;
}

/** The first paragraph that begins on the page, or the one that fills it. */
function readingLine(area: Element): Element | undefined {
  const page = area.getBoundingClientRect();
  let filling: Element | undefined;
  for (const paragraph of area.querySelectorAll(".wr-prose > *")) {
    const { top, bottom } = paragraph.getBoundingClientRect();
    if (top >= page.bottom) break;
    if (top >= page.top) return paragraph;
    if (bottom > page.top) filling = paragraph;
  }
  return filling;
}

/** A window that becomes wider or narrower breaks all lines anew. The one that is being read stays where it was. */
export function keepWhileResized(area: HTMLElement): void {
  let width = area.clientWidth;
  let line: Element | undefined;
  let place = 0;
  const placeOf = (element: Element) => element.getBoundingClientRect().top - area.getBoundingClientRect().top;
  area.addEventListener("scrollend", () => {
    line = readingLine(area);
    place = line ? placeOf(line) : 0;
  });
  new ResizeObserver(() => {
    // Behind another page of the rail it has no width at all.
    if (!area.clientWidth || area.clientWidth === width) return;
    width = area.clientWidth;
    if (line?.isConnected) area.scrollTop += placeOf(line) - place;
  }).observe(area);
}

/** After a choice the mouse stands on the foot. Its wheel moves the story there, unless it moves something of the foot itself. */
export function moveFromFoot(section: HTMLElement): void {
  const canMove = (one: Element) =>
    one.scrollHeight > one.clientHeight && getComputedStyle(one).overflowY !== "visible";
  let rest = 0;
  // As the browser itself, it takes a moment for each notch.
  const glide = onceAFrame(() => {
    const step = Math.trunc(rest / 3) || rest;
    section.querySelector(".ordinary-record")?.scrollBy(0, step);
    rest -= step;
    if (rest) glide();
  });
  const move = (event: WheelEvent) => {
    const path = event.composedPath() as Element[];
    const ofFoot = path.slice(0, path.indexOf(section.querySelector(".ordinary-compose") as Element) + 1);
    if (event.ctrlKey || ofFoot.length === 0 || ofFoot.some(canMove)) return;
    rest += event.deltaY;
    glide();
  };
  section.addEventListener("wheel", move, { passive: true });
}

export function showNewest(area: HTMLElement): void {
  const newest = newestTurn(area);
  if (newest) area.scrollTop += newest.getBoundingClientRect().top - area.getBoundingClientRect().top - 24;
}

/** While the foot grows under the reader's hands, the end of the story stays in view. */
export function holdEnd(section: HTMLElement): () => void {
  const area = section.querySelector(".ordinary-record");
  const foot = section.querySelector(".ordinary-compose");
  const covered = () => {
    const end = newestTurn(section)?.querySelector(".wr-prose")?.getBoundingClientRect().bottom ?? 0;
    return end - (foot?.getBoundingClientRect().top ?? 0);
  };
  // A line that only begins to fade under the foot's upper edge is still read.
  if (!area || !foot || covered() > foot.clientTop) return () => {};
  return () => {
    area.scrollTop += Math.max(0, covered());
  };
}

export const newestTurn = (page: HTMLElement): HTMLElement | undefined =>
  [...page.querySelectorAll<HTMLElement>(".wr-turn:not([hidden])")].at(-1);
