import type { Landing } from "./play-state";

/**
 * How a list stands in its window. What is being read never moves: the first thing in sight is held while what stands above
 * it comes, goes or changes its height, and what goes below it leaves its room behind. Only a list that was sent somewhere
 * goes there again after each change, until its reader does anything or more text comes.
 */
export interface Place {
  go(to: Landing["at"]): void;
  /** More text comes. It takes along only who is at the end and wishes that. */
  goOn(): void;
  end(): void;
}

interface PlaceParts {
  box: HTMLElement;
  /** The parent of the rows. */
  rows?: HTMLElement;
  /** Marks how far down the list has been seen, and lies over it, so that the list is never too short for its place. */
  room?: HTMLElement;
  /** Whether who is at the end stays there when more comes. */
  isCarried?(): boolean;
}

export function createPlace({ box, rows = box, room, isCarried = () => false }: PlaceParts): Place {
  let sentTo: Landing["at"] | null = null;
  /** What is held, and where it and the window stood in the list when that was last looked at. */
  let held: Element | undefined;
  let heldTop = 0;
  let top = 0;

  const edge = () => box.getBoundingClientRect().top;
  const topOf = (one: Element) => one.getBoundingClientRect().top - edge() + box.scrollTop;
  const giveRoom = (end: number) => room?.style.setProperty("translate", `0 ${end}px`);
  const carriedTo = () => (isCarried() && isAtEnd(box) ? "end" : null);

  function look(to: typeof sentTo = carriedTo()): void {
    sentTo = to;
    // Where a browser does so itself, it moves the list more smoothly, but not at either end.
    const isHeldByBrowser = holdsLines() && !to && box.scrollTop > 0 && !isAtEnd(box, 1);
    box.style.overflowAnchor = isHeldByBrowser ? "" : "none";
    held = isHeldByBrowser ? undefined : firstBelow(edge(), rows, room);
    heldTop = held ? topOf(held) : 0;
    top = box.scrollTop;
    const isEmpty = !held && !isHeldByBrowser;
    // Pulled beyond its end, a list springs back.
    giveRoom(isEmpty ? 0 : Math.min(top + box.clientHeight, box.scrollHeight));
  }

  function go(to: Landing["at"]): void {
    giveRoom(0);
    if (to === "latest") latestOf(box)?.scrollIntoView({ block: "start" });
    else box.scrollTop = to === "end" ? box.scrollHeight : 0;
    look(carriedTo() ?? to);
  }

  function hold(): void {
    const moved = held?.isConnected ? topOf(held) - heldTop : 0;
    if (moved) {
      giveRoom(top + moved + box.clientHeight);
      box.scrollTop = top + moved;
    }
    look();
  }

  function follow(): void {
    // Whoever has just moved it has gone elsewhere.
    if (box.scrollTop !== top) look();
    else if (sentTo) go(sentTo);
    else hold();
  }

  function goOn(): void {
    if (sentTo !== "end" || !isCarried()) sentTo = null;
  }

  const sizes = new ResizeObserver(follow);
  const observe = (one: Node) => one instanceof Element && one !== room && sizes.observe(one, { box: "border-box" });
  for (const one of [box, ...rows.children]) observe(one);
  const changes = new MutationObserver(changes => {
    for (const { addedNodes } of changes) addedNodes.forEach(observe);
    follow();
  });
  changes.observe(rows, { childList: true });
  const listening = new AbortController();
  const listen = { passive: true, signal: listening.signal };
  box.addEventListener("scroll", () => box.scrollTop !== top && look(), listen);
  // What somebody opens in the list stays under their hand.
  const act = ({ target }: Event) => (box.contains(target as Node) ? (sentTo = null) : goOn());
  for (const kind of ["pointerdown", "keydown"]) addEventListener(kind, act, listen);
  look();
  return {
    go,
    goOn,
    end() {
      sizes.disconnect();
      changes.disconnect();
      listening.abort();
    },
  };
}

/** The first thing that begins below this line of the window, or a text that reaches across it. */
function firstBelow(line: number, parent: Element, room?: Element): Element | undefined {
  for (const one of parent.children) {
    const { top, bottom } = one.getBoundingClientRect();
    if (one === room || bottom <= line) continue;
    if (top >= line || (!one.firstElementChild && one.textContent)) return one;
    const first = firstBelow(line, one);
    if (first) return first;
  }
  return undefined;
}

/** Whether the browser keeps the lines in place itself, except at both ends of a list. */
const holdsLines = (): boolean => CSS.supports("overflow-anchor", "auto");

const NEAR_END = 48;

export const isAtEnd = ({ scrollTop, clientHeight, scrollHeight }: HTMLElement, near = NEAR_END): boolean =>
  scrollTop + clientHeight >= scrollHeight - near;

/** The last action, which stands at the top unless there is more room than the story needs from there. */
const latestOf = (list: HTMLElement): Element | undefined =>
  [...list.querySelectorAll(".msg.user")].at(-1) ?? [...list.querySelectorAll(".msg")].at(-1);
