import { useSyncExternalStore } from "react";
import type { PlaySession, PlayState } from "./play-session";

/** A part of what the page shows. It must be a value that stands in the state, or a text or number made of it. */
export function usePlay<Part>(session: PlaySession, pick: (state: PlayState) => Part): Part {
  return useSyncExternalStore(
    listener => {
      session.listeners.add(listener);
      return () => session.listeners.delete(listener);
    },
    () => pick(session.state),
  );
}
