import { useEffect } from "react";
import type { Profile } from "../../contract/online";
import { useHost } from "../requests/host";
import { listen } from "../requests/listen";
import { followOthers } from "../requests/news";
import { useSession } from "../requests/session";
import { onSpent, siteApi } from "../requests/site-api";
import { type Loaded, useLoaded } from "./use-loaded";

/** Tells every place that shows the reader's profile that it has changed. */
const CHANGED = "ltxy-profile-change";

/** Who the reader is to others. All who show it follow a change at once. */
export function useOwnProfile(wishes: { isReadOnce?: boolean } = {}): Loaded<Profile> {
  const { user } = useSession();
  const read = async () => (await siteApi.get<{ profile: Profile }>("/user/profile")).profile;
  const profile = useLoaded(read, user?.id ?? null, wishes);
  const { reload } = profile;
  useEffect(() => listen({ [CHANGED]: reload }), [reload]);
  return profile;
}

/**
 * For whoever has changed what the reader is or has. What it gives never fails: without an answer everything else shows the
 * old state a while longer.
 */
export function useTellChange(): () => Promise<unknown> {
  const { refresh } = useSession();
  return () => {
    dispatchEvent(new Event(CHANGED));
    return refresh().catch(console.warn);
  };
}

/** Keeps the reader's points and name up to date: after what has cost points, and when they come back to the window. */
export function useFreshUser(): void {
  const host = useHost();
  const { user, refresh } = useSession();
  const id = user?.id;
  useEffect(() => {
    if (!id) return undefined;
    const look = () => void refresh().catch(console.warn);
    const ends = [onSpent(look), followOthers(host, look)];
    return () => {
      for (const end of ends) end();
    };
  }, [host, id, refresh]);
}
