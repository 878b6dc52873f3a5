import type { Told } from "../../contract/library-changes";
import type { Host } from "./host";
import { listen } from "./listen";

/**
 * Runs when others may have changed what the page shows: when the reader or the connection comes back, and in the
 * application as soon as it is stored. Gives what ends that.
 */
export function followOthers(
  { application }: Host,
  look: () => unknown,
  shows: (told: Told) => boolean = () => true,
): () => void {
  const ends = [application?.onTold(told => told.some(shows) && look()), listen({ focus: look, online: look })];
  return () => {
    for (const end of ends) end?.();
  };
}
