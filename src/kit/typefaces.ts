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

/** Fetches what a story needs of its typefaces before it is opened, so that all its words are there at once. */
export function prepareTypefaces(story: string, actions: string): void {
  const texts = { '1em "Noto Serif SC Variable"': story, '500 1em "LXGW WenKai"': actions };
  // The page on the screen comes first: once it is laid out, it waits for its own typefaces.
  requestAnimationFrame(async () => {
    await document.fonts.ready;
    // What doesn't arrive now is asked for once more when it is shown.
    for (const [face, text] of Object.entries(texts)) document.fonts.load(face, text).catch(() => {});
  });
}
