import { type ComponentProps, useRef } from "react";
import { flushSync } from "react-dom";
import { commandOf } from "../../kit/save-key";
import { goStep, isTyping, noteStep, type TextSteps } from "../../kit/text-steps";
import { isLineByLine } from "../../story/plain-text";

interface Props extends Omit<ComponentProps<"textarea">, "value" | "onChange"> {
  value: string;
  onWrite(text: string): void;
  /** Its lines stay as they are pasted. */
  isNotes?: boolean;
}

interface Written extends TextSteps {
  /** With all steps so far. A word that is being composed is none yet. */
  text: string;
  /** As the page got it last. */
  shown: string;
}

const begin = (text: string): Written => ({ done: [], undone: [], text, shown: text });

/**
 * The text of a chapter, or notes for all of them. It takes its own steps back and forth: in Chromium, what was put in the
 * place of a text that ends with an empty line doesn't come again.
 */
export function ManuscriptField({ value, onWrite, isNotes, ...rest }: Props) {
  const written = useRef(begin(value));

  /** What has been changed elsewhere isn't taken back here. */
  function meet(): void {
    if (written.current.shown !== value) written.current = begin(value);
  }

  function note(text: string, caret: number, isTyped = false): void {
    const { current } = written;
    if (text !== current.text) noteStep(current, current.text, text, caret, isTyped);
    current.text = text;
  }

  function write(text: string): void {
    written.current.shown = text;
    onWrite(text);
  }

  /** The browser brings a caret into sight that comes with the focus. */
  function put(field: HTMLTextAreaElement, caret: number): void {
    flushSync(() => write(written.current.text));
    field.setSelectionRange(caret, caret);
    field.blur();
    field.focus();
  }

  function go(field: HTMLTextAreaElement, isForth: boolean): void {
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

  return (
    <textarea
      {...rest}
      value={value}
      onChange={({ target, nativeEvent }) => {
        const event = nativeEvent as InputEvent;
        // From the browser's menu. What it has put there itself may be wrong.
        if (event.inputType?.startsWith("history")) return go(target, event.inputType === "historyRedo");
        meet();
        if (!event.isComposing) note(target.value, target.selectionEnd, isTyping(event));
        write(target.value);
      }}
      onCompositionEnd={({ currentTarget }) => note(currentTarget.value, currentTarget.selectionEnd)}
      onKeyDown={event => {
        const command = commandOf(event.nativeEvent);
        if (command !== "z" && command !== "y") return;
        event.preventDefault();
        go(event.currentTarget, command === "y" || event.shiftKey);
      }}
      onPaste={event => {
        const field = event.currentTarget;
        const pasted = paragraphsIn(event.clipboardData.getData("text/plain"));
        if (pasted === undefined || isNotes || field.readOnly) return;
        event.preventDefault();
        meet();
        const front = value.slice(0, field.selectionStart) + pasted;
        note(front + value.slice(field.selectionEnd), front.length);
        put(field, front.length);
      }}
    />
  );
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
