import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import {
  type CanvasPoint,
  type Capabilities,
  type Chapter,
  type GenerationAction,
  type GenerationJob,
  generationActions,
  type Production,
  type WorkContent,
} from "../../contract/works";
import { ask } from "../controls/ask";
import { uiDirection } from "../languages/languages";
import { workshopText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { type DeskView, defaultDeskView, jobMediaType } from "../works/creative-work";
import { updateRow, workRows } from "../works/work-rows";
import { beginHistory, changedRow, type DeskHistory, recordChange, redoChange, undoChange } from "./desk-history";
import { applyOutlineToChapters } from "./desk-outline";
import type { DeskProps } from "./desk-props";
import {
  type Arranged,
  addRow,
  canAddRows,
  duplicateRows,
  findRows,
  isUnderWay,
  pendingCandidate,
  removeRows,
  shiftTargets,
  targetRows,
} from "./desk-rows";

export type DeskPanel = "edit" | "assets" | "director" | "jobs" | "project";

/** What stays as it is when another work is opened. */
export interface KeptTools {
  /** Of the canvas: pixels for one of its units. */
  zoom: number;
  /** What the author asks of the assistant beyond a chapter's goal. */
  directorInstruction: string;
  /** By type, such as "text". Without one, the page's own is taken. */
  chosenModels: Record<string, string>;
}

/** How the canvas lies when nobody has moved it. */
export const restingCanvas = { zoom: 0.75, pan: { x: 0, y: 0 } };
const NO_JOBS: GenerationJob[] = [];
const NO_CAPABILITIES: Partial<Capabilities> = {};

/** All that the desk knows and does with one work. Its views draw it. */
export type Desk = ReturnType<typeof useDesk>;

export function useDesk(props: DeskProps, tools: KeptTools, keepTools: (changes: Partial<KeptTools>) => void) {
  const { work, selected, onSelect, onChange, busy, locked } = props;
  const { jobs = NO_JOBS, capabilities = NO_CAPABILITIES } = props;
  const { content } = work;
  const { directorInstruction } = tools;
  const { lang } = useLanguage();

  const [view, setView] = useState<DeskView>(() => defaultDeskView(work.kind));
  const [panel, setPanel] = useState<DeskPanel>("edit");
  const [pan, setPan] = useState<CanvasPoint>(restingCanvas.pan);
  const [ticked, setTicked] = useState<number[]>([]);
  const [setAsideJobs, setSetAsideJobs] = useState<string[]>([]);
  const [isListOpen, openList] = useState(false);
  /** The chapter that was added last, until another one is shown. */
  const [newRow, setNewRow] = useState<number>();

  const { history, setHistory, compose } = useHistory(content);

  const rows = workRows(work) as Chapter[];
  const current = useCurrent(rows, selected, onSelect);
  const row = rows.at(current);
  const brief = content.production?.chapter_briefs?.[current] ?? "";
  const rowSelection = ticked.filter(index => index < rows.length);
  if (rowSelection.length < ticked.length) setTicked(rowSelection);
  const targets = targetRows(rowSelection, current);

  const isWorking = jobs.some(isUnderWay);
  const candidate = pendingCandidate(jobs, work.version, setAsideJobs);
  const generationLocked = busy || locked || isWorking || !!candidate;

  /** For what goes on after a question. */
  const newest = useRef(props);
  useLayoutEffect(() => {
    newest.current = props;
  });

  function setDeskContent(changed: WorkContent): void {
    if (!newest.current.locked && changed !== newest.current.work.content) onChange({ content: changed });
  }

  function selectRow(index: number): void {
    setNewRow(undefined);
    onSelect(index);
  }

  function arrange(arranged: Arranged): void {
    if (newest.current.locked) return;
    setDeskContent(arranged.content);
    setTicked(arranged.rowSelection);
    selectRow(arranged.selected);
  }

  /** Shows where something has been undone. Ticks go where they would stand at other chapters now. */
  function stepTo(step: DeskHistory | undefined): void {
    if (!step || locked) return;
    setHistory(step);
    onChange({ content: step.content });
    const index = changedRow(content, step.content);
    const after = step.content.chapters ?? [];
    if (index !== undefined) selectRow(Math.min(index, Math.max(after.length - 1, 0)));
    if (rowSelection.some(place => after[place] !== rows[place])) setTicked([]);
  }

  const setContentField = <Name extends keyof WorkContent>(name: Name, value: WorkContent[Name]) =>
    setDeskContent({ ...content, [name]: value });

  return {
    ...props,
    jobs,
    capabilities,
    ...tools,
    keepTools,
    /** Of texts and panels. Chapters, sheet and panels themselves lie from left to right in every language. */
    dir: uiDirection(lang),
    view,
    panel,
    showPanel: (next: DeskPanel) => setPanel(next),
    pan,
    setPan,
    resetCanvas(): void {
      keepTools({ zoom: restingCanvas.zoom });
      setPan(restingCanvas.pan);
    },
    isListOpen,
    openList,
    newRow,
    rows,
    current,
    row,
    brief,
    rowSelection,
    isWorking,
    candidate,
    generationLocked,
    compose,
    canUndo: history.undoStack.length > 0,
    canRedo: history.redoStack.length > 0,
    canAdd: canAddRows(work),
    canDuplicate: !!row && canAddRows(work, targets.length),

    switchView(next: DeskView): void {
      setNewRow(undefined);
      setView(next);
    },
    selectRow,
    toggleRowSelection: (index: number) =>
      setTicked(
        rowSelection.includes(index)
          ? rowSelection.filter(place => place !== index)
          : [...rowSelection, index].sort((a, b) => a - b),
      ),
    selectAllRows: (isOn: boolean) => setTicked(isOn ? [...rows.keys()] : []),
    setAside: (job: GenerationJob) => setSetAsideJobs([...setAsideJobs, job.id]),

    updateCurrentRow: (changes: Partial<Chapter>) => setDeskContent(updateRow(work, current, changes)),
    setContentField,
    setProductionField: <Name extends keyof Production>(name: Name, value: Production[Name]) =>
      setContentField("production", { ...content.production, [name]: value }),

    addRow(): void {
      if (!canAddRows(work) || locked) return;
      arrange(addRow(work));
      setNewRow(rows.length);
    },
    duplicateRows: () => arrange(duplicateRows(work, targets)),
    shiftTargets: (direction: -1 | 1) => arrange(shiftTargets(work, rowSelection, current, direction)),
    async removeRows(): Promise<void> {
      if (!(await ask(workshopText("删除这些内容？此操作可撤销，保存后生效。"), workshopText("删除")))) return;
      const { work: now } = newest.current;
      const meant = findRows(
        workRows(now) as Chapter[],
        targets.flatMap(place => rows[place] ?? []),
      );
      if (meant.length > 0) arrange(removeRows(now, meant, current));
    },
    async fillChaptersFromOutline(): Promise<void> {
      let filled = applyOutlineToChapters(work);
      if (filled.needsConfirmation) {
        const question = workshopText("全部章节仍为空白，按大纲建立结构将替换这些占位章节。继续？");
        if (!(await ask(question, workshopText("按大纲补充章节")))) return;
        filled = applyOutlineToChapters(newest.current.work, true);
      }
      setDeskContent(filled.content);
      setTicked([]);
      setView("writing");
    },

    undoChange: () => stepTo(undoChange(history)),
    redoChange: () => stepTo(redoChange(history)),

    requestGeneration(action: GenerationAction, index = current, prompt = directorInstruction): void {
      if (generationLocked || !generationActions.includes(action)) return;
      props.onGenerate(action, index, prompt, tools.chosenModels[jobMediaType(action) ?? ""] || undefined);
    },
  };
}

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
  // The last word, whatever was selected in another work.
  useEffect(() => select(0), []);
  return current;
}
