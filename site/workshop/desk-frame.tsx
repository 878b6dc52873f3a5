import { type KeyboardEvent, memo, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import type { GenerationJob } from "../../contract/works";
import { rowKey } from "../../kit/row-keys";
import { onSaveKey } from "../../kit/save-key";
import { useFreeFocus } from "../controls/keep-focus";
import { Button, Choices, TextButton } from "../controls/pieces";
import { useKept, useWords } from "../controls/reader";
import { RedirectTo } from "../controls/redirect-to";
import { change, type Store, usePart } from "../controls/store";
import { workshopText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { type DeskView, workKindLabel, written } from "../works/creative-work";
import { DeskIcon } from "../works/desk-icon";
import { showWithin } from "../works/show-within";
import { WorkContent } from "../works/work-content";
import { rowTextLength, rowTitle } from "../works/work-rows";
import { type Assistant, DeskJobs, DirectorPanel, useAssistant, type Wishes } from "./desk-assistant";
import { type CanvasPlace, CanvasView, restingCanvas } from "./desk-canvas";
import { CurrentRowPanel, MaterialsPanel } from "./desk-panels";
import type { DeskProps } from "./desk-props";
import { type DeskChapters, useDesk } from "./desk-state";
import { OutlineEditor, SelectionBar, WritingView } from "./desk-writing";
import type { TextPlaces } from "./text-places";
import "./desk.css";

/** Only novels are written here. */
export const DeskRoute = (props: DeskProps) =>
  props.work.kind === "novel" ? <ProductionDesk {...props} /> : <RedirectTo to="/workshop?kind=novel" />;

function ProductionDesk(props: DeskProps) {
  useWholeWindow();
  const save = useEffectEvent(() => {
    if (props.dirty) props.onSave();
  });
  useEffect(() => onSaveKey(window, () => save()), []);
  return <DeskOfWork key={props.work.id} page={props} />;
}

/** What stays as it is when another work is opened. */
interface Habits extends Pick<Wishes, "chosenModels"> {
  zoom: number;
}
const createHabits = (): Store<Habits> => ({
  state: { zoom: restingCanvas.zoom, chosenModels: {} },
  listeners: new Set(),
});

const noWish = { directorInstruction: "" };
const wordsIn = (wish: typeof noWish) => (wish.directorInstruction ? wish : undefined);

/** The page behind the desk rests. */
function useWholeWindow(): void {
  useLayoutEffect(() => {
    const tell = (focus: boolean) => {
      document.body.classList.toggle("l-production-open", focus);
      dispatchEvent(new CustomEvent("ltxy-production-focus", { detail: { focus } }));
    };
    tell(true);
    return () => tell(false);
  }, []);
}

function DeskOfWork({ page }: { page: DeskProps }) {
  const { work, locked } = page;
  const { content } = work;
  const desk = useDesk(page);
  const { view, switchView, chapters, setProductionField } = desk;
  const written = useWords(`director ${work.id}`, noWish, wordsIn);
  const wish = usePart(written, state => state);
  const habits = useKept("desk", createHabits);
  const { zoom, chosenModels } = usePart(habits, state => state);
  const wishes = { ...wish, chosenModels };
  const assistant = useAssistant(page, chapters, wishes);
  const { candidate } = assistant;
  const { dir } = useLanguage();
  const [chosenPanel, setPanel] = useState<DeskPanel | undefined>(page.beginsWithProject ? "project" : undefined);
  // Models heed a wish wherever they are asked, so whoever comes back sees it first.
  const panel = chosenPanel ?? (wish.directorInstruction ? "director" : "edit");
  const [pan, setPan] = useState(restingCanvas.pan);
  const [hasPen, setPen] = useState(false);
  const [places] = useState<TextPlaces>(() => new Map());

  function moveCanvas(place: CanvasPlace): void {
    change(habits, { zoom: place.zoom });
    setPan(place.pan);
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only follows where the pen is
    <div
      className={`lpb-desk lpb-kind-${work.kind} lpb-view-${view} ${hasPen ? "lpb-pen" : ""}`}
      data-kind={work.kind}
      data-view={view}
      // Chapters, sheet and panels lie from left to right in every language.
      dir="ltr"
      // A sheet that asked for it with :has() would look through all chapters at every letter.
      onFocus={event => setPen(event.target.matches(".lpb-text"))}
      onBlur={() => setPen(false)}
      onCompositionStart={() => desk.compose(true)}
      onCompositionEnd={() => desk.compose(false)}
    >
      <Toolbar page={page} view={view} onView={switchView} />
      <RowList chapters={chapters} />
      <section className="lpb-stage">
        <div className="lpb-tools">
          <TextButton data-steps="" disabled={!desk.canUndo} onClick={desk.undoChange}>
            {workshopText("撤销")}
          </TextButton>
          <TextButton data-steps="" disabled={!desk.canRedo} onClick={desk.redoChange}>
            {workshopText("重做")}
          </TextButton>
          <span>{workshopText(view === "canvas" ? "拖动画布平移 · 拖动卡片编排" : "章节写作")}</span>
          {view === "canvas" && (
            <TextButton onClick={() => moveCanvas(restingCanvas)}>{workshopText("复位视图")}</TextButton>
          )}
        </div>
        {assistant.isWorking && <div className="ui-tide" />}
        {candidate && <CandidateNotice {...{ page, assistant, candidate }} />}
        {page.notices}
        {view === "writing" && (
          <>
            <SelectionBar chapters={chapters} />
            <WritingView {...{ chapters, assistant, places }} language={work.language} />
          </>
        )}
        {view === "outline" && (
          <OutlineEditor
            outline={content.production?.outline}
            {...{ locked, assistant, places }}
            onChange={outline => setProductionField("outline", outline)}
            onFill={() => void desk.fillChaptersFromOutline()}
          />
        )}
        {view === "canvas" && (
          <CanvasView
            {...{ work, chapters, zoom, pan, moveCanvas, setProductionField }}
            onWrite={() => {
              setPanel("edit");
              switchView("writing");
            }}
          />
        )}
        {view === "preview" && (
          <div className="lpb-page lpb-preview" dir={dir}>
            <WorkContent
              key={chapters.current}
              begin={chapters.current}
              work={work}
              token={page.capabilities?.media_token}
            />
          </div>
        )}
      </section>
      {/* What another tab has left may come while somebody writes there. */}
      <aside className="lpb-side" dir={dir} onFocus={() => setPanel(panel)}>
        <Tabs name="制作面板" choices={panels} chosen={panel} onChoose={next => setPanel(next)} />
        <div className="lpb-panel" key={panel}>
          {panel === "edit" && (
            <CurrentRowPanel
              chapters={chapters}
              hasText={view === "canvas"}
              onWrite={() => switchView("writing")}
              onAsk={() => setPanel("director")}
            />
          )}
          {panel === "assets" && (
            <MaterialsPanel
              notes={content.character_notes ?? ""}
              places={places}
              locked={locked}
              onChange={notes => desk.setContentField("character_notes", notes)}
            />
          )}
          {panel === "director" && (
            <DirectorPanel
              {...{ page, assistant, wishes }}
              onWish={({ chosenModels, directorInstruction }) => {
                change(habits, { chosenModels });
                change(written, { directorInstruction });
              }}
            />
          )}
          {panel === "jobs" && <DeskJobs page={page} />}
          {panel === "project" && page.children}
        </div>
      </aside>
    </div>
  );
}

const views: [DeskView, label: string][] = [
  ["writing", "章节写作"],
  ["outline", "故事大纲"],
  ["canvas", "画布视图"],
  ["preview", "预览"],
];

type DeskPanel = "edit" | "assets" | "director" | "jobs" | "project";

const panels: [DeskPanel, label: string][] = [
  ["edit", "当前内容"],
  ["assets", "设定"],
  ["director", "AI 助手"],
  ["jobs", "制作任务"],
  ["project", "项目与发布"],
];

interface BarParts {
  page: DeskProps;
  view: DeskView;
  onView(view: DeskView): void;
}

function Toolbar({ page, view, onView }: BarParts) {
  const { work, busy, dirty } = page;
  const title = useFreeFocus();
  return (
    <header className="lpb-bar">
      <button type="button" className="lpb-back" aria-label={workshopText("返回项目空间")} onClick={page.onBack}>
        <DeskIcon name="back" />
      </button>
      <div className="lpb-title">
        <h1 ref={title} tabIndex={-1} {...written}>
          {work.title}
        </h1>
        <p>
          {workKindLabel(work.kind)} / <span>{workshopText(dirty ? "有未保存的修改" : "已保存到云端")}</span>
        </p>
      </div>
      <Tabs name="工作区视图" choices={views} chosen={view} onChoose={onView} />
      <Button disabled={busy || !dirty} onClick={page.onSave}>
        {workshopText(busy ? "处理中…" : "保存项目")}
      </Button>
      <TextButton disabled={busy} onClick={page.onPreview}>
        {workshopText("全屏预览")}
      </TextButton>
    </header>
  );
}

interface TabParts<Key> {
  name: string;
  choices: [Key, label: string][];
  chosen: Key;
  onChoose(key: Key): void;
}

const Tabs = <Key extends string>({ name, choices, chosen, onChoose }: TabParts<Key>) => (
  <nav className="wr-tabs" aria-label={workshopText(name)}>
    <Choices of={choices.map(([key, label]) => [key, workshopText(label)])} chosen={chosen} onChoose={onChoose} />
  </nav>
);

function RowList({ chapters }: { chapters: DeskChapters }) {
  const { rows, current, rowSelection, locked, canAdd, selectRow } = chapters;
  const [isOpen, setOpen] = useState(false);
  const list = useRef<HTMLOListElement>(null);
  useLayoutEffect(() => showWithin(list.current, list.current?.children[current]), [current]);

  /** The list is one stop of the Tab key, and the arrows lead through it. */
  function move(event: KeyboardEvent<HTMLElement>): void {
    const steps: Record<string, number> = { ArrowUp: -1, ArrowDown: 1, Home: -rows.length, End: rows.length };
    const step = steps[event.key];
    if (!step) return;
    event.preventDefault();
    const next = Math.min(Math.max(current + step, 0), rows.length - 1);
    selectRow(next);
    const { tagName } = event.target as HTMLElement;
    list.current?.children[next]?.querySelector<HTMLElement>(tagName)?.focus({ preventScroll: true });
  }

  return (
    <aside className="lpb-rows">
      <TextButton className="lpb-fold" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {workshopText(isOpen ? "收起章节目录" : "展开章节目录")}
      </TextButton>
      <h2>{workshopText("章节目录")}</h2>
      {/* One listener for hundreds of lines, of which a typed letter then draws a single one. */}
      <ol
        ref={list}
        className={rowSelection.length > 0 ? "ticking" : undefined}
        onKeyDown={move}
        onClick={event => {
          const target = event.target as Element;
          const index = Number(target.closest("li")?.dataset.row);
          if (target.closest("button")) selectRow(index);
          else if (target.matches("input")) chapters.toggleRowSelection(index);
        }}
      >
        {rows.map((row, index) => (
          <RowLine
            key={rowKey(row)}
            index={index}
            title={rowTitle(row, index, "novel")}
            length={rowTextLength(row)}
            isCurrent={index === current}
            isTicked={rowSelection.includes(index)}
            isResting={locked}
          />
        ))}
      </ol>
      <TextButton className="lpb-add" disabled={locked || !canAdd} onClick={chapters.addRow}>
        {workshopText("添加章节")}
      </TextButton>
      {!canAdd && <p className="l-muted">{workshopText("已达到当前制作上限，请先整理内容。")}</p>}
    </aside>
  );
}

interface LineParts {
  index: number;
  title: string;
  length: number;
  isCurrent: boolean;
  isTicked: boolean;
  isResting: boolean;
}

const RowLine = memo(function RowLine({ index, title, length, isCurrent, isTicked, isResting }: LineParts) {
  useLanguage();
  const tabIndex = isCurrent ? 0 : -1;
  return (
    <li data-row={index}>
      <input
        type="checkbox"
        aria-label={`${workshopText("选择")} ${title}`}
        tabIndex={tabIndex}
        disabled={isResting}
        checked={isTicked}
        readOnly
      />
      <button type="button" tabIndex={tabIndex} aria-current={isCurrent || undefined}>
        <span>{String(index + 1).padStart(2, "0")}</span>
        <b {...written}>{title}</b>
        <small>
          <bdi>
            {length}
            {workshopText(" 字")}
          </bdi>
        </small>
      </button>
    </li>
  );
});

interface NoticeParts {
  page: DeskProps;
  assistant: Assistant;
  candidate: GenerationJob;
}

/** It comes while somebody writes. The page below it gets smaller, but its lines stay where they are. */
function CandidateNotice({ page, assistant, candidate }: NoticeParts) {
  const { dir } = useLanguage();
  const notice = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const page = notice.current?.parentElement?.querySelector<HTMLElement>(".lpb-page");
    if (!notice.current || !page) return;
    const shift = page.offsetTop - notice.current.offsetTop;
    page.scrollTop += shift;
    return () => {
      page.scrollTop -= shift;
    };
  }, []);
  return (
    <div className="lpb-candidate" role="status" dir={dir} ref={notice}>
      <p>{workshopText("已有生成候选。先预览采纳，或暂存候选后继续制作。")}</p>
      <Button className="small primary" disabled={page.busy} onClick={() => page.onJobPreview(candidate)}>
        {workshopText("预览生成候选")}
      </Button>
      <TextButton disabled={page.busy} onClick={() => assistant.setAside(candidate)}>
        {workshopText("暂存候选，继续制作")}
      </TextButton>
    </div>
  );
}
