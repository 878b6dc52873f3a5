import type { Told } from "../../contract/library-changes";
import type { Host } from "./host";
import { listen } from "./listen";

const CHOSEN = "ltxy-settings-change";

/** The page over which the reader has changed their settings follows them at once. */
export const tellOfSettings = (): boolean => dispatchEvent(new Event(CHOSEN));

/**
 * Runs when what the page shows may have changed: when the reader or the connection comes back or the settings are others,
 * and in the application as soon as anything is stored. Gives what ends that.
 */
export function followOthers(
  { application }: Host,
  look: () => unknown,
  shows: (told: Told) => boolean = () => true,
): () => void {
  // Back on a page that the browser had put away, nobody hears of the focus.
  const comeBack = ({ persisted }: PageTransitionEvent) => persisted && look();
  const ends = [
    application?.onTold(told => told.some(shows) && look()),
    listen({ focus: look, pageshow: comeBack, online: look, [CHOSEN]: look }),
  ];
  return () => {
    for (const end of ends) end?.();
  };
}
