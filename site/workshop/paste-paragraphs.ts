import type { ClipboardEvent } from "react";
import { isLineByLine } from "../../story/plain-text";

/** Browsers take seconds to put in more of them step by step. */
const MOST_STEPS = 100;

/** Word processors part paragraphs by a single line break. Readers would get them all as one. */
export function pasteParagraphs(event: ClipboardEvent<HTMLTextAreaElement>): void {
  const field = event.currentTarget;
  const lines = event.clipboardData.getData("text/plain").split(/\r\n?|\n/);
  if (field.readOnly || !isLineByLine(lines)) return;
  event.preventDefault();
  const paragraphs = lines.map(line => line.trim()).filter(Boolean);
  const text = paragraphs.join("\n\n");
  // This way the browser's own keys take it back. Whole books are taken back with the desk's button.
  if (paragraphs.length <= MOST_STEPS) document.execCommand("insertText", false, text);
  else {
    field.setRangeText(text, field.selectionStart, field.selectionEnd, "end");
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
  }
}
