import type { Told } from "../../contract/library-changes";
import type { Host } from "./host";

/**
 * Runs when others may have changed what the page shows: when the reader comes back to it, and in the application as soon
 * as it is stored. Gives what ends that.
 */
export function followOthers(
  { application }: Host,
  look: () => unknown,
  shows: (told: Told) => boolean = () => true,
): () => void {
  const leave = application?.onTold(told => told.some(shows) && look());
  addEventListener("focus", look);
  return () => {
    leave?.();
    removeEventListener("focus", look);
  };
}
