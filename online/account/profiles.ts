import { type Fields, textOf } from "../../contract/loose-values";
import type { PublicProfile, WorldSummary } from "../../contract/online";
import { ServiceRefusal } from "../../service/service-request";
import type { LibraryRecords } from "../libraries/libraries";
import { fansOf, findPerson, levelOf, peopleIn, personView, type User } from "../readers/people";
import type { Table, UserCall } from "../requests/call";
import { isListed, type World, worldSummary } from "../worlds/worlds";
import type { CheckinRecords } from "./checkin";
import { medalsOf, worksOf } from "./medals";

type Records = CheckinRecords & LibraryRecords;

/** Whom readers find, whom they know, and what they see of each other. */
export const profiles: Table<Records> = {
  users: {
    "GET /user/search": ({ site, user }, { keywords }) => ({ items: search(site, user, textOf(keywords)) }),
    "GET /user/friends": ({ site, user }) => ({ items: peopleIn(site.people, user.friends) }),
    "DELETE /user/friends": ({ site, user }, { target_id }) => {
      user.friends.delete(textOf(target_id));
      site.people.users.get(textOf(target_id))?.friends.delete(user.id);
    },

    "GET /user/public": profileOf,
    "GET /user/public/likes": (call, { id }) => markedBy(call, id, "likes"),
    "GET /user/public/favorites": (call, { id }) => markedBy(call, id, "favourites"),
  },
  writers: {
    "POST /user/friends": ({ site, user }, { target_id }) => {
      const target = findPerson(site.people, target_id);
      if (target === user) throw new ServiceRefusal("不能选择自己。", 400);
      if (target.blocked.has(user.id)) throw new ServiceRefusal("对方没有接受你的好友申请。", 403);
      user.friends.add(target.id);
      target.friends.add(user.id);
    },
  },
};

const MOST_FOUND = 20;

function search({ people }: Records, user: User, keywords: string) {
  const words = keywords.trim().toLowerCase();
  if (!words) return [];
  const found = [...people.users.values()].filter(one => one !== user && one.name.toLowerCase().includes(words));
  // Whoever is called just so is found, however many names go on behind theirs.
  found.sort((a, b) => a.name.length - b.name.length);
  return found.slice(0, MOST_FOUND).map(personView);
}

/** What is anonymous stands on nobody's profile. */
function profileOf({ site, user }: UserCall<Records>, { id }: Fields): PublicProfile {
  const person = findPerson(site.people, id);
  const works = worksOf(site, person).filter(world => !world.is_anonymous);
  return {
    profile: {
      name: person.name,
      avatar: person.avatar,
      name_effect: person.name_effect,
      title_key: person.title_key,
      frame_key: person.frame_key,
      level: levelOf(person),
      bio: person.bio,
      following: person.following.size,
      fans: fansOf(site.people, person).length,
      is_followed: user.following.has(person.id),
    },
    apps: summaries(site, works, user),
    medals: medalsOf(site, person)
      .filter(medal => medal.worn)
      .map(({ medal_key, name }) => ({ medal_key, name })),
  };
}

function markedBy(
  { site, user }: UserCall<Records>,
  id: unknown,
  mark: "likes" | "favourites",
): { apps: WorldSummary[] } {
  const person = findPerson(site.people, id);
  return {
    apps: summaries(
      site,
      [...site.worlds.values()].filter(world => world[mark].users.has(person.id)),
      user,
    ),
  };
}

const summaries = (site: Records, worlds: World[], viewer: User): WorldSummary[] =>
  worlds
    .filter(world => isListed(world, viewer))
    .sort((a, b) => b.published_at - a.published_at)
    .map(world => worldSummary(site, world, viewer));
