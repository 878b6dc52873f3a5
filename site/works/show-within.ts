/** Scrolls a list so that one of its items is seen, and nothing but the list. */
export function showWithin(list: HTMLElement | null, item: Element | null | undefined): void {
  if (!list || !item) return;
  const [box, place] = [list.getBoundingClientRect(), item.getBoundingClientRect()];
  if (place.top < box.top || place.bottom > box.bottom) list.scrollTop += place.top - box.top - box.height / 3;
  if (place.left < box.left || place.right > box.right) list.scrollLeft += place.left - box.left - box.width / 3;
}
