/**
 * How the story stands in its window. Text that is being read never moves: what arrives fills the room below it, and
 * what goes leaves its room behind.
 */

/** Keeps the lines in place when less stands below them than before. `room` is the last thing in the list. */
export function keepPlace(list: HTMLElement, room: HTMLElement): void {
  // With room for a whole window the list can't give way while it is being measured.
  room.style.blockSize = "100cqb";
  const { scrollTop, clientHeight, scrollHeight } = list;
  const missing = scrollTop + clientHeight - (scrollHeight - room.offsetHeight);
  room.style.blockSize = `${Math.max(0, missing)}px`;
}

const NEAR_END = 48;

export const isAtEnd = ({ scrollTop, clientHeight, scrollHeight }: HTMLElement): boolean =>
  scrollTop + clientHeight >= scrollHeight - NEAR_END;

export function goToEnd(list: HTMLElement, room: HTMLElement): void {
  room.style.blockSize = "0";
  list.scrollTop = list.scrollHeight;
}

/** The last action stands at the top, unless there is more room than the story needs from there. */
export function goToLatest(list: HTMLElement, room: HTMLElement): void {
  room.style.blockSize = "0";
  const last = [...list.querySelectorAll(".msg.user")].at(-1) ?? [...list.querySelectorAll(".msg")].at(-1);
  last?.scrollIntoView({ block: "start" });
}
