declare global {
  interface Document {
    /** Only young Chromium browsers have it. */
    ariaNotify?(words: string): void;
  }
}

/** Until the words are put in, so that the region is known by then, and until they go. */
const KNOWN_MS = 100;
const SPOKEN_MS = 3000;

/** Speaks to those who listen to the page, wherever the focus is. */
export function speak(words: string): void {
  if (document.ariaNotify) {
    document.ariaNotify(words);
    return;
  }
  const region = document.getElementById(REGION) ?? makeRegion();
  const line = document.createElement("p");
  line.textContent = words;
  setTimeout(() => region.append(line), KNOWN_MS);
  setTimeout(() => line.remove(), SPOKEN_MS);
}

const REGION = "ui-spoken";

function makeRegion(): HTMLElement {
  const region = document.createElement("div");
  region.id = REGION;
  region.className = "ui-hidden";
  region.setAttribute("role", "status");
  document.body.append(region);
  return region;
}
