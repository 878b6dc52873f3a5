import { REFRESHES_FREELY } from "../../contract/member-levels";
import { wholePoints } from "../../contract/whole-points";
import { ServiceRefusal } from "../../service/service-request";
import { today } from "../readers/growth";
import { bookPoints, type LedgerRecords, type ModelCall, needPoints } from "../readers/ledger";
import { levelOf, type OpenBill, type User } from "../readers/people";
import type { CallPurpose } from "./libraries";
import type { ModelRecords, StoredModel } from "./models";

export interface BillRecords extends LedgerRecords, ModelRecords {
  /** By message id. */
  replies: Map<string, ReplyCost>;
  /** By user. */
  freeReplies: Map<string, FreeReplies>;
  /** What is in somebody's bag, by user and prop. Draws of the wheel are tickets in it. */
  props: Map<string, Map<string, number>>;
}

/** What a reply has cost its reader, in whole points. */
export interface ReplyCost {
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

/** The free replies that somebody has had on a day, by world. */
export interface FreeReplies {
  day: string;
  worlds: Map<string, number>;
}

export function freeRepliesUsed(
  site: BillRecords,
  user: User,
  appId: string,
): { used_app: number; used_total: number } {
  const { worlds } = freeRepliesOf(site, user.id);
  return { used_app: worlds.get(appId) ?? 0, used_total: [...worlds.values()].reduce((sum, one) => sum + one, 0) };
}

function freeRepliesOf({ freeReplies }: BillRecords, userId: string): FreeReplies {
  const known = freeReplies.get(userId);
  if (known?.day === today()) return known;
  const fresh = { day: today(), worlds: new Map<string, number>() };
  freeReplies.set(userId, fresh);
  return fresh;
}

export function countFree(site: BillRecords, userId: string, appId: string, count = 1): void {
  const { worlds } = freeRepliesOf(site, userId);
  worlds.set(appId, (worlds.get(appId) ?? 0) + count);
}

/** What becomes of the cost of one request. */
export interface Bill extends OpenBill {
  calls: { call: ModelCall; purpose: CallPurpose; input: number; output: number }[];
}

interface Wish {
  appId: string;
  /** The one that is to write, by its id or name. */
  model?: unknown;
  /** Of a reply that is written anew. */
  refreshMode?: unknown;
  /** The reader has brought a model along, or nothing is asked of one. */
  isOwn: boolean;
  /** So many steps its author lets a model take before each reply. They are never free. */
  steps?: number;
}

/**
 * Refuses who can't pay for a reply before anything is written. What will pay for it is set aside until the bill is closed:
 * of ten requests at once, only those are taken that are covered together.
 */
export function openBill(site: BillRecords, user: User, { appId, model, refreshMode, isOwn, steps = 0 }: Wish): Bill {
  const isByCard = refreshMode === "card";
  if (!isOwn && isByCard && !isCovered(site, user, "card", appId)) throw new ServiceRefusal("刷新卡不足。", 400);
  const isFree = refreshMode !== "points" && isCovered(site, user, "free", appId);
  const pays = isOwn ? "own" : isByCard ? "card" : isFree ? "free" : "points";
  const bill: Bill = { pays, appId, promised: 0, calls: [] };
  // A step is told as much of the story as the reply.
  const calls = isOwn ? 0 : steps + (pays === "points" ? 1 : 0);
  if (calls > 0) promise(user, bill, calls * likelyCost(site, user, appId, model));
  user.bills.add(bill);
  return bill;
}

export const closeBill = (user: User, bill: Bill): void => void user.bills.delete(bill);

/** Sets points aside for what a model is about to do. */
export function promise(user: User, bill: Bill, cost: number): void {
  needPoints(user, cost);
  bill.promised += cost;
}

/** What a text will cost nobody knows before: as much as the last ones in the same place, and not less than a short one. */
export function likelyCost({ models, ledger }: BillRecords, { id }: User, appId: string, wanted?: unknown): number {
  const writers = models.filter(one => one.unit === "tokens" && one.is_enabled);
  const isWanted = (one: StoredModel) => one.id === wanted || one.model === wanted;
  const model = writers.find(isWanted) ?? writers.find(one => one.is_recommend) ?? writers[0];
  const last = ledger.calls.filter(one => one.kind === "text" && one.user_id === id && one.app_id === appId).slice(-3);
  const tokens = Math.max(SHORT_TEXT, ...last.map(one => one.prompt_tokens + one.completion_tokens));
  return wholePoints((tokens / 1000) * (model?.price ?? 0));
}

/** Tokens. */
const SHORT_TEXT = 1000;

/** Whether one more reply can be had without points, beside those that are being written. */
function isCovered(site: BillRecords, user: User, pays: "card" | "free", appId: string): boolean {
  const open = [...user.bills].filter(bill => bill.pays === pays);
  if (pays === "card") return levelOf(user) >= REFRESHES_FREELY || propsOf(site, user, "refresh_card") > open.length;
  const { used_app, used_total } = freeRepliesUsed(site, user, appId);
  const openHere = open.filter(bill => bill.appId === appId);
  return used_app + openHere.length < FREE_IN_WORLD && used_total + open.length < FREE_IN_ALL;
}

/** Notes what a model call costs. What keeps the memory costs the reader nothing. */
export function noteCall(site: BillRecords, bill: Bill, call: ModelCall, purpose: CallPurpose): void {
  const model = site.models.find(one => one.model === call.model && one.provider === call.provider);
  if (!model || purpose === "memory") return;
  const [input, output] =
    model.unit === "tokens" ? [call.prompt_tokens / 1000, call.completion_tokens / 1000] : [0, call.units];
  bill.calls.push({ call, purpose, input: input * model.price, output: output * model.price });
}

/** Books what a request has cost, once what it made is stored. */
export function settle(site: BillRecords, user: User, { pays, calls, appId }: Bill, hasWorkflow = false): ReplyCost {
  const steps = hasWorkflow ? calls.filter(one => one.purpose === "step") : [];
  const main = calls.filter(one => !steps.includes(one));
  const sum = (rows: Bill["calls"], side: "input" | "output") =>
    wholePoints(rows.reduce((total, one) => total + one[side], 0));
  const isPaid = pays === "points";
  const input_cost = isPaid ? sum(main, "input") : 0;
  const output_cost = isPaid ? sum(main, "output") : 0;
  const workflow_cost = sum(steps, "input") + sum(steps, "output");
  const total_cost = input_cost + output_cost + workflow_cost;
  // A step may have been taken by another model, and is paid beside a free reply.
  const [step, reply] = [steps.at(-1), main.at(-1)];
  if (step) step.call.points_cost = workflow_cost;
  if (reply) reply.call.points_cost = input_cost + output_cost;
  if (pays === "card" && levelOf(user) < REFRESHES_FREELY) changeProps(site, user, "refresh_card", -1);
  if (pays === "free") countFree(site, user.id, appId);
  bookPoints(site.ledger, user, -total_cost, "chat_cost");
  return { input_cost, output_cost, workflow_cost, total_cost, reply_free: !isPaid };
}

/** Things in the bag, by the names that pages know: refresh_card, retroactive_sign, lottery_ticket, rebate_card. */
export const propsOf = ({ props }: BillRecords, { id }: User, key: string): number => props.get(id)?.get(key) ?? 0;

export function changeProps(site: BillRecords, user: User, key: string, change: number): void {
  const bag = site.props.get(user.id) ?? new Map<string, number>();
  bag.set(key, propsOf(site, user, key) + change);
  site.props.set(user.id, bag);
}
