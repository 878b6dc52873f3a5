import type { ModelMessage } from "../contract/bridge";
import { type ChatRequest, INPUT_TOO_LONG, ONLY_THOUGHTS } from "../contract/chat";

export type DialogueWindows = ReturnType<typeof dialogueWindows>;

/** How a model's window was found too small. */
interface Ending {
  /** The length of the messages. */
  asked: number;
  /** That of the answer. Endless where the messages alone were too long. */
  written: number;
  /** The window may be larger by then: after so many answers, more is tried again, and after as many more this is forgotten. */
  answersLeft: number;
  /** With how many that began. Where more was too much again, it takes twice as long. */
  answers: number;
}

/**
 * Asks models, and again with half of the dialogue where that leaves no room for an answer: as often as a service refuses
 * it, and twice after nothing but thoughts. So a small window ends no story. The oldest goes first; directions and lore,
 * which stand before it, stay whole, and so does what is asked. What was too much for a model isn't sent to it again soon.
 */
export function dialogueWindows() {
  /** By model. */
  const endings = new Map<string, Ending>();
  /** Models whose service ends every answer at a limit of its own. */
  const limited = new Set<string>();
  function noteEnding(model: string, asked: number, written = Infinity): void {
    const { answersLeft = 1, answers: before = 20 } = endings.get(model) ?? {};
    const answers = answersLeft > 0 ? before : 2 * before;
    endings.set(model, { asked, written, answers, answersLeft: answers });
  }

  async function ask(
    model: string,
    messages: ModelMessage[],
    call: (messages: ModelMessage[]) => Promise<string>,
    brief?: ChatRequest["brief"],
    triesLeft = 2,
  ): Promise<string> {
    try {
      const answer = await call(messages);
      const last = endings.get(model);
      const hasMoreRoom = last && lengthOf(messages) + answer.length > last.asked + last.written;
      if (last && (hasMoreRoom || --last.answersLeft < -last.answers)) endings.delete(model);
      return answer;
    } catch (error) {
      const reason = error instanceof Error ? error.message : "";
      const isTooLong = reason.endsWith(INPUT_TOO_LONG);
      if (!isTooLong && !reason.endsWith(ONLY_THOUGHTS)) throw error;
      const short = inBrief(messages, brief);
      if (!short && (messages.length < 3 || (triesLeft === 0 && !isTooLong)))
        throw isTooLong ? new Error(NO_ROOM, { cause: error }) : error;
      if (isTooLong) noteEnding(model, lengthOf(messages));
      if (short) return ask(model, short, call, undefined, triesLeft);
      const shorter = newest(messages, lengthOf(messages.slice(1, -1)) / 2);
      return ask(model, shorter, call, undefined, isTooLong ? triesLeft : triesLeft - 1);
    }
  }

  return {
    /**
     * An answer has ended early, at no limit of ours. At the end of a window, less to read is more to write. Where every
     * answer ends at the same length instead, a shorter dialogue would only make the model forget.
     */
    endedShort(model: string, messages: ModelMessage[], written: number) {
      if (limited.has(model)) return;
      const asked = lengthOf(messages);
      const last = endings.get(model);
      // Once may be by chance.
      if (!last && written > 0) return void endings.set(model, { asked, written, answers: 10, answersLeft: 0 });
      const hasLimit = last && Math.abs(written - last.written) < Math.abs(asked + written - last.asked - last.written);
      if (!hasLimit) return noteEnding(model, asked, written);
      limited.add(model);
      endings.delete(model);
    },
    ask(
      model: string,
      messages: ModelMessage[],
      call: (messages: ModelMessage[]) => Promise<string>,
      brief?: ChatRequest["brief"],
    ): Promise<string> {
      const { asked = 0, answersLeft = 0 } = endings.get(model) ?? {};
      const most = answersLeft > 0 ? asked * 0.75 : Infinity;
      const short = lengthOf(messages) > most && inBrief(messages, brief);
      if (short) return this.ask(model, short, call);
      const room = most - lengthOf([...messages.slice(0, 1), ...messages.slice(-1)]);
      const isTooMuch = lengthOf(messages.slice(1, -1)) > room;
      return ask(model, isTooMuch ? newest(messages, room) : messages, call, brief);
    },
  };
}

const NO_ROOM = "模型一次读不下这里的设定和你写的内容，请写短一些、调大它的上下文长度，或换一个模型。";

const lengthOf = (messages: ModelMessage[]) => messages.reduce((sum, { content }) => sum + content.length, 0);

/** The same with a shorter first message, if there is one. */
function inBrief([first, ...others]: ModelMessage[], brief?: ChatRequest["brief"]): ModelMessage[] | undefined {
  const content = first && brief?.();
  return content && content.length < first.content.length ? [{ ...first, content }, ...others] : undefined;
}

/** By its length: one long reply may outweigh all the others. */
function newest(messages: ModelMessage[], room: number): ModelMessage[] {
  const dialogue = messages.slice(1, -1);
  const start = dialogue.findLastIndex(({ content }) => (room -= content.length) < 0) + 1;
  // The newest goes only when it is all that is left.
  const kept = dialogue.slice(Math.max(1, Math.min(start, dialogue.length - 1)));
  return [...messages.slice(0, 1), ...kept, ...messages.slice(-1)];
}
