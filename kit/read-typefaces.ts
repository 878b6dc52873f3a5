/** No page waits longer than this. */
const PATIENCE_MS = 300;

/**
 * The typefaces of every page, with a text that needs the files which are fetched ahead, and no others: the arrow and the
 * letter lie among the common characters.
 */
export const everyPage = {
  '1em "UI Tool Marks", "UI Book Marks"': "，",
  '1em "Noto Sans SC Variable", "Noto Serif SC Variable"': "→a",
};

/**
 * Settles when the browser has read what these texts need of their typefaces. A page that is laid out before is laid out
 * in others, and then once more.
 */
export async function readTypefaces(fonts: Record<string, string>): Promise<void> {
  const patience = new Promise(done => setTimeout(done, PATIENCE_MS));
  await Promise.race([patience, Promise.all(Array.from(document.querySelectorAll("link"), hasLoaded))]);
  const faces = Object.entries(fonts).map(([font, text]) => document.fonts.load(font, text));
  await Promise.race([patience, Promise.allSettled(faces)]);
}

function hasLoaded(link: HTMLLinkElement): unknown {
  if (link.rel !== "stylesheet" || link.sheet) return;
  return new Promise(done => link.addEventListener("load", done, { once: true }));
}
