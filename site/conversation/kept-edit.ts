import { holdName, onceLeft } from "../requests/hold-name";
import { recall, remember } from "../requests/page-memory";
import { openConversation } from "./conversations";
import { focusDraft } from "./draft-box";
import { findMessage, showPlace } from "./find-message";
import { editableText, goOnEditing, isChanged } from "./play-edits";
import { editKey } from "./play-place";
import { type Editing, type Play, sameView } from "./play-state";

/**
 * Notes a correction while it is being written, should its page end before it is saved. Of two pages that correct something
 * in one conversation the first one has that place. Gives what ends the noting.
 */
export function noteEditing(play: Play): () => void {
  const key = editKey(play.place, play.state.openId);
  const end = new AbortController();
  const note = () => {
    const { editing } = play.state;
    if (editing) remember(key, isChanged(editing) ? JSON.stringify(editing) : null);
  };
  const held = holdName(key, { signal: end.signal });
  void held.then(leave => {
    // What a page has left that is gone comes first.
    if (!leave || end.signal.aborted || recall(key)) return;
    play.listeners.add(note);
    note();
  });
  return () => {
    end.abort();
    // Whoever has gone to another page over it finds it here again, unless it is just being saved.
    if (play.listeners.delete(note) && (play.visit || play.state.editing?.isSaving)) remember(key, null);
    void held.then(leave => leave?.());
  };
}

/** Opens the correction again that a page has left which is gone. */
export async function resumeEditing(play: Play): Promise<void> {
  const key = editKey(play.place, play.state.openId);
  if (!recall(key)) return;
  const holds = sameView(play);
  const leave = await holdName(key, onceLeft());
  if (!leave) return; // somebody is writing it
  const editing = await takeLeft(play, key, holds).finally(leave);
  // It may have been stored after all.
  if (!editing || editableText(play, editing.id) === editing.text) return;
  const isWriting = play.line.telling.isDue();
  goOnEditing(play, editing);
  const message = await findMessage(editing.id);
  if (message) showPlace(message);
  if (isWriting) focusDraft();
}

async function takeLeft(play: Play, key: string, holds: () => boolean): Promise<Editing | null> {
  const editing = JSON.parse(recall(key) ?? "null") as Editing | null;
  // Its message may stand further back than the page begins, or be gone.
  if (editing && holds() && editableText(play, editing.id) === undefined)
    await openConversation(play, play.state.openId, { reach: editing.id }).catch(() => {});
  if (!holds() || play.state.editing) return null;
  remember(key, null);
  return editing;
}
