import type { Landing } from "./play-state";

/**
 * How the story stands in its window. Text that is being read never moves: what arrives fills the room below it, and
 * what goes leaves its room behind.
 */

/**
 * Whether the browser keeps the lines in place itself. Safari even moves the list: it lays rows that change out a moment late,
 * and by then has taken the end without them for the end.
 */
export const holdsLines = (): boolean => CSS.supports("overflow-anchor", "auto");

/**
 * Keeps the lines in place when less stands below them than before. `room` is the last thing in the list, and `top` is
 * where the list stood when it was last seen.
 */
export function keepPlace(list: HTMLElement, room: HTMLElement, top: number): void {
  const { scrollTop, clientHeight, scrollHeight } = list;
  const roomHeight = room.offsetHeight;
  // Measured, a list that is too short for its place has already moved to its new end.
  const hasGivenWay = scrollTop < top && (!holdsLines() || scrollTop + clientHeight >= scrollHeight - 1);
  const place = hasGivenWay ? top : scrollTop;
  // A list with less than its window holds counts as being as high as that.
  const end = room.offsetTop + Number.parseFloat(getComputedStyle(list).paddingBlockEnd);
  const missing = Math.round(place + clientHeight - end);
  const needed = place && Math.min(Math.max(0, missing), clientHeight);
  if (needed !== roomHeight) room.style.blockSize = `${needed}px`;
  if (hasGivenWay) list.scrollTop = top;
}

const NEAR_END = 48;

export const isAtEnd = ({ scrollTop, clientHeight, scrollHeight }: HTMLElement): boolean =>
  scrollTop + clientHeight >= scrollHeight - NEAR_END;

export function goTo(place: Landing["at"], list: HTMLElement, room: HTMLElement): void {
  if (place === "start") list.scrollTop = 0;
  else if (place === "end") goToEnd(list, room);
  else goToLatest(list, room);
}

export function goToEnd(list: HTMLElement, room: HTMLElement): void {
  room.style.blockSize = "0";
  list.scrollTop = list.scrollHeight;
}

/** The last action stands at the top, unless there is more room than the story needs from there. */
function goToLatest(list: HTMLElement, room: HTMLElement): void {
  room.style.blockSize = "0";
  const last = [...list.querySelectorAll(".msg.user")].at(-1) ?? [...list.querySelectorAll(".msg")].at(-1);
  last?.scrollIntoView({ block: "start" });
}
