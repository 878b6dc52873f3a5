import type { Told } from "../../contract/library-changes";

interface HostEvents {
  onTold(listener: (told: Told[]) => void): () => void;
}

/**
 * Runs when others may have changed what the page shows: when the reader comes back to it, and in the application as soon
 * as it is stored. Gives what ends that.
 */
export function followOthers(look: () => unknown, shows: (told: Told) => boolean = () => true): () => void {
  const { readerWindow, studioWindow } = globalThis as { [bridge: string]: unknown };
  const host = (readerWindow ?? studioWindow) as HostEvents | undefined;
  const leave = host?.onTold(told => told.some(shows) && look());
  addEventListener("focus", look);
  return () => {
    leave?.();
    removeEventListener("focus", look);
  };
}
