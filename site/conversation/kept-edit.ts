import { holdName, onceLeft } from "../requests/hold-name";
import { dropMark, keepMark, readMark } from "../requests/lasting-marks";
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
  let noted: Editing | undefined;
  const note = () => {
    const { editing } = play.state;
    if (!editing || editing === noted) return;
    noted = editing;
    if (isChanged(editing)) keepMark(key, editing);
    else dropMark(key);
  };
  const held = holdName(key, { signal: end.signal });
  void held.then(async leave => {
    // What a page has left that is gone comes first.
    if (!leave || (await readMark(key)) || end.signal.aborted) return;
    play.listeners.add(note);
    note();
  });
  return () => {
    end.abort();
    // Whoever has gone to another page over it finds it here again, unless it is just being saved.
    if (play.listeners.delete(note) && (play.visit || play.state.editing?.isSaving)) dropMark(key);
    void held.then(leave => leave?.());
  };
}

/** Opens the correction again that a page has left which is gone. */
export async function resumeEditing(play: Play): Promise<void> {
  const key = editKey(play.place, play.state.openId);
  const holds = sameView(play);
  if (!(await readMark(key))) return;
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
  const mark = await readMark<Editing>(key);
  const editing: Editing | undefined = typeof mark === "string" ? JSON.parse(mark) : mark;
  // Its message may stand further back than the page begins, or be gone.
  if (editing && holds() && editableText(play, editing.id) === undefined)
    await openConversation(play, play.state.openId, { reach: editing.id }).catch(() => {});
  if (!holds() || play.state.editing) return null;
  dropMark(key);
  return editing ?? null;
}
