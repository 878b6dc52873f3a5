import { useEffect, useEffectEvent } from "react";
import type { Announcement } from "../../contract/online";
import { useOwnNotices } from "../controls/own-notices";
import { useOwnProfile } from "../controls/own-profile";
import { useLoaded } from "../controls/use-loaded";
import { recall, remember } from "../requests/page-memory";
import { siteApi } from "../requests/site-api";

/**
 * What the frame says besides the page. It asks for both lists again when somebody signs in or out, and when pictures are
 * switched on or off.
 */
export function useFrameNews(userId: string | null, isPictureless: boolean) {
  const part = `${userId}:${isPictureless}`;
  const announcements = useLoaded(() => siteApi.list<Announcement>("/system/announcements"), "site", {
    part,
    isReadOnce: true,
  });
  const notices = useOwnNotices(userId, part);
  const medals = useOwnProfile({ isReadOnce: true }).value?.medals ?? [];
  return { announcements, notices, medals: medals.filter(({ worn }) => worn) };
}

const WAIT_MS = 1200;

/**
 * Calls `open` a moment after announcements have come that the reader doesn't know, unless today was enough of them. Those that
 * come while they are open are being read.
 */
export function useAnnouncing(announcements: Announcement[], areOpen: boolean, open: () => void): void {
  const show = useEffectEvent(open);
  const areRead = useEffectEvent(() => areOpen);
  useEffect(() => {
    if (areRead()) return undefined;
    const leaving = new AbortController();
    const begin = () => {
      const timer = setTimeout(tryToOpen, WAIT_MS);
      leaving.signal.addEventListener("abort", () => clearTimeout(timer));
    };
    function tryToOpen(): void {
      if (!announcements.some(isNew) || recall(todaysKey())) return;
      // Whoever writes isn't interrupted.
      if (document.activeElement?.matches(TEXT_FIELDS))
        document.activeElement.addEventListener("blur", begin, { once: true, signal: leaving.signal });
      else if (!document.querySelector("dialog[open], .mobile-open")) show();
    }
    begin();
    return () => leaving.abort();
  }, [announcements]);
}

const TEXT_FIELDS = "textarea, [contenteditable], iframe, input:not([type=checkbox], [type=radio], [type=range])";

/** The day turns with universal time. */
const todaysKey = () => `bm_ann_dismiss_${new Date().toISOString().slice(0, 10)}`;

export const dismissForToday = (): void => remember(todaysKey(), "1");

const KNOWN = "bm_ann_known";

const isNew = ({ id }: Announcement): boolean => !recall(KNOWN)?.split(" ").includes(id);

/** The reader says so of all that stand there. */
export const knowAnnouncements = (announcements: Announcement[]): void =>
  remember(KNOWN, announcements.map(({ id }) => id).join(" "));
