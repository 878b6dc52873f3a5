import { type CSSProperties, useLayoutEffect, useRef } from "react";
import { Button } from "../controls/pieces";
import { workshopText } from "../languages/site-texts";
import { rowTitle } from "../works/work-rows";
import type { DeskChapters } from "./desk-state";
import { ManuscriptText } from "./manuscript-fields";

interface RowParts {
  chapters: DeskChapters;
  /** The stage doesn't show the text itself. */
  hasText: boolean;
  onWrite(): void;
  onAsk(): void;
}

/** What the open chapter is about, beside whatever the stage shows. */
export function CurrentRowPanel({ chapters, hasText, onWrite, onAsk }: RowParts) {
  const { row, rows, current, brief, locked } = chapters;
  if (!row) return null;
  return (
    <>
      <h2 dir="auto">{rowTitle(row, current, "novel")}</h2>
      <p className="lpb-note" dir="auto">
        {brief || workshopText("先写章节目标，再起草正文。")}
      </p>
      {hasText && (
        <ManuscriptText
          key={`${current} of ${rows.length}`}
          className="ui-sheet book"
          style={{ "--rows": 10 } as CSSProperties}
          dir="auto"
          aria-label={workshopText("正文写作")}
          readOnly={locked}
          value={row.text}
          onWrite={text => chapters.updateCurrentRow({ text })}
        />
      )}
      <div className="ui-actions">
        <Button className="small" onClick={onWrite}>
          {workshopText("章节写作")}
        </Button>
        <Button className="small" onClick={onAsk}>
          {workshopText("AI 助手")}
        </Button>
      </div>
    </>
  );
}

interface MaterialParts {
  notes: string;
  /** Where the author was in them when another panel was shown. */
  place: { top: number; caret: number };
  locked: boolean;
  onChange(notes: string): void;
}

export function MaterialsPanel({ notes, place, locked, onChange }: MaterialParts) {
  const name = workshopText("人物与世界设定");
  const text = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    const field = text.current as HTMLTextAreaElement;
    field.setSelectionRange(place.caret, place.caret);
    field.scrollTop = place.top;
    return () => void Object.assign(place, { top: field.scrollTop, caret: field.selectionStart });
  }, [place]);
  return (
    <>
      <h2>{workshopText("项目素材")}</h2>
      <h3>{name}</h3>
      <ManuscriptText
        ref={text}
        className="ui-sheet"
        style={{ "--rows": 6 } as CSSProperties}
        dir="auto"
        aria-label={name}
        readOnly={locked}
        value={notes}
        isNotes
        onWrite={onChange}
      />
    </>
  );
}
