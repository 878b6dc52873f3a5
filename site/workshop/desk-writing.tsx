import { useRef } from "react";
import { flushSync } from "react-dom";
import {
  type Chapter,
  MOST_CHAPTER_TITLE_LETTERS,
  MOST_OUTLINE_ENTRIES,
  type OutlineEntry,
} from "../../contract/works";
import { rowKey, withRow } from "../../kit/row-keys";
import { Button, TextButton } from "../controls/pieces";
import { workshopText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { rowTextLength } from "../works/work-rows";
import { AskButton, type Assistant } from "./desk-assistant";
import type { DeskChapters } from "./desk-state";
import { pasteParagraphs } from "./paste-paragraphs";
import { type TextPlaces, useTextPlace } from "./text-places";

const MOST_BRIEF_LETTERS = 3000;

interface SelectionParts {
  chapters: DeskChapters;
}

/** What can be done with the ticked chapters, or with the one that is open. */
export function SelectionBar({ chapters }: SelectionParts) {
  const { rows, rowSelection, locked } = chapters;
  const { dir } = useLanguage();
  const areAllTicked = rows.length > 0 && rowSelection.length === rows.length;
  return (
    <div className="lpb-select" dir={dir}>
      <TextButton disabled={locked || rows.length === 0} onClick={() => chapters.selectAllRows(!areAllTicked)}>
        {workshopText(areAllTicked ? "取消选择" : "选择全部")}
      </TextButton>
      <span role="status">
        {workshopText("已选")} {rowSelection.length}
      </span>
      {rowSelection.length > 0 && <small>{workshopText("仅本地编辑，不会启动生成或扣费。")}</small>}
      <RowActions chapters={chapters} />
    </div>
  );
}

function RowActions({ chapters }: SelectionParts) {
  const { rows, row, current, rowSelection, locked } = chapters;
  const isResting = locked || !row;
  const hasTicks = rowSelection.length > 0;
  const actions: [name: string, isResting: boolean, act: () => unknown][] = [
    ["前移", isResting || current === 0, () => chapters.shiftTargets(-1)],
    ["后移", isResting || current === rows.length - 1, () => chapters.shiftTargets(1)],
    [hasTicks ? "复制所选" : "复制", locked || !chapters.canDuplicate, chapters.duplicateRows],
    [hasTicks ? "删除所选" : "删除", isResting, chapters.removeRows],
  ];
  return (
    <span className="lpb-moves">
      {actions.map(([name, isDisabled, act], place) => (
        <TextButton
          // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
          key={place}
          // Chapters move on with each press.
          data-steps={place < 2 ? "" : undefined}
          disabled={isDisabled}
          onClick={() => void act()}
        >
          {workshopText(name)}
        </TextButton>
      ))}
    </span>
  );
}

interface WritingParts {
  chapters: DeskChapters;
  assistant: Assistant;
  places: TextPlaces;
  language: string;
}

export function WritingView(parts: WritingParts) {
  const { row, locked, addRow } = parts.chapters;
  const { dir } = useLanguage();
  // Another chapter has a pen that knows nothing of the last one.
  if (row) return <Sheet key={rowKey(row)} {...parts} row={row} />;
  return (
    <div className="lpb-page wr-empty" dir={dir}>
      <Button className="primary" disabled={locked} onClick={addRow}>
        {workshopText("添加章节")}
      </Button>
    </div>
  );
}

/** What a chapter is called, what it is to tell, and the text. */
function Sheet({ chapters, assistant, places, language, row }: WritingParts & { row: Chapter }) {
  const { rows, brief, locked } = chapters;
  const { dir } = useLanguage();
  const titleLabel = workshopText("章节标题");
  return (
    <div className="lpb-page lpb-writing" dir={dir} tabIndex={-1} ref={useTextPlace(places, rowKey(row))}>
      <div className="lpb-paper">
        <input
          className="lpb-head"
          dir="auto"
          aria-label={titleLabel}
          placeholder={titleLabel}
          maxLength={MOST_CHAPTER_TITLE_LETTERS}
          readOnly={locked}
          value={row.title}
          onChange={({ target }) => chapters.updateCurrentRow({ title: target.value })}
        />
        <label className="lpb-goal">
          <span>{workshopText("章节目标")}</span>
          <textarea
            dir="auto"
            maxLength={MOST_BRIEF_LETTERS}
            placeholder={workshopText("本章写什么、人物目标和情节转折…")}
            readOnly={locked}
            value={brief}
            onChange={({ target }) => chapters.setBrief(target.value)}
          />
        </label>
        <div className="lpb-write">
          <span>{workshopText("正文写作")}</span>
          <AskButton assistant={assistant} action="draft" className="text" />
          <AskButton assistant={assistant} action="polish" className="text" />
        </div>
        <textarea
          className="lpb-text"
          dir="auto"
          lang={language}
          aria-label={workshopText("正文写作")}
          placeholder={workshopText("先写章节目标，再起草正文。")}
          readOnly={locked}
          value={row.text}
          onPaste={pasteParagraphs}
          onChange={({ target }) => chapters.updateCurrentRow({ text: target.value })}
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

interface OutlineParts {
  outline?: OutlineEntry[];
  locked: boolean;
  assistant: Assistant;
  places: TextPlaces;
  onChange(outline: OutlineEntry[]): void;
  onFill(): void;
}

/** Chapters that are planned, and the way to make real ones of them. */
export function OutlineEditor({ outline = [], locked, assistant, places, onChange, onFill }: OutlineParts) {
  const { dir } = useLanguage();
  const list = useRef<HTMLOListElement>(null);
  const change = (entry: OutlineEntry, changes: Partial<OutlineEntry>) => onChange(withRow(outline, entry, changes));
  return (
    <div className="lpb-page lpb-outline" dir={dir} ref={useTextPlace(places, "outline")}>
      <header>
        <h2>{workshopText("故事大纲")}</h2>
        <p>{workshopText("大纲只规划章节，不会覆盖正文。")}</p>
      </header>
      <div className="ui-actions">
        <Button className="primary" disabled={locked || !outline.some(({ title }) => title.trim())} onClick={onFill}>
          {workshopText("按大纲补充章节")}
        </Button>
        <Button
          disabled={locked || outline.length >= MOST_OUTLINE_ENTRIES}
          onClick={() => {
            flushSync(() => onChange([...outline, { title: "", brief: "" }]));
            list.current?.lastElementChild?.querySelector("input")?.focus();
          }}
        >
          {workshopText("添加大纲章节")}
        </Button>
        <AskButton assistant={assistant} action="outline" />
      </div>
      <p className="l-muted">{workshopText("已有正文将完整保留，只追加标题尚不存在的章节。")}</p>
      <ol ref={list}>
        {outline.map((entry, place) => (
          <li key={rowKey(entry)}>
            <span>{place + 1}</span>
            <input
              dir="auto"
              aria-label={workshopText("章节标题")}
              placeholder={workshopText("章节标题")}
              maxLength={MOST_CHAPTER_TITLE_LETTERS}
              readOnly={locked}
              value={entry.title}
              onChange={({ target }) => change(entry, { title: target.value })}
            />
            <textarea
              dir="auto"
              aria-label={workshopText("章节目标")}
              placeholder={workshopText("章节目标")}
              maxLength={MOST_BRIEF_LETTERS}
              readOnly={locked}
              value={entry.brief}
              onChange={({ target }) => change(entry, { brief: target.value })}
            />
            <TextButton disabled={locked} onClick={() => onChange(outline.filter(one => one !== entry))}>
              {workshopText("删除")}
            </TextButton>
          </li>
        ))}
      </ol>
    </div>
  );
}
