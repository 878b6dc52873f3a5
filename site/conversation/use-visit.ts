import { useEffect, useLayoutEffect } from "react";
import { change } from "../controls/store";
import { useHost } from "../requests/host";
import { followOthers } from "../requests/news";
import { useReturn } from "../requests/session";
import { beginVisit, meetOthers } from "./conversations";
import type { PlaySession } from "./play-session";
import { leave } from "./unsent-line";

/** Loads a page's conversations, keeps them up to date, and keeps what is typed when the page goes. */
export function useVisit(session: PlaySession, words = ""): void {
  const host = useHost();
  // Before the first picture, which would hold up the requests.
  useLayoutEffect(() => beginVisit(session, words), [session, words]);
  useEffect(() => followOthers(host, () => void meetOthers(session)), [host, session]);
  useReturn(() => {
    if (!session.visit) return;
    change(session, { alert: "" });
    void meetOthers(session);
  });
  useEffect(() => {
    const go = () => leave(session.place, session.line);
    addEventListener("beforeunload", go);
    return () => removeEventListener("beforeunload", go);
  }, [session]);
}
