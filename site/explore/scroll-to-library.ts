/** Brings the list of worlds into view, and with `focus` the keyboard too. */
export function scrollToWorldLibrary({ focus = false, smooth = false } = {}): void {
  requestAnimationFrame(() => {
    const library = document.getElementById("l-world-library");
    if (!library) return;
    const isSmooth = smooth && !matchMedia("(prefers-reduced-motion: reduce)").matches;
    library.scrollIntoView({ block: "start", behavior: isSmooth ? "smooth" : "instant" });
    const heading = focus && library.querySelector("h2");
    if (!heading) return;
    heading.tabIndex = -1;
    heading.focus({ preventScroll: true });
  });
}
