declare global {
  interface Document {
    /** Only young Chromium browsers have it. */
    ariaNotify?(words: string): void;
  }
}

/** A screen reader is a program of its own, and nothing tells the page when it knows what has come and gone there. */
const KNOWN_MS = 100;

/** Until words that were spoken go. */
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
  onceKnown(() => region.append(line));
  setTimeout(() => line.remove(), SPOKEN_MS);
}

/**
 * Calls back when those who listen to the page know it as it is now. Before, what is said of it would be lost. Gives what
 * stops that.
 */
export function onceKnown(then: () => void): () => void {
  const timer = setTimeout(then, KNOWN_MS);
  return () => clearTimeout(timer);
}

/**
 * Wherever a button was pressed, an unseen caret may be left. The screen reader Orca follows it before the focus: when its
 * place goes, with a dialog that opens or closes, what has the focus then would go unsaid.
 */
export function dropCaret(): void {
  const selection = getSelection();
  if (selection?.isCollapsed && !document.activeElement?.matches("input, textarea")) selection.removeAllRanges();
}

const REGION = "ui-spoken";

function makeRegion(): HTMLElement {
  const region = document.createElement("div");
  region.id = REGION;
  region.className = "ui-hidden";
  region.setAttribute("role", "status");
  // At its end it would make a page that fills the window a little longer than that.
  document.body.prepend(region);
  return region;
}
