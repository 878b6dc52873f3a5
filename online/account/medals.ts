import type { Fields } from "../../contract/loose-values";
import type { Medal, MedalWall } from "../../contract/online";
import { ServiceRefusal } from "../../service/service-request";
import { type Measure, type MedalContent, medals } from "../content/medals";
import { type LibraryRecords, libraryOf } from "../libraries/libraries";
import { levelOf, type User } from "../readers/people";
import type { UserCall } from "../requests/call";
import { type CheckinRecords, longestStreak } from "./checkin";

type Records = CheckinRecords & LibraryRecords;

const measures: Record<Measure, (site: Records, user: User) => number> = {
  days: (_site, user) => (Date.now() / 1000 - user.created_at) / 86_400,
  streak: (site, user) => longestStreak(site, user),
  level: (_site, user) => levelOf(user),
  worldsPlayed: (site, user) => turnsByWorld(site, user).size,
  turnsInOneWorld: (site, user) => Math.max(0, ...turnsByWorld(site, user).values()),
  comments: (site, user) => site.comments.filter(one => one.user_id === user.id).length,
  favourites: (site, user) => [...site.worlds.values()].filter(one => one.favourites.users.has(user.id)).length,
  following: (_site, user) => user.following.size,
  friendsInvited: (site, user) => invitedBy(site, user).filter(one => one.has_played).length,
  worksPublished: (site, user) => worksOf(site, user).length,
  playsOfWorks: (site, user) => worksOf(site, user).reduce((sum, world) => sum + world.plays.ever, 0),
};

function turnsByWorld(site: Records, user: User): Map<string, number> {
  const turns = new Map<string, number>();
  for (const save of libraryOf(site, user, "shelf").db.saves) {
    const played = save.turns.filter(turn => turn.action).length;
    if (played > 0) turns.set(save.bookId, (turns.get(save.bookId) ?? 0) + played);
  }
  return turns;
}

export const worksOf = ({ worlds }: Records, user: User) =>
  [...worlds.values()].filter(world => world.author_id === user.id);

export const invitedBy = ({ people }: Records, user: User): User[] =>
  [...people.users.values()].filter(one => one.invited_by === user.id);

/** Once earned, a medal stays. */
function earned(site: Records, user: User): { medal: MedalContent; worn: boolean }[] {
  return medals.flatMap(medal => {
    const [measure, atLeast] = medal.needs;
    if (!user.medals.has(medal.key) && measures[measure](site, user) >= atLeast) user.medals.set(medal.key, false);
    const worn = user.medals.get(medal.key);
    return worn === undefined ? [] : [{ medal, worn }];
  });
}

export const medalsOf = (site: Records, user: User): Medal[] =>
  earned(site, user).map(({ medal: { key, name, desc, metal }, worn }) => ({
    medal_key: key,
    name,
    desc,
    def_level: metal,
    worn,
  }));

export const medalWall = ({ site, user }: UserCall<Records>): MedalWall => ({
  all: medals.map(({ key, name, desc }) => ({ key, name, desc })),
  medals: earned(site, user).map(({ medal, worn }) => ({ medal_key: medal.key, worn })),
});

/** Puts a medal on, or takes it off again. `seen` is whether it was worn when somebody pressed the button. */
export function wearMedal({ site, user }: UserCall<Records>, { medal_key, seen }: Fields): void {
  const found = earned(site, user).find(({ medal }) => medal.key === medal_key);
  if (!found) throw new ServiceRefusal("还没有获得这枚勋章。", 400);
  user.medals.set(found.medal.key, !(seen ?? found.worn));
}
