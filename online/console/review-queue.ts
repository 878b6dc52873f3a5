import { type InspectedWork, LONGEST_REASON, type ReviewEntry } from "../../contract/administration";
import { type Fields, textOf } from "../../contract/loose-values";
import { shelfEntry } from "../../service/replica-studio-drafts";
import { studioDraftView } from "../../service/replica-studio-views";
import { nameOf } from "../readers/people";
import { existing, type Table, type UserCall } from "../requests/call";
import { pageOf, readOptional, searchFor } from "../requests/fields";
import { decide, type ReviewRecords, type Revision } from "../worlds/reviews";
import { findBegun, likesOf } from "../worlds/worlds";

/** Worlds that wait for a decision, and those that can be taken down. */
export const reviewQueue: Table<ReviewRecords> = {
  administrators: {
    "GET /admin/review": ({ site }, { keywords, page }) => {
      const isFound = searchFor(keywords);
      const found = queueOf(site)
        .map(revision => entryOf(site, revision))
        .filter(({ name, summary, author_name }) => isFound([name, summary, author_name]));
      return { apps: pageOf(found, { page }, 10), total: found.length };
    },
    // `status` is what stood beside the work when somebody decided.
    "POST /admin/review": ({ site }, { revision_id, action, note, status }) => {
      if (action !== "approve" && action !== "reject") throw new Error("请选择通过或驳回。");
      decide(site, textOf(revision_id), {
        isApproved: action === "approve",
        note: readOptional(note, LONGEST_REASON),
        mayTakeDown: status !== "pending",
      });
      return { status: action === "approve" ? "published" : "rejected" };
    },
    "GET /admin/review/app": inspect,
  },
};

/** One for each world: the edition that waits, or the one that readers have. Who waits longest comes first. */
function queueOf({ revisions, worlds }: ReviewRecords): Revision[] {
  const waiting = revisions.filter(one => one.status === "pending");
  const names = new Set(waiting.map(one => one.world.id));
  const published = revisions.filter(
    ({ world, status }) => status === "approved" && worlds.get(world.id)?.book === world.book && !names.has(world.id),
  );
  return [...waiting.toReversed(), ...published];
}

const entryOf = ({ people }: ReviewRecords, { id, author_id, status, world }: Revision): ReviewEntry => ({
  id: world.id,
  name: world.book.title,
  status: status === "pending" ? "pending" : "published",
  author_name: nameOf(people, author_id),
  summary: world.book.summary ?? "",
  review_revision_id: id,
});

/** The work as the studio shows it to its author. */
function inspect({ site }: UserCall<ReviewRecords>, { id }: Fields): InspectedWork {
  const revision = existing(queueOf(site).find(one => one.world.id === id));
  const { book } = revision.world;
  const { app, config } = studioDraftView({ db: { books: [book], saves: [] } }, shelfEntry(book));
  const world = findBegun(site, book.id);
  const { status, author_name } = entryOf(site, revision);
  const settings = { ...config };
  return {
    app: {
      name: app.name,
      status,
      audience: app.audience,
      age_rating: config.source_age_rating || "",
      lang: app.lang,
      summary: app.summary,
      description: app.description,
      play_count: world?.plays.ever ?? 0,
      like_count: world ? likesOf(world) : 0,
      show_in_ranking: 1,
    },
    config: settings,
    parsed: settings,
    author_name,
    tags: app.tags.map(tag => tag.name),
  };
}
