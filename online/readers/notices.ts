import { randomUUID } from "node:crypto";
import type { Notice, NoticeKind } from "../../contract/online";
import { unixNow } from "../../contract/unix-time";
import type { User } from "./people";

export interface NoticeRecords {
  notices: Notices;
}

/** By user, newest first. */
export type Notices = Map<string, Notice[]>;

/** Otherwise a line that begins with an Arabic name runs from right to left. */
const LEFT_TO_RIGHT = "\u200e";

/** Tells somebody what others have done, unless they don't want to hear of it. Nobody is told of their own doing. */
export function notify(
  notices: Notices,
  to: User | undefined,
  kind: NoticeKind,
  { title, content = "", by }: { title: string; content?: string; by?: User },
): void {
  if (!to || to === by || !wants(to, kind)) return;
  const line = by && title.startsWith(by.name) ? `${LEFT_TO_RIGHT}${title}` : title;
  const notice = { id: randomUUID(), title: line, content, is_read: false, created_at: unixNow() };
  notices.set(to.id, [notice, ...noticesOf(notices, to)]);
}

/** Comments of every kind have a switch of their own besides. */
const wants = ({ settings }: User, kind: NoticeKind): boolean =>
  !settings.blocked_notify_types.includes(kind) &&
  !(kind.includes("comment") && settings.prefs.comment_notify === false);

export const noticesOf = (notices: Notices, { id }: User): Notice[] => notices.get(id) ?? [];
