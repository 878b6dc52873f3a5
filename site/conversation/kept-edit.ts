import { holdName, onceLeft } from "../requests/hold-name";
import { allMarks, dropMark, keepMark, readMark } from "../requests/lasting-marks";
import { meetOthers, openConversation } from "./conversations";
import { findMessage, showPlace } from "./find-message";
import { editableText, goOnEditing, isChanged } from "./play-edits";
import { editKey } from "./play-place";
import { type Editing, type Play, sameView } from "./play-state";

/** Notes a correction while it is being written, should its page end before it is saved. Gives what ends the noting. */
export function noteEditing(play: Play): () => void {
  // Several pages may correct something in one conversation.
  const key = `${editKey(play.place, play.state.openId)}_${crypto.randomUUID()}`;
  // Before another page can see the mark.
  const held = holdName(key);
  let noted: Editing | undefined;
  const note = () => {
    const { editing } = play.state;
    if (!editing || editing === noted) return;
    noted = editing;
    if (isChanged(editing)) keepMark(key, editing);
    else dropMark(key);
  };
  play.listeners.add(note);
  note();
  return () => {
    play.listeners.delete(note);
    void end(play).finally(async () => (await held)?.());
  };

  /** Whoever has gone to another page over it finds it here again, unless it turns out to be saved. */
  async function end({ visit, state, saving }: Play): Promise<void> {
    if (visit || (state.editing?.isSaving && (await saving?.isDone))) dropMark(key);
  }
}

/** Opens a correction again that a page has left which is gone. Another one waits for the next time. */
export async function resumeEditing(play: Play): Promise<void> {
  const key = editKey(play.place, play.state.openId);
  const holds = sameView(play);
  for (const name of await allMarks()) if (name.startsWith(key)) void resume(play, name, holds);
}

async function resume(play: Play, name: string, holds: () => boolean): Promise<void> {
  const leave = await holdName(name, onceLeft());
  // Else somebody is writing it.
  if (leave) await takeLeft(play, name, holds).finally(leave);
}

async function takeLeft(play: Play, name: string, holds: () => boolean): Promise<void> {
  const mark = await readMark<Editing>(name);
  // Saved since, or given up.
  if (!mark) return meetOthers(play);
  const editing: Editing = typeof mark === "string" ? JSON.parse(mark) : mark;
  // Its message may stand further back than the page begins, or be gone.
  if (holds() && editableText(play, editing.id) === undefined)
    await openConversation(play, play.state.openId, { reach: editing.id }).catch(() => {});
  if (!holds() || play.state.editing) return;
  dropMark(name);
  // It may have been stored after all.
  if (editableText(play, editing.id) === editing.text.trim()) return;
  goOnEditing(play, editing);
  const message = await findMessage(editing.id);
  if (message) showPlace(message);
}
