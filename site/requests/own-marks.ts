import { markNames, recall, remember } from "./page-memory";

const READER = "ltxy-reader";

/** What somebody has opened last and how far they have read, who writes and speaks for them, and for how much. */
const ownMark =
  /^(?:bm_(?:play_conv|play_preview_conv|xy_conv|play_model|preview_model|editor_ai_model|byok|xiyu_(?:last_character|model$|tts_model|voice))|ltxy_voice_max_cost$|ltxy-reading-)/;

/** The browser's marks are this reader's from now on. Those of somebody else wait for their return; a guest's stay. */
export function claimMarks(reader: string): void {
  const before = recall(READER);
  if (before === reader) return;
  if (before) for (const name of markNames()) if (ownMark.test(name)) move(name, waiting(before) + name);
  const own = waiting(reader);
  for (const name of markNames()) if (name.startsWith(own)) move(name, name.slice(own.length));
  remember(READER, reader);
}

const waiting = (reader: string): string => `ltxy-of:${reader}:`;

/** The storage may be full: the old place is free before the new one is taken. */
function move(from: string, to: string): void {
  const value = recall(from);
  remember(from, null);
  remember(to, value);
}
