import { useEffect, useLayoutEffect } from "react";
import { change, usePart } from "../controls/store";
import { useHost } from "../requests/host";
import { listen } from "../requests/listen";
import { followOthers } from "../requests/news";
import { useReturn } from "../requests/session";
import { beginVisit, meetOthers } from "./conversations";
import { resumeEditing } from "./kept-edit";
import { comeBack, type Play } from "./play-state";
import { leave } from "./unsent-line";

/** Loads a page's conversations, keeps them up to date, and keeps what is typed when the page goes. */
export function useVisit(play: Play, words = ""): void {
  const host = useHost();
  // Before the first picture, which would hold up the requests.
  useLayoutEffect(() => beginVisit(play, words), [play, words]);
  useEffect(() => followOthers(host, () => void meetOthers(play)), [host, play]);
  const opened = usePart(play, ({ opening, openId }) => (opening.state === "ready" ? openId : ""));
  useEffect(() => {
    if (opened) void resumeEditing(play);
  }, [opened, play]);
  useReturn(() => {
    if (!play.visit) return;
    change(play, { alert: "" });
    void meetOthers(play);
  });
  useEffect(() => {
    const go = () => leave(play.line);
    const goOn = () => void comeBack(play).catch(() => {}); // the next letter tells that somebody is here
    // A window of the application ends right behind the first, and phones know the second alone.
    return listen({ beforeunload: go, pagehide: go, pageshow: goOn, focus: goOn });
  }, [play]);
}
