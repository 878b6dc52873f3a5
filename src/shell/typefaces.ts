/** No page waits longer than this for its typefaces. */
const PATIENCE_MS = 1000;

/**
 * Keeps a freshly drawn area invisible until the typefaces of all its texts are there, so that it appears in one piece.
 * Later texts need few new slices, which arrive within a moment.
 */
export async function showWhenTypeset(area: HTMLElement): Promise<void> {
  area.style.opacity = "0";
  // Layout is what asks for typefaces.
  area.getBoundingClientRect();
  await Promise.race([document.fonts.ready, new Promise(resolve => setTimeout(resolve, PATIENCE_MS))]);
  area.style.opacity = "";
}
