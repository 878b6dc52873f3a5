import { unixNow } from "../contract/unix-time";
import { addEarlierRecords, type CheckinRecords } from "./account/checkin";
import { createRealNames, type RealNameRecords } from "./account/real-names";
import { createPosts, type ForumRecords } from "./community/forum";
import type { RoomRecords } from "./community/room-records";
import { createRooms } from "./community/rooms";
import type { ModelKeepingRecords } from "./console/model-keeping";
import { earlierCalls } from "./console/model-use";
import { createReports, earlierViolations, type ReportRecords } from "./console/reports";
import type { LookRecords } from "./console/site-look";
import { accounts } from "./content/account";
import { announcements } from "./content/announcements";
import { comments } from "./content/comments";
import { conversations } from "./content/conversations";
import { forcedWords } from "./content/forced-words";
import { contact, look } from "./content/look";
import { models } from "./content/models";
import { notices } from "./content/notices";
import { people } from "./content/people";
import { tickets } from "./content/tickets";
import { weekly } from "./content/weekly";
import type { ExploreRecords } from "./explore/explore";
import { type WeeklyRecords, weekOf } from "./explore/weekly";
import { countFree, FREE_IN_WORLD } from "./libraries/bills";
import { createModels } from "./libraries/models";
import { createRuleThreads, type RuleThreads } from "./play/authors-rules";
import type { SpeechRecords } from "./play/speech";
import { createLedger } from "./readers/ledger";
import { createPeople } from "./readers/people";
import { createMedia } from "./requests/media";
import { createOrders, type Orders } from "./requests/orders";
import type { WorkRecords } from "./works/work-records";
import { createWorks } from "./works/work-shelf";
import { firstRevisions } from "./worlds/reviews";
import { createWorlds } from "./worlds/worlds";

/** Everything that the service knows. It is made anew at each start. */
export interface Site
  extends ExploreRecords,
    WeeklyRecords,
    CheckinRecords,
    LookRecords,
    SpeechRecords,
    RoomRecords,
    ForumRecords,
    WorkRecords,
    ReportRecords,
    ModelKeepingRecords,
    RealNameRecords {
  orders: Orders;
  startRegexWorker: RuleThreads;
}

/** `service` is where the site's own models are asked. */
export async function createSite(service: { baseUrl: string; key: string }): Promise<Site> {
  const startedAt = unixNow();
  const media = createMedia();
  const worlds = createWorlds(startedAt);
  const at = (hoursAgo: number) => startedAt - Math.round(hoursAgo * 3600);
  const site: Site = {
    startedAt,
    people: await createPeople(people, startedAt),
    notices: new Map(
      people.map(({ id }) => [
        id,
        notices.flatMap(({ to, title, content, hoursAgo, isRead: is_read = false }, place) =>
          to === id ? [{ id: `notice-${place + 1}`, title, content, is_read, created_at: at(hoursAgo) }] : [],
        ),
      ]),
    ),
    outcomes: new Map(),
    orders: createOrders(),
    announcements: announcements.map(({ title, content, isImportant = false }, place) => ({
      id: `announcement-${announcements.length - place}`,
      title,
      content,
      is_important: isImportant,
    })),
    look: structuredClone(look),
    contact: { ...contact },
    peers: [],
    tickets: tickets.map(({ by, category, content, contact = "", hoursAgo, reply = "", isClosed }, place) => ({
      id: `ticket-${place + 1}`,
      user_id: by,
      category,
      content,
      contact,
      status: isClosed ? "closed" : reply ? "resolved" : "pending",
      reply,
      created_at: at(hoursAgo),
    })),

    media,

    startRegexWorker: createRuleThreads(),

    worlds,
    withdrawn: new Map(),
    revisions: firstRevisions(worlds, startedAt),
    comments: comments.flatMap(
      ({ world, by, text, rating = 0, isAnonymous = false, hoursAgo, replies = [] }, place) => {
        const id = `comment-${place + 1}`;
        const comment = { app_id: world, user_id: by, content: text, rating, is_anonymous: isAnonymous };
        return [
          { ...comment, id, created_at: at(hoursAgo) },
          ...replies.map((reply, place) => ({
            id: `${id}-${place + 1}`,
            app_id: world,
            user_id: reply.by,
            content: reply.text,
            rating: 0,
            is_anonymous: reply.isAnonymous ?? false,
            created_at: at(reply.hoursAgo),
            parent_id: id,
          })),
        ];
      },
    ),
    reports: [],
    rooms: createRooms(startedAt),
    posts: createPosts(startedAt),
    weekly: new Map([
      [weekOf(Date.now()), { app_ids: weekly.worlds, note: weekly.note, updated_at: startedAt, updated_by: "" }],
    ]),
    experiences: new Map(),
    forcedWords: [...forcedWords],
    violations: earlierViolations(startedAt),
    sealedArchives: new Set(),

    works: createWorks(startedAt, media),

    libraries: new Map(),
    models: createModels(models, service),
    modelService: service,
    scans: new Map(),
    configurations: new Map(),
    ledger: createLedger(earlierCalls(startedAt)),
    replies: new Map(),
    freeReplies: new Map(),
    spoken: new Map(),
    props: new Map(accounts.map(({ reader, props }) => [reader, new Map(Object.entries(props))])),
    checkins: new Map(),
    realNames: createRealNames(),
  };
  site.reports = createReports(site);
  addEarlierRecords(site);
  for (const { reader, world, isFreeNoMore } of conversations)
    if (isFreeNoMore) countFree(site, reader, world, FREE_IN_WORLD);
  return site;
}
