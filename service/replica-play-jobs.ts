import type { Chat } from "../contract/chat";
import { keptBeside } from "../contract/kept-beside";
import type { MemoryRecord, ReplyMedia, Save, Turn } from "../contract/library";
import { textOf } from "../contract/loose-values";
import type { SaveMemory } from "../contract/play";
import { improveMemory, memoryOf } from "../story/replica-memory";
import { extractModelRelationships } from "../story/replica-relationships";
import type { GuestPage, ServiceContext } from "./service-request";

/** What is being worked out for a save. Every job ends through its own handle. */
interface Jobs {
  /** The turn that is being played, from whatever window. */
  turn?: { handle: AbortController; ended: Promise<unknown> };
  memory?: AbortController;
  /** By turn id. */
  relationships: Map<string, AbortController>;
  /** Ids of the turns whose action is being played again in a branch. */
  rewrites: Set<string>;
  /** The pictures and sounds that are being made, by turn id and request. */
  media: Map<string, Promise<{ items: ReplyMedia[] }>>;
}

export const jobsOf = keptBeside(
  (_save: Save): Jobs => ({ relationships: new Map(), rewrites: new Set(), media: new Map() }),
);

export const isGenerating = (save: Save): boolean => jobsOf(save).turn !== undefined;

/** A save plays one turn at a time, whoever begins it. */
export function refuseWhilePlaying(save: Save): void {
  if (isGenerating(save)) throw new Error("本会话已经在生成，请等待或停止后重试。");
}

/**
 * Whatever asks a model for a turn does so in here. The task gets the handle that stops it; the signal of its request stops
 * it too.
 */
export async function runTurn<Result>(
  save: Save,
  signal: AbortSignal,
  task: (handle: AbortController) => Promise<Result>,
): Promise<Result> {
  refuseWhilePlaying(save);
  const jobs = jobsOf(save);
  if (signal.aborted) throw new Error("操作已停止。");
  const handle = new AbortController();
  const stop = () => handle.abort();
  signal.addEventListener("abort", stop, { once: true });
  const playing = Promise.resolve(handle).then(task);
  jobs.turn = { handle, ended: playing.catch(() => {}) };
  try {
    return await playing;
  } finally {
    signal.removeEventListener("abort", stop);
    delete jobs.turn;
  }
}

export const stopTurn = (save: Save): void => jobsOf(save).turn?.handle.abort();

/** Settles when it is certain whether the turn has been stored. */
export async function stopTask({ playTasks }: GuestPage, id: unknown): Promise<void> {
  const save = playTasks?.get(textOf(id));
  if (!save) return;
  stopTurn(save);
  await whenIdle(save);
}

/** Settles when no turn of the save is being played. */
export async function whenIdle(save: Save): Promise<void> {
  for (let { turn } = jobsOf(save); turn; { turn } = jobsOf(save)) await turn.ended;
}

export function stopMemory(save: Save): void {
  const jobs = jobsOf(save);
  jobs.memory?.abort();
  delete jobs.memory;
}

export function stopRelationships(save: Save): void {
  for (const turnId of [...jobsOf(save).relationships.keys()]) stopTurnRelationships(save, turnId);
}

export function stopTurnRelationships(save: Save, turnId: string): void {
  const { relationships } = jobsOf(save);
  relationships.get(turnId)?.abort();
  relationships.delete(turnId);
}

/** Nobody waits for what these calls answer, so they have a purpose of their own. */
const rememberingChat =
  ({ api }: Pick<ServiceContext, "api">): Chat =>
  call =>
    api.chat({ ...call, purpose: "memory" });

/**
 * Lets a model word the summary of a turn that is already recorded. It goes on when the turn's request has been
 * answered, and nobody hears of a failure: the recorded memory stays.
 */
export function refineMemory(
  ctx: Pick<ServiceContext, "api" | "writes">,
  save: Save,
  turn: Turn,
  base: MemoryRecord,
  recorded: SaveMemory,
  connectionId?: string,
): void {
  const jobs = jobsOf(save);
  const job = new AbortController();
  jobs.memory = job;
  const valid = () => !job.signal.aborted && !save.replicaDeleted && save.replicaMemory === recorded;
  const refine = async () => {
    const chat = rememberingChat(ctx);
    const improved = await improveMemory(save, turn, base, recorded, { chat, connectionId, signal: job.signal, valid });
    if (improved.summary === recorded.summary && improved.world === recorded.world) return;
    await ctx.writes.turn(async writes => {
      if (valid()) await writes.change(save, { replicaMemory: improved });
    });
  };
  void refine()
    .catch(() => {})
    .finally(() => {
      if (jobs.memory === job) delete jobs.memory;
    });
}

/** Lets a model read who acted on whom in a turn, as `refineMemory` does. The context is the save as it was then. */
export function refineRelationships(
  ctx: Pick<ServiceContext, "api" | "writes">,
  save: Save,
  turn: Turn,
  connectionId?: string,
  context = save,
): void {
  stopTurnRelationships(save, turn.id);
  const { relationships } = jobsOf(save);
  const job = new AbortController();
  relationships.set(turn.id, job);
  /** A picture that is added to a turn makes a new record of it. */
  const latest = () =>
    job.signal.aborted || save.replicaDeleted || !memoryOf(save).world_on
      ? undefined
      : save.turns.findLast(one => one.id === turn.id && one.text === turn.text && !one.replicaHideAnswer);
  const refine = async () => {
    const chat = rememberingChat(ctx);
    const events = await extractModelRelationships(context, turn, { chat, connectionId, signal: job.signal });
    if (events.length === 0) return;
    await ctx.writes.turn(async writes => {
      const current = latest();
      if (current) await writes.change(current, { relationshipEvents: events });
    });
  };
  void refine()
    .catch(() => {})
    .finally(() => {
      if (relationships.get(turn.id) === job) relationships.delete(turn.id);
    });
}
