import type { ModelMessage } from "../../contract/bridge";
import { type ChatRequest, INPUT_TOO_LONG } from "../../contract/chat";

/**
 * Asks a model, and again with half of the dialogue where its service finds that too long, twice at most. So a small window
 * ends no story. The oldest goes first; directions and lore, which stand before it, stay whole, and so does what is asked.
 */
export async function askWithinWindow(
  ask: (messages: ModelMessage[]) => Promise<string>,
  messages: ChatRequest["messages"],
  triesLeft = 2,
): Promise<string> {
  try {
    return await ask(messages);
  } catch (error) {
    const isTooLong = error instanceof Error && error.message.endsWith(INPUT_TOO_LONG);
    if (!isTooLong || triesLeft === 0 || messages.length < 3) throw error;
    return askWithinWindow(ask, withNewerHalf(messages), triesLeft - 1);
  }
}

/** By its length: one long reply may outweigh all the others. */
function withNewerHalf(messages: ModelMessage[]): ModelMessage[] {
  const dialogue = messages.slice(1, -1);
  const lengthOf = (rows: ModelMessage[]) => rows.reduce((sum, { content }) => sum + content.length, 0);
  let room = lengthOf(dialogue) / 2;
  const start = dialogue.findLastIndex(({ content }) => (room -= content.length) < 0) + 1;
  // The newest goes only when it is all that is left.
  const kept = dialogue.slice(Math.max(1, Math.min(start, dialogue.length - 1)));
  return [...messages.slice(0, 1), ...kept, ...messages.slice(-1)];
}
