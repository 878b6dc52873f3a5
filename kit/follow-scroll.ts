const followed = new WeakSet<Element>();

/** Tells from now on where somebody is in an area that is drawn anew now and then. Gives true for a new one, which is to be put there. */
export function followScroll(area: Element, remember: (offset: number) => void): boolean {
  if (followed.has(area)) return false;
  followed.add(area);
  // One that has just been taken away would say that it stands at its beginning.
  area.addEventListener("scroll", () => area.isConnected && remember(area.scrollTop), { passive: true });
  return true;
}
