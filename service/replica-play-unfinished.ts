import type { Save } from "../contract/library";
import { type Fields, isKey, isRecord, isRecords, numberOf, textOf } from "../contract/loose-values";
import type { UnfinishedAnswer } from "../contract/play";
import type { UnsentLine } from "../contract/unsent-line";
import { knowsPlayer, messageId } from "./replica-play-data";
import { isTaken, leaveLine, takeLines, withLine } from "./replica-play-lines";
import { type PlayScope, scopedMessage, updateInputs } from "./replica-play-saves";
import type { ServiceContext } from "./service-request";

/**
 * What belongs to a conversation and isn't part of its story: the line that hasn't been sent, that the author's form has
 * been passed, and how far a widget has come. Every window finds it, and none is told of it.
 */

type Context = Pick<ServiceContext, "writes">;

const MOST_CHARACTERS = 200_000;
const TOO_LONG = "内容超过允许的大小。";

export async function keepUnfinished({ writes }: Context, save: Save, data: Fields): Promise<UnfinishedAnswer> {
  const line = readLine(data.line);
  // A page that has been open since an earlier version keeps its words in the browser until somebody has taken them.
  if (!line && data.intro_done !== true) throw new Error("页面已更新，请刷新后继续。");
  return writes.turn(async writes => {
    const patch: Partial<Save> = {};
    // A page that has just opened has written nothing on it.
    if (line?.at) {
      patch.replicaLines = withLine(save, line, isRecords(data.over) ? data.over : []);
      // It stands among them now.
      patch.replicaInput = undefined;
    }
    if (data.intro_done === true) patch.replicaIntroPassed = true;
    // What it said is part of the story.
    if (data.intro_done === true && !knowsPlayer(save)) {
      const named = { ...save };
      updateInputs(named, data.inputs);
      Object.assign(patch, { identity: named.identity, identityFields: named.identityFields });
    }
    if (Object.entries(patch).some(([name, value]) => save[name as keyof Save] !== value))
      await writes.change(save, patch);
    const found = line && data.isAsking ? takeLines(save, line.name) : [];
    if (line && data.isLeft) leaveLine(save, line.name);
    return { found, isTaken: !!line && isTaken(save, line) };
  });
}

function readLine(given: unknown): UnsentLine | undefined {
  if (!isRecord(given) || !isKey(given.name)) return undefined;
  const sent = isRecords(given.sent) ? given.sent : [];
  const line = {
    name: given.name,
    at: numberOf(given.at),
    words: textOf(given.words),
    sent: sent.map(({ request, words }) => ({ request: textOf(request), words: textOf(words) })),
  };
  if (JSON.stringify(line).length > 2 * MOST_CHARACTERS || line.words.length > MOST_CHARACTERS)
    throw new Error(TOO_LONG);
  return line;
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
