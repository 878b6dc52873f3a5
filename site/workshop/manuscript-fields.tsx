import { type ChangeEvent, type ComponentProps, type CompositionEvent, type KeyboardEvent, useRef } from "react";
import { flushSync } from "react-dom";
import { commandOf } from "../../kit/save-key";
import { goStep, isTyping, noteStep, type TextSteps } from "../../kit/text-steps";
import { isLineByLine } from "../../story/plain-text";

type Field = HTMLInputElement | HTMLTextAreaElement;

interface Content {
  value: string;
  onWrite(text: string): void;
}

interface TextParts extends Content, Omit<ComponentProps<"textarea">, keyof Content | "onChange"> {
  /** Its lines stay as they are pasted. */
  isNotes?: boolean;
}

/** The text of a chapter, or notes about what is written. */
export function ManuscriptText({ value, onWrite, isNotes, ...rest }: TextParts) {
  const { keys, replace } = useOwnSteps({ value, onWrite });
  return (
    <textarea
      {...rest}
      {...keys}
      onPaste={event => {
        const field = event.currentTarget;
        const pasted = paragraphsIn(event.clipboardData.getData("text/plain"));
        if (pasted === undefined || isNotes || field.readOnly) return;
        event.preventDefault();
        const front = value.slice(0, field.selectionStart) + pasted;
        replace(field, front + value.slice(field.selectionEnd), front.length);
      }}
    />
  );
}

type TitleParts = Content & Omit<ComponentProps<"input">, keyof Content | "onChange">;

export const ManuscriptTitle = ({ value, onWrite, ...rest }: TitleParts) => (
  <input {...rest} {...useOwnSteps({ value, onWrite }).keys} />
);

interface Written extends TextSteps {
  /** With all steps so far. A word that is being composed is none yet. */
  text: string;
  /** As the page got it last. */
  shown: string;
}

const begin = (text: string): Written => ({ done: [], undone: [], text, shown: text });

/**
 * Lets a field take its own steps back and forth. Chromium would take back what was written last in any field, and doesn't
 * bring back what was put in the place of a text that ends with an empty line.
 */
function useOwnSteps({ value, onWrite }: Content) {
  const written = useRef(begin(value));

  /** What has been changed elsewhere isn't taken back here. */
  function meet(): void {
    if (written.current.shown !== value) written.current = begin(value);
  }

  function note(text: string, caret: number | null, isTyped = false): void {
    const { current } = written;
    if (text !== current.text) noteStep(current, current.text, text, caret ?? 0, isTyped);
    current.text = text;
  }

  function write(text: string): void {
    written.current.shown = text;
    onWrite(text);
  }

  /** The browser brings a caret into sight that comes with the focus. */
  function put(field: Field, caret: number): void {
    flushSync(() => write(written.current.text));
    field.setSelectionRange(caret, caret);
    field.blur();
    field.focus();
  }

  function go(field: Field, isForth: boolean): void {
    meet();
    // A word that is being composed is written with this, so that it can come again.
    note(value, field.selectionEnd);
    field.blur();
    const { current } = written;
    const step = field.readOnly ? undefined : goStep(current, isForth, current.text);
    if (step) current.text = step.text;
    if (step) put(field, step.caret);
    else field.focus();
  }

  const keys = {
    value,
    onChange({ target, nativeEvent }: ChangeEvent<Field>) {
      const event = nativeEvent as InputEvent;
      // From the browser's menu. What it has put there itself may be wrong.
      if (event.inputType?.startsWith("history")) return go(target, event.inputType === "historyRedo");
      meet();
      if (!event.isComposing) note(target.value, target.selectionEnd, isTyping(event));
      write(target.value);
    },
    onCompositionEnd: ({ currentTarget: { value, selectionEnd } }: CompositionEvent<Field>) =>
      note(value, selectionEnd),
    onKeyDown(event: KeyboardEvent<Field>) {
      const command = commandOf(event.nativeEvent);
      if (command !== "z" && command !== "y") return;
      event.preventDefault();
      go(event.currentTarget, command === "y" || event.shiftKey);
    },
  };
  return {
    keys,
    replace(field: Field, text: string, caret: number) {
      meet();
      note(text, caret);
      put(field, caret);
    },
  };
}

/** Word processors part paragraphs by a single line break. Readers would get them all as one. */
function paragraphsIn(pasted: string): string | undefined {
  const lines = pasted.split(/\r\n?|\n/);
  return isLineByLine(lines)
    ? lines
        .map(line => line.trim())
        .filter(Boolean)
        .join("\n\n")
    : undefined;
}
