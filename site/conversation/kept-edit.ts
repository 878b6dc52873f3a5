import { recall, remember } from "../requests/page-memory";
import { openConversation } from "./conversations";
import { focusDraft } from "./draft-box";
import { findMessage, showPlace } from "./find-message";
import { goOnEditing, isChanged, stopEditing, textOf } from "./play-edits";
import { editKey } from "./play-place";
import { type Editing, type Play, sameView } from "./play-state";

/** How long the page that was here before may take to go, on a busy machine for seconds. Nobody sees the wait. */
const LEAVING_MS = 15_000;

/** Settles when the correction before this one has given its place free. */
let before: Promise<unknown> = Promise.resolve();

/**
 * Notes a correction while it is being written, should its page end before it is saved. Of two pages that correct something
 * in one conversation the first one has that place. Gives what ends the noting.
 */
export function noteEditing(play: Play): () => void {
  const key = editKey(play.place, play.state.openId);
  let isOwn = false;
  let leave = () => {};
  const left = new Promise<void>(done => (leave = done));
  const note = () => {
    const { editing } = play.state;
    if (isOwn && editing) remember(key, isChanged(editing) ? JSON.stringify(editing) : null);
  };
  const hold = async () =>
    navigator.locks.request(key, { ifAvailable: true }, lock => {
      isOwn = !!lock && play.listeners.has(note);
      note();
      return lock ? left : undefined;
    });
  play.listeners.add(note);
  before = before.then(hold).catch(() => {}); // a browser that keeps nothing may refuse this too
  return () => {
    play.listeners.delete(note);
    // Whoever has gone to another page over it finds it here again, unless it is just being saved.
    if (isOwn && (play.visit || play.state.editing?.isSaving)) remember(key, null);
    isOwn = false;
    leave();
  };
}

/** Opens the correction again that a page has left which is gone. */
export async function resumeEditing(play: Play): Promise<void> {
  const { openId } = play.state;
  const key = editKey(play.place, openId);
  if (!recall(key)) return;
  const holds = sameView(play);
  const take = async () => {
    const noted = recall(key);
    if (!noted) return null;
    const editing = JSON.parse(noted) as Editing;
    // Its message may stand further back than the page begins, or be gone.
    if (textOf(play, editing.id) === undefined)
      await openConversation(play, openId, { reach: editing.id }).catch(() => {});
    if (!holds() || play.state.editing) return null;
    remember(key, null);
    return editing;
  };
  const hold = async () => navigator.locks.request(key, { signal: AbortSignal.timeout(LEAVING_MS) }, take);
  const editing = await hold().catch(() => null); // somebody is writing it
  // It may have been stored after all.
  if (!editing || textOf(play, editing.id) === editing.text) return;
  play.stopEditing = () => stopEditing(play);
  const isWriting = play.line.at > 0;
  goOnEditing(play, editing);
  const message = await findMessage(editing.id);
  if (message) showPlace(message);
  if (isWriting) focusDraft();
}
