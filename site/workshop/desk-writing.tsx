import { useState } from "react";
import { MOST_CHAPTER_TITLE_LETTERS, MOST_OUTLINE_ENTRIES, type OutlineEntry } from "../../contract/works";
import { workshopText } from "../languages/site-texts";
import { rowTextLength } from "../works/work-rows";
import { AskButton } from "./desk-assistant";
import type { Desk } from "./desk-state";
import { pasteParagraphs } from "./paste-paragraphs";

const MOST_BRIEF_LETTERS = 3000;

interface Parts {
  desk: Desk;
}

/** What can be done with the ticked chapters, or with the one that is open. */
export function SelectionBar({ desk }: Parts) {
  const { rows, rowSelection, locked } = desk;
  const areAllTicked = rows.length > 0 && rowSelection.length === rows.length;
  return (
    <div className="lpb-select" dir={desk.dir}>
      <button
        type="button"
        className="wr-btn text"
        disabled={locked || rows.length === 0}
        onClick={() => desk.selectAllRows(!areAllTicked)}
      >
        {workshopText(areAllTicked ? "取消选择" : "选择全部")}
      </button>
      <span role="status">
        {workshopText("已选")} {rowSelection.length}
      </span>
      {rowSelection.length > 0 && <small>{workshopText("仅本地编辑，不会启动生成或扣费。")}</small>}
      <RowActions desk={desk} />
    </div>
  );
}

function RowActions({ desk }: Parts) {
  const { rows, row, current, rowSelection, locked } = desk;
  const isResting = locked || !row;
  const hasTicks = rowSelection.length > 0;
  const actions: [name: string, isResting: boolean, act: () => unknown][] = [
    ["前移", isResting || current === 0, () => desk.shiftTargets(-1)],
    ["后移", isResting || current === rows.length - 1, () => desk.shiftTargets(1)],
    [hasTicks ? "复制所选" : "复制", locked || !desk.canDuplicate, desk.duplicateRows],
    [hasTicks ? "删除所选" : "删除", isResting, desk.removeRows],
  ];
  return (
    <span className="lpb-moves">
      {actions.map(([name, isDisabled, act], place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
        <button key={place} type="button" className="wr-btn text" disabled={isDisabled} onClick={() => void act()}>
          {workshopText(name)}
        </button>
      ))}
    </span>
  );
}

/** The chapter on its sheet: what it is called, what it is to tell, and the text. */
export function WritingView({ desk }: Parts) {
  const { content } = desk.work;
  const { row, rows, current, brief, locked } = desk;
  if (!row)
    return (
      <div className="lpb-page wr-empty" dir={desk.dir}>
        <button type="button" className="wr-btn primary" disabled={locked} onClick={desk.addRow}>
          {workshopText("添加章节")}
        </button>
      </div>
    );
  const titleLabel = workshopText("章节标题");
  return (
    // Another chapter begins at its top, with a pen that knows nothing of the last one.
    <div className="lpb-page lpb-writing" dir={desk.dir} key={current}>
      <div className="lpb-paper">
        <input
          className="lpb-head"
          dir="auto"
          aria-label={titleLabel}
          placeholder={titleLabel}
          maxLength={MOST_CHAPTER_TITLE_LETTERS}
          // biome-ignore lint/a11y/noAutofocus: the author has just asked for the chapter
          autoFocus={desk.newRow === current}
          readOnly={locked}
          value={row.title}
          onChange={event => desk.updateCurrentRow({ title: event.target.value })}
        />
        <label className="lpb-goal">
          <span>{workshopText("章节目标")}</span>
          <textarea
            dir="auto"
            maxLength={MOST_BRIEF_LETTERS}
            placeholder={workshopText("本章写什么、人物目标和情节转折…")}
            readOnly={locked}
            value={brief}
            onChange={event =>
              desk.setProductionField("chapter_briefs", {
                ...content.production?.chapter_briefs,
                [current]: event.target.value,
              })
            }
          />
        </label>
        <div className="lpb-write">
          <span>{workshopText("正文写作")}</span>
          <AskButton desk={desk} action="draft" className="text" />
          <AskButton desk={desk} action="polish" className="text" />
        </div>
        <textarea
          className="lpb-text"
          dir="auto"
          lang={desk.work.language}
          aria-label={workshopText("正文写作")}
          placeholder={workshopText("先写章节目标，再起草正文。")}
          readOnly={locked}
          value={row.text}
          onPaste={pasteParagraphs}
          onChange={event => desk.updateCurrentRow({ text: event.target.value })}
        />
      </div>
      <footer className="lpb-count">
        <span>
          {workshopText("当前章节字数")} {rowTextLength(row)}
        </span>
        <span>
          {workshopText("全书字数")} {rows.reduce((sum, one) => sum + rowTextLength(one), 0)}
        </span>
      </footer>
    </div>
  );
}

/** Chapters that are planned, and the way to make real ones of them. */
export function OutlineEditor({ desk }: Parts) {
  const { locked } = desk;
  const { outline = [] } = desk.work.content.production ?? {};
  const [isAdding, setAdding] = useState(false);
  const write = (entries: OutlineEntry[]) => desk.setProductionField("outline", entries);
  const change = (place: number, changes: Partial<OutlineEntry>) =>
    write(outline.map((entry, index) => (index === place ? { ...entry, ...changes } : entry)));
  return (
    <div className="lpb-page lpb-outline" dir={desk.dir}>
      <header>
        <h2>{workshopText("故事大纲")}</h2>
        <p>{workshopText("大纲只规划章节，不会覆盖正文。")}</p>
      </header>
      <div className="ui-actions">
        <button
          type="button"
          className="wr-btn primary"
          disabled={locked || !outline.some(({ title }) => title.trim())}
          onClick={() => void desk.fillChaptersFromOutline()}
        >
          {workshopText("按大纲补充章节")}
        </button>
        <button
          type="button"
          className="wr-btn"
          disabled={locked || outline.length >= MOST_OUTLINE_ENTRIES}
          onClick={() => {
            setAdding(true);
            write([...outline, { title: "", brief: "" }]);
          }}
        >
          {workshopText("添加大纲章节")}
        </button>
        <AskButton desk={desk} action="outline" />
      </div>
      <p className="l-muted">{workshopText("已有正文将完整保留，只追加标题尚不存在的章节。")}</p>
      <ol>
        {outline.map(({ title, brief }, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: an entry is its place
          <li key={place}>
            <span>{place + 1}</span>
            <input
              dir="auto"
              aria-label={workshopText("章节标题")}
              placeholder={workshopText("章节标题")}
              maxLength={MOST_CHAPTER_TITLE_LETTERS}
              // biome-ignore lint/a11y/noAutofocus: the author has just asked for the entry
              autoFocus={isAdding}
              readOnly={locked}
              value={title}
              onChange={event => change(place, { title: event.target.value })}
            />
            <textarea
              dir="auto"
              aria-label={workshopText("章节目标")}
              placeholder={workshopText("章节目标")}
              maxLength={MOST_BRIEF_LETTERS}
              readOnly={locked}
              value={brief}
              onChange={event => change(place, { brief: event.target.value })}
            />
            <button
              type="button"
              className="wr-btn text"
              disabled={locked}
              onClick={() => write(outline.toSpliced(place, 1))}
            >
              {workshopText("删除")}
            </button>
          </li>
        ))}
      </ol>
    </div>
  );
}
