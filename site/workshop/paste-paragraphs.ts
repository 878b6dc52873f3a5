import type { ClipboardEvent } from "react";
import { writeInto } from "../../kit/field-steps";
import { isLineByLine } from "../../story/plain-text";

/** Word processors part paragraphs by a single line break. Readers would get them all as one. */
export function pasteParagraphs(event: ClipboardEvent<HTMLTextAreaElement>): void {
  const field = event.currentTarget;
  const lines = event.clipboardData.getData("text/plain").split(/\r\n?|\n/);
  if (field.readOnly || !isLineByLine(lines)) return;
  event.preventDefault();
  const paragraphs = lines.map(line => line.trim()).filter(Boolean);
  const front = field.value.slice(0, field.selectionStart) + paragraphs.join("\n\n");
  writeInto(field, front + field.value.slice(field.selectionEnd), front.length);
}
