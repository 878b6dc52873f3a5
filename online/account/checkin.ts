import { randomInt, randomUUID } from "node:crypto";
import { type Fields, textOf } from "../../contract/loose-values";
import { type Checkin, type CheckinCalendar, type Draw, type PointsEntry, stardustPrices } from "../../contract/online";
import { ServiceRefusal } from "../../service/service-request";
import { type AccountContent, accounts, type Gift, prizes } from "../content/account";
import { type BillRecords, changeProps, propsOf } from "../libraries/bills";
import { dayOf, today } from "../readers/growth";
import { bookPoints } from "../readers/ledger";
import type { PeopleRecords, User } from "../readers/people";
import type { Table, UserCall } from "../requests/call";

export interface CheckinRecords extends PeopleRecords, BillRecords {
  startedAt: number;
  /** The days on which somebody has checked in, by user. */
  checkins: Map<string, Set<string>>;
}

/** Coming every day, the wheel that one may then turn, and the shop for stardust. */
export const checkin: Table<CheckinRecords> = {
  users: {
    "GET /user/checkin/calendar": readCalendar,
    "GET /user/lottery/status": ({ site, user }) => ({ tickets: propsOf(site, user, TICKET) }),
    "GET /user/lottery/probability": () => ({
      prizes: prizes.map(({ key, name, probability }) => ({ key, name, probability })),
    }),
  },
  writers: {
    "POST /user/checkin": checkIn,
    "POST /user/lottery/draw": draw,
    "POST /user/stardust/exchange": exchange,
  },
};

const TICKET = "lottery_ticket";
const DAY_SECONDS = 86_400;

const POINTS = 20;
/** As much again for every seventh day in a row. */
const WEEK = 7;

const daysOf = ({ checkins }: CheckinRecords, { id }: User): Set<string> => checkins.get(id) ?? new Set();

/** How many days in a row end with this one. */
function streakUntil(days: Set<string>, time: number): number {
  let length = 0;
  while (days.has(dayOf(time - length * DAY_SECONDS))) length++;
  return length;
}

function streakOf(days: Set<string>): number {
  const now = Date.now() / 1000;
  return streakUntil(days, days.has(today()) ? now : now - DAY_SECONDS);
}

export function longestStreak(site: CheckinRecords, user: User): number {
  const days = daysOf(site, user);
  return Math.max(0, ...[...days].map(day => streakUntil(days, Date.parse(day) / 1000)));
}

function readCalendar({ site, user }: UserCall<CheckinRecords>, fields: Fields): CheckinCalendar {
  const days = daysOf(site, user);
  const month = /^\d{4}-\d{2}$/.exec(textOf(fields.month))?.[0] ?? today().slice(0, 7);
  return {
    month,
    signed: [...days].filter(day => day.startsWith(month)).sort(),
    consecutive: streakOf(days),
    can_today: !days.has(today()),
  };
}

function checkIn({ site, user }: UserCall<CheckinRecords>): Checkin {
  const days = daysOf(site, user);
  if (days.has(today())) throw new ServiceRefusal("今天已经签到过了。", 400);
  site.checkins.set(user.id, days.add(today()));
  const consecutive = streakOf(days);
  bookPoints(site.ledger, user, pointsFor(consecutive), "checkin");
  user.stardust += 1;
  changeProps(site, user, TICKET, 1);
  const extra = consecutive % WEEK === 0 ? `，连续 ${WEEK} 天再得 ${POINTS} 积分` : "";
  return { points: POINTS, consecutive, extra };
}

const pointsFor = (consecutive: number): number => (consecutive % WEEK === 0 ? 2 * POINTS : POINTS);

function draw({ site, user }: UserCall<CheckinRecords>): Draw {
  if (propsOf(site, user, TICKET) < 1) throw new ServiceRefusal("今天没有抽奖机会了。", 400);
  changeProps(site, user, TICKET, -1);
  const { key, name, gives } = drawn();
  give(site, user, gives);
  return { prize: { key, name }, tickets_left: propsOf(site, user, TICKET) };
}

function drawn(): (typeof prizes)[number] {
  let left = randomInt(100);
  const found = prizes.find(({ probability }) => (left -= probability) < 0);
  if (!found) throw new Error("转盘暂时不可用，请稍后再试。");
  return found;
}

function give(site: CheckinRecords, user: User, { points = 0, stardust = 0, shells = 0, prop }: Gift): void {
  bookPoints(site.ledger, user, points, "lottery");
  user.stardust += stardust;
  user.shells += shells;
  if (prop) changeProps(site, user, prop, 1);
}

const costs = new Map<string, number>(Object.entries(stardustPrices));

function exchange({ site, user }: UserCall<CheckinRecords>, { item }: Fields): void {
  const prop = textOf(item);
  const cost = costs.get(prop);
  if (cost === undefined) throw new ServiceRefusal("商店里没有这件道具。", 400);
  if (user.stardust < cost) throw new ServiceRefusal("紫晶不足。", 400);
  user.stardust -= cost;
  changeProps(site, user, prop, 1);
}

// before the start

/** What readers did before the service has started: their check-ins, and the points that came and went. */
export function addEarlierRecords(site: CheckinRecords): void {
  for (const content of accounts) {
    const user = site.people.users.get(content.reader);
    if (!user) continue;
    const days = earlierDays(content, site.startedAt);
    site.checkins.set(user.id, days);
    site.ledger.points.set(user.id, earlierPoints(content, days, site.startedAt));
    user.points = site.ledger.points.get(user.id)?.[0]?.balance_after ?? 0;
  }
}

/** They reach over the turn of the month, whatever day it is. */
function earlierDays({ checkedIn }: AccountContent, startedAt: number): Set<string> {
  const first = Date.parse(dayOf(startedAt).slice(0, 7)) / 1000;
  const sinceFirst = Math.floor((startedAt - first) / DAY_SECONDS);
  const before = checkedIn.toSorted((a, b) => b - a).map(days => -days);
  return new Set([...before, ...Array(sinceFirst).keys()].map(day => dayOf(first + day * DAY_SECONDS)));
}

/** On most mornings at about eight. */
const CHECKED_IN_AT = 0.34 * DAY_SECONDS;

function earlierPoints({ points }: AccountContent, days: Set<string>, startedAt: number): PointsEntry[] {
  const changes = [
    ...points.map(([daysAgo, delta, source]) => ({ at: startedAt - daysAgo * DAY_SECONDS, delta, source })),
    ...[...days].map((day, place) => {
      const midnight = Date.parse(day) / 1000;
      const delta = pointsFor(streakUntil(days, midnight));
      return { at: midnight + CHECKED_IN_AT + ((place * 577) % 1800), delta, source: "checkin" as const };
    }),
  ].sort((a, b) => a.at - b.at);
  let balance = 0;
  return changes
    .map(({ at, delta, source }) => {
      balance += delta;
      return { id: randomUUID(), created_at: Math.floor(at), delta, source, balance_after: balance };
    })
    .reverse();
}
