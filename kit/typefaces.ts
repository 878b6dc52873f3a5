import { element, html } from "./markup";

/** No page waits longer than this for its typefaces. */
const PATIENCE_MS = 1000;
/** The page on the screen comes first. */
const AHEAD_MS = 500;

/**
 * Keeps a freshly drawn area invisible until the typefaces of all its texts are there, so that it appears in one piece.
 * Later texts need few new slices, which arrive within a moment.
 */
export async function showWhenTypeset(area: HTMLElement): Promise<void> {
  // Layout is what asks for typefaces.
  area.getBoundingClientRect();
  if (document.fonts.status === "loaded") return;
  area.style.opacity = "0";
  await Promise.race([document.fonts.ready, new Promise(resolve => setTimeout(resolve, PATIENCE_MS))]);
  area.style.opacity = "";
}

/** Fetches what a story needs of its typefaces before it is opened, so that all its words are there at once. */
export function prepareTypefaces(story: string, actions: string): void {
  setTimeout(() => {
    // Layout asks for each character's file alone. What doesn't arrive now is asked for once more when it is shown.
    const sample = element(html`<div aria-hidden="true" style="position:fixed;visibility:hidden">
      <p class="wr-prose">${characters(story)}</p><p class="wr-hand">${characters(actions)}</p>
    </div>`);
    document.body.append(sample);
    sample.getBoundingClientRect();
    sample.remove();
  }, AHEAD_MS);
}

const characters = (text: string): string => [...new Set(text)].join("");
