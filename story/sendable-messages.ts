import type { ModelMessage } from "../contract/bridge";
import { compactJson } from "../contract/compact-json";
import { MAX_INPUT_LENGTH } from "../contract/model-params";
import { withoutMiddle } from "./plain-text";

/** The output language is added to the messages later. */
const MAX_LENGTH = MAX_INPUT_LENGTH - 1000;
/** So much of a long message stays at either end. */
const KEPT_UNITS = 10_000;

/**
 * The messages as one call can send them. A single reply that never found its end would otherwise stop its story for
 * good: the middle of long messages is left out, then the oldest ones. The first message and the last, which hold the
 * directions and what is asked now, stay as they are.
 */
export function sendableMessages(messages: ModelMessage[]): ModelMessage[] {
  if (lengthOf(messages) <= MAX_LENGTH) return messages;
  const dialogue = messages
    .slice(1, -1)
    .map(({ role, content }) => ({ role, content: withoutMiddle(content, 2 * KEPT_UNITS, KEPT_UNITS) }));
  const ends = [...messages.slice(0, 1), ...messages.slice(-1)];
  let room = MAX_LENGTH - lengthOf(ends);
  let start = dialogue.length;
  for (const message of dialogue.toReversed()) {
    room -= lengthOf(message) + 1;
    if (room < 0) break;
    start--;
  }
  return [...ends.slice(0, 1), ...dialogue.slice(start), ...ends.slice(1)];
}

const lengthOf = (value: unknown): number => compactJson(value).length;
