import type { Announcement, SiteContact, SiteLook, Ticket } from "../contract/online";
import { unixNow } from "../contract/unix-time";
import type { MediaLoader } from "../src/story/embedded-media";
import { createRuleThreads, type RuleThreads } from "./authors-rules";
import { countFree, FREE_IN_WORLD, type FreeReplies, type ReplyCost } from "./bills";
import { addEarlierRecords } from "./checkin";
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
import type { StoredComment } from "./explore";
import { createPosts, type Post } from "./forum";
import { createLedger, type Ledger } from "./ledger";
import type { Libraries } from "./libraries";
import { createMedia, type Media } from "./media";
import { earlierCalls } from "./model-use";
import { createModels, type ModelService, type StoredConfiguration, type StoredModel } from "./models";
import type { Notices } from "./notices";
import { createOrders, type Orders } from "./orders";
import type { Outcomes } from "./outcomes";
import { createPeople, type People } from "./people";
import { createRealNames, type RealNames } from "./real-names";
import { createReports, earlierViolations, type Report } from "./reports";
import { firstRevisions, type Revision } from "./reviews";
import { createRooms, type Room } from "./rooms";
import { type Picks, weekOf } from "./weekly";
import type { Works } from "./work-records";
import { createWorks } from "./work-shelf";
import { createWorlds, type Worlds } from "./worlds";

/** Everything that the service knows. It is made anew at each start. */
export interface Site {
  /** Unix seconds. Times of the content are counted back from here. */
  startedAt: number;
  people: People;
  notices: Notices;
  outcomes: Outcomes;
  orders: Orders;
  announcements: Announcement[];
  look: SiteLook;
  contact: SiteContact;
  /** Other servers that are to look the same. */
  peers: string[];
  /** Newest first. */
  tickets: StoredTicket[];

  media: Media;
  /** Reads what everybody can see at a path of the site. */
  loadMedium?: MediaLoader;

  startRegexWorker: RuleThreads;

  worlds: Worlds;
  /** Newest first. */
  revisions: Revision[];
  comments: StoredComment[];
  /** Newest first. */
  reports: Report[];
  rooms: Room[];
  posts: Post[];
  /** By the Monday of their week. */
  weekly: Map<string, Picks>;
  /** When somebody has chosen a world or character, by user and world. */
  experiences: Map<string, Map<string, number>>;
  forcedWords: string[];
  /** Confirmed ones. */
  violations: { user_id: string; at: number }[];
  /** Ids of archives that nobody may use. */
  sealedArchives: Set<string>;

  works: Works;

  libraries: Libraries;
  models: StoredModel[];
  /** Where a model is asked that was added by its name alone. */
  modelService: ModelService;
  /** Services whose models an administrator has looked at, by the id of that look. */
  scans: Map<string, ModelService>;
  /** Readers' own models, by user. */
  configurations: Map<string, StoredConfiguration[]>;
  ledger: Ledger;
  /** By message id. */
  replies: Map<string, ReplyCost>;
  /** By user. */
  freeReplies: Map<string, FreeReplies>;
  /** Addresses of what has been spoken, by reader, text, voice and model. */
  spoken: Map<string, Promise<string>>;
  /** What is in somebody's bag, by user and prop. Draws of the wheel are tickets in it. */
  props: Map<string, Map<string, number>>;
  /** The days on which somebody has checked in, by user. */
  checkins: Map<string, Set<string>>;
  realNames: RealNames;
}

export interface StoredTicket extends Ticket {
  user_id: string;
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
