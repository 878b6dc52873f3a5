import type { Announcement, SiteContact, SiteLook, Ticket } from "../contract/online";
import { announcements } from "./content/announcements";
import { contact, look } from "./content/look";
import { people } from "./content/people";
import { createMedia, type Media } from "./media";
import type { Notices } from "./notices";
import { createOrders, type Orders } from "./orders";
import type { Outcomes } from "./outcomes";
import { createPeople, type People } from "./people";

/** Everything that the service knows. It is made anew at each start. */
export interface Site {
  /** Unix seconds. Times of the content are counted back from here. */
  startedAt: number;
  people: People;
  notices: Notices;
  media: Media;
  outcomes: Outcomes;
  orders: Orders;
  announcements: Announcement[];
  look: SiteLook;
  contact: SiteContact;
  tickets: StoredTicket[];
}

export interface StoredTicket extends Ticket {
  user_id: string;
}

export async function createSite(): Promise<Site> {
  const startedAt = Math.floor(Date.now() / 1000);
  return {
    startedAt,
    people: await createPeople(people, startedAt),
    notices: new Map(),
    media: createMedia(),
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
    tickets: [],
  };
}
