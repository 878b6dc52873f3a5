import type { Told } from "../../contract/library-changes";
import type { Host } from "./host";

/**
 * Runs when others may have changed what the page shows: when the reader or the connection comes back, and in the
 * application as soon as it is stored. Gives what ends that.
 */
export function followOthers(
  { application }: Host,
  look: () => unknown,
  shows: (told: Told) => boolean = () => true,
): () => void {
  const leave = application?.onTold(told => told.some(shows) && look());
  const returns = ["focus", "online"];
  for (const type of returns) addEventListener(type, look);
  return () => {
    leave?.();
    for (const type of returns) removeEventListener(type, look);
  };
}
