import { boostOfLevel, EDITING_LEVEL, SIGNATURE_LEVEL, tierOfLevel } from "../../contract/member-levels";
import { levelProgress } from "../../contract/member-titles";
import type { Privileges } from "../../contract/online";
import { bookPoints, type LedgerRecords } from "./ledger";
import { type NoticeRecords, notify } from "./notices";
import { levelOf, type PeopleRecords, type User } from "./people";

type Records = PeopleRecords & NoticeRecords & LedgerRecords;

/** What readers and authors do on the site gives them experience. */

const FOR_A_VISIT = 10;
const FOR_A_WORLD = 1;
const MOST_WORLDS_A_DAY = 10;
export const FOR_AN_INVITED_FRIEND = 50;
const PLAYS_FOR_ITS_AUTHOR = 100;

export const tierOf = (user: User): number => tierOfLevel(levelOf(user));

const NO_LIMIT = 9999;
/** By tier; from the sixth on there is none. */
const dailyPosts = [5, 10, 10, 30, 50];

/** What somebody may do by their level. */
export function privilegesOf(user: User): Privileges {
  const { level, exp, cur, need } = levelProgress(Math.floor(user.exp));
  return {
    level,
    exp,
    cur,
    need,
    dailyPostLimit: dailyPosts[tierOf(user)] ?? NO_LIMIT,
    postIntervalSec: level < 11 ? 60 : 30,
    canEditOwn: level >= EDITING_LEVEL,
    richTitle: level >= 21,
    customBio: level >= SIGNATURE_LEVEL,
    expBoost: boostOfLevel(levelOf(user)),
  };
}

function grow(user: User, experience: number): void {
  // Whole only where it is shown, or single points would never grow.
  user.exp += (experience * (100 + boostOfLevel(levelOf(user)))) / 100;
}

/** The day of a time, in UTC. */
export const dayOf = (seconds: number): string => new Date(seconds * 1000).toISOString().slice(0, 10);
export const today = (): string => dayOf(Date.now() / 1000);

/** Whoever comes back on another day has visited again. */
export function noteVisit(user: User): void {
  if (user.today.day === today()) return;
  user.today = { day: today(), worlds: new Set() };
  grow(user, FOR_A_VISIT);
}

interface PlayedWorld {
  id: string;
  author_id: string;
  plays: { ever: number };
}

/** Somebody has begun to play a world. */
export function notePlayed(site: Records, user: User, world: PlayedWorld): void {
  noteVisit(user);
  const { worlds } = user.today;
  if (!worlds.has(world.id) && worlds.size < MOST_WORLDS_A_DAY) grow(user, FOR_A_WORLD);
  worlds.add(world.id);
  const author = site.people.users.get(world.author_id);
  if (author && author !== user && world.plays.ever % PLAYS_FOR_ITS_AUTHOR === 0) grow(author, 1);
  if (user.has_played) return;
  user.has_played = true;
  const friend = site.people.users.get(user.invited_by ?? "");
  if (!friend) return;
  grow(friend, FOR_AN_INVITED_FRIEND);
  notify(site.notices, friend, "referral", {
    title: `${user.name}玩了第一个世界`,
    content: `你邀请的好友已经启程，你获得 ${FOR_AN_INVITED_FRIEND} 点经验。`,
  });
}

const WELCOME_POINTS = 1000;

/** What everybody gets who registers. */
export function welcome(site: Records, user: User): void {
  bookPoints(site.ledger, user, WELCOME_POINTS, "register_gift");
  noteVisit(user);
}
