import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { Chapter, Production, WorkContent, WorkRow } from "../../contract/works";
import { rowKey, textOfRow } from "../../kit/row-keys";
import { ask } from "../controls/ask";
import { workshopText } from "../languages/site-texts";
import { type DeskView, defaultDeskView } from "../works/creative-work";
import { updateRow, workRows } from "../works/work-rows";
import { beginHistory, changedRow, type DeskHistory, recordChange, redoChange, undoChange } from "./desk-history";
import { applyOutlineToChapters } from "./desk-outline";
import type { DeskProps } from "./desk-props";
import { type Arranged, addRow, canAddRows, duplicateRows, removeRows, shiftTargets, targetRows } from "./desk-rows";

/** The chapters of the work, the open one among them, and what can be done with them. */
export type DeskChapters = Desk["chapters"];

export type Desk = ReturnType<typeof useDesk>;

/** What the desk knows and does with one work. Each of its views gets what it draws and changes. */
export function useDesk(props: DeskProps) {
  const { work, selected, onSelect, onChange, locked } = props;
  const { content } = work;

  const [view, setView] = useState<DeskView>(() => defaultDeskView(work.kind));
  /** The keys of ticked chapters. */
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set());

  const { history, setHistory, compose } = useHistory(content);

  const rows = workRows(work) as Chapter[];
  const current = useCurrent(rows, selected, onSelect);
  const row = rows.at(current);
  const rowSelection = placesOf(rows, row => ticked.has(rowKey(row)));
  const tick = (places: number[], of = rows) =>
    setTicked(new Set(places.flatMap(place => of[place] ?? []).map(rowKey)));
  const targets = targetRows(rowSelection, current);

  /** For what goes on after a question. */
  const newest = useRef(props);
  useLayoutEffect(() => {
    newest.current = props;
  });

  function setDeskContent(changed: WorkContent): void {
    if (!newest.current.locked && changed !== newest.current.work.content) onChange({ content: changed });
  }

  function arrange(arranged: Arranged): void {
    if (newest.current.locked) return;
    setDeskContent(arranged.content);
    tick(arranged.rowSelection, arranged.content.chapters);
    onSelect(arranged.selected);
  }

  /** Shows where something has been undone. */
  function stepTo(step: DeskHistory | undefined): void {
    if (!step || locked) return;
    setHistory(step);
    onChange({ content: step.content }, true);
    const index = changedRow(content, step.content);
    const last = (step.content.chapters?.length ?? 0) - 1;
    if (index !== undefined) onSelect(Math.min(index, Math.max(last, 0)));
  }

  const setContentField = <Name extends keyof WorkContent>(name: Name, value: WorkContent[Name]) =>
    setDeskContent({ ...content, [name]: value });
  const setProductionField = <Name extends keyof Production>(name: Name, value: Production[Name]) =>
    setContentField("production", { ...content.production, [name]: value });

  return {
    view,
    switchView: setView,
    compose,

    chapters: {
      rows,
      current,
      row,
      brief: content.production?.chapter_briefs?.[current] ?? "",
      rowSelection,
      locked,
      canAdd: canAddRows(work),
      canDuplicate: !!row && canAddRows(work, targets.length),

      selectRow: onSelect,
      updateCurrentRow: (changes: Partial<Chapter>) => setDeskContent(updateRow(work, current, changes)),
      setBrief: (brief: string) =>
        setProductionField("chapter_briefs", { ...content.production?.chapter_briefs, [current]: brief }),
      toggleRowSelection: (index: number) =>
        tick(rowSelection.includes(index) ? rowSelection.filter(place => place !== index) : [...rowSelection, index]),
      selectAllRows: (isOn: boolean) => tick(isOn ? [...rows.keys()] : []),

      addRow(): void {
        if (!canAddRows(work) || locked) return;
        flushSync(() => arrange(addRow(work)));
        document.querySelector<HTMLElement>(".lpb-head")?.focus();
      },
      duplicateRows: () => arrange(duplicateRows(work, targets)),
      shiftTargets: (direction: -1 | 1) => arrange(shiftTargets(work, rowSelection, current, direction)),
      async removeRows(): Promise<void> {
        if (!(await ask(workshopText("删除这些内容？此操作可撤销，保存后生效。"), workshopText("删除")))) return;
        const { work: now, selected } = newest.current;
        const asked = targets.flatMap(place => rows[place] ?? []);
        // One that says something else by now isn't what was asked about.
        const isMeant = (row: WorkRow) =>
          asked.some(one => rowKey(one) === rowKey(row) && textOfRow(one) === textOfRow(row));
        const meant = placesOf(workRows(now), isMeant);
        if (meant.length > 0) arrange(removeRows(now, meant, selected));
      },
    },

    setContentField,
    setProductionField,

    async fillChaptersFromOutline(): Promise<void> {
      let filled = applyOutlineToChapters(work);
      if (filled.needsConfirmation) {
        const question = workshopText("全部章节仍为空白，按大纲建立结构将替换这些占位章节。继续？");
        if (!(await ask(question, workshopText("按大纲补充章节")))) return;
        filled = applyOutlineToChapters(newest.current.work, true);
      }
      setDeskContent(filled.content);
      tick([]);
      setView("writing");
    },

    canUndo: !locked && history.undoStack.length > 0,
    canRedo: !locked && history.redoStack.length > 0,
    undoChange: () => stepTo(undoChange(history)),
    redoChange: () => stepTo(redoChange(history)),
  };
}

const placesOf = (rows: WorkRow[], isMeant: (row: WorkRow) => boolean): number[] =>
  rows.flatMap((row, place) => (isMeant(row) ? [place] : []));

/** What can be undone, wherever it was changed. */
function useHistory(content: WorkContent) {
  const [recorded, setHistory] = useState(() => beginHistory(content));
  const [composingSince, setComposingSince] = useState<number>();
  const history = recordChange(recorded, content, Date.now(), composingSince);
  if (history !== recorded) setHistory(history);
  return {
    history,
    setHistory,
    /** A word is being looked for, in whichever field. */
    compose: (isComposing: boolean) => setComposingSince(isComposing ? Date.now() : undefined),
  };
}

/** The place of the chapter that is shown: the selected one, as long as there is one there. */
function useCurrent(rows: Chapter[], selected: number, onSelect: DeskProps["onSelect"]): number {
  const current = Math.min(Math.max(Math.trunc(Number(selected)) || 0, 0), Math.max(rows.length - 1, 0));
  const select = useEffectEvent(onSelect);
  useEffect(() => {
    if (selected !== current) select(current);
  }, [selected, current]);
  return current;
}
