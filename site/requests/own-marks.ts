import { markNames, recall, remember } from "./page-memory";

const READER = "ltxy-reader";

/** What somebody has opened last and how far they have read, who writes and speaks for them, and for how much. */
const ownMark =
  /^(?:bm_(?:play_conv|play_preview_conv|xy_conv|play_model|preview_model|editor_ai_model|byok|xiyu_(?:last_character|model$|tts_model|voice))|ltxy_voice_max_cost$|ltxy-reading-)/;

/** The browser's marks are this reader's from now on. Those of somebody else go; a guest's stay. */
export function claimMarks(reader: string): void {
  const before = recall(READER);
  if (before === reader) return;
  if (before) for (const name of markNames()) if (ownMark.test(name)) remember(name, null);
  remember(READER, reader);
}
