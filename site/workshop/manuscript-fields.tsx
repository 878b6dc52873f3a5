import type { ComponentProps } from "react";
import { writeInto } from "../../kit/field-steps";
import { isLineByLine } from "../../story/plain-text";

interface Content {
  value: string;
  onWrite(text: string): void;
}

interface TextParts extends Content, Omit<ComponentProps<"textarea">, keyof Content | "onChange"> {
  /** Its lines stay as they are pasted. */
  isNotes?: boolean;
}

/** The text of a chapter, or notes about what is written. */
export const ManuscriptText = ({ onWrite, isNotes, ...rest }: TextParts) => (
  <textarea
    {...rest}
    onChange={({ target }) => onWrite(target.value)}
    onPaste={event => {
      const field = event.currentTarget;
      const pasted = paragraphsIn(event.clipboardData.getData("text/plain"));
      if (pasted === undefined || isNotes || field.readOnly) return;
      event.preventDefault();
      const front = field.value.slice(0, field.selectionStart) + pasted;
      writeInto(field, front + field.value.slice(field.selectionEnd), front.length);
    }}
  />
);

type TitleParts = Content & Omit<ComponentProps<"input">, keyof Content | "onChange">;

export const ManuscriptTitle = ({ onWrite, ...rest }: TitleParts) => (
  <input {...rest} onChange={({ target }) => onWrite(target.value)} />
);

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
