import type { Save } from "../../contract/library";
import { type Fields, isRecord } from "../../contract/loose-values";
import type { UnfinishedAnswer } from "../../contract/play";
import { messageId } from "./replica-play-data";
import { type PlayScope, scopedMessage } from "./replica-play-saves";
import type { ServiceContext } from "./service-request";

/**
 * What belongs to a conversation and isn't part of its story: the line that hasn't been sent, that the author's form has
 * been passed, and how far a widget has come. Every window finds it, and none is told of it.
 */

type Context = Pick<ServiceContext, "writes">;

const MOST_CHARACTERS = 200_000;
const TOO_LONG = "内容超过允许的大小。";

export async function keepUnfinished({ writes }: Context, save: Save, data: Fields): Promise<UnfinishedAnswer> {
  const { draft, before, intro_done } = data;
  const patch: Partial<Save> = {};
  if (typeof draft === "string") {
    if (draft.length > MOST_CHARACTERS) throw new Error(TOO_LONG);
    const { replicaInput: stored = "" } = save;
    if (typeof before === "string" && stored !== before && !draft.includes(stored)) return { is_others: true };
    patch.replicaInput = draft || undefined;
  }
  if (intro_done === true) patch.replicaIntroPassed = true;
  await writes.change(save, patch);
  return {};
}

/** Null when the widget hasn't kept anything yet. */
export function readWidget(scope: PlayScope, id: string): { state: unknown } {
  const { save, turn, kind } = scopedMessage(scope, id);
  return { state: save.widgetStates?.[messageId(save, turn, kind)] ?? null };
}

export async function keepWidget({ writes }: Context, scope: PlayScope, id: string, { state }: Fields) {
  const { save, turn, kind } = scopedMessage(scope, id);
  const isState = isRecord(state) && Object.values(state).every(text => typeof text === "string");
  if (!isState || JSON.stringify(state).length > MOST_CHARACTERS) throw new Error(TOO_LONG);
  await writes.turn(writes =>
    writes.change(save, { widgetStates: { ...save.widgetStates, [messageId(save, turn, kind)]: state } }),
  );
  return {};
}
