import { unixNow } from "../contract/unix-time";
import { ServiceRefusal } from "../src/service/service-request";
import { today } from "./growth";
import { bookPoints, type ModelCall } from "./ledger";
import type { CallPurpose } from "./libraries";
import { levelOf, type User } from "./people";
import type { Site } from "./site";

/** What a reply has cost its reader, in whole points. */
export interface ReplyCost {
  user_id: string;
  app_id: string;
  created_at: number;
  input_cost: number;
  output_cost: number;
  /** Of the steps that the author's workflow takes before the reply. */
  workflow_cost: number;
  total_cost: number;
  /** The reply itself cost nothing, whatever the steps did. */
  reply_free: boolean;
}

/** Replies that are free each day: in one world, and in all of them. */
export const FREE_IN_WORLD = 10;
export const FREE_IN_ALL = 30;
/** From here on a refresh by card takes none. */
const REFRESHES_FREELY = 15;

/** The free replies that somebody has had on a day, by world. */
export interface FreeReplies {
  day: string;
  worlds: Map<string, number>;
}

export function freeRepliesUsed(site: Site, user: User, appId: string): { used_app: number; used_total: number } {
  const { worlds } = freeRepliesOf(site, user.id);
  return { used_app: worlds.get(appId) ?? 0, used_total: [...worlds.values()].reduce((sum, one) => sum + one, 0) };
}

function freeRepliesOf({ freeReplies }: Site, userId: string): FreeReplies {
  const known = freeReplies.get(userId);
  if (known?.day === today()) return known;
  const fresh = { day: today(), worlds: new Map<string, number>() };
  freeReplies.set(userId, fresh);
  return fresh;
}

export function countFree(site: Site, userId: string, appId: string, count = 1): void {
  const { worlds } = freeRepliesOf(site, userId);
  worlds.set(appId, (worlds.get(appId) ?? 0) + count);
}

/** What becomes of the cost of one request. */
export interface Bill {
  /** "own" is a model that the reader has brought along. */
  pays: "points" | "card" | "free" | "own";
  calls: { call: ModelCall; purpose: CallPurpose; input: number; output: number }[];
}

interface Wish {
  appId: string;
  /** Of a reply that is written anew. */
  refreshMode?: unknown;
  hasOwnModel: boolean;
  /** Its author lets a model take steps before each reply, which are never free. */
  hasWorkflow?: boolean;
}

export function needPoints(user: User, least = 1): void {
  if (user.points < least) throw new ServiceRefusal("积分不足。", 400);
}

/** Refuses who can't pay for a reply before anything is written. */
export function openBill(site: Site, user: User, { appId, refreshMode, hasOwnModel, hasWorkflow }: Wish): Bill {
  if (hasOwnModel) return { pays: "own", calls: [] };
  if (hasWorkflow) needPoints(user);
  if (refreshMode === "card") {
    if (!covers(site, user, "card", appId)) throw new ServiceRefusal("刷新卡不足。", 400);
    return { pays: "card", calls: [] };
  }
  if (refreshMode !== "points" && covers(site, user, "free", appId)) return { pays: "free", calls: [] };
  needPoints(user);
  return { pays: "points", calls: [] };
}

/** Whether a reply can be had without points. */
function covers(site: Site, user: User, pays: Bill["pays"], appId: string): boolean {
  if (pays === "card") return levelOf(user) >= REFRESHES_FREELY || propsOf(site, user, "refresh_card") > 0;
  const { used_app, used_total } = freeRepliesUsed(site, user, appId);
  return pays === "own" || (pays === "free" && used_app < FREE_IN_WORLD && used_total < FREE_IN_ALL);
}

/** Notes what a model call costs. What keeps the memory costs the reader nothing. */
export function noteCall(site: Site, bill: Bill, call: ModelCall, purpose: CallPurpose): void {
  const model = site.models.find(one => one.model === call.model && one.provider === call.provider);
  if (!model || purpose === "memory") return;
  const [input, output] =
    model.unit === "tokens" ? [call.prompt_tokens / 1000, call.completion_tokens / 1000] : [0, call.units];
  bill.calls.push({ call, purpose, input: input * model.price, output: output * model.price });
}

/**
 * Books what a request has cost, once what it made is stored. What another reply has used up meanwhile, a card or the last
 * free one, leaves the points.
 */
export function settle(site: Site, user: User, { pays, calls }: Bill, appId: string, hasWorkflow = false): ReplyCost {
  const steps = hasWorkflow ? calls.filter(one => one.purpose === "step") : [];
  const main = calls.filter(one => !steps.includes(one));
  const sum = (rows: Bill["calls"], side: "input" | "output") =>
    Math.ceil(rows.reduce((total, one) => total + one[side], 0));
  const isPaid = !covers(site, user, pays, appId);
  const input_cost = isPaid ? sum(main, "input") : 0;
  const output_cost = isPaid ? sum(main, "output") : 0;
  const workflow_cost = sum(steps, "input") + sum(steps, "output");
  const total_cost = input_cost + output_cost + workflow_cost;
  const [last] = calls.slice(-1);
  if (last) last.call.points_cost = total_cost;
  if (!isPaid && pays === "card" && levelOf(user) < REFRESHES_FREELY) changeProps(site, user, "refresh_card", -1);
  if (!isPaid && pays === "free") countFree(site, user.id, appId);
  bookPoints(site.ledger, user, -total_cost, "chat_cost");
  return {
    user_id: user.id,
    app_id: appId,
    created_at: unixNow(),
    input_cost,
    output_cost,
    workflow_cost,
    total_cost,
    reply_free: !isPaid,
  };
}

/** Things in the bag, by the names that pages know: refresh_card, retroactive_sign, lottery_ticket, rebate_card. */
export const propsOf = ({ props }: Site, { id }: User, key: string): number => props.get(id)?.get(key) ?? 0;

export function changeProps(site: Site, user: User, key: string, change: number): void {
  const bag = site.props.get(user.id) ?? new Map<string, number>();
  bag.set(key, propsOf(site, user, key) + change);
  site.props.set(user.id, bag);
}
