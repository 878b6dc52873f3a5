import { type RefObject, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import {
  type Chapter,
  MOST_CHAPTER_TITLE_LETTERS,
  MOST_OUTLINE_ENTRIES,
  type OutlineEntry,
} from "../../contract/works";
import { Button, TextButton } from "../controls/pieces";
import { workshopText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { rowTextLength } from "../works/work-rows";
import { AskButton, type Assistant } from "./desk-assistant";
import type { DeskChapters } from "./desk-state";
import { ManuscriptText, ManuscriptTitle } from "./manuscript-fields";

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
  language: string;
}

export function WritingView(parts: WritingParts) {
  const { row, rows, current, locked, addRow } = parts.chapters;
  const { dir } = useLanguage();
  // Another chapter has a pen that knows nothing of the last one, also where it has taken the place of a deleted one.
  if (row) return <Sheet key={`${current} of ${rows.length}`} {...parts} row={row} />;
  return (
    <div className="lpb-page wr-empty" dir={dir}>
      <Button className="primary" disabled={locked} onClick={addRow}>
        {workshopText("添加章节")}
      </Button>
    </div>
  );
}

/** What a chapter is called, what it is to tell, and the text. */
function Sheet({ chapters, assistant, language, row }: WritingParts & { row: Chapter }) {
  const { rows, current, brief, locked } = chapters;
  const { dir } = useLanguage();
  const titleLabel = workshopText("章节标题");
  return (
    <div className="lpb-page lpb-writing" dir={dir} ref={usePlace(row)}>
      <div className="lpb-paper">
        <ManuscriptTitle
          className="lpb-head"
          dir="auto"
          aria-label={titleLabel}
          placeholder={titleLabel}
          maxLength={MOST_CHAPTER_TITLE_LETTERS}
          // The author has just asked for the chapter.
          autoFocus={chapters.newRow === current}
          readOnly={locked}
          value={row.title}
          onWrite={title => chapters.updateCurrentRow({ title })}
        />
        {/* biome-ignore lint/a11y/noLabelWithoutControl: it is in the field */}
        <label className="lpb-goal">
          <span>{workshopText("章节目标")}</span>
          <ManuscriptText
            dir="auto"
            isNotes
            maxLength={MOST_BRIEF_LETTERS}
            placeholder={workshopText("本章写什么、人物目标和情节转折…")}
            readOnly={locked}
            value={brief}
            onWrite={chapters.setBrief}
          />
        </label>
        <div className="lpb-write">
          <span>{workshopText("正文写作")}</span>
          <AskButton assistant={assistant} action="draft" className="text" />
          <AskButton assistant={assistant} action="polish" className="text" />
        </div>
        <ManuscriptText
          className="lpb-text"
          dir="auto"
          lang={language}
          aria-label={workshopText("正文写作")}
          placeholder={workshopText("先写章节目标，再起草正文。")}
          readOnly={locked}
          value={row.text}
          onWrite={text => chapters.updateCurrentRow({ text })}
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

/** Where an author was in a chapter or the outline when something else was shown. */
const places = new WeakMap<object, { tops: number[]; caret: number; isWriting: boolean }>();

/** Whoever comes back goes on there. */
function usePlace(written: object): RefObject<HTMLDivElement | null> {
  const page = useRef<HTMLDivElement>(null);
  const writtenNow = useEffectEvent(() => written);
  useLayoutEffect(() => {
    const sheet = page.current as HTMLDivElement;
    const text = sheet.querySelector<HTMLTextAreaElement>(".lpb-text");
    // In a narrow window the whole desk scrolls.
    const scrollers = [sheet, sheet.closest(".lpb-desk") as Element];
    const last = places.get(writtenNow());
    if (last) {
      text?.setSelectionRange(last.caret, last.caret);
      // The chapter has moved under their hands.
      if (last.isWriting && document.activeElement === document.body) text?.focus({ preventScroll: true });
      // In Safari the text only grows to its height once it is in the page.
      queueMicrotask(() => {
        for (const [at, top] of last.tops.entries()) scrollers[at]?.scrollTo({ top, behavior: "instant" });
      });
    }
    return () => {
      const tops = scrollers.map(({ scrollTop }) => scrollTop);
      const isWriting = document.activeElement === text;
      places.set(writtenNow(), { tops, caret: text?.selectionStart ?? 0, isWriting });
    };
  }, []);
  return page;
}

interface OutlineParts {
  outline?: OutlineEntry[];
  locked: boolean;
  assistant: Assistant;
  onChange(outline: OutlineEntry[]): void;
  onFill(): void;
}

/** Chapters that are planned, and the way to make real ones of them. */
export function OutlineEditor({ outline = [], locked, assistant, onChange, onFill }: OutlineParts) {
  const { dir } = useLanguage();
  const [added, setAdded] = useState<number>();
  const change = (place: number, changes: Partial<OutlineEntry>) =>
    onChange(outline.map((entry, index) => (index === place ? { ...entry, ...changes } : entry)));
  return (
    <div className="lpb-page lpb-outline" dir={dir} ref={usePlace(outline)}>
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
            setAdded(outline.length);
            onChange([...outline, { title: "", brief: "" }]);
          }}
        >
          {workshopText("添加大纲章节")}
        </Button>
        <AskButton assistant={assistant} action="outline" />
      </div>
      <p className="l-muted">{workshopText("已有正文将完整保留，只追加标题尚不存在的章节。")}</p>
      <ol>
        {outline.map(({ title, brief }, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: an entry is its place
          <li key={place}>
            <span>{place + 1}</span>
            {/* The next entry takes the place of a deleted one, but none of its steps. */}
            <ManuscriptTitle
              key={`title of ${outline.length}`}
              dir="auto"
              aria-label={workshopText("章节标题")}
              placeholder={workshopText("章节标题")}
              maxLength={MOST_CHAPTER_TITLE_LETTERS}
              // The author has just asked for the entry. It may go and come again with their steps.
              autoFocus={place === added}
              onFocus={() => setAdded(undefined)}
              readOnly={locked}
              value={title}
              onWrite={title => change(place, { title })}
            />
            <ManuscriptText
              key={`goal of ${outline.length}`}
              dir="auto"
              isNotes
              aria-label={workshopText("章节目标")}
              placeholder={workshopText("章节目标")}
              maxLength={MOST_BRIEF_LETTERS}
              readOnly={locked}
              value={brief}
              onWrite={brief => change(place, { brief })}
            />
            <TextButton disabled={locked} onClick={() => onChange(outline.toSpliced(place, 1))}>
              {workshopText("删除")}
            </TextButton>
          </li>
        ))}
      </ol>
    </div>
  );
}
