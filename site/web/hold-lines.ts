import { holdsLines } from "../conversation/story-scroll";

/** Lists that are read upwards: older messages come in above, and those far away have only about their height. */
const LISTS = ".chat-body, .l-messages";
const ROWS = ".msg, .l-msg";

/**
 * Keeps the lines that are read in their place while what stands above them comes or changes its height, in browsers
 * that don't do so by themselves.
 */
export function holdLines(): void {
  if (holdsLines()) return;
  const held = new WeakSet<Element>();
  const listen = ({ target: box }: Event) => {
    if (!(box instanceof HTMLElement) || !box.matches(LISTS) || held.has(box)) return;
    held.add(box);
    hold(box);
  };
  addEventListener("scroll", listen, { capture: true, passive: true });
}

function hold(box: HTMLElement): void {
  const rows = () => [...box.querySelectorAll(ROWS)];
  const placeOf = (one: Element) => one.getBoundingClientRect().top - box.getBoundingClientRect().top + box.scrollTop;
  let row: Element | undefined;
  let place = 0;
  let scrolled = 0;
  let wasAtEnd = false;
  const look = () => {
    const { top } = box.getBoundingClientRect();
    row = rows().find(one => one.getBoundingClientRect().bottom > top);
    place = row ? placeOf(row) : 0;
    scrolled = box.scrollTop;
    wasAtEnd = scrolled + box.clientHeight >= box.scrollHeight - 1;
  };
  const follow = () => {
    const moved = row?.isConnected ? placeOf(row) - place : 0;
    // Rows that became lower for a moment have drawn the end of the list, and the list with it, upwards.
    const hasGivenWay = wasAtEnd && box.scrollTop < scrolled;
    // Otherwise the page itself has just moved the list.
    if (moved && (hasGivenWay || box.scrollTop === scrolled)) box.scrollTop = scrolled + moved;
    look();
  };
  const sizes = new ResizeObserver(follow);
  const observe = () => {
    for (const one of rows()) sizes.observe(one);
  };
  new MutationObserver(observe).observe(rows()[0]?.parentElement ?? box, { childList: true });
  // Where it was moved from here, rows may have come since.
  box.addEventListener("scroll", () => box.scrollTop !== scrolled && follow(), { passive: true });
  observe();
  look();
}
