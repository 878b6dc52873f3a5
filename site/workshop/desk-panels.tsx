import type { CSSProperties } from "react";
import { rowKey } from "../../kit/row-keys";
import { Button } from "../controls/pieces";
import { workshopText } from "../languages/site-texts";
import { rowTitle } from "../works/work-rows";
import type { DeskChapters } from "./desk-state";
import { pasteParagraphs } from "./paste-paragraphs";
import { type TextPlaces, useTextPlace } from "./text-places";

interface RowParts {
  chapters: DeskChapters;
  /** The stage doesn't show the text itself. */
  hasText: boolean;
  onWrite(): void;
  onAsk(): void;
}

/** What the open chapter is about, beside whatever the stage shows. */
export function CurrentRowPanel({ chapters, hasText, onWrite, onAsk }: RowParts) {
  const { row, current, brief, locked } = chapters;
  if (!row) return null;
  return (
    <>
      <h2 dir="auto">{rowTitle(row, current, "novel")}</h2>
      <p className="lpb-note" dir="auto">
        {brief || workshopText("先写章节目标，再起草正文。")}
      </p>
      {hasText && (
        <textarea
          key={rowKey(row)}
          className="ui-sheet book"
          style={{ "--rows": 10 } as CSSProperties}
          dir="auto"
          aria-label={workshopText("正文写作")}
          readOnly={locked}
          value={row.text}
          onPaste={pasteParagraphs}
          onChange={({ target }) => chapters.updateCurrentRow({ text: target.value })}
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
  places: TextPlaces;
  locked: boolean;
  onChange(notes: string): void;
}

export function MaterialsPanel({ notes, places, locked, onChange }: MaterialParts) {
  const name = workshopText("人物与世界设定");
  return (
    <>
      <h2>{workshopText("项目素材")}</h2>
      <h3>{name}</h3>
      <textarea
        ref={useTextPlace(places, "notes")}
        className="ui-sheet"
        style={{ "--rows": 6 } as CSSProperties}
        dir="auto"
        aria-label={name}
        readOnly={locked}
        value={notes}
        onChange={({ target }) => onChange(target.value)}
      />
    </>
  );
}
