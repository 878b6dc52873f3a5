import type { CSSProperties } from "react";
import { workshopText } from "../languages/site-texts";
import { rowTitle } from "../works/work-rows";
import type { Desk } from "./desk-state";
import { pasteParagraphs } from "./paste-paragraphs";

interface Parts {
  desk: Desk;
}

/** What the open chapter is about, beside whatever the stage shows. */
export function CurrentRowPanel({ desk }: Parts) {
  const { work, row, current, brief, locked } = desk;
  if (!row) return null;
  return (
    <>
      <h2 dir="auto">{rowTitle(row, current, work.kind)}</h2>
      <p className="lpb-note" dir="auto">
        {brief || workshopText("先写章节目标，再起草正文。")}
      </p>
      {desk.view === "canvas" && (
        <textarea
          key={current}
          className="ui-sheet book"
          style={{ "--rows": 10 } as CSSProperties}
          dir="auto"
          aria-label={workshopText("正文写作")}
          readOnly={locked}
          value={row.text}
          onPaste={pasteParagraphs}
          onChange={event => desk.updateCurrentRow({ text: event.target.value })}
        />
      )}
      <div className="ui-actions">
        <button type="button" className="wr-btn small" onClick={() => desk.switchView("writing")}>
          {workshopText("章节写作")}
        </button>
        <button type="button" className="wr-btn small" onClick={() => desk.showPanel("director")}>
          {workshopText("AI 助手")}
        </button>
      </div>
    </>
  );
}

export function MaterialsPanel({ desk }: Parts) {
  const name = workshopText("人物与世界设定");
  return (
    <>
      <h2>{workshopText("项目素材")}</h2>
      <h3>{name}</h3>
      <textarea
        className="ui-sheet"
        style={{ "--rows": 6 } as CSSProperties}
        dir="auto"
        aria-label={name}
        readOnly={desk.locked}
        value={desk.work.content.character_notes ?? ""}
        onChange={event => desk.setContentField("character_notes", event.target.value)}
      />
    </>
  );
}
