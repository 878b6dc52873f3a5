import type { ClipboardEvent } from "react";
import { writeInto } from "../../kit/field-steps";
import { inParagraphs } from "../../story/plain-text";

/** Word processors part paragraphs by a single line break. */
export function pasteParagraphs(event: ClipboardEvent<HTMLTextAreaElement>): void {
  const field = event.currentTarget;
  const pasted = event.clipboardData.getData("text/plain");
  const text = inParagraphs(pasted);
  if (field.readOnly || text === pasted) return;
  event.preventDefault();
  const front = field.value.slice(0, field.selectionStart) + text;
  writeInto(field, front + field.value.slice(field.selectionEnd), front.length);
}
