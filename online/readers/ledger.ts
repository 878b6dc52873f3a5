import { randomUUID } from "node:crypto";
import type { PointsEntry, PointsSource } from "../../contract/online";
import { unixNow } from "../../contract/unix-time";
import { ServiceRefusal } from "../../service/service-request";
import type { User } from "./people";

export interface LedgerRecords {
  ledger: Ledger;
}

/** One call of a model. What readers pay and what the usage board shows come from the same list. */
export interface ModelCall {
  id: string;
  created_at: number;
  user_id: string;
  /** The world, character or work that it was for; empty when there was none. */
  app_id: string;
  model: string;
  provider: string;
  kind: "text" | "image" | "speech" | "transcription";
  /** 0 when the service doesn't say. */
  prompt_tokens: number;
  completion_tokens: number;
  /** Of speech: characters, Chinese ones twice. Of pictures: 1. */
  units: number;
  points_cost: number;
}

export interface Ledger {
  /** By user, newest first. */
  points: Map<string, PointsEntry[]>;
  /** Newest last. */
  calls: ModelCall[];
}

/** What isn't said of it is empty or 0. */
export function noteModelCall(
  { calls }: Ledger,
  call: Pick<ModelCall, "user_id" | "model" | "provider" | "kind"> & Partial<ModelCall>,
): ModelCall {
  const noted = {
    id: randomUUID(),
    created_at: unixNow(),
    app_id: "",
    prompt_tokens: 0,
    completion_tokens: 0,
    units: 0,
    points_cost: 0,
    ...call,
  };
  calls.push(noted);
  return noted;
}

export const createLedger = (calls: ModelCall[]): Ledger => ({ points: new Map(), calls });

export const pointsOf = ({ points }: Ledger, { id }: User): PointsEntry[] => points.get(id) ?? [];

/** Gives somebody points, or takes them when there are fewer than none. */
export function bookPoints(ledger: Ledger, user: User, delta: number, source: PointsSource): void {
  if (delta === 0) return;
  user.points += delta;
  const entry = {
    id: randomUUID(),
    created_at: unixNow(),
    delta,
    source,
    balance_after: user.points,
  };
  ledger.points.set(user.id, [entry, ...pointsOf(ledger, user)]);
}

/** Refuses who can't pay beside what is being made for them already. */
export function needPoints({ points, bills }: User, cost: number): void {
  const promised = [...bills].reduce((sum, bill) => sum + bill.promised, 0);
  if (points - promised < cost) throw new ServiceRefusal("积分不足。", 400);
}

export function spendPoints(ledger: Ledger, user: User, cost: number): void {
  if (cost > 0) needPoints(user, cost);
  bookPoints(ledger, user, -cost, "chat_cost");
}
