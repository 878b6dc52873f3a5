interface TextFilter {
  push(delta: string): void;
  /** Delivers what was held back because it might have become a tag. */
  end(): void;
}

/**
 * Passes a streamed answer on without its `<think>` blocks. A tag may be cut anywhere between two pieces, so the end
 * of a piece waits for as long as it could be the start of one. Where the service itself begins the thoughts, only their
 * end arrives, and the answer starts with `isThinking`.
 */
export function thinkingFilter(deliver: (text: string) => void, isThinking = false): TextFilter {
  let held = "";

  function pass(length: number): void {
    if (length && !isThinking) deliver(held.slice(0, length));
    held = held.slice(length);
  }

  return {
    push(delta) {
      held += delta;
      for (;;) {
        const tag = isThinking ? "</think>" : "<think>";
        const at = held.search(isThinking ? /<\/think>/i : /<think>/i);
        if (at < 0) return pass(held.length - startedLength(held, tag));
        pass(at);
        held = held.slice(tag.length);
        isThinking = !isThinking;
      }
    },
    end() {
      pass(held.length);
    },
  };
}

/** How much of the text's end could be the start of the tag. */
function startedLength(text: string, tag: string): number {
  let length = Math.min(tag.length - 1, text.length);
  while (length && text.slice(-length).toLowerCase() !== tag.slice(0, length)) length--;
  return length;
}
