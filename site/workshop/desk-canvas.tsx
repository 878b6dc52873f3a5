import {
  type FocusEvent,
  type KeyboardEvent,
  memo,
  type PointerEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import type { CanvasPoint, Chapter, CreativeWork } from "../../contract/works";
import { rowKey } from "../../kit/row-keys";
import { startOf } from "../../story/plain-text";
import { Button, TextButton } from "../controls/pieces";
import { workshopText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { DeskIcon } from "../works/desk-icon";
import { WorkKindIcon } from "../works/work-kind-icon";
import { canvasPosition, rowTitle } from "../works/work-rows";
import type { Desk, DeskChapters } from "./desk-state";

/** In units of the canvas. */
const CARD = { width: 280, height: 290, wire: 120 };
const [LEAST, MOST] = [-2000, 20_000];

const ZOOM_STEP = 0.1;
const [LEAST_ZOOM, MOST_ZOOM] = [0.25, 1.5];

/** Pixels between a card that has been looked up and the edge. */
const MARGIN = 24;

interface Drag {
  pointerId: number;
  /** The key of the card's chapter; nothing when the whole canvas is pulled. */
  card?: string;
  pointer: CanvasPoint;
  start: CanvasPoint;
}

/** How the canvas lies. */
export interface CanvasPlace {
  /** Pixels for one of its units. */
  zoom: number;
  pan: CanvasPoint;
}

/** When nobody has moved it. */
export const restingCanvas: CanvasPlace = { zoom: 0.75, pan: { x: 0, y: 0 } };

interface CanvasParts extends CanvasPlace {
  work: CreativeWork;
  chapters: DeskChapters;
  moveCanvas(place: CanvasPlace): void;
  setProductionField: Desk["setProductionField"];
  /** Shows the selected chapter's text. */
  onWrite(): void;
}

/** Chapters as cards that lie where their author puts them. */
export function CanvasView(parts: CanvasParts) {
  const { chapters, zoom, pan } = parts;
  const { rows, current, locked } = chapters;
  const { dir } = useLanguage();
  const surface = useRef<HTMLDivElement>(null);
  const setZoom = useZoom(parts, surface);
  const { places, startDrag, dragMove, endDrag } = useDragging(parts);
  const { pushCard, followFocus } = useKeys(parts, surface, places);

  function press(target: Element): void {
    const index = target.closest<HTMLElement>("[data-row]")?.dataset.row;
    if (index === undefined) return;
    chapters.selectRow(Number(index));
    if (target.closest("button")) parts.onWrite();
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it listens for its cards, which have the focus
    <div
      className="lpb-surface"
      ref={surface}
      onPointerDown={startDrag}
      onPointerMove={dragMove}
      onPointerUp={endDrag}
      onPointerCancel={endDrag}
      onKeyDown={pushCard}
      onFocus={followFocus}
      onClick={event => press(event.target as Element)}
    >
      <div className="lpb-plane" style={{ transform: `translate(${pan.x}px, ${pan.y}px) scale(${zoom})` }}>
        <svg className="lpb-wires" width="22000" height="22000" aria-hidden="true">
          <path
            d={places
              .slice(1)
              .map((to, index) => wire(places[index] ?? to, to))
              .join("")}
          />
        </svg>
        {rows.map((row, index) => (
          <CanvasNode
            key={rowKey(row)}
            row={row}
            index={index}
            x={places[index]?.x ?? 0}
            y={places[index]?.y ?? 0}
            isCurrent={index === current}
          />
        ))}
      </div>
      {rows.length === 0 && (
        <div className="wr-empty" dir={dir}>
          <DeskIcon name="canvas" />
          <h2>{workshopText("把故事的第一块拼图放在这里")}</h2>
          <Button className="primary" disabled={locked} onClick={chapters.addRow}>
            {workshopText("添加节点")}
          </Button>
        </div>
      )}
      <div className="lpb-zoom">
        <button
          type="button"
          aria-label={workshopText("缩小画布")}
          data-steps=""
          onClick={() => setZoom(zoom - ZOOM_STEP)}
        >
          −
        </button>
        <span>{Math.round(zoom * 100)}%</span>
        <button
          type="button"
          aria-label={workshopText("放大画布")}
          data-steps=""
          onClick={() => setZoom(zoom + ZOOM_STEP)}
        >
          +
        </button>
      </div>
    </div>
  );
}

type Surface = RefObject<HTMLDivElement | null>;

/** Gives what sets how large the cards are. The wheel does it too. */
function useZoom({ zoom, pan, moveCanvas }: CanvasParts, surface: Surface): (next: number) => void {
  /** What lies under this point of the surface stays there; without one, what lies in its middle. */
  function setZoom(next: number, point?: CanvasPoint): void {
    const { clientWidth, clientHeight } = surface.current as HTMLElement;
    const { x, y } = point ?? { x: clientWidth / 2, y: clientHeight / 2 };
    const clamped = Math.min(MOST_ZOOM, Math.max(LEAST_ZOOM, next));
    const share = clamped / zoom;
    moveCanvas({ zoom: clamped, pan: { x: x - (x - pan.x) * share, y: y - (y - pan.y) * share } });
  }

  const turnWheel = useEffectEvent((event: WheelEvent) => {
    if (!event.ctrlKey) return;
    event.preventDefault();
    const box = surface.current?.getBoundingClientRect();
    if (box) setZoom(zoom - event.deltaY * 0.002, { x: event.clientX - box.left, y: event.clientY - box.top });
  });
  useEffect(() => {
    const place = surface.current;
    const listen = (event: WheelEvent) => turnWheel(event);
    // React's own listener can't keep the browser from zooming the page.
    place?.addEventListener("wheel", listen, { passive: false });
    return () => place?.removeEventListener("wheel", listen);
  }, [surface]);
  return setZoom;
}

/** Pulls a card, or the whole canvas. Gives where the cards lie meanwhile. */
function useDragging(parts: CanvasParts) {
  const { work, chapters, zoom, pan, moveCanvas } = parts;
  const drag = useRef<Drag>(undefined);
  const [dragPreview, setDragPreview] = useState<CanvasPoint & { card: string }>();
  const places = chapters.rows.map((row, index) =>
    dragPreview?.card === rowKey(row) ? dragPreview : canvasPosition(work, index),
  );

  function startDrag(event: PointerEvent<HTMLElement>): void {
    const target = event.target as HTMLElement;
    if (drag.current || event.button !== 0 || target.closest("button, input, textarea")) return;
    const node = target.closest<HTMLElement>("[data-row]");
    const index = Number(node?.dataset.row);
    const row = chapters.rows[index];
    const start = row ? places[index] : pan;
    if (row) chapters.selectRow(index);
    node?.focus({ preventScroll: true });
    if (!start || (row && chapters.locked)) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    const pointer = { x: event.clientX, y: event.clientY };
    drag.current = { pointerId: event.pointerId, card: row && rowKey(row), pointer, start };
  }

  function dragMove(event: PointerEvent): void {
    if (event.pointerId !== drag.current?.pointerId) return;
    const { card, pointer, start } = drag.current;
    const [x, y] = [event.clientX - pointer.x, event.clientY - pointer.y];
    if (card === undefined) moveCanvas({ zoom, pan: { x: start.x + x, y: start.y + y } });
    else setDragPreview({ card, x: clampPlace(start.x + x / zoom), y: clampPlace(start.y + y / zoom) });
  }

  function endDrag(event: PointerEvent): void {
    if (event.pointerId !== drag.current?.pointerId) return;
    const { start } = drag.current;
    drag.current = undefined;
    if (!dragPreview) return;
    const { card, x, y } = dragPreview;
    setDragPreview(undefined);
    const index = chapters.rows.findIndex(row => rowKey(row) === card);
    if (index >= 0 && (x !== start.x || y !== start.y)) putCard(parts, index, { x, y });
  }

  return { places, startDrag, dragMove, endDrag };
}

/** Keeps the card in sight to which somebody comes, and lets the arrows push it. */
function useKeys(parts: CanvasParts, surface: Surface, places: CanvasPoint[]) {
  const { chapters, zoom, pan, moveCanvas } = parts;
  const { current, locked } = chapters;

  /** Moves the canvas just so far that a card is seen. */
  function reveal({ x, y }: CanvasPoint): void {
    const { clientWidth, clientHeight } = surface.current as HTMLElement;
    const right = shiftInto(pan.x + zoom * x, zoom * CARD.width, clientWidth);
    const down = shiftInto(pan.y + zoom * y, zoom * CARD.height, clientHeight);
    moveCanvas({ zoom, pan: { x: pan.x + right, y: pan.y + down } });
  }

  const lookUp = useEffectEvent((index: number) => {
    const place = places[index];
    // Whoever is at work on the canvas has the card before them.
    if (place && !surface.current?.contains(document.activeElement)) reveal(place);
  });
  useLayoutEffect(() => lookUp(current), [current]);

  function pushCard(event: KeyboardEvent): void {
    const index = cardAt(event.target);
    const [right, down] = arrows[event.key] ?? [];
    const place = places[index ?? -1];
    if (index === undefined || !place || right === undefined || down === undefined) return;
    event.preventDefault();
    if (locked) return;
    const length = event.shiftKey ? 50 : 10;
    const pushed = { x: place.x + right * length, y: place.y + down * length };
    putCard(parts, index, pushed);
    reveal(pushed);
  }

  function followFocus(event: FocusEvent): void {
    const card = event.target.closest<HTMLElement>("[data-row]");
    const place = places[Number(card?.dataset.row)];
    if (!card || !place) return;
    chapters.selectRow(Number(card.dataset.row));
    if (event.target.matches(":focus-visible")) reveal(place);
  }

  return { pushCard, followFocus };
}

const putCard = ({ work, setProductionField }: CanvasParts, index: number, place: CanvasPoint): void =>
  setProductionField("positions", { ...work.content.production?.positions, [index]: place });

const arrows: Record<string, [right: number, down: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** Only the card itself, not a button on it. */
function cardAt(target: EventTarget): number | undefined {
  const { row } = (target as HTMLElement).dataset;
  return row === undefined ? undefined : Number(row);
}

const clampPlace = (value: number): number => Math.min(MOST, Math.max(LEAST, value));

/** How far something must move to lie within the room, its beginning first. */
const shiftInto = (from: number, length: number, room: number): number =>
  from < MARGIN ? MARGIN - from : Math.min(0, Math.max(MARGIN - from, room - MARGIN - from - length));

const wire = (from: CanvasPoint, to: CanvasPoint): string => {
  const [x, y, end] = [from.x + CARD.width, from.y + CARD.wire, to.y + CARD.wire];
  return `M${x} ${y}C${x + 40} ${y} ${to.x - 40} ${end} ${to.x} ${end}`;
};

const EXCERPT_LENGTH = 180;

interface NodeParts {
  row: Chapter;
  index: number;
  x: number;
  y: number;
  isCurrent: boolean;
}

/** The surface listens for it, so that a drag draws no card but the one that moves. */
const CanvasNode = memo(function CanvasNode({ row, index, x, y, isCurrent }: NodeParts) {
  useLanguage();
  const title = rowTitle(row, index, "novel");
  return (
    <article
      className="lpb-card"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys move it
      tabIndex={0}
      role="group"
      data-row={index}
      aria-label={title}
      aria-current={isCurrent || undefined}
      style={{ left: x, top: y }}
    >
      <header>
        <i />
        <small>{workshopText("文本节点")}</small>
        <span>{String(index + 1).padStart(2, "0")}</span>
      </header>
      <WorkKindIcon name="novel" />
      <h3 dir="auto">{title}</h3>
      <p dir="auto" className={row.text ? undefined : "blank"}>
        {startOf(row.text || workshopText("写下这一幕的故事，再生成属于它的画面。"), EXCERPT_LENGTH)}
      </p>
      <footer>
        <span>
          {row.text.length}
          {workshopText(" 字")}
        </span>
        <TextButton>{workshopText("编辑节点")}</TextButton>
      </footer>
    </article>
  );
});
