import { useEffect, useEffectEvent } from "react";
import type { Notice } from "../../contract/online";
import { listen } from "../requests/listen";
import { siteApi } from "../requests/site-api";
import { type Loaded, useLoaded } from "./use-loaded";

export interface Notices {
  items: Notice[];
  unread: number;
}

const READ = "ltxy-notices-read";

/** What the reader was told. All who show it know at once when it has been read. */
export function useOwnNotices(userId: string | null, part?: string): Loaded<Notices> {
  const notices = useLoaded<Notices>(() => siteApi.get("/user/notifications"), userId, { part });
  const markRead = useEffectEvent(() =>
    notices.change(({ items }) => ({ unread: 0, items: items.map(item => ({ ...item, is_read: true })) })),
  );
  useEffect(() => listen({ [READ]: () => markRead() }), []);
  return notices;
}

export async function readAllNotices([newest]: Notice[]): Promise<void> {
  await siteApi.post("/user/notifications/read", { all: true, seen: newest?.id });
  dispatchEvent(new Event(READ));
}
