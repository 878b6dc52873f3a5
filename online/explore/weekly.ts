import { MOST_PICKS, type PickedWorld, type WeeklyRecord } from "../../contract/administration";
import { type Fields, textOf } from "../../contract/loose-values";
import type { WorldSummary } from "../../contract/online";
import { unixNow } from "../../contract/unix-time";
import { ServiceRefusal } from "../../service/service-request";
import type { Call, Table, UserCall } from "../requests/call";
import { readOptional } from "../requests/fields";
import { isListed, type WorldRecords, worldSummary } from "../worlds/worlds";

export interface WeeklyRecords extends WorldRecords {
  /** By the Monday of their week. */
  weekly: Map<string, Picks>;
}

/** The worlds of the week, which stand on the explore page. */
export const weekly: Table<WeeklyRecords> = {
  everybody: { "GET /explore/weekly": shownPicks },
  administrators: {
    "GET /admin/weekly": ({ site }, { week }) => recordOf(site, readWeek(week)),
    "POST /admin/weekly": savePicks,
  },
};

export interface Picks {
  app_ids: string[];
  note: string;
  updated_at: number;
  updated_by: string;
}

/** A week without picks shows the last ones before it. */
function shownPicks({ site, user }: Call<WeeklyRecords>): { apps: WorldSummary[]; is_current: boolean; week: string } {
  const current = weekOf(Date.now());
  const week =
    [...site.weekly.keys()]
      .filter(one => one <= current)
      .sort()
      .at(-1) ?? current;
  const picked = (site.weekly.get(week)?.app_ids ?? []).flatMap(id => site.worlds.get(id) ?? []);
  const shown = picked.filter(world => isListed(world, user));
  return { apps: shown.map(world => worldSummary(site, world, user)), is_current: week === current, week };
}

/** The Monday of a day's week, in UTC. */
export function weekOf(time: number): string {
  const day = new Date(time);
  day.setUTCDate(day.getUTCDate() - ((day.getUTCDay() + 6) % 7));
  return day.toISOString().slice(0, 10);
}

/** Any day names its week; none is this one's. */
function readWeek(day: unknown): string {
  if (!textOf(day)) return weekOf(Date.now());
  const time = Date.parse(textOf(day));
  if (Number.isNaN(time)) throw new Error("请选择一个日期。");
  return weekOf(time);
}

function recordOf(site: WeeklyRecords, week: string): WeeklyRecord {
  const picks = site.weekly.get(week);
  const app_ids = picks?.app_ids ?? [];
  return {
    week,
    currentWeek: weekOf(Date.now()),
    app_ids,
    apps: app_ids.map((id): PickedWorld => {
      const world = site.worlds.get(id);
      const { name = "", cover = "" } = world ? worldSummary(site, world) : {};
      return { id, name, cover, missing: !world };
    }),
    note: picks?.note ?? "",
    ...(picks && { updated_at: picks.updated_at, updated_by: picks.updated_by }),
  };
}

/** `updated_at` is that of the picks on which the new ones rest. */
function savePicks({ site, user }: UserCall<WeeklyRecords>, fields: Fields): Pick<WeeklyRecord, "week" | "app_ids"> {
  const week = readWeek(fields.week);
  const before = site.weekly.get(week);
  if ("updated_at" in fields && (before?.updated_at ?? 0) !== fields.updated_at)
    throw new ServiceRefusal(
      `这一周的推荐刚由${before?.updated_by || "另一位管理员"}改过。再保存一次，就以这里的为准。`,
      409,
    );
  if (!Array.isArray(fields.app_ids)) throw new Error("推荐名单无法识别，没有保存。");
  const app_ids = [...new Set(fields.app_ids.map(textOf))].filter(id => site.worlds.get(id)?.kind === "world");
  if (app_ids.length > MOST_PICKS) throw new Error(`每周推荐最多 ${MOST_PICKS} 部，请先移除一个`);
  const note = readOptional(fields.note, 200);
  // Two within one second are two all the same.
  const updated_at = Math.max(unixNow(), (before?.updated_at ?? 0) + 1);
  site.weekly.set(week, { app_ids, note, updated_at, updated_by: user.name });
  return { week, app_ids };
}
