import type { ModelMessage } from "../../contract/bridge";
import { INPUT_TOO_LONG, ONLY_THOUGHTS } from "../../contract/chat";

/**
 * Asks models, and again with half of the dialogue where that leaves no room for an answer, twice at most. So a small
 * window ends no story. The oldest goes first; directions and lore, which stand before it, stay whole, and so does what
 * is asked. What was too much for a model isn't sent to it again.
 */
export function dialogueWindows() {
  /** Model to the length of messages that leaves it room. */
  const rooms = new Map<string, number>();
  const tooMuch = (model: string, messages: ModelMessage[]) => void rooms.set(model, lengthOf(messages) * 0.75);

  async function ask(
    model: string,
    messages: ModelMessage[],
    call: (messages: ModelMessage[]) => Promise<string>,
    triesLeft = 2,
  ): Promise<string> {
    try {
      return await call(messages);
    } catch (error) {
      const reason = error instanceof Error ? error.message : "";
      const isFull = reason.endsWith(INPUT_TOO_LONG) || reason.endsWith(ONLY_THOUGHTS);
      if (!isFull || triesLeft === 0 || messages.length < 3) throw error;
      tooMuch(model, messages);
      return ask(model, newest(messages, lengthOf(messages.slice(1, -1)) / 2), call, triesLeft - 1);
    }
  }

  return {
    tooMuch,
    ask(model: string, messages: ModelMessage[], call: (messages: ModelMessage[]) => Promise<string>) {
      const room =
        (rooms.get(model) ?? Number.POSITIVE_INFINITY) - lengthOf([...messages.slice(0, 1), ...messages.slice(-1)]);
      return ask(model, lengthOf(messages.slice(1, -1)) > room ? newest(messages, room) : messages, call);
    },
  };
}

const lengthOf = (messages: ModelMessage[]) => messages.reduce((sum, { content }) => sum + content.length, 0);

/** By its length: one long reply may outweigh all the others. */
function newest(messages: ModelMessage[], room: number): ModelMessage[] {
  const dialogue = messages.slice(1, -1);
  const start = dialogue.findLastIndex(({ content }) => (room -= content.length) < 0) + 1;
  // The newest goes only when it is all that is left.
  const kept = dialogue.slice(Math.max(1, Math.min(start, dialogue.length - 1)));
  return [...messages.slice(0, 1), ...kept, ...messages.slice(-1)];
}
