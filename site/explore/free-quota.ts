import type { FreeReplies } from "../../contract/online";
import type { PlayConfig } from "../../contract/play";
import { titleText } from "../languages/site-texts";

export interface Quota {
  /** Free replies that are left today; absent when that can't be told. */
  remaining?: number;
  /** The world asks a model for more than the reply, and that is paid. */
  workflow: boolean;
}

/** What entering a world costs. The site gives so many free replies for each world, and so many for all. */
export function freeQuota(
  info: Partial<FreeReplies> | undefined,
  config: Partial<Pick<PlayConfig, "workflow_billing">> | undefined,
): Quota {
  const { enabled, extra_steps } = config?.workflow_billing ?? {};
  const workflow = !!enabled && Number(extra_steps) > 0;
  const given = [info?.per_app, info?.used_app, info?.daily_total, info?.used_total];
  const [perWorld = 0, usedHere = 0, inAll = 0, used = 0] = given.map(Number);
  if (given.some(one => one === undefined || one === null || !Number.isFinite(Number(one)))) return { workflow };
  return { remaining: Math.max(0, Math.floor(Math.min(perWorld - usedHere, inAll - used))), workflow };
}

export function costText({ remaining }: Quota, lang: string): string {
  if (remaining === undefined) return titleText("cost_unknown", lang);
  return remaining > 0 ? titleText("free", lang, { count: remaining }) : titleText("metered", lang);
}
