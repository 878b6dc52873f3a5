import type { UnsavedPart } from "./library-link";
import type { SaveQueue } from "./save-queue";

/** After the first save that held only what its caller had named. */
const PAUSE_MS = 5000;
/** Less than half a frame: the user may be typing or scrolling. */
const STRETCH_MS = 5;

/**
 * Who names what has changed may forget a part of it, which would be lost if the application ended without closing. The
 * returned function has everything looked through a little later, and saves what it finds.
 */
export function createForgottenChanges(unsaved: () => Iterable<UnsavedPart>, save: SaveQueue["save"]): () => void {
  let isWaiting = false;

  async function look(): Promise<void> {
    isWaiting = false;
    let started = performance.now();
    for (const [changed, ...members] of unsaved()) {
      // The save queue tells the user of a failure.
      if (changed) save(changed, ...members).catch(() => {});
      if (performance.now() - started < STRETCH_MS) continue;
      await new Promise(done => setTimeout(done));
      started = performance.now();
    }
  }

  return () => {
    if (isWaiting) return;
    isWaiting = true;
    setTimeout(() => void look(), PAUSE_MS);
  };
}
