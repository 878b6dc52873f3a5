import type { Cut } from "../../contract/bridge";
import { cutText } from "../../contract/chat";
import type { Save } from "../../contract/library";
import { failureText } from "../../kit/failures";
import type { PageContext } from "../../kit/page-context";
import { runTurn } from "../../service/replica-play-jobs";
import { extend, generateStory } from "../../story/world-engine";
import { latestTurn } from "../../story/world-scene";
import { type Continuation, openSave } from "./open-save";
import { prefs } from "./world-options";

export const continuationOf = (save: Save): Continuation | undefined => openSave(save).continuation;

export function lastFailure(save: Save): string | undefined {
  const { failure } = openSave(save);
  return failure?.turnId === latestTurn(save).id ? failure.sentence : undefined;
}

const draftSaveMs = 900;

/**
 * Lets the model continue a save after an action. What arrives is kept in the save, so that a reply survives being
 * stopped, a failure, and the end of the application. True when the turn was appended, false when it was stopped.
 */
export async function continueStory(
  ctx: PageContext,
  save: Save,
  action: string,
  onText: () => void,
): Promise<boolean> {
  const turnId = latestTurn(save).id;
  const reading = prefs(ctx, save.bookId);
  const abort = new AbortController();
  const continuation: Continuation = { action, text: "", stop: () => abort.abort() };
  let savedAt = Number.NEGATIVE_INFINITY;
  let cut: Cut | undefined;
  const open = openSave(save);
  Object.assign(open, { continuation, failure: undefined });
  try {
    return await runTurn(save, abort.signal, async ({ signal }) => {
      const preferences = { ...reading, ...save.playOptions };
      const answer = await generateStory(save, action, preferences, {
        chat: ctx.api.chat,
        connections: ctx.db.settings.connections,
        connectionId: reading.model,
        signal,
        onChunk(delta) {
          continuation.text += delta;
          save.responseDraft = { turnId, action, text: continuation.text };
          if (performance.now() - savedAt > draftSaveMs) {
            savedAt = performance.now();
            // The save queue tells the user of a failure, and the next piece is saved again.
            ctx.save(save, "responseDraft").catch(() => {});
          }
          onText();
        },
        onCut(by) {
          cut = by;
        },
      });
      if (signal.aborted) return false;
      const turn = extend(save, action, answer, "model", turnId);
      if (cut) {
        turn.truncated = true;
        ctx.toast(cutText(cut));
      }
      delete save.responseDraft;
      return true;
    });
  } catch (error) {
    if (abort.signal.aborted || (error instanceof Error && error.name === "AbortError")) return false;
    const failure =
      error instanceof Error && error.message ? error : new Error("模型连接失败，行动草稿已保留", { cause: error });
    open.failure = { turnId, sentence: failureText(failure) };
    throw failure;
  } finally {
    open.continuation = undefined;
  }
}

/** What a continuation of the current turn left behind when it was stopped or failed. */
export function unfinishedReply(save: Save): Save["responseDraft"] {
  const draft = save.responseDraft;
  return !continuationOf(save) && draft?.text.trim() && draft.turnId === latestTurn(save).id ? draft : undefined;
}

export const canModel = ({ db }: PageContext): boolean => db.settings.connections.length > 0;
