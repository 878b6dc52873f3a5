import type { Save } from "../contract/library";
import { type Fields, isRecord, numberOf, textOf } from "../contract/loose-values";
import type { UnfinishedAnswer } from "../contract/play";
import { messageId } from "./replica-play-data";
import { lineOf, takeLine, writeLine } from "./replica-play-lines";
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
  const { draft, line, at, intro_done } = data;
  const before = typeof data.before === "string" ? data.before : undefined;
  const page = textOf(data.page);
  const isWritten = typeof draft === "string";
  if (isWritten && draft.length > MOST_CHARACTERS) throw new Error(TOO_LONG);
  await writes.turn(async writes => {
    const patch: Partial<Save> = {};
    if (isWritten)
      patch.replicaInput = writeLine(save, page, { words: draft, before, at: numberOf(at), line }) || undefined;
    else if (line === "taken") patch.replicaInput = takeLine(save, page) || undefined;
    if (intro_done === true) patch.replicaIntroPassed = true;
    if (Object.entries(patch).some(([name, value]) => save[name as keyof Save] !== value))
      await writes.change(save, patch);
  });
  return { draft: lineOf(save, page) };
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
