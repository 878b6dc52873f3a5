import { randomUUID } from "node:crypto";
import type { Book } from "../../contract/library";
import { unixNow } from "../../contract/unix-time";
import { ServiceRefusal } from "../../service/service-request";
import { submissions } from "../content/submissions";
import { type NoticeRecords, notify } from "../readers/notices";
import type { User } from "../readers/people";
import { alreadyHandled } from "../requests/call";
import { findBegun, newWorld, type World, type WorldRecords, type Worlds, worldOf } from "./worlds";

export interface ReviewRecords extends WorldRecords, NoticeRecords {
  /** Newest first. */
  revisions: Revision[];
}

/** An edition that an author has published. Others see it once it has been approved. */
export interface Revision {
  id: string;
  author_id: string;
  /** As it was handed in; later changes don't reach it. */
  world: World;
  /** Of the draft. */
  version: number;
  status: "pending" | "approved" | "rejected";
  note: string;
}

const newRevision = (id: string, world: World, version = 1, status: Revision["status"] = "pending"): Revision => ({
  id,
  author_id: world.author_id,
  world,
  version,
  status,
  note: "",
});

/** Takes an edition into the queue. It takes the place of an earlier one that still waits. */
export function handIn({ revisions }: ReviewRecords, author: User, book: Book, version: number): void {
  const waiting = revisions.findIndex(one => one.world.id === book.id && one.status === "pending");
  if (waiting >= 0) revisions.splice(waiting, 1);
  revisions.unshift(newRevision(randomUUID(), newWorld(structuredClone(book), author.id, unixNow()), version));
}

/** The latest revision of a work. */
export const revisionOf = ({ revisions }: ReviewRecords, bookId: string): Revision | undefined =>
  revisions.find(one => one.world.id === bookId);

/**
 * Approved, an edition stands on everybody's shelf. Rejected, it goes, and with it what was published of it: only who saw
 * it published `mayTakeDown`, and nobody who still took it for waiting.
 */
export function decide(
  site: ReviewRecords,
  revisionId: string,
  { isApproved, note, mayTakeDown = false }: { isApproved: boolean; note: string; mayTakeDown?: boolean },
): void {
  const revision = site.revisions.find(one => one.id === revisionId);
  if (!revision) throw new ServiceRefusal("作者已更新或删除这个作品，请重新查看后再操作。", 409);
  const { world, author_id, status } = revision;
  const { id, book } = world;
  if (status === "rejected" || (status === "approved" && (isApproved || !mayTakeDown))) throw alreadyHandled();
  const known = findBegun(site, id);
  const isTakenDown = status === "approved";
  if (isTakenDown && known?.book !== book) throw new ServiceRefusal("作品已有新版本，请刷新后再操作。", 409);
  // What readers have made of a world outlives its editions.
  if (isApproved) site.worlds.set(id, { ...world, published_at: unixNow(), ...(known && readersPart(known)) });
  else if (isTakenDown) takeOffShelf(site, id);
  revision.status = isApproved ? "approved" : "rejected";
  revision.note = note;
  notify(site.notices, site.people.users.get(author_id), "system", {
    title: `《${book.title}》${isApproved ? "已通过审阅" : isTakenDown ? "已下架" : "未通过审阅"}`,
    content: note,
  });
}

const readersPart = ({
  plays,
  likes,
  favourites,
  ratings,
  earlier_ratings,
  allow_derivatives,
  published_at,
}: World) => ({
  plays,
  likes,
  favourites,
  ratings,
  earlier_ratings,
  allow_derivatives,
  published_at,
});

/** What stood on the site from its beginning has been approved; some others wait. */
export const firstRevisions = (worlds: Worlds, startedAt: number): Revision[] => [
  ...submissions.map(content => newRevision(`revision-${content.id}`, worldOf(content, startedAt))),
  ...[...worlds.values()].map(world => newRevision(`revision-${world.id}`, world, 1, "approved")),
];

/** Takes a work out of the queue and from everybody's shelf. */
export function withdrawWorld(site: ReviewRecords, bookId: string): void {
  takeOffShelf(site, bookId);
  site.revisions = site.revisions.filter(one => one.world.id !== bookId);
}

function takeOffShelf({ worlds, withdrawn }: ReviewRecords, id: string): void {
  const world = worlds.get(id);
  if (world) withdrawn.set(id, world);
  worlds.delete(id);
}
