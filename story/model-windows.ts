import type { ModelMessage } from "../contract/bridge";
import { type ChatRequest, INPUT_TOO_LONG, ONLY_THOUGHTS } from "../contract/chat";

export type ModelWindows = ReturnType<typeof modelWindows>;

/** How a model's window was found too small. */
interface Ending {
  /** The length of the messages. */
  asked: number;
  /** That of the answer, if there was one. */
  written: number;
  /** After so many answers all is told again. */
  answersLeft: number;
}

/** By then somebody may have loaded the model with a larger window. After as many more, an ending is forgotten. */
const MOST_ANSWERS = 20;

/**
 * Knows how much each model takes. Whoever writes a request says what it tells in less, and here about half of what was too
 * much is told, which leaves the rest for an answer: as often as a service refuses it, and twice after nothing but thoughts.
 */
export function modelWindows() {
  /** By model. */
  const endings = new Map<string, Ending>();
  const noteEnding = (model: string, asked: number, written = 0, answersLeft = MOST_ANSWERS) =>
    endings.set(model, { asked, written, answersLeft });

  return {
    async ask(
      model: string,
      { messages: all, within }: Pick<ChatRequest, "messages" | "within">,
      call: (messages: ModelMessage[]) => Promise<string>,
    ): Promise<string> {
      // What is always as short says nothing of a window.
      if (!within) return call(all);
      const { asked = 0, written = 0, answersLeft = 0 } = endings.get(model) ?? {};
      let messages = tell(all, within, answersLeft > 0 ? asked + written : Infinity);
      for (let triesLeft = 2; ; ) {
        const length = lengthOf(messages);
        try {
          const answer = await call(messages);
          const last = endings.get(model);
          const hasMoreRoom = last && length + answer.length > last.asked + last.written;
          if (last && (hasMoreRoom || --last.answersLeft < -MOST_ANSWERS)) endings.delete(model);
          return answer;
        } catch (error) {
          const reason = error instanceof Error ? error.message : "";
          const isTooLong = reason.endsWith(INPUT_TOO_LONG);
          if (!isTooLong && !(reason.endsWith(ONLY_THOUGHTS) && triesLeft-- > 0)) throw error;
          if (isTooLong) noteEnding(model, length);
          messages = tell(all, within, length);
          if (lengthOf(messages) >= length) throw isTooLong ? new Error(NO_ROOM, { cause: error }) : error;
        }
      }
    },
    /**
     * An answer has ended early, at no limit of ours. At the end of a window, less to read is more to write. Where answers end
     * at the same length instead, less would only make the model forget. What was only thought has no length that is known.
     */
    endedShort(model: string, messages: ModelMessage[], written: number) {
      const asked = lengthOf(messages);
      const last = endings.get(model);
      const hasLimit =
        !!last?.written && Math.abs(written - last.written) < Math.abs(asked + written - last.asked - last.written);
      // Once may be by chance.
      noteEnding(model, asked, written, written > 0 && (!last || hasLimit) ? 0 : MOST_ANSWERS);
    },
  };
}

const NO_ROOM = "模型一次读不下这里的设定和你写的内容，请写短一些、调大它的上下文长度，或换一个模型。";

/**
 * All of a request, or as much of it as leaves half of a window for an answer. Where that half has hardly room for what is
 * always told, such as who somebody is, a part of the rest goes along too: nobody would remember anything.
 */
function tell(all: ModelMessage[], within: (room: number) => ModelMessage[], window: number): ModelMessage[] {
  if (lengthOf(all) <= window / 2) return all;
  const least = lengthOf(within(1));
  const most = Math.max(window / 2, least + (window - least) / 6);
  // How much the rest of a request takes shows only in what is told.
  for (let room = most; ; ) {
    const told = within(room);
    const length = lengthOf(told);
    if (length <= most || room <= 1) return told;
    room *= (0.95 * most) / length;
  }
}

const lengthOf = (messages: ModelMessage[]) => messages.reduce((sum, { content }) => sum + content.length, 0);
